#include "app/services/signed_text.h"

#include <juce_cryptography/juce_cryptography.h>
#include <kiv/atom.h>

#include <cstring>
#include <memory>

#include "app/kiv/kiv_messages.h"
#include "files/formats/compressed_text.h"
#include "files/markup/json.h"
#include "graphics/drawing/convert.h"

// The signed block: the length of the signature in eight bytes, the lowest first, then the signature and the JSON text.
static constexpr size_t length_size = 8;
static constexpr size_t digest_size = 32;

std::string signedtext_digest(std::string_view bytes)
{
    return juce::MD5(bytes.data(), bytes.size()).toHexString().toStdString();
}

// Longer input can be no signature of this key, and would keep the arithmetic busy for long.
static size_t longest_signature(const juce::BigInteger& modulus) { return digest_size + size_t(modulus.getHighestBit()) / 8 + 1; }

std::optional<std::string> signedtext_applykey(std::string_view key, std::string_view bytes)
{
    auto text = text_of(key);
    juce::BigInteger modulus;
    modulus.parseString(text.fromFirstOccurrenceOf(",", false, false), 16);
    if (!text.containsChar(',') || modulus <= 1 || bytes.size() > longest_signature(modulus))
        return {};
    juce::BigInteger value;
    value.loadFromMemoryBlock({ bytes.data(), bytes.size() });
    juce::RSAKey rsa(text);
    if (value.isZero() || text.startsWithChar(',') || !rsa.applyToValue(value))
        return {};
    auto result = value.toMemoryBlock();
    return std::string(static_cast<const char*>(result.getData()), result.getSize());
}

int32_t signedtext_fromdictionary(const char* key, t_dictionary* d, t_handle text)
{
    if (!key || !d || !text)
        return -1;
    std::unique_ptr<t_jsonwriter, decltype(&object_free)> writer(jsonwriter_new(), object_free);
    if (jsonwriter_writedictionary(writer.get(), d) != 0)
        return -1;
    auto signature = signedtext_applykey(key, signedtext_digest(writer->text));
    if (!signature)
        return -1;
    std::string block;
    for (size_t i = 0; i < length_size; ++i)
        block += char(uint64_t(signature->size()) >> 8 * i);
    block += *signature + writer->text;
    return compression_compressjson(block.data(), int32_t(block.size()), text);
}

static std::optional<std::string> verified_text(const char* key, const std::string& block)
{
    if (block.size() < length_size)
        return {};
    uint64_t length = 0;
    for (size_t i = 0; i < length_size; ++i)
        length |= uint64_t(uint8_t(block[i])) << 8 * i;
    if (length < 1 || length > block.size() - length_size)
        return {};
    auto text = block.substr(length_size + length);
    auto digest = signedtext_applykey(key, std::string_view(block).substr(length_size, length));
    return digest && *digest == signedtext_digest(text) ? std::optional(text) : std::nullopt;
}

int32_t signedtext_todictionary(const char* key, const char* text, int32_t length, t_dictionary** d)
{
    if (!key || !text || !d || length < 0)
        return -1;
    auto block = decompressed({ text, size_t(length) });
    auto json = block ? verified_text(key, *block) : std::nullopt;
    if (!json)
        return -1;
    std::unique_ptr<t_jsonreader, decltype(&object_free)> reader(jsonreader_new(), object_free);
    t_atom result {};
    if (int32_t failure = jsonreader_parsestring(reader.get(), json->c_str(), &result))
        return failure;
    if (!atomisdictionary(&result)) {
        if (result.type == ATOM_OBJECT)
            object_free(result.o);
        return -1;
    }
    *d = reinterpret_cast<t_dictionary*>(result.o);
    return 0;
}

static constexpr KivMessage messages[] = {
    for_code<signedtext_fromdictionary>("dictionarytosignedtext"),
    for_code<signedtext_todictionary>("signedtexttodictionary"),
};

std::span<const KivMessage> signedtext_messages() { return messages; }
