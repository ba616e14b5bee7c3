// Finds face tiles in the pictures of a request and says about them what the engine says.
#include "board/neural/face_graphs.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <unordered_map>

#include "board/capture/face_tile.h"
#include "board/memory/clock.h"
#include "board/neural/face_model.h"
#include "soc/face_graphs.h"

namespace board {
namespace {

constexpr u32 onlyLargest = 0x1001;  // SOC_FACE_REQUEST::faces
constexpr u32 fromInfrared = 0x1001; // SOC_FACE_REQUEST::source

constexpr u32 visibleImage = 0;
constexpr u32 infraredImage = 2; // each is followed by the same at recognition size

constexpr float sure = 0.99F;

/** The faces of a picture, and the width in which eye distances count. */
struct Seen {
    std::vector<FoundFace> faces;
    u32 width = 0;
};

/** What a request shows: visible and infrared, or a picture and nothing. */
using Pictures = Seen[2];

// --- Looking -------------------------------------------------------------------------------------

Plane lumaOf(const SOC_REQUEST_IMAGE &image)
{
    // Without luma the plane is empty, with null data and a size of 0.
    if (!image.luma)
        return {};
    return {const_cast<u8 *>(image.luma), image.width, image.height, image.lumaStride, 1};
}

bool isInside(const NORM_RECT &region, const NORM_RECT &face)
{
    // The middle of the face decides. Left and top edges belong to the region, right and bottom
    // ones don't: a face with x 0.25 and w 0.5 has its middle at 0.5, so it is in a region from
    // 0.5 to 1 but not in one from 0 to 0.5.
    float x = face.x + face.w / 2 - region.x;
    float y = face.y + face.h / 2 - region.y;
    return x >= 0 && x < region.w && y >= 0 && y < region.h;
}

u32 eyeWidth(const SOC_FACE_REQUEST &request, u32 image)
{
    // The same view at recognition size, when it is there, sets the scale for eye distances;
    // otherwise the image itself does.
    const SOC_REQUEST_IMAGE &large = request.images[image + 1];
    return large.luma ? large.width : request.images[image].width;
}

Seen look(const SOC_FACE_REQUEST &request, u32 image, const Plane &luma)
{
    Seen seen = {findFaces(luma), eyeWidth(request, image)};
    auto &faces = seen.faces;
    const NORM_RECT &region = request.images[image].region;
    // A region without width or height means the whole picture. It is applied before the choice of
    // the largest, so a bigger face outside the region can't win.
    if (region.w > 0 && region.h > 0)
        std::erase_if(faces, [&](const FoundFace &face) { return !isInside(region, face.rect); });
    // The widest face counts as the largest; of equal ones the first is kept.
    if (request.faces == onlyLargest && faces.size() > 1)
        faces = {*std::ranges::max_element(faces, {}, [](auto &face) { return face.rect.w; })};
    // The functions that fill the results write one entry for each face without a check of their
    // own, so the limit must hold from here on.
    if (faces.size() > SOC_FACES_MAX)
        faces.resize(SOC_FACES_MAX);
    return seen;
}

/** Looks at the grey plane that the library's colour conversion makes; sees nothing if it fails. */
Seen lookAtConverted(Graph &graph, const SOC_FACE_REQUEST &request, Plane luma)
{
    // With the gaps between its lines: the conversion knows of none.
    const u32 pixels = luma.stride * luma.height;
    // Four planes of one byte for each pixel: three of colour, then the grey one.
    LentMemory planes(graph.memory, u64(pixels) * 4);
    SOC_FACE_IMAGE source = {};
    source.format = SOC_FACE_IMAGE_NV12;
    source.width = luma.stride;
    source.height = luma.height;
    source.virAddr = luma.data;
    // Both images have the same format and size fields; they differ just in their address.
    SOC_FACE_IMAGE converted = source;
    converted.virAddr = planes.address();
    auto convert = graph.get<SOC_FACE_CONVERSION>(SOC_NODE_COLOUR, KOJ_FACE_CFG_CB_YUV2RGB_FUNC);
    // The status is tested first, so the conversion is not called without its memory.
    if (planes.status() != 0 || convert(&source, &converted) != 0)
        return {};
    // With a stride of 640 and 360 lines the grey plane begins at 3 * 230400 = 691200. Width and
    // stride of `luma` stay as they were, so the gaps between the lines are still skipped.
    luma.data = planes.address() + 3 * pixels; // behind blue, green and red
    return look(request, visibleImage, luma);
}

/** The face that a request gives, or what its picture shows. */
Seen lookAtPicture(const SOC_FACE_REQUEST &request)
{
    const Plane luma = lumaOf(request.images[0]);
    // Without a given face the picture is searched, with region and limits as in look. A given one
    // is read at its rectangle alone, and if nothing is found there the list stays empty.
    if (!request.hasFace)
        return look(request, 0, luma);
    Seen seen = {{}, eyeWidth(request, 0)};
    if (auto face = findFaceAt(luma, request.face.rect))
        seen.faces = {*face};
    return seen;
}

// --- Following -----------------------------------------------------------------------------------

struct Track {
    u32 id;
    u64 look; // the last one that has seen the face
    u64 lookUs;
};

/** Follows faces by numbers: one that comes back after a second has another one. */
class Tracker {
public:
    // Must come before the finds of a look, which compare their tracks with this number and time.
    void beginLook(u64 beganUs)
    {
        look_++;
        lookUs_ = beganUs;
    }

