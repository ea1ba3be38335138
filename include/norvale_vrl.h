/*
 * Norvale Vesperine: a burst of RAW Bayer frames of a dark scene in, one clean RAW frame out.
 *
 *     VrlContext* camera = NULL;
 *     NOR_VRL_Init(&camera, 1, width, height);          // 1: the camera mode
 *     NOR_VRL_PreProcess(camera);
 *     while (take_burst()) {                            // any number of them
 *         for (int i = 0; i < count; ++i) {
 *             images.frame_index = i;
 *             NOR_VRL_AddOneInputInfo(camera, &info[i], &images);
 *         }
 *         int status = NOR_VRL_Process(camera, NULL, &output, NULL, 0, &valid, NULL, NULL);
 *     }
 *     NOR_VRL_PostProcess(camera);                      // undoes NOR_VRL_PreProcess
 *     NOR_VRL_Uninit(&camera);
 *
 * A burst has three exposures, more than 0.25 EV apart, and two frames or more at the brightest one. Take the darker
 * ones with less gain before you shorten the shutter: brightened noise passes for motion, and where something moves
 * the result comes from one of them alone. Short shutters also see LED lamps flicker, which leaves dark bands across
 * the picture. Of the darkest exposure only one frame is used: more of them gain nothing.
 *
 * All frames and the output have one size, with even sides, and one format. Frames come without defective pixels:
 * those would stay as coloured dots.
 *
 * The pipeline works on the caller's frames in place; they stay valid until NOR_VRL_Process returns, and hold anything
 * afterwards. Whatever its status, the burst is over then. NOR_VRL_PostProcess drops one that was only begun.
 *
 * In the result black is 0, lens shading is taken out, and the digital gain is in the samples; white balance isn't.
 * NOR_VRL_CorrectImage does so for a single frame, in place.
 *
 * The denoise network runs on the processor, unless the library was built with one for the phone's neural unit
 * (DENOISE_UNIT_NETWORK); a unit that refuses that one gives 1001. Our network has only seen simulated noise.
 *
 * A handle serves one caller at a time, and handles wait for one another. Every call answers with a status:
 * 0 done, 1 nothing to do, 2 bad argument, 3 unsupported pixel format, 4 out of memory or another failure inside,
 * 5 the handle isn't set up for this call, 6 cancelled by the caller, 1001 the denoise network couldn't be set up,
 * 8193 a thread couldn't be started. The log says what was wrong with a burst.
 */
#ifndef NORVALE_VRL_H
#define NORVALE_VRL_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#define NOR_VRL_API __attribute__((visibility("default")))

enum { VRL_MAX_FRAMES = 20, VRL_LSC_CELLS = 1024 };

/* An image of up to four planes. Pixel (x, y) of plane p: pu8Plane[p] + y * i32Pitch[p] + x * bytes per pixel.
 *
 * Bayer frames use plane 0, a 16-bit word for each sample with the value in its low bits. Their format is
 * 3337 (10 bits), 3345 (12 bits) or 3393 (14 bits), plus 0 for RGGB, 1 for GRBG, 2 for GBRG, 3 for BGGR. */
typedef struct KVIMOFFSCREEN {
    uint32_t u32PixelArrayFormat;
    int32_t i32Width;
    int32_t i32Height;
    uint8_t* pu8Plane[4];
    int32_t i32Pitch[4]; /* bytes from row to row; 0: rows follow one another without a gap */
} KVIMOFFSCREEN;

/* right and bottom lie just outside. */
typedef struct __tag_rect {
    int32_t left, top, right, bottom;
} __tag_rect;

/* The frames of a burst, or, with image 0 alone, the output. */
typedef struct VrlInputImages {
    uint32_t camera_state; /* for debug files only */
    int32_t frame_index; /* the frame that this call adds */
    int32_t frame_count; /* 1 .. 20 */
    KVIMOFFSCREEN images[VRL_MAX_FRAMES];
    float ev[VRL_MAX_FRAMES]; /* a label: the exposures follow from shutter and gains */
    int32_t frame_flag[VRL_MAX_FRAMES]; /* not used */
} VrlInputImages;

/* How one frame was taken. */
typedef struct VrlInputInfo {
    int32_t reserved[21];
    int32_t reserved_b[4];
    int32_t blackLevel[4]; /* order: R, Gr, Gb, B; 0 stands for the usual level of the bit depth */
    float channelGain[4];  /* white balance of each site of the 2 x 2 cell, row by row, relative to green: that is 1 */
    float shutter;         /* in any unit. The exposure is shutter * sensorGain * ispGain */
    float sensorGain;      /* in the samples already */
    float ispGain;         /* digital, not in the samples yet */
    int32_t luxIndex;      /* higher in the dark */
    int32_t expIndex;      /* for debug files only */
    float adrc_gain;       /* 1: none. With the other two gains it picks the tuning */
    /* Lens shading: that of frame 0 is the burst's. Without any, the table begins with a gain below 0.1. */
    int64_t bEnableLSC; /* 1: a burst needs it */
    int32_t nLscChannelLength[4]; /* for debug files only */
    float flscTable[4][VRL_LSC_CELLS]; /* 17 x 17 gains, row by row, for each of R, Gr, Gb, B. Gb takes those of Gr */
} VrlInputInfo;

