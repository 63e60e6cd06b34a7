// Colours for the text of scripts. Plug-ins add the names of their functions while the program runs.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>
#include <kiv/symbol.h>

#include <memory>

// Makes the tokeniser for a syntax, a file name's extension: ".cpp", ".js", ".lua" or ".dwixexpr"; null for plain text.
std::unique_ptr<juce::CodeTokeniser> make_tokeniser(t_symbol* syntax);

// The colour of a type of token; black for an unknown type.
juce::Colour syntax_getdefaultcolour(int type);

struct Language;

class KivCodeTokeniser : public juce::CodeTokeniser {
public:
    explicit KivCodeTokeniser(const Language& language)
        : m_language(language)
    {
    }
    juce::CodeEditorComponent::ColourScheme getDefaultColourScheme() override;

protected:
    int readWord(juce::CodeDocument::Iterator& source) const;

private:
    const Language& m_language;
};

class JSCodeTokeniser : public KivCodeTokeniser {
public:
    JSCodeTokeniser();
    int readNextToken(juce::CodeDocument::Iterator& source) override;

protected:
    using KivCodeTokeniser::KivCodeTokeniser;
};

// Expressions are tokenised like scripts, but have other keywords.
class ExprCodeTokeniser : public JSCodeTokeniser {
public:
    ExprCodeTokeniser();
};

class LuaCodeTokeniser : public KivCodeTokeniser {
public:
    LuaCodeTokeniser();
    int readNextToken(juce::CodeDocument::Iterator& source) override;
};
