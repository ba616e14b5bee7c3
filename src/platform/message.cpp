// Packing and unpacking of messages in the layout of multipart/form-data. Its memory is the C
// library's, because the host and other processes release it.
#include "dsp/message.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/cleanup.h"
#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "sal_contentmessage");

namespace {

constexpr char boundary[] = "boundary";
constexpr char jsonType[] = "application/json";
constexpr char attachmentType[] = "application/octet-stream";
constexpr std::string_view lineEnd = "\r\n";
constexpr std::string_view closingLine = "--boundary\r\n";
constexpr size_t longestName = sizeof(SAL_CONTENT_BODY::name) - 1;

/** One part of a message: to be packed, or as it lies in a packed buffer. */
struct Part {
    u32 id;
    std::string name;
    std::string type;
    std::string_view data;
};

std::string printHead(u32 length)
{
    char head[512];
    snprintf(head, sizeof(head),
             "Content-Type: multipart/form-data; boundary=%s\r\nContent-Length: %u\r\n\r\n",
             boundary, length);
    return head;
}

std::string printPartHead(const Part &part)
{
    char head[512];
    snprintf(head, sizeof(head),
             "--%s\r\nContent-Disposition: form-data; id=%x; name=%s\r\nContent-Type: "
             "%s\r\nContent-Length: %u\r\n\r\n",
             boundary, part.id, part.name.c_str(), part.type.c_str(), part.data.size());
    return head;
}

/** The text of a field that its writer may have filled to the last byte. */
template <size_t size>
std::string textOf(const char (&field)[size])
{
    return {field, strnlen(field, size)};
}

/** Takes a header apart from its front; after a mismatch nothing fits any more. */
class HeadReader {
public:
    explicit HeadReader(std::string_view text) : rest_(text) {}

    HeadReader &skip(std::string_view expected)
    {
        isGood_ = isGood_ && rest_.starts_with(expected);
        if (isGood_)
            rest_.remove_prefix(expected.size());
        return *this;
    }

    /** The text up to the end of the line. */
    HeadReader &readText(std::string &text, size_t maxLength)
    {
        size_t length = rest_.find('\r');
        isGood_ = isGood_ && length <= maxLength;
        if (isGood_) {
            text = rest_.substr(0, length);
            rest_.remove_prefix(length);
        }
        return *this;
    }

    HeadReader &readNumber(u32 &number, int base)
    {
        auto [end, error] = std::from_chars(rest_.begin(), rest_.end(), number, base);
        isGood_ = isGood_ && error == std::errc();
        rest_.remove_prefix(end - rest_.begin());
        return *this;
    }

    bool isGood() const { return isGood_; }
    std::string_view rest() const { return rest_; }

private:
    std::string_view rest_;
    bool isGood_ = true;
};

/** Steps over the outer header. Its length is not compared with the data. */
bool unpackageContentHead(std::string_view &rest)
{
    std::string found;
    u32 length = 0;
    HeadReader reader(rest);
    reader.skip("Content-Type: multipart/form-data; boundary=").readText(found, 63);
    reader.skip("\r\nContent-Length: ").readNumber(length, 10).skip("\r\n\r\n");
    if (!reader.isGood()) {
        LOG_ERROR("data format error!");
        return false;
    }
    if (found != boundary) {
        LOG_ERROR("boundary error!");
        return false;
    }
    rest = reader.rest();
    return true;
}

/** Steps over the next part, if it is whole. */
std::optional<Part> unpackageContentContinue(std::string_view &rest)
{
    Part part = {};
    std::string found;
    u32 length = 0;
    HeadReader reader(rest);
    reader.skip("--").readText(found, 63);
    reader.skip("\r\nContent-Disposition: form-data; id=").readNumber(part.id, 16);
    reader.skip("; name=").readText(part.name, longestName);
    reader.skip("\r\nContent-Type: ").readText(part.type, 63);
    reader.skip("\r\nContent-Length: ").readNumber(length, 10).skip("\r\n\r\n");
    if (!reader.isGood()) {
        LOG_ERROR("data format error!");
        return {};
    }
    if (found != boundary) {
        LOG_ERROR("boundary error!");
        return {};
    }
    std::string_view body = reader.rest();
    if (body.size() < lineEnd.size() || length > body.size() - lineEnd.size()) {
        LOG_ERROR("data out of range!");
        return {};
    }
    if (part.type != jsonType && part.type != attachmentType) {
        LOG_ERROR("unsupport data type!");
        return {};
    }
    part.data = body.substr(0, length);
    body.remove_prefix(length);
    if (!body.starts_with(lineEnd)) {
        LOG_ERROR("data body tail error!");
        return {};
    }
    rest = body.substr(lineEnd.size());
    return part;
}

/** A copy with an end mark behind it; NULL without memory. */
char *copyData(std::string_view data)
{
    auto *copy = static_cast<char *>(calloc(1, data.size() + 1));
    if (copy)
        memcpy(copy, data.data(), data.size());
    return copy;
}

} // namespace

