// Takes frames, gives back samples, and keeps what the index needs to know of them. A call that
// fails leaves nothing behind: its output is not part of the film.
#include <algorithm>
#include <array>
#include <new>
#include <optional>
#include <tuple>
#include <type_traits>

#include "pack/mp4/index.h"
#include "pack/mp4/segment.h"
#include "pack/mp4_muxer.h"
#include "pack/start_code.h"

namespace dsp {
namespace {

// Turns single frames into the samples of an MP4 file and builds the index from tables kept for
// each track. A frame enters through process, which splits it into units, or with its units ready
// through processUnits; addSample then writes the bytes and enters them into the tables last.
// buildIndex hands the tables to the index writer, and in fragmented modes endSegment closes a
// segment. Sample offsets come from position_, the count of bytes so far, so each output has to
// reach the file in the order of the calls. The plain functions at the end check pointers and turn
// a lack of memory into a status.
constexpr u32 ftypLength = 28;

using Bytes = std::span<const u8>;

// Lives in memory that the caller provides, but its tables and parameter sets are vectors on the
// heap, so the destructor has to run before that memory is used for something else.
class Mp4Muxer {
public:
    u32 initialize(MP4MUX_PARAM &param);
    u32 changeStream(const MP4MUX_STREAM_INFO &stream);
    u32 process(MP4MUX_PROC_PARAM &call);
    u32 processUnits(MP4MUX_PROC_PARAM &call, std::span<const Bytes> units);
    u32 buildIndex(MP4MUX_INDEX_PARAM &index);
    u32 setFragments(MP4MUX_FMP4_PARA &para);
    u32 endSegment(MP4MUX_SEGMENT_PARAM &param, const MP4MUX_PROC_PARAM *next);

private:
    // Relies on the order of the modes: the fragmented ones come last.
    bool isFragmented() const { return mode_ >= MP4MUX_MODE_FMP4; }
    bool isReserved() const { return mode_ == MP4MUX_MODE_PREINDEX && reserve_; }
    bool isFlush(const MP4MUX_PROC_PARAM &call) const
    {
        // With another cut mode the flag makes no flush, and the call is taken as a frame.
        return isFragmented() && call.segment && call.segment->flush &&
               segment_.cutMode == MP4MUX_CUT_KEY_FRAMES;
    }
    u32 addSample(Mp4Track &track, MP4MUX_PROC_PARAM &call, std::span<const Bytes> units);
    u32 fillReserve(BoxWriter &out, MP4MUX_INDEX_PARAM &index) const;
    u32 indexEstimate() const;
    void reset();