/* In px of the frames. The first four count, but none when one of them reaches beyond the frame. */
typedef struct VrlFaceInput {
    int32_t count;
    __tag_rect* rects;
    /* Of all faces: how far a frame has to be turned clockwise for them to stand upright. 0, 90, 180 or 270 degrees,
     * or the codes 1, 2, 4 and 8 for the same. Any other angle but 360, such as 45, ends the run with status 2. */
    int32_t rotation;
} VrlFaceInput;

/* Look of the result. Without a block, or without the magic word in it, the library picks its own by gain. Zeros behind
 * the magic word aren't that: they bring back all the noise in brightness that the network took out. */
typedef struct VrlTuningBlock {
    uint32_t magic; /* VRL_TUNING_MAGIC */
    int32_t reserved[2];
    int32_t bright_ness;           /* -100 .. 100, 0: none, like the next four. Above 10 it lifts highlights alone */
    int32_t curve_shadow;          /* darkens highlights */
    int32_t curve_mid;             /* lifts mid tones */
    int32_t curve_highlight;       /* below 0 darkens highlights, above 0 only undoes an automatic darkening */
    int32_t curve_contrast;
    int32_t tone_contrast;         /* 0 .. 100, of the lifted shadows: 50 undoes a usual lift in the darkest */
    int32_t tone_length;           /* how far shadows are lifted: 0 not at all, 9 usual, 50 the darkest 3.8 times */
    int32_t ai_intensity;          /* 0 .. 100: how much of the denoising stays */
    int32_t ai_portrait_intensity; /* the same for people */
    int32_t sharpness;             /* 0 .. 107; 0: none */
    int32_t fEVBase;               /* not used */
    int32_t lPortraitBright;       /* 0 .. 100: how far people are brightened */
} VrlTuningBlock;
#define VRL_TUNING_MAGIC 0xACFA0000u

typedef struct LibVersion {
    int64_t product, major, minor, build;
    const char* version;
    const char* build_date;
    const char* notice;
} LibVersion;

typedef struct VrlContext VrlContext;

/* Asked between the stages of a run, as (0, NULL, user_data): 0 goes on, 6 cancels.
 * Any other answer ends the run too if it keeps coming, and becomes its status.
 * It may be called from a worker thread as well as from the caller's own, and must not call the library.
 *
 * user_data isn't opaque: with a callback it must be null or point to at least 24 bytes. When the third pointer-sized
 * word there isn't null, the library replaces it by a pointer to an int32_t: the index of the reference frame, the one
 * that the result is aligned with. It is there as long as the handle. */
typedef int (*VrlCancelCallback)(int32_t progress, void* reserved, void* user_data);

/* The camera mode is 1 or above. Some phones have a number of their own, with a tuning for their sensor.
 * Release the handle even when the status isn't 0.
 *
 * Where width * height is a multiple of 2048 but the width none of 64, as in 4080 x 3072, sensors deliver 8 rows more
 * than the picture has: the last 8 rows of frames aren't read, and those of the output aren't written. */
NOR_VRL_API int NOR_VRL_Init(VrlContext** handle, int32_t camera_mode, int32_t width, int32_t height);
NOR_VRL_API int NOR_VRL_PreProcess(VrlContext* context);
NOR_VRL_API int NOR_VRL_AddOneInputInfo(VrlContext* context, const VrlInputInfo* info, const VrlInputImages* images);
/* faces, tuning and cancel_callback may be null. Image 0 of the output says where the result goes. crop receives the
 * part of it that all exposures show. Unless the status is 0 it receives all of it, and the output may be unfinished.
 * scene_mode is for debug files only. */
NOR_VRL_API int NOR_VRL_Process(VrlContext* context, const VrlFaceInput* faces, VrlInputImages* output,
                                const VrlTuningBlock* tuning, int32_t scene_mode, __tag_rect* crop,
                                VrlCancelCallback cancel_callback, void* cancel_user_data);
/* Corrects image 0. Before NOR_VRL_PreProcess a black level of 0 means 0, afterwards the usual one. */
NOR_VRL_API int NOR_VRL_CorrectImage(VrlContext* context, const VrlInputInfo* info, VrlInputImages* images);
NOR_VRL_API int NOR_VRL_PostProcess(VrlContext* context);
NOR_VRL_API int NOR_VRL_Uninit(VrlContext** handle);
NOR_VRL_API const LibVersion* NOR_VRL_GetVersion(void);

#ifdef __cplusplus
}
#endif
#endif
