// JSON trees.
#include "platform/unused/json.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "tests/support/log.h"

namespace {

using Tree = std::unique_ptr<cJSON, decltype(&cJSON_Delete)>;

Tree read(const char *text)
{
    return {SAL_jsonRead(text), cJSON_Delete};
}

std::string write(const cJSON *root)
{
    std::unique_ptr<char, decltype(&free)> text(SAL_jsonWrite(root, 0), free);
    return text ? text.get() : "";
}

TEST(Json, BuildsAndWritesATree)
{
    Tree root(SAL_jsonCreateObject(), cJSON_Delete);
    const i32 numbers[] = {1, 2, 3};
    const double parts[] = {0.5, -2};
    const char *const texts[] = {"a", "b"};
    EXPECT_EQ(SAL_jsonAddItemToObject(root.get(), "n", SAL_jsonCreateIntArray(numbers, 3)), 0);
    EXPECT_EQ(SAL_jsonAddItemToObject(root.get(), "d", SAL_jsonCreateDoubleArray(parts, 2)), 0);
    EXPECT_EQ(SAL_jsonAddItemToObject(root.get(), "s", SAL_jsonCreateStringArray(texts, 2)), 0);
    SAL_jsonAddNullToObject(root.get(), "none");
    SAL_jsonAddTrueToObject(root.get(), "yes");
    SAL_jsonAddBoolToObject(root.get(), "two", 2);
    SAL_jsonAddIntNumberToObject(root.get(), "i", -7);
    SAL_jsonAddDoubleNumberToObject(root.get(), "f", 1.5);
    SAL_jsonAddStringToObject(root.get(), "t", "x\"y");
    EXPECT_EQ(write(root.get()),
              R"({"n":[1,2,3],"d":[0.5,-2],"s":["a","b"],"none":null,"yes":true,"two":false,)"
              R"("i":-7,"f":1.5,"t":"x\"y"})");

    EXPECT_EQ(SAL_jsonDeleteItemFromObject(root.get(), "NONE"), 0);
    EXPECT_EQ(SAL_jsonDeleteItemFromObject(root.get(), "none"), -1);
    cJSON *array = root->child;
    EXPECT_EQ(SAL_jsonDeleteItemFromArray(array, 1), 0);
    EXPECT_EQ(SAL_jsonDetachItemFromArray(array, 5), nullptr);
    EXPECT_EQ(write(array), "[1,3]");

    EXPECT_EQ(SAL_jsonCreateIntArray(numbers, 0), nullptr);
    EXPECT_EQ(SAL_jsonAddStringToObject(root.get(), "t", nullptr), -1);
    EXPECT_EQ(SAL_jsonAddItemToArray(array, nullptr), -1);
}

TEST(Json, ReadsOnlyAValueAtTheFirstCharacter)
{
    EXPECT_EQ(write(read("{\"a\":1} and more").get()), "{\"a\":1}");
    for (const char *text : {" {}", "", "\xEF\xBB\xBF{}", "{\"a\":", "\n1"})
        EXPECT_EQ(read(text), nullptr) << text;
    EXPECT_EQ(test::logged("SAL_jsonParseValue error!"), 5U);
}

TEST(Json, FindsTheFirstMemberOfTheTypeByTheBeginningOfItsKey)
{
    Tree root = read(R"({"level":"high","modeX":1,"mode":2,"level2":3.9,"on":true,)"
                     R"("size":{"w":5},"list":[7],"none":{}})");
    ASSERT_NE(root, nullptr);
    const cJSON *first = root->child;
    i32 number = 0;
    EXPECT_EQ(SAL_jsonGetIntNumberFromObject(first, "mode", &number), 0);
    EXPECT_EQ(number, 1);
    EXPECT_EQ(SAL_jsonGetIntNumberFromObject(first, "Mode", &number), -1);
    EXPECT_EQ(SAL_jsonGetIntNumberFromObject(first, "level", &number), 0);
    EXPECT_EQ(number, 3);
    double fraction = 0;
    EXPECT_EQ(SAL_jsonGetDoubleNumberFromObject(first, "level", &fraction), 0);
    EXPECT_EQ(fraction, 3.9);
    char *text = nullptr;
    EXPECT_EQ(SAL_jsonGetStringFromObject(first, "level", &text), 0);
    EXPECT_STREQ(text, "high");
    EXPECT_EQ(SAL_jsonGetBoolFromObject(first, "on", &number), 0);
    EXPECT_EQ(number, 1);

    cJSON *below = nullptr;
    EXPECT_EQ(SAL_jsonGetArrayFromObject(first, "list", &below), 0);
    EXPECT_EQ(below->valueint, 7);
    EXPECT_EQ(SAL_jsonGetItemFromObject(first, "size", &below), 0);
    EXPECT_EQ(SAL_jsonGetIntNumberFromObject(below, "w", &number), 0);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(SAL_jsonGetItemFromObject(first, "none", &below), -1);
    EXPECT_EQ(SAL_jsonGetItemFromObject(root.get(), "size", &below), -1); // not a member
    EXPECT_EQ(SAL_jsonGetItemFromObject(first, nullptr, &below), -1);
}

} // namespace