    u32 mode_;
    u32 reserve_;  // bytes at the file's start for the index
    u32 userData_; // in them
    std::array<Mp4Track, MP4_TRACK_KINDS> tracks_;
    Mp4Segment segment_;
    bool hasBegun_;            // the file has
    u64 position_;             // in the file; without boxes around the samples, in these
    // Views into the caller's data, valid for one call. As a member the vector keeps its memory
    // for the next frame.
    std::vector<Bytes> units_; // of the current frame
};

// --- Frames ------------------------------------------------------------------------------------

/** The first NAL unit of the data, with its start code. */
Bytes find_nalu_by_startcode(Bytes data)
{
    const u32 head = startCodeLength(data);
    // Returned whole, so that the loop in process uses up the data and ends.
    if (data.size() <= head)
        return data;
    // A start code at the very end begins nothing.
    const Bytes body = data.subspan(head, data.size() - head - 1);
    const u8 *next = findStartCode(body);
    if (next == body.data() + body.size())
        return data;
    // A zero in front belongs to the next unit's longer start code: from 00 00 00 01 65 AA 00 00
    // 00 01 41 the first six bytes come back. The search began behind the data's own start code,
    // so next[-1] still lies within the data.
    const bool hasFourBytes = next[-1] == 0;
    return data.first(next - data.data() - hasFourBytes);
}

/** Keeps the frame's parameter sets for the index. */
u32 keepParameterSets(Mp4Track &track, std::span<const Bytes> units, bool &hasPicture)
{
    hasPicture = false;
    for (Bytes unit : units) {
        const u32 head = startCodeLength(unit);
        // A unit needs a start code and something behind it; otherwise the call ends before a
        // sample is written.
        if (head == 0 || unit.size() == head)
            return MP4MUX_ERR_STREAM;
        bool isParameterSet;
        if (u32 status = keepParameterSet(track, unit.subspan(head), isParameterSet))
            return status;
        // One unit that is no parameter set is enough to make a sample of the call.
        hasPicture |= !isParameterSet;
    }
    return MP4MUX_OK;
}

/** Each unit has its length in place of its start code. */
void writeUnits(BoxWriter &out, const Mp4Track &track, std::span<const Bytes> units)
{
    auto writeUnit = [&](Bytes unit) {
        // Four bytes of length, as the configuration records in the index promise.
        out.word(static_cast<u32>(unit.size()));
        out.copy(unit);
    };
    // Sets that came without a picture have no sample of their own, so they go in front of the
    // next picture, taken from the track's copies.
    if (track.hasNewSets)
        for (const std::vector<u8> *set : {&track.vps, &track.sps, &track.pps})
            if (!set->empty())
                writeUnit(*set);
    for (Bytes unit : units)
        writeUnit(unit.subspan(startCodeLength(unit)));
}

/** What a key frame has before its picture belongs into the index, not into the sample. */
u32 process_mpeg4(BoxWriter &out, Mp4Track &track, const MP4MUX_PROC_PARAM &call, Bytes frame)
{
    constexpr u8 pictureStart[] = {0, 0, 1, 0xB6};
    constexpr i32 configRoom = 255;
    if (call.key_frame) {
        if (frame.size() < sizeof(pictureStart))
            return MP4MUX_ERR_STREAM;
        const auto picture = std::ranges::search(frame, pictureStart).begin();
        // With 30 bytes in front of the picture, these become the configuration and the sample
        // begins at byte 30. A key frame without a picture start goes out whole, and the earlier
        // configuration stays.
        if (picture != frame.end()) {
            if (picture - frame.begin() > configRoom)
                return MP4MUX_ERR_SPACE;
            track.config.assign(frame.begin(), picture);
            frame = {picture, frame.end()};
        }
    }
    out.copy(frame);
    return MP4MUX_OK;
}

/** Writes the frame's sample as the film holds it. */
u32 writeSample(BoxWriter &out, Mp4Track &track, const MP4MUX_PROC_PARAM &call,
                std::span<const Bytes> units)
{
    // Only codecs with NAL units use more than the first unit.
    if (track.codec->video) {
        writeUnits(out, track, units);
        return MP4MUX_OK;
    }
    if (track.codec->kind == MP4_VIDEO)
        return process_mpeg4(out, track, call, units[0]);
    if (track.codec->kind == MP4_TEXT) {
        // The length in front of a text has 16 bits.
        if (units[0].size() > 0xFFFF)
            return MP4MUX_ERR_STREAM;
        out.half(static_cast<u32>(units[0].size()));
    }
    out.copy(units[0]);
    return MP4MUX_OK;
}

u32 Mp4Muxer::addSample(Mp4Track &track, MP4MUX_PROC_PARAM &call, std::span<const Bytes> units)
{
    BoxWriter out(call.out_buf, call.out_size);
    u32 head = 0; // what is not counted
    if (!hasBegun_ && mode_ == MP4MUX_MODE_NORMAL)
        build_ftyp_box(out);
    // The first frame brings the whole room as zeros, to be filled by fillReserve later. position_
    // leaves it out.
    if (!hasBegun_ && isReserved())
        out.zeros(head = reserve_);

    std::optional<Box> mdat;
    // In this mode each call makes an mdat box of its own; the optional allows closing it before
    // the function ends.
    if (mode_ == MP4MUX_MODE_NORMAL)
        mdat.emplace(out, "mdat");
    const u32 pauseStart = out.length();
    const u32 pauseFrames = missingFrames(track, call.time_stamp);
    // A pause of any length costs the bytes of one silent frame: fillPause gets the number of
    // missing frames, but only this one place. The size is that of the track's first sample.
    if (pauseFrames)
        out.fill(track.codec->silence, track.samples.sizes[0]);
    const u32 start = out.length();
    if (u32 status = writeSample(out, track, call, units))
        return status;
    mdat.reset();
    const u32 size = out.length() - start;
    // One check serves all the writes above, before the sample enters any table.
    if (!out.isWhole())
        return MP4MUX_ERR_SPACE;
    if (track.codec->isG711 && track.samples.count() && size != track.samples.sizes[0])
        return MP4MUX_ERR_STREAM; // the tables have room for one size

    if (pauseFrames)
        fillPause(track.samples, pauseFrames, position_ + pauseStart - head);
    // Offsets leave out the reserved room, because buildIndex adds it as dataStart. With 4096
    // bytes reserved the first sample has 0 + 4096 - 4096 = 0. In normal mode it has 28 + 8 = 36,
    // counted from the file's start.
    if (isFragmented())
        fill_dash_trun_box(track, call, size);
    else
        fill_iso_base_mp4_index(track, call, size, position_ + start - head);
    // Cleared only now, so that after a failed call the sets still go out with the next picture.
    track.hasNewSets = false;
    hasBegun_ = true;
    position_ += out.length() - head;
    call.out_len = out.length();
    if (mode_ == MP4MUX_MODE_NORMAL) {
        // The stretch begins behind the file type and covers all mdat boxes so far, heads
        // included.
        call.mdat_start = ftypLength;
        call.mdat_len = static_cast<u32>(position_) - ftypLength;
    }
    // By now the sample is written and counted, so this status does not take it back; it says that
    // the index may outgrow its room.
    return reserve_ && reserve_ < indexEstimate() ? MP4MUX_ERR_RESERVE_FULL : MP4MUX_OK;
}

u32 Mp4Muxer::processUnits(MP4MUX_PROC_PARAM &call, std::span<const Bytes> units)
{
    call.out_len = 0;
    // Comes before the check of the buffer, because a flush brings no frame and writes no sample.
    if (isFlush(call))
        return endSegment(*call.segment, &call); // only the call's time counts
    if (!call.out_buf || (isFragmented() && !call.segment))
        return MP4MUX_ERR_ARGUMENT;
    if (call.frame_type > MP4MUX_FRAME_TEXT)
        return MP4MUX_ERR_UNSUPPORTED;
    constexpr u32 lastVideoType = PACK_FRAME_KEY;
    // Types up to PACK_FRAME_KEY are video and give 0; each type above it gives the next track.
    Mp4Track &track = tracks_[std::max(call.frame_type, lastVideoType) - lastVideoType];
    // Frames for a track that was not set up are passed over without an error, and out_len stays
    // 0.
    if (track.id == 0 || units.empty())
        return MP4MUX_OK;

    if (track.codec->video) {
        bool hasPicture;
        if (u32 status = keepParameterSets(track, units, hasPicture))
            return status;
        if (!hasPicture) { // alone they are no sample
            track.hasNewSets = true;
            return MP4MUX_OK;
        }
    }
    // Runs for video only, and before the sample is entered.
    if (isFragmented() && track.codec->kind == MP4_VIDEO)
        if (u32 status = beginSegmentFrame(segment_, tracks_, call))
            return status;
    return addSample(track, call, units);
}

u32 Mp4Muxer::process(MP4MUX_PROC_PARAM &call)
{
    call.out_len = 0;
    if (!call.data)
        return isFlush(call) ? processUnits(call, {}) : MP4MUX_ERR_ARGUMENT;
    const Mp4Codec *codec = tracks_[MP4_VIDEO].codec;
    const bool hasUnits = call.frame_type < PACK_FRAME_AUDIO && codec && codec->video;
    Bytes data(call.data, call.data_len);
    units_.clear();
    // Runs at least once, so empty data still make one unit. With no unit at all processUnits
    // would report success.
    do {
        units_.push_back(hasUnits ? find_nalu_by_startcode(data) : data);
        data = data.subspan(units_.back().size());
    } while (!data.empty());
    return processUnits(call, units_);
}

// --- The index ---------------------------------------------------------------------------------

/** Enough for the index of the samples so far, as long as the file has its room in front. */
u32 Mp4Muxer::indexEstimate() const
{
    u32 length = 1800 + 48; // all that does not grow
    for (const Mp4Track &track : tracks_) {
        const Mp4Samples &samples = track.samples;
        // Follows the tables in writeSampleTable, and one that grows there has to be counted here
        // as well. A single video track with 1000 samples of one size, 40 key frames, one run of
        // times and no showings gives 1848 + 8000 + 160 + 8 = 10016.
        length += 8 * (samples.offsets.size() + samples.showings.size()) + 4 * samples.keys.size();
        if (samples.isUneven)
            length += 4 * samples.sizes.size();
        if (track.codec && !track.codec->isG711)
            length += 8 * samples.times.size();
    }
    return length;
}

/** Fills the room that the file has for the index, up to the first sample. */
u32 Mp4Muxer::fillReserve(BoxWriter &out, MP4MUX_INDEX_PARAM &index) const
{
    const u32 headLength = mdatHeadLength(position_);
    {
        // Players pass over a skip box, so the unused room can lie in it. Both boxes close at the
        // brace below and take the padding into their lengths.
        Box skip(out, "skip");
        Box udta(out, "udta");
        for (u32 i = 0; i < 3; i++)
            out.word(userData_);
        // Everything in front of the padding. When the room is too small, the caller can see from
        // it what the index takes.
        index.len = out.length();
        if (reserve_ < index.len + headLength)
            return MP4MUX_ERR_RESERVE;
        index.mdat_hdr_len = headLength;
        // Makes the head of mdat end exactly at reserve_, where the samples begin: 4096 - 3000 - 8
        // leaves 1088.
        index.pad_len = reserve_ - index.len - headLength;
        out.zeros(index.pad_len);
    }
    build_mdat_box(out, position_);
    if (out.isWhole())
        return MP4MUX_OK;
    index.len = out.length();
    return MP4MUX_ERR_SPACE;
}

u32 Mp4Muxer::buildIndex(MP4MUX_INDEX_PARAM &index)
{
    index.len = 0;
    if (!index.buf)
        return MP4MUX_ERR_ARGUMENT;
    // With reserved room the index can be written repeatedly while the recording goes on, and only
    // the final one gives the last sample a duration. Without it, each index counts as complete.
    Mp4Movie movie = {.tracks = tracks_,
                      .isFragmented = isFragmented(),
                      .isComplete = !isReserved() || index.final,
                      .dataStart = 0};
    auto write = [&](BoxWriter &out) {
        // In normal mode the first sample has already brought the file type.
        if (mode_ != MP4MUX_MODE_NORMAL)
            build_ftyp_box(out);
        build_moov_box(out, movie);
    };
    if (mode_ == MP4MUX_MODE_PREINDEX) {
        // The offsets depend on the length of the index itself, so it is measured first. That
        // dataStart is still 0 does not matter, because an offset takes 64 bits whatever its
        // value.
        BoxWriter measure;
        write(measure);
        movie.dataStart = isReserved() ? reserve_ : measure.length() + mdatHeadLength(position_);
    }
    BoxWriter out(index.buf, index.size);
    write(out);
    if (isReserved())
        return fillReserve(out, index);
    if (mode_ == MP4MUX_MODE_PREINDEX)
        build_mdat_box(out, position_);
    // Set before the check, while the tables are dropped only behind it: after a buffer that was
    // too small the call can be repeated with a larger one.
    index.len = out.length();
    if (!out.isWhole())
        return MP4MUX_ERR_SPACE;
    // With a reserve or with fragments the tables stay, since the film can go on after its index.
    if (!isFragmented() && reserve_ == 0)
        reset();
    return MP4MUX_OK;
}

/** The next frame begins a new file. */
void Mp4Muxer::reset()
{
    // Ids, codecs and parameter sets stay, so the next file needs no new description.
    for (Mp4Track &track : tracks_)
        track.samples = {};
    position_ = 0;
    hasBegun_ = false;
}

// --- The stream --------------------------------------------------------------------------------

u32 Mp4Muxer::initialize(MP4MUX_PARAM &param)
{
    constexpr u32 smallestReserve = 2048;
    constexpr u32 largestReserve = 16 * 1024 * 1024;
    mode_ = param.mode;
    reserve_ = param.index_reserve;
    userData_ = param.udta_word;
    if (mode_ > MP4MUX_MODE_DASH)
        return MP4MUX_ERR_UNSUPPORTED;
    // 0 means no reserve; anything else has to lie between 2 KiB and 16 MiB.
    if (reserve_ && (reserve_ < smallestReserve || reserve_ > largestReserve))
        return MP4MUX_ERR_RESERVE;
    // A preset only; setFragments can replace it.
    if (mode_ == MP4MUX_MODE_DASH)
        segment_ = {.hasIndex = true, .cutMode = MP4MUX_CUT_KEY_FRAMES};

    u32 lastId = 0;
    for (u32 kind = 0; kind < MP4_TRACK_KINDS; kind++) {
        if (!(param.stream.trackFlags & 1 << kind))
            continue;
        if (isFragmented() && kind >= MP4_PRIVATE)
            return MP4MUX_ERR_UNSUPPORTED;
        // Counts just the tracks that are present: video and text alone get 1 and 2. The index
        // relies on ids that rise with the kind.
        tracks_[kind].id = ++lastId;
        if (u32 status = describeTrack(tracks_[kind], Mp4TrackKind(kind), param.stream))
            return status;
    }
    return lastId ? MP4MUX_OK : MP4MUX_ERR_ARGUMENT;
}

u32 Mp4Muxer::changeStream(const MP4MUX_STREAM_INFO &stream)
{
    for (u32 kind = 0; kind < MP4_TRACK_KINDS; kind++) {
        Mp4Track &track = tracks_[kind];
        if (track.id == 0)
            continue;
        // Described apart from the live track, so that a refused description leaves that one as it
        // was.
        Mp4Track changed = {.id = track.id};
        if (u32 status = describeTrack(changed, Mp4TrackKind(kind), stream))
            return status;
        auto description = [](const Mp4Track &each) {
            return std::tie(each.codec, each.timescale, each.width, each.height, each.channels);
        };
        // An equal description keeps the track with its parameter sets, even in the middle of a
        // file.
        if (description(changed) == description(track))
            continue;
        // The index has one sample entry for each track, so samples already counted fix the
        // format.
        if (track.samples.count())
            return MP4MUX_ERR_UNSUPPORTED;
        track = std::move(changed);
    }
    return MP4MUX_OK;
}

// --- Segments ----------------------------------------------------------------------------------

u32 Mp4Muxer::setFragments(MP4MUX_FMP4_PARA &para)
{
    segment_.hasIndex = para.segment_index;
    segment_.cutMode = para.cut_mode;
    return MP4MUX_OK;
}

u32 Mp4Muxer::endSegment(MP4MUX_SEGMENT_PARAM &param, const MP4MUX_PROC_PARAM *next)
{
    param.len = 0;
    // A file without fragments has no segments; that is a success with a length of 0.
    if (!isFragmented())
        return MP4MUX_OK;
    if (tracks_[MP4_VIDEO].id == 0)
        return MP4MUX_ERR_INTERNAL;
    return build_dash_index(segment_, tracks_, param, next);
}

/** Calls the instance behind a handle. When memory has run out, that is a lack of room, too. */
template <typename Record, typename... More>
u32 callMuxer(u32 (Mp4Muxer::*function)(Record &, More...), void *handle, Record *record,
              std::type_identity_t<More>... more)
{
    if (!handle || !record)
        return MP4MUX_ERR_ARGUMENT;
    // The vectors can throw while they grow, and the plain functions answer with a status only.
    try {
        // The further arguments take their types from the method alone, which lets a bare nullptr
        // pass as a pointer.
        return (static_cast<Mp4Muxer *>(handle)->*function)(*record, more...);
    } catch (const std::bad_alloc &) {
        return MP4MUX_ERR_SPACE;
    }
}

} // namespace
} // namespace dsp

