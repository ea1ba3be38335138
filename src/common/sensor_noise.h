// How much noise the sensor makes: the variance of a sample is noise_by_light × its level + noise_at_black, on a scale
// of 10 bits.
//
//     const float variance = noise_by_light(iso) * level + noise_at_black(iso);
//
// ISO counts 100 × sensor gain × ISP gain. The numbers are those of a sensor that holds some 18,600 electrons at
// ISO 100. Another one gets its own here, but only brivex/ and raw_mf/ read them: most bursts are merged without. All
// else goes by the gain, each rule in its own unit, and wants a look as well:
//
//     what                                        where
//     merges: multiples of the variance           dkr/merge/run_brivex.cpp, run_raw_mf.cpp
//             expected noise, differences, grain  dkr/tuning.cpp: config_sn_param, tunings
//             support and thresholds of tiles     burst/merge_tiles.cpp, dkr/merge/mfdenoise.cpp
//     ghosts: what passes for motion              dkr/deghost/deghost.cpp: calc_ghost_threshold
//     dark frames: on several layers              isp/nlm_denoise.cpp: noise_of_run
//                  by wavelets, and quickly       dkr/fusion/: shared_steps.cpp and both fusions
//     denoise network: what it has learnt from    tools/denoise/sensor.py
//     tests: the sensor that they shoot with      tests/support/night_burst.cpp: full_well, read_noise
//     all of them, in some camera modes           dkr/camera_mode.h
#pragma once

constexpr float noise_by_light(double iso) { return float(iso * 0.0005 + 0.0050057); }
constexpr float noise_at_black(double iso) { return float(iso * 0.000394 + iso * iso * 7.06e-7 + 0.225); }
// For tile matching by MF_Impl, which merges more in the dark.
constexpr float raised_noise_at_black(double iso) { return float(iso * 0.00044 + iso * 7.6e-7 * iso + 1.225); }
