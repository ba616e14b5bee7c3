// JSON trees: cJSON's items with argument checks, log lines and look-ups by the beginning of a key.
#include "platform/unused/json.h"

#include <cctype>
#include <cstring>

#include "platform/log.h"

LOG_SOURCE("DSP", "sal_json");

namespace {

/** Fills a new array with one item for each value; without memory for all it is deleted. */
template <typename Value>
cJSON *fillArray(cJSON *array, const Value *values, i32 count, cJSON *(*create)(Value),
                 const char *failure)
{
    for (i32 i = 0; array && i < count; i++) {
        if (!cJSON_AddItemToArray(array, create(values[i]))) {
            LOG_ERROR(failure, i);
            cJSON_Delete(array);
            return nullptr;
        }
    }
    return array;
}

/** Gives a new item to an object; one that it does not take is deleted. */
i32 addNewItem(cJSON *object, const char *name, cJSON *item)
{
    i32 result = SAL_jsonAddItemToObject(object, name, item);
    if (result != 0)
        cJSON_Delete(item);
    return result;
}

i32 addConstant(cJSON *object, const char *name, cJSON *(*create)())
{
    if (!object || !name) {
        LOG_ERROR("input args error! object(%p) name(%p)", object, name);
        return -1;
    }
    return addNewItem(object, name, create());
}

/** The first member of one of the wanted types whose key begins with `key`. */
const cJSON *findMember(const cJSON *first, const char *key, const void *pOut, i32 types)
{
    if (!first || !key || !pOut) {
        LOG_ERROR("input args error! object(%p) name(%p) item(%p)", first, key, pOut);
        return nullptr;
    }
    for (const cJSON *member = first; member; member = member->next) {
        if (!member->string) {
            LOG_ERROR("key %p", member->string);
            return nullptr;
        }
        if ((member->type & types) && strncmp(member->string, key, strlen(key)) == 0)
            return member;
    }
    LOG_ERROR("find object(key %s) failed!", key);
    return nullptr;
}

/** Looks up an object or array and steps into it. */
i32 findFirstChild(const cJSON *first, const char *key, cJSON **pOut, i32 type)
{
    const cJSON *member = findMember(first, key, pOut, type);
    if (!member)
        return -1;
    if (!member->child) {
        LOG_ERROR("key %s, child %p", key, member->child);
        return -1;
    }
    *pOut = member->child;
    return 0;
}

} // namespace

cJSON *SAL_jsonRead(const char *text)
{
    if (!text) {
        LOG_ERROR("input str is NULL!");
        return nullptr;
    }
    // The parser itself would skip what stands before the value.
    cJSON *root = isgraph(static_cast<u8>(text[0])) ? cJSON_Parse(text) : nullptr;
    if (!root)
        LOG_ERROR("SAL_jsonParseValue error!");
    return root;
}

char *SAL_jsonWrite(const cJSON *root, i32 fmt)
{
    if (!root) {
        LOG_ERROR("input root is NULL!");
        return nullptr;
    }
    char *text = fmt != 0 ? cJSON_Print(root) : cJSON_PrintUnformatted(root);
    if (!text)
        LOG_ERROR("SAL_jsonPrintValue error!");
    return text;
}

cJSON *SAL_jsonCreateArray()
{
    cJSON *array = cJSON_CreateArray();
    if (!array)
        LOG_ERROR("SAL_jsonCreateNewItem error!");
    return array;
}

cJSON *SAL_jsonCreateObject()
{
    cJSON *object = cJSON_CreateObject();
    if (!object)
        LOG_ERROR("SAL_jsonCreateNewItem error!");
    return object;
}

cJSON *SAL_jsonCreateIntArray(const i32 *numbers, i32 count)
{
    if (!numbers || count <= 0) {
        LOG_ERROR("input args error! numbers(%p) count(%d)", numbers, count);
        return nullptr;
    }
    cJSON *array = SAL_jsonCreateArray();
    if (!array)
        LOG_ERROR("SAL_jsonCreateArray error!");
    return fillArray<i32>(
        array, numbers, count, [](i32 number) { return cJSON_CreateNumber(number); },
        "SAL_jsonCreateIntNumber[%d] error!");
}

cJSON *SAL_jsonCreateDoubleArray(const double *numbers, i32 count)
{
    if (!numbers || count <= 0) {
        LOG_ERROR("input args error! numbers(%p) count(%d)", numbers, count);
        return nullptr;
    }
    return fillArray(SAL_jsonCreateArray(), numbers, count, cJSON_CreateNumber,
                     "SAL_jsonCreateDoubleNumber[%d] error!");
}

cJSON *SAL_jsonCreateStringArray(const char *const *strings, i32 count)
{
    if (!strings || count <= 0) {
        LOG_ERROR("input args error! srings(%p) count(%d)", strings, count);
        return nullptr;
    }
    return fillArray(SAL_jsonCreateArray(), strings, count, cJSON_CreateString,
                     "SAL_jsonCreateString[%d] error!");
}

