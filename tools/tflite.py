"""Reads the tensors and steps of a TensorFlow Lite model, which is a flat buffer.

    model = tflite.read(path.read_bytes())
    for step in model.steps: print(step.kind, [model.tensors[i].shape for i in step.inputs])

It knows the few kinds of steps that the portrait network has, and raises Unknown for any other.
"""
import struct
from dataclasses import dataclass


class Unknown(Exception):
    """The file holds something that we can't read or translate."""


@dataclass
class Tensor:
    shape: tuple        # channels last: N, H, W, C
    values: tuple       # of a constant, else empty


@dataclass
class Step:
    kind: str
    inputs: tuple       # places among the tensors
    output: int
    options: dict


@dataclass
class Model:
    tensors: list
    steps: list
    inputs: tuple
    outputs: tuple


class Table:
    """A record of the flat buffer. Its fields are numbered; a list in front of it tells where each one lies."""

    def __init__(self, data, start):
        self.data, self.start = data, start
        self.places = start - self.read("i", start)

    def read(self, code, at):
        return struct.unpack_from("<" + code, self.data, at)[0]

    def follow(self, at):
        return at + self.read("I", at)

    def place(self, field):
        """None for a field that was left out."""
        entry = 4 + 2 * field
        offset = self.read("H", self.places + entry) if entry < self.read("H", self.places) else 0
        return self.start + offset if offset else None

    def items(self, field):
        """Where the items of a list begin, and how many they are."""
        if self.place(field) is None:
            return 0, 0
        start = self.follow(self.place(field))
        return start + 4, self.read("I", start)

    def number(self, field, code, default=0):
        return default if self.place(field) is None else self.read(code, self.place(field))

    def numbers(self, field, code):
        start, count = self.items(field)
        return struct.unpack_from(f"<{count}{code}", self.data, start)

    def bytes(self, field):
        start, count = self.items(field)
        return self.data[start:start + count]

    def table(self, field):
        return None if self.place(field) is None else Table(self.data, self.follow(self.place(field)))

    def tables(self, field):
        start, count = self.items(field)
        return [Table(self.data, self.follow(start + 4 * i)) for i in range(count)]


# The numbers of the fields that we read.
MODEL_CODES, MODEL_GRAPHS, MODEL_BUFFERS = 1, 2, 4
GRAPH_TENSORS, GRAPH_INPUTS, GRAPH_OUTPUTS, GRAPH_STEPS = 0, 1, 2, 3
TENSOR_SHAPE, TENSOR_TYPE, TENSOR_BUFFER = 0, 1, 2
STEP_CODE, STEP_INPUTS, STEP_OUTPUTS, STEP_OPTIONS, STEP_CUSTOM_OPTIONS = 0, 1, 2, 4, 5
CODE_SHORT, CODE_CUSTOM_NAME, CODE_LONG = 0, 1, 3
BUFFER_DATA = 0

ELEMENT_TYPES = {0: "f", 1: "e", 2: "i"}        # float, half, int32

# A step's code: its kind, and its options in the order of their fields, each with its type and its default.
WINDOW = [("padding", "b", 0), ("stride_w", "i", 0), ("stride_h", "i", 0)]
ACTIVATION = [("activation", "b", 0)]
DILATION = [("dilation_w", "i", 1), ("dilation_h", "i", 1)]
KINDS = {
    0: ("add", ACTIVATION),
    1: ("average_pool", WINDOW + [("window_w", "i", 0), ("window_h", "i", 0)] + ACTIVATION),
    3: ("conv", WINDOW + ACTIVATION + DILATION),
    4: ("depthwise_conv", WINDOW + [("multiplier", "i", 0)] + ACTIVATION + DILATION),
    6: ("dequantize", []),
    14: ("logistic", []),
    18: ("mul", ACTIVATION),
    19: ("relu", []),
    23: ("resize_bilinear", [("height", "i", 0), ("width", "i", 0), ("corners", "?", False), ("centres", "?", False)]),
    117: ("hard_swish", []),
}
CUSTOM = 32
DECONV_NAME = b"Convolution2DTransposeBias"
PADDING_SAME, PADDING_VALID = 0, 1


def read_tensor(table, buffers):
    element_type = table.number(TENSOR_TYPE, "b")
    if element_type not in ELEMENT_TYPES:
        raise Unknown(f"a tensor of type {element_type}")
    data = buffers[table.number(TENSOR_BUFFER, "I")].bytes(BUFFER_DATA)
    values = tuple(value for value, in struct.iter_unpack("<" + ELEMENT_TYPES[element_type], data))
    return Tensor(table.numbers(TENSOR_SHAPE, "i"), values)


def read_step(table, codes):
    entry = codes[table.number(STEP_CODE, "I")]
    code = max(entry.number(CODE_SHORT, "b"), entry.number(CODE_LONG, "i"))
    if code == CUSTOM and entry.bytes(CODE_CUSTOM_NAME) == DECONV_NAME:
        padding, stride_w, stride_h = struct.unpack("<3i", table.bytes(STEP_CUSTOM_OPTIONS))
        kind, options = "deconv", {"padding": padding - 1, "stride_w": stride_w, "stride_h": stride_h}   # counts from 1
    elif code in KINDS:
        kind, fields = KINDS[code]
        stored = table.table(STEP_OPTIONS)
        options = {name: stored.number(field, element, default) if stored else default
                   for field, (name, element, default) in enumerate(fields)}
    else:
        raise Unknown(f"a step of code {code} {entry.bytes(CODE_CUSTOM_NAME).decode()}")
    outputs = table.numbers(STEP_OUTPUTS, "i")
    if len(outputs) != 1:
        raise Unknown(f"{kind} with {len(outputs)} outputs")
    return Step(kind, table.numbers(STEP_INPUTS, "i"), outputs[0], options)


def read(data):
    if data[4:8] != b"TFL3":
        raise Unknown("not a TensorFlow Lite model")
    root = Table(data, struct.unpack_from("<I", data)[0])
    graphs, buffers, codes = root.tables(MODEL_GRAPHS), root.tables(MODEL_BUFFERS), root.tables(MODEL_CODES)
    if len(graphs) != 1:
        raise Unknown(f"{len(graphs)} graphs")
    graph = graphs[0]
    return Model([read_tensor(table, buffers) for table in graph.tables(GRAPH_TENSORS)],
                 [read_step(table, codes) for table in graph.tables(GRAPH_STEPS)],
                 graph.numbers(GRAPH_INPUTS, "i"), graph.numbers(GRAPH_OUTPUTS, "i"))