using dsp::callMuxer;
using dsp::Mp4Muxer;

u32 MP4MUX_GetMemSize(MP4MUX_PARAM *param)
{
    if (!param)
        return MP4MUX_ERR_ARGUMENT;
    // The object alone; what its tables need comes from the heap.
    param->mem_size = sizeof(Mp4Muxer);
    return MP4MUX_OK;
}

u32 MP4MUX_Create(MP4MUX_PARAM *param, void **handle)
{
    // The memory has to be aligned for the class. The empty parentheses in the new expression
    // below zero the members, and position_ and hasBegun_ get their first values in no other way.
    if (!param || !param->mem || param->mem_size < sizeof(Mp4Muxer) || !handle)
        return MP4MUX_ERR_ARGUMENT;
    *handle = new (param->mem) Mp4Muxer();
    const u32 status = callMuxer(&Mp4Muxer::initialize, *handle, param);
    if (status != MP4MUX_OK) {
        // An instance that could not be set up is ended at once, and the null handle keeps the
        // caller from using it.
        MP4MUX_Detroy(*handle);
        *handle = nullptr;
    }
    return status;
}

u32 MP4MUX_Process(void *handle, MP4MUX_PROC_PARAM *call)
{
    return callMuxer(&Mp4Muxer::process, handle, call);
}

