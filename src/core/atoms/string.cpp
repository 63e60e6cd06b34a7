#include "core/atoms/string.h"

#include <kiv/atomtext.h>
#include <kiv/convenience.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "core/atoms/to_value.h"

namespace {

constexpr size_t spare_capacity = 512;

}

t_string* string_new(const char* text) noexcept
{
    auto* x = kiv::make<t_string>();
    if (x)
        x->setvaluetext(text);
    return x;
}

void t_string::take(char* block, int32_t block_size)
{
    if (block != text)
        sysmem_freeptr(text);
    text = block;
    size = block_size;
}

bool t_string::copy(const char* from, size_t length)
{
    auto* block = static_cast<char*>(sysmem_newptr(length + 1));
    if (block) {
        std::memcpy(block, from, length);
        block[length] = 0;
    }
    take(block, block ? static_cast<int32_t>(length + 1) : 0);
    return block;
}

const char* string_getptr(t_string* x) noexcept { return x ? x->text : nullptr; }

t_string* string_reserve(t_string* x, int32_t size) noexcept
{
    if (!x || size <= x->size)
        return x;
    auto* block = static_cast<char*>(sysmem_newptr(static_cast<size_t>(size)));
    if (!block)
        return x;
    std::strcpy(block, x->c_str());
    x->take(block, size);
    return x;
}

void string_append(t_string* x, const char* text) noexcept
{
    if (!x || !text)
        return;
    std::string added = text;      // copied, since `text` may point into this string
    size_t length = std::strlen(x->c_str());
    if (length + added.size() >= static_cast<size_t>(x->size))
        string_reserve(x, static_cast<int32_t>(std::min<size_t>(x->size + added.size() + spare_capacity, INT32_MAX)));
    if (length + added.size() < static_cast<size_t>(x->size))
        std::strcpy(x->text + length, added.c_str());
}

void string_chop(t_string* x, int32_t bytes) noexcept
{
    if (!x || !x->text || bytes <= 0)
        return;
    size_t length = std::strlen(x->text);
    x->text[length - std::min<size_t>(length, static_cast<size_t>(bytes))] = 0;
}

bool atom_stringtosym(t_atom& atom, bool is_owned)
{
    if (!atomisstring(&atom))
        return false;
    t_object* string = atom.o;
    atom_setsym(&atom, atom_getsym(&atom));
    if (is_owned)
        object_free(string);
    return true;
}

// ---- messages ----------------------------------------------------------------------------------------------------

int32_t t_string::getvalueof(int32_t* argc, t_atom** argv) { return atom_setparse(argc, argv, c_str()); }

int32_t t_string::setvalueof(int32_t argc, t_atom* argv)
{
    int32_t block_size = 0;
    char* block = nullptr;
    int32_t result = atom_gettext(argc, argv, &block_size, &block, 0);
    if (result == 0)
        take(block, block_size);
    return result;
}

int32_t t_string::getvaluetext(int32_t* capacity, char** buffer)
{
    size_t length = std::strlen(c_str());
    if (*capacity <= 0 || !*buffer) {
        *buffer = static_cast<char*>(sysmem_newptr(length + 1));
        *capacity = *buffer ? static_cast<int32_t>(length + 1) : 0;
    }
    if (*buffer) {
        length = std::min(length, static_cast<size_t>(*capacity - 1));
        std::memcpy(*buffer, c_str(), length);
        (*buffer)[length] = 0;
    }
    return 0;
}

void t_string::setvaluetext(const char* from)
{
    if (from)
        copy(from, std::strlen(from));
    else
        take(nullptr, 0);
}

void t_string::setptr(char* block)
{
    auto block_size = static_cast<int32_t>(sysmem_ptrsize(block));
    if (block_size > 0)
        block[block_size - 1] = 0;
    take(block, block_size);
}

int32_t t_string::serialize(t_handle* handle)
{
    if (!handle)
        return -1;
    size_t length = std::strlen(c_str()) + 1;
    *handle = sysmem_newhandle(length);
    if (!*handle)
        return -1;
    std::memcpy((*handle)->data, c_str(), length);
    return 0;
}

int32_t t_string::deserialize(int32_t length, const char* data)
{
    if (length <= 0 || !data) {
        take(nullptr, 0);
        return -1;
    }
    return copy(data, strnlen(data, static_cast<size_t>(length - 1))) ? 0 : -1;
}

// ---- the class ---------------------------------------------------------------------------------------------------

template<> struct kiv::Argument<const char*> {
    using Raw = const char*;
    static constexpr int type = ATOM_CANT;
};

void string_initclass()
{
    kiv::Class<t_string>("string", sym::nobox)
        .on<string_getptr>(to_value::getptr)
        .raw<string_reserve>("reserve")
        .raw<string_append>("append")
        .raw<string_chop>("chop")
        .raw<&t_string::getvalueof>("getvalueof")
        .raw<&t_string::setvalueof>("setvalueof")
        .raw<&t_string::getvaluetext>("getvaluetext")
        .raw<&t_string::setvaluetext>("setvaluetext")
        .raw<&t_string::clone>("object_clone")
        .raw<&t_string::setptr>("setptr")
        .on<&t_string::serialize>(to_value::serializeblob)
        .on<&t_string::deserialize>(to_value::deserializeblob);
}