i32 SAL_packageMessage(const SAL_CONTENT_DATA *pMsg, char **ppBuf, u32 *pLen)
{
    if (!pMsg || !ppBuf || !pLen) {
        LOG_ERROR("input args error!");
        return -1;
    }
    if (!pMsg->jsonData || pMsg->bodyCnt > SAL_CONTENT_BODY_MAX) {
        LOG_ERROR("input contentData jsonData or bodyCnt error!");
        return -1;
    }
    std::vector<Part> parts;
    parts.push_back({pMsg->id, textOf(pMsg->name), jsonType, {pMsg->jsonData, pMsg->jsonLen}});
    for (u32 i = 0; i < pMsg->bodyCnt; i++) {
        const SAL_CONTENT_BODY *bodies = pMsg->contentBodyData;
        if (!bodies || !bodies[i].data) {
            LOG_ERROR("input contentBodyData error! %d", i);
            return -1;
        }
        std::string_view data(static_cast<const char *>(bodies[i].data), bodies[i].len);
        parts.push_back({pMsg->id, textOf(bodies[i].name), attachmentType, data});
    }
    for (const Part &part : parts) {
        if (part.name.size() > longestName || part.name.find('\r') != std::string::npos) {
            LOG_ERROR("input name error!"); // no reader would take the message
            return -1;
        }
    }

    u64 length = closingLine.size();
    for (const Part &part : parts)
        length += printPartHead(part).size() + u64{part.data.size()} + lineEnd.size();
    const std::string head = printHead(length);
    const u64 size = head.size() + length + 1;
    auto *buf = size <= UINT32_MAX ? static_cast<char *>(calloc(1, size)) : nullptr;
    if (!buf) {
        LOG_ERROR("memory not enough!");
        return -1;
    }

    char *end = buf;
    auto append = [&end](std::string_view text) { end = std::copy(text.begin(), text.end(), end); };
    append(head);
    for (const Part &part : parts) {
        append(printPartHead(part));
        append(part.data);
        append(lineEnd);
    }
    append(closingLine);
    *ppBuf = buf;
    *pLen = end - buf;
    return 0;
}

void SAL_releasePackageData(char *pBuf)
{
    free(pBuf);
}

i32 SAL_unpackageMessage(const char *pBuf, u32 len, SAL_CONTENT_DATA **ppMsg)
{
    if (!pBuf || len == 0 || !ppMsg) {
        LOG_ERROR("input args error!");
        return -1;
    }
    std::string_view rest(pBuf, len);
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    if (!unpackageContentHead(rest)) {
        LOG_ERROR("data parse error!");
        return -1;
    }
    std::optional<Part> json = unpackageContentContinue(rest);
    if (!json) {
        LOG_ERROR("data parse error!");
        return -1;
    }
    if (json->type != jsonType) {
        LOG_ERROR("data format error!");
        return -1;
    }
    if (rest.size() < closingLine.size()) {
        LOG_ERROR("data not enough.");
        return -1;
    }
    if (rest.size() == closingLine.size() && rest != closingLine) {
        LOG_ERROR("data error!");
        return -1;
    }

    std::vector<Part> attachments;
    while (rest != closingLine) {
        std::optional<Part> part = unpackageContentContinue(rest);
        if (!part) {
            LOG_ERROR("data parse error!");
            return -1;
        }
        if (part->id != json->id) {
            LOG_ERROR("data parse id error!");
            return -1;
        }
        if (part->type != attachmentType) {
            LOG_ERROR("data format error!");
            return -1;
        }
        if (attachments.size() == SAL_CONTENT_BODY_MAX) {
            LOG_ERROR("octet-stream out of cnt!");
            return -1;
        }
        attachments.push_back(*part);
        if (rest.size() < closingLine.size()) {
            LOG_ERROR("data not enough.");
            return -1;
        }
        if (rest.size() == closingLine.size() && rest != closingLine) {
            LOG_ERROR("data tail error! %s", std::string(rest).c_str());
            return -1;
        }
    }

    auto *message = static_cast<SAL_CONTENT_DATA *>(calloc(1, sizeof(SAL_CONTENT_DATA)));
    if (!message) {
        LOG_ERROR("memory not enough! %d", sizeof(SAL_CONTENT_DATA));
        return -1;
    }
    dsp::Cleanup release([&] { SAL_releaseMessage(message); });
    message->id = json->id;
    dsp::copyText(message->name, json->name.c_str());
    message->jsonLen = json->data.size();
    message->jsonData = copyData(json->data);
    if (!message->jsonData) {
        LOG_ERROR("memory not enough! %u", message->jsonLen + 1);
        return -1;
    }
    if (!attachments.empty()) {
        message->contentBodyData =
            static_cast<SAL_CONTENT_BODY *>(calloc(attachments.size(), sizeof(SAL_CONTENT_BODY)));
        if (!message->contentBodyData) {
            LOG_ERROR("memory not enough!");
            return -1;
        }
    }
    for (const Part &part : attachments) {
        SAL_CONTENT_BODY &body = message->contentBodyData[message->bodyCnt++];
        dsp::copyText(body.name, part.name.c_str());
        body.len = part.data.size();
        body.data = copyData(part.data);
        if (!body.data) {
            LOG_ERROR("memory not enough! %u", body.len);
            return -1;
        }
    }
    *ppMsg = message;
    release.dismiss();
    return 0;
}

void SAL_releaseMessage(SAL_CONTENT_DATA *pMsg)
{
    if (!pMsg)
        return;
    for (u32 i = 0; i < pMsg->bodyCnt; i++)
        free(pMsg->contentBodyData[i].data);
    free(pMsg->contentBodyData);
    free(pMsg->jsonData);
    free(pMsg);
}
