// The camera operators pixel by pixel, from planes at full size. The truth for the fast ones, to the bit.
#pragma once
#include "frame.h"

Plain plain_colours(const Plain& yuv, ChannelOrder order = ChannelOrder::rgb, DataType type = DataType::u8);
Plain plain_yuv(const Plain& colours, ChannelOrder order = ChannelOrder::rgb, DataType type = DataType::u8);

Plain plain_resize(const Frame& frame, ImageWindow window, Extent size, const CropOptions& options);
Plain plain_warp(const Frame& frame, const TurnedWindow& window, Extent size, Wanted wanted, ChannelOrder order);