i32 SAL_jsonAddItemToArray(cJSON *array, cJSON *item)
{
    if (!cJSON_AddItemToArray(array, item)) {
        LOG_ERROR("input args error! array(%p) item(%p)", array, item);
        return -1;
    }
    return 0;
}

i32 SAL_jsonAddItemToObject(cJSON *object, const char *name, cJSON *item)
{
    if (!cJSON_AddItemToObject(object, name, item)) {
        LOG_ERROR("input args error! object(%p) name(%p) item(%p)", object, name, item);
        return -1;
    }
    return 0;
}

i32 SAL_jsonAddNullToObject(cJSON *object, const char *name)
{
    return addConstant(object, name, cJSON_CreateNull);
}

i32 SAL_jsonAddTrueToObject(cJSON *object, const char *name)
{
    return addConstant(object, name, cJSON_CreateTrue);
}

i32 SAL_jsonAddFalseToObject(cJSON *object, const char *name)
{
    return addConstant(object, name, cJSON_CreateFalse);
}

i32 SAL_jsonAddBoolToObject(cJSON *object, const char *name, i32 b)
{
    if (!object || !name) {
        LOG_ERROR("input args error! object(%p) name(%p) b(%d)", object, name, b);
        return -1;
    }
    return addNewItem(object, name, cJSON_CreateBool(b == 1));
}

i32 SAL_jsonAddIntNumberToObject(cJSON *object, const char *name, i32 n)
{
    if (!object || !name) {
        LOG_ERROR("input args error! object(%p) name(%p) n(%d)", object, name, n);
        return -1;
    }
    return addNewItem(object, name, cJSON_CreateNumber(n));
}

i32 SAL_jsonAddDoubleNumberToObject(cJSON *object, const char *name, double d)
{
    if (!object || !name) {
        LOG_ERROR("input args error! object(%p) name(%p) n(%lf)", object, name, d);
        return -1;
    }
    return addNewItem(object, name, cJSON_CreateNumber(d));
}

i32 SAL_jsonAddStringToObject(cJSON *object, const char *name, const char *s)
{
    if (!object || !name || !s) {
        LOG_ERROR("input args error! object(%p) name(%p) s(%p)", object, name, s);
        return -1;
    }
    return addNewItem(object, name, cJSON_CreateString(s));
}

cJSON *SAL_jsonDetachItemFromArray(cJSON *array, i32 which)
{
    if (!array || which < 0) {
        LOG_ERROR("input args error! array(%p) which(%d)", array, which);
        return nullptr;
    }
    return cJSON_DetachItemFromArray(array, which);
}

i32 SAL_jsonDeleteItemFromArray(cJSON *array, i32 which)
{
    if (!array || which < 0) {
        LOG_WARN("input args error! array(%p) which(%d)", array, which);
        return -1;
    }
    cJSON *item = cJSON_DetachItemFromArray(array, which);
    cJSON_Delete(item);
    return item ? 0 : -1;
}

cJSON *SAL_jsonDetachItemFromObject(cJSON *object, const char *name)
{
    if (!object || !name) {
        LOG_ERROR("input args error! object(%p) name(%p)", object, name);
        return nullptr;
    }
    return cJSON_DetachItemFromObject(object, name);
}

i32 SAL_jsonDeleteItemFromObject(cJSON *object, const char *name)
{
    if (!object || !name) {
        LOG_WARN("input args error! object(%p) name(%p)", object, name);
        return -1;
    }
    cJSON *item = cJSON_DetachItemFromObject(object, name);
    cJSON_Delete(item);
    return item ? 0 : -1;
}

i32 SAL_jsonGetItemFromObject(const cJSON *first, const char *key, cJSON **pOut)
{
    return findFirstChild(first, key, pOut, cJSON_Object);
}

i32 SAL_jsonGetArrayFromObject(const cJSON *first, const char *key, cJSON **pOut)
{
    return findFirstChild(first, key, pOut, cJSON_Array);
}

i32 SAL_jsonGetBoolFromObject(const cJSON *first, const char *key, i32 *pOut)
{
    const cJSON *member = findMember(first, key, pOut, cJSON_False | cJSON_True);
    if (!member)
        return -1;
    *pOut = cJSON_IsTrue(member);
    return 0;
}

i32 SAL_jsonGetIntNumberFromObject(const cJSON *first, const char *key, i32 *pOut)
{
    const cJSON *member = findMember(first, key, pOut, cJSON_Number);
    if (!member)
        return -1;
    *pOut = member->valueint;
    return 0;
}

i32 SAL_jsonGetDoubleNumberFromObject(const cJSON *first, const char *key, double *pOut)
{
    const cJSON *member = findMember(first, key, pOut, cJSON_Number);
    if (!member)
        return -1;
    *pOut = member->valuedouble;
    return 0;
}

i32 SAL_jsonGetStringFromObject(const cJSON *first, const char *key, char **pOut)
{
    const cJSON *member = findMember(first, key, pOut, cJSON_String);
    if (!member)
        return -1;
    if (!member->valuestring)
        LOG_ERROR("key %s, strValue %p", key, member->valuestring);
    *pOut = member->valuestring;
    return 0;
}
