// The private stream descriptors: tag, length of the rest, fields, filled up to whole words.
#include "pack/descriptor.h"

#include "pack/byte_writer.h"

namespace dsp {
namespace {

ByteWriter beginDescriptor(u8 *out, u32 tag, u32 size)
{
    ByteWriter writer(out);
    writer.byte(tag);
    writer.byte(size - 2);
    return writer;
}

} // namespace

u32 streamFormatVersion(const PACK_VIDEO_INFO &video, bool isExtended)
{
    if (isExtended)
        return formatVersionExtended;
    return video.uiAttrK == 1 || video.uiAttrK == 2 ? formatVersionAttrK : formatVersion;
}

u32 fill_basic_descriptor(u8 *out, const PACK_TIME &time, u32 encryptType, u32 companyCode,
                          u32 value8, u32 version)
{
    ByteWriter writer = beginDescriptor(out, 0x40, basicDescriptorSize);
    writer.half(companyCode);
    writer.half(version);
    writer.bits(8, time.year - 2000);
    writer.bits(4, time.month);
    writer.bits(5, time.day);
    writer.bits(5, time.hour);
    writer.bits(6, time.minute);
    writer.bits(6, time.second);
    writer.bits(1, 1);
    writer.bits(10, time.millisecond);
    writer.bits(3, encryptType);
    writer.byte(value8);
    writer.fill(0xFF, 3);
    return writer.length();
}

u32 fill_device_descriptor(u8 *out, const u8 deviceId[16])
{
    ByteWriter writer = beginDescriptor(out, 0x41, deviceDescriptorSize);
    writer.half(packCompanyCode);
    writer.copy(deviceId, 16);
    return writer.length();
}

u32 fill_video_descriptor(u8 *out, const PACK_VIDEO_INFO &video)
{
    ByteWriter writer = beginDescriptor(out, 0x42, videoDescriptorSize);
    writer.half(video.uiVideoId);
    writer.bits(7, video.uiYear - 2000);
    writer.bits(4, video.uiMonth);
    writer.bits(5, video.uiDay);
    writer.half(video.uiWidth);
    writer.half(video.uiHeight);
    writer.bits(1, video.uiAttrA);
    writer.bits(2, video.uiAttrB);
    writer.bits(1, video.uiAttrC);
    writer.bits(1, video.uiAttrD);
    writer.bits(3, video.uiAttrE);
    writer.bits(3, video.uiAttrG);
    writer.bits(1, video.uiAttrH);
    writer.bits(2, video.uiAttrI);
    writer.bits(2, video.uiAttrJ);
    writer.bits(2, video.uiAttrK);
    writer.bits(6, 0x3F);
    writer.bits(23, video.uiFrameTicks);
    writer.bits(1, video.uiAttrF);
    return writer.length();
}

u32 fill_audio_descriptor(u8 *out, const PACK_AUDIO_INFO &audio, u32 mode)
{
    ByteWriter writer = beginDescriptor(out, 0x43, audioDescriptorSize);
    writer.half(audio.uiAudioId);
    writer.bits(7, 1);
    writer.bits(1, audio.uiAudioAttr);
    writer.bits(22, audio.uiSampleRate);
    writer.bits(2, 3);
    writer.bits(22, audio.uiAudioValue);
    writer.bits(2, mode == 1 ? 1 : 3);
    writer.byte(0xFF);
    return writer.length();
}

u32 fill_video_clip_descriptor(u8 *out, const PACK_VIDEO_INFO &video)
{
    ByteWriter writer = beginDescriptor(out, 0x44, clipDescriptorSize);
    writer.half(video.uiClipX);
    writer.half(0x8000 | video.uiClipY);
    writer.half(video.uiClipWidth);
    writer.half(video.uiClipHeight);
    writer.fill(0xFF, 2);
    return writer.length();
}

u32 fill_stream_descriptor(u8 *out, u32 videoStreamType, u32 audioStreamType, u32 frameNumber)
{
    ByteWriter writer = beginDescriptor(out, 0x45, streamDescriptorSize);
    writer.byte(videoStreamType);
    writer.byte(audioStreamType);
    writer.word(videoStreamType ? frameNumber : 0);
    writer.fill(0xFF, 4);
    return writer.length();
}

u32 fill_timing_hrd_descriptor(u8 *out, u32 frameRate, u32 width, u32 height)
{
    ByteWriter writer = beginDescriptor(out, 0x2A, timingDescriptorSize);
    writer.half(0x7FFF);
    writer.word(frameRate ? 90000 / (2 * frameRate) : 1800);
    writer.half(0x1FFE);
    writer.byte(width / 8);
    writer.byte(height / 8);
    return writer.length();
}

u32 fill_encrypt_descriptor(u8 *out, u8 a, u8 b, u8 c, u8 d)
{
    ByteWriter writer = beginDescriptor(out, 0x80, encryptDescriptorSize);
    writer.half(1);
    writer.byte(c);
    writer.byte(a << 4 | d);
    writer.byte(b);
    writer.byte(1);
    return writer.length();
}

} // namespace dsp
