// JSON trees: cJSON's items with argument checks, log lines and look-ups by the beginning of a key.
#pragma once

#include <cjson/cJSON.h>

#include "dsp/types.h"

extern "C" {
cJSON *SAL_jsonRead(const char *text);
char *SAL_jsonWrite(const cJSON *root, i32 fmt); // indented unless fmt is 0; released with free()

cJSON *SAL_jsonCreateArray();
cJSON *SAL_jsonCreateObject();
cJSON *SAL_jsonCreateIntArray(const i32 *numbers, i32 count);
cJSON *SAL_jsonCreateDoubleArray(const double *numbers, i32 count);
cJSON *SAL_jsonCreateStringArray(const char *const *strings, i32 count);

i32 SAL_jsonAddItemToArray(cJSON *array, cJSON *item);
i32 SAL_jsonAddItemToObject(cJSON *object, const char *name, cJSON *item);
i32 SAL_jsonAddNullToObject(cJSON *object, const char *name);
i32 SAL_jsonAddTrueToObject(cJSON *object, const char *name);
i32 SAL_jsonAddFalseToObject(cJSON *object, const char *name);
i32 SAL_jsonAddBoolToObject(cJSON *object, const char *name, i32 b); // true only for 1
i32 SAL_jsonAddIntNumberToObject(cJSON *object, const char *name, i32 n);
i32 SAL_jsonAddDoubleNumberToObject(cJSON *object, const char *name, double d);
i32 SAL_jsonAddStringToObject(cJSON *object, const char *name, const char *s);

cJSON *SAL_jsonDetachItemFromArray(cJSON *array, i32 which);
i32 SAL_jsonDeleteItemFromArray(cJSON *array, i32 which);
cJSON *SAL_jsonDetachItemFromObject(cJSON *object, const char *name);
i32 SAL_jsonDeleteItemFromObject(cJSON *object, const char *name);

// Look-ups begin at an object's first member, not at the object, and find the first member of the
// right type whose key begins with `key`.
i32 SAL_jsonGetItemFromObject(const cJSON *first, const char *key, cJSON **pOut);
i32 SAL_jsonGetArrayFromObject(const cJSON *first, const char *key, cJSON **pOut);
i32 SAL_jsonGetBoolFromObject(const cJSON *first, const char *key, i32 *pOut);
i32 SAL_jsonGetIntNumberFromObject(const cJSON *first, const char *key, i32 *pOut);
i32 SAL_jsonGetDoubleNumberFromObject(const cJSON *first, const char *key, double *pOut);
i32 SAL_jsonGetStringFromObject(const cJSON *first, const char *key, char **pOut);
}
