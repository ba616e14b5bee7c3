#include "pack/cipher/cryptodev.h"

#include <sys/ioctl.h>

#include <cstdio>

namespace {

constexpr u32 aesEcb = 23;

enum Operation : u16 { Encrypt, Decrypt };

struct CRYPTODEV_OPERATION {
    u32 session;
    u16 operation;
    u16 flags;
    u32 length;
    const u8 *source;
    u8 *destination;
    u8 *mac;
    const u8 *vector;
};
static_assert(sizeof(CRYPTODEV_OPERATION) == 28);

constexpr u32 CIOCGSESSION = _IOWR('c', 102, CRYPTODEV_SESSION);
constexpr u32 CIOCFSESSION = _IOW('c', 103, u32);
constexpr u32 CIOCCRYPT = _IOWR('c', 104, CRYPTODEV_OPERATION);

i32 codeData(int device, Operation operation, const u8 *in, u32 length, u8 *out,
             CRYPTODEV_SESSION &session)
{
    const u8 vector[16] = {};
    CRYPTODEV_OPERATION request = {};
    request.session = session.session;
    request.operation = operation;
    request.length = length;
    request.source = in;
    request.destination = out;
    request.vector = vector;
    const bool isCoded = ioctl(device, CIOCCRYPT, &request) == 0;
    if (!isCoded)
        perror("ioctl(CIOCCRYPT)");
    const bool isEnded = ioctl(device, CIOCFSESSION, &session.session) == 0;
    if (!isEnded)
        perror("ioctl(CIOCFSESSION)");
    return !isCoded ? -1 : !isEnded;
}

} // namespace

i32 aes_set_param(int device, const u8 *key, u32 keyLength, CRYPTODEV_SESSION *session)
{
    session->cipher = aesEcb;
    session->keyLength = keyLength;
    session->key = key;
    if (ioctl(device, CIOCGSESSION, session) != 0) {
        perror("ioctl(CIOCGSESSION)");
        return -1;
    }
    return 0;
}

i32 aes_encrypt_data(int device, const u8 *in, u32 length, u8 *out, CRYPTODEV_SESSION *session)
{
    return codeData(device, Encrypt, in, length, out, *session);
}

i32 aes_decrypt_data(int device, const u8 *in, u32 length, u8 *out, CRYPTODEV_SESSION *session)
{
    return codeData(device, Decrypt, in, length, out, *session);
}
