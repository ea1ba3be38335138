// What stands beyond the edge of an input (ops/frame/border_mode.h).
const int constant = 0, symmetric = 2, replicate = 3;

// The sample that stands for number i, where the border isn't constant. Both mirrors are the same on either side of 0.
int mirrored(int border, int i, int size) {
    if (border == replicate || size == 1) return clamp(i, 0, size - 1);
    const int twice = border == symmetric ? 1 : 0;                    // the sample at the edge
    const int period = 2 * (size - 1 + twice), place = (i < 0 ? -i - twice : i) % period;
    return place < size ? place : period - twice - place;
}