    u32 find(u16 identity)
    {
        // A new identity starts with itself as its number and with the present look, so the test
        // below does not renumber it. A known one keeps its track. The keys are u16, which bounds
        // the map.
        const auto found = tracks_.try_emplace(identity, Track{identity, look_, lookUs_}).first;
        Track &track = found->second;
        // A face last seen in look 5 was missed if this is look 7, but not if it is look 6.
        const bool wasMissed = track.look + 1 < look_; // else the machine may only be busy
        // A face seen at 2.0 s, missed, and back at 3.5 s was away longer than 1 s and gets a new
        // number. Without a missed look it keeps its number for up to 10 s. The sum avoids a
        // difference that would wrap if a look that began earlier comes later.
        if (lookUs_ > track.lookUs + (wasMissed ? mostAwayUs : longestPauseUs))
            track.id = next_++;
        // From now on the face counts as seen in this look, so the same identity in the other
        // picture gets the same number.
        track.look = look_;
        track.lookUs = lookUs_;
        return track.id;
    }

private:
    static constexpr u64 mostAwayUs = 1'000'000;
    static constexpr u64 longestPauseUs = 10'000'000; // between two looks

    std::unordered_map<u16, Track> tracks_;
    u32 next_ = 0x10000; // above all identities
    u64 look_ = 0;
    u64 lookUs_ = 0;
};

// --- Results -------------------------------------------------------------------------------------

void setPoints(const NORM_RECT &rect, SAL_VideoPoint (&points)[5])
{
    // Parts of the rectangle's width and height. The first two points lie half a width apart,
    // which is the distance that addQuality gives. In a rectangle with x 0.2 and w 0.4 the first
    // point is at x 0.3.
    constexpr SAL_VideoPoint places[] = {
        {0.25F, 0.35F}, {0.75F, 0.35F}, {0.5F, 0.55F}, {0.33F, 0.8F}, {0.67F, 0.8F}};
    for (u32 i = 0; i < std::size(places); i++)
        points[i] = {rect.x + places[i].x * rect.w, rect.y + places[i].y * rect.h};
}

void addDetection(const Pictures &pictures, Output &output)
{
    auto &detection = output.add<SOC_FACE_DETECTION>(SOC_DATA_DETECTION);
    // The second picture is empty unless the request has an infrared one; its count is then 0.
    for (u32 p = 0; p < std::size(pictures); p++) {
        const auto &faces = pictures[p].faces;
        detection.count[p] = faces.size();
        for (u32 k = 0; k < faces.size(); k++)
            detection.pictures[p].faces[k].rect = faces[k].rect;
    }
}

void addTracking(const Pictures &pictures, u64 lookedUs, Output &output)
{
    // One tracker and one lock serve all calls, whichever graph they come from. The lock is held
    // for the whole look, so that looks don't mix.
    static std::mutex lock;
    static auto &tracker = *new Tracker; // threads outlive main
    std::lock_guard guard(lock);
    tracker.beginLook(lookedUs);
    auto &tracking = output.add<SOC_FACE_TRACKING>(SOC_DATA_TRACKING);
    for (u32 p = 0; p < std::size(pictures); p++) {
        for (u32 k = 0; k < pictures[p].faces.size(); k++) {
            // p and k run as in addDetection, so a number stands at the same place as the
            // rectangle of its face. No count is written here.
            tracking.faces[p][k].trackId = tracker.find(pictures[p].faces[k].identity);
            tracking.faces[p][k].score = sure;
        }
    }
}

void addLandmarks(const Pictures &pictures, Output &output)
{
    auto &landmarks = output.add<SOC_FACE_LANDMARKS>(SOC_DATA_LANDMARKS);
    for (u32 p = 0; p < std::size(pictures); p++) {
        const auto &faces = pictures[p].faces;
        landmarks.count[p] = faces.size();
        for (u32 k = 0; k < faces.size(); k++) {
            SOC_FACE_RECORD &record = landmarks.faces[p][k];
            record.valid = 1;
            record.rect = faces[k].rect;
            record.confidence = sure;
            record.pointCount = std::size(record.points);
            setPoints(record.rect, record.points);
        }
    }
}

void addQuality(const Pictures &pictures, Output &output)
{
    auto &qualities = output.add<SOC_FACE_QUALITIES>(SOC_DATA_QUALITY);
    for (u32 p = 0; p < std::size(pictures); p++) {
        const auto &faces = pictures[p].faces;
        qualities.count[p] = faces.size();
        for (u32 k = 0; k < faces.size(); k++) {
            SOC_FACE_QUALITY &quality = qualities.faces[p][k];
            // Half the face's width, in pixels of the width that eyeWidth chose: a face of 0.2 in
            // a width of 1080 gives 108.
            quality.eye_distance = faces[k].rect.w / 2 * pictures[p].width;
            for (float *value :
                 {&quality.landmark_confidence, &quality.color_confidence, &quality.clearity_score,
                  &quality.pose_confidence, &quality.frontal_score, &quality.visible_score,
                  &quality.face_score, &quality.detect_confidence})
                *value = sure;
        }
    }
}

void addAttributes(const Seen &picture, Output &output)
{
    auto &attributes = output.add<SOC_FACE_ATTRIBUTES>(SOC_DATA_ATTRIBUTES);
    attributes.count = picture.faces.size();
    for (u32 k = 0; k < picture.faces.size(); k++) {
        // This word is 1 for every face, masked or not; the word SOC_ATTRIBUTE_MASK is the one
        // that differs.
        attributes.faces[k].words[SOC_ATTRIBUTE_MASK_VALUE + 1] = 1;
        attributes.faces[k].words[SOC_ATTRIBUTE_MASK] = picture.faces[k].hasMask;
    }
}

void addLiveness(const Seen &picture, Output &output)
{
    auto &liveness = output.add<SOC_FACE_LIVENESS>(SOC_DATA_LIVENESS);
    liveness.count = picture.faces.size();
    for (u32 k = 0; k < picture.faces.size(); k++)
        liveness.faces[k].score = picture.faces[k].isLive;
}

/** The model of the first face; of length 0 without one. */
void addFeature(const Seen &picture, Output &output)
{
    // Added before the test for a face, so the library finds the record in the output even when
    // there is no model.
    auto &feature = output.add<SOC_FACE_FEATURE>(SOC_DATA_FEATURE);
    if (picture.faces.empty())
        return;
    FaceModel model = modelOf(picture.faces[0].identity);
    memcpy(feature.model, &model, sizeof(model));
    feature.length = sizeof(model);
}

void addSearch(Graph &graph, const Seen &picture, Output &output)
{
    auto &search = output.add<SOC_FACE_SEARCH_RESULT>(SOC_DATA_SEARCH);
    auto repo = graph.get<FACE_FEAT_REPO>(SOC_NODE_SEARCH, KOJ_FACE_CFG_FEAT_REPO);
    // Without a pool or a face the search record is still in the output, but no pool is entered in
    // it.
    if (!repo.pool || picture.faces.empty())
        return;
    // The pool belongs to the library, whose own lock is held while its slots are compared. The
    // match is kept by value, so the result is written after the unlock.
    pthread_mutex_lock(repo.lock);
    FaceMatch match = searchPool(modelOf(picture.faces[0].identity), repo.pool, repo.slots);
    pthread_mutex_unlock(repo.lock);
    search.poolNum = 1;
    search.pools[0].similarity = match.similarity;
    search.pools[0].slot = match.slot;
}

// --- Call-outs -----------------------------------------------------------------------------------

void fillPairing(const Seen &picture, const SOC_REQUEST_IMAGE &image, FACE_PROJ_IMAGE &side)
{
    side.width = image.width;
    side.height = image.height;
    side.faceNum = picture.faces.size();
    for (u32 k = 0; k < picture.faces.size(); k++) {
        side.faces[k].rect = picture.faces[k].rect;
        // The same points that addLandmarks reports for this face, so both agree.
        setPoints(side.faces[k].rect, side.faces[k].points);
    }
}

/** The library pairs the faces of both cameras; the engine has no use for its answer. */
void callPairing(Graph &graph, const SOC_FACE_REQUEST &request, const Pictures &pictures)
{
    auto pair = graph.get<SOC_FACE_PAIRING>(SOC_NODE_PAIRING, KOJ_FACE_CFG_CB_CALIBRATION_FUNC);
    // There is something to pair only when both cameras see a face; the function itself may be
    // unset.
    if (!pair || pictures[0].faces.empty() || pictures[1].faces.empty())
        return;
    FACE_PROJ_INPUT in = {};
    FACE_PROJ_OUTPUT out = {};
    // The visible camera is the right side, the infrared one the left.
    fillPairing(pictures[0], request.images[visibleImage], in.right);
    fillPairing(pictures[1], request.images[infraredImage], in.left);
    pair(&in, &out);
}

/** The mean luma of some rows of the picture divided into 32 x 32 places, without its sides. */
float brightness(const Plane &luma, u32 firstRow, u32 lastRow)
{
    constexpr u32 places = 32, firstColumn = 6, lastColumn = 25;
    // Columns 6 to 25 of 32 are counted: in a picture 640 wide, pixels 120 up to but not including
    // 520.
    u32 left = firstColumn * luma.width / places;
    u32 right = (lastColumn + 1) * luma.width / places;
    u32 sum = 0, count = 0;
    for (u32 y = firstRow * luma.height / places; y < (lastRow + 1) * luma.height / places; y++) {
        for (u32 x = left; x < right; x++)
            sum += luma.line(y)[x];
        count += right - left;
    }
    // An empty plane has no lines to add, and gives 0 instead of a division by 0.
    return count ? float(sum) / count : 0;
}

const SOC_FACE_REQUEST &requestOf(const QRN_INPUT_PACKAGE &package)
{
    // The request pointer carries no type, so a package may come here only if it holds a face
    // request.
    return *static_cast<const SOC_FACE_REQUEST *>(package.request);
}

} // namespace

void findLiveFaces(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report)
{
    // Taken before the looking, so that the tracker measures from start to start and not the time
    // that the search takes.
    const u64 lookedUs = nowUs();
    const SOC_FACE_REQUEST &request = requestOf(package);
    const Plane luma = lumaOf(request.images[visibleImage]);
    Pictures pictures;
    // Without luma there is nothing to convert; look then gets the empty plane.
    if (luma.data && graph.isNew(SOC_NODE_COLOUR, KOJ_FACE_CFG_CB_YUV2RGB_FUNC))
        pictures[0] = lookAtConverted(graph, request, luma);
    else
        pictures[0] = look(request, visibleImage, luma);
    if (request.hasFourImages) {
        pictures[1] = look(request, infraredImage, lumaOf(request.images[infraredImage]));
        // Comes after both looks, since it needs the faces of both pictures.
        callPairing(graph, request, pictures);
    }

    Output early(package);
    addDetection(pictures, early);
    addTracking(pictures, lookedUs, early);
    // Detection and tracking are reported before the second output is built, so the library has
    // the rectangles and numbers first.
    report(SOC_NODE_DETECTION, early);

    Output late(package);
    // Used as an index below: 0 is the visible picture, 1 the infrared one. The request's source
    // counts only when there are four images.
    const bool isInfrared = request.hasFourImages && request.source == fromInfrared;
    addLandmarks(pictures, late);
    addQuality(pictures, late);
    addAttributes(pictures[isInfrared], late);
    // Liveness comes from the infrared picture whenever there is one, whatever source the request
    // names for the attributes.
    addLiveness(pictures[request.hasFourImages ? 1 : 0], late);
    report(SOC_NODE_QUALITY, late);
}

void extractFeature(Graph &graph, QRN_INPUT_PACKAGE &package, const Report &report)
{
    const SOC_FACE_REQUEST &request = requestOf(package);
    const Seen picture = lookAtPicture(request);
    // Without a face the output carries SOC_FACE_NONE, but it is filled and reported all the same.
    Output output(package, picture.faces.empty() ? SOC_FACE_NONE : 0);
    addFeature(picture, output);
    if (request.isSearched)
        addSearch(graph, picture, output);
    report(SOC_NODE_FEATURE, output);
}

void modelPicture(Graph &, QRN_INPUT_PACKAGE &package, const Report &report)
{
    const SOC_FACE_REQUEST &request = requestOf(package);
    // The empty second picture lets the functions that expect a pair serve a single picture too.
    const Pictures pictures = {lookAtPicture(request), {}};
    Output output(package, pictures[0].faces.empty() ? SOC_FACE_NONE : 0);
    addLandmarks(pictures, output);
    addQuality(pictures, output);
    addAttributes(pictures[0], output);
    // A request for the faces gets their rectangles, another mode the model of the first face.
    if (request.mode == SOC_MODE_PICTURE_FACES)
        addDetection(pictures, output);
    else
        addFeature(pictures[0], output);
    report(SOC_NODE_PICTURE, output);
}

void lookForHelmet(Graph &, QRN_INPUT_PACKAGE &package, const Report &report)
{
    constexpr float contrast = 192; // of the two bands
    const Plane luma = lumaOf(requestOf(package).images[0]);
    Output output(package);
    auto &result = output.add<SOC_FACE_HELMET>(SOC_DATA_HELMET);
    // The upper band less the lower one, so a bright band above a dark one speaks for a helmet.
    // Without luma both are 0.
    float bands = brightness(luma, 5, 7) - brightness(luma, 9, 11);
    // Means of 200 and 56 differ by 144, which gives 0.75 and leaves 0.25 for noHelmet. A darker
    // upper band would be negative and counts as 0.
    result.helmet = std::clamp(bands / contrast, 0.0F, 1.0F);
    result.noHelmet = 1 - result.helmet;
    report(SOC_NODE_HELMET, output);
}

} // namespace board