u32 dsp::processMp4Units(void *handle, MP4MUX_PROC_PARAM &call,
                         std::span<const std::span<const u8>> units)
{
    // Skips the splitting in process, but NAL units still need their start codes in front.
    return callMuxer(&Mp4Muxer::processUnits, handle, &call, units);
}

u32 dsp::changeMp4Stream(void *handle, const MP4MUX_STREAM_INFO &stream)
{
    return callMuxer(&Mp4Muxer::changeStream, handle, &stream);
}

u32 MP4MUX_BuildIndex(void *handle, MP4MUX_INDEX_PARAM *index)
{
    return callMuxer(&Mp4Muxer::buildIndex, handle, index);
}

u32 MP4MUX_SetFMP4Para(void *handle, MP4MUX_FMP4_PARA *para)
{
    return callMuxer(&Mp4Muxer::setFragments, handle, para);
}

u32 MP4MUX_BuildSegmentIndex(void *handle, MP4MUX_SEGMENT_PARAM *segment)
{
    return callMuxer(&Mp4Muxer::endSegment, handle, segment, nullptr);
}

u32 MP4MUX_Detroy(void *handle)
{
    if (!handle)
        return MP4MUX_ERR_ARGUMENT;
    // Gives back what the vectors hold; the memory behind the handle stays the caller's.
    static_cast<Mp4Muxer *>(handle)->~Mp4Muxer();
    return MP4MUX_OK;
}
