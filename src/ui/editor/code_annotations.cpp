#include "ui/editor/code_annotations.h"

using juce::Colour;

// ---- numbers -----------------------------------------------------------------------------------------------------------------

static int digits_of(int number) { return juce::String(number).length(); }

int JedLineNumberComponent::digits() const
{
    return std::max(4, digits_of(m_editor.getFirstLineOnScreen() + m_editor.getNumLinesOnScreen() + 2));
}

int JedLineNumberComponent::wantedWidth() const { return juce::roundToInt(m_editor.getCharWidth() * float(digits()) + 8); }

void JedLineNumberComponent::paint(juce::Graphics& g)
{
    g.fillAll(Colour(241, 241, 241));
    g.setColour(Colour(83, 83, 83));
    g.drawVerticalLine(getWidth() - 1, 0, float(getHeight()));
    g.setFont(m_editor.getFont());
    g.setColour(Colour(130, 130, 130));
    int first = m_editor.getFirstLineOnScreen();
    int last = std::max(1, std::min(first + m_editor.getNumLinesOnScreen() + 1, m_editor.getDocument().getNumLines()));
    int ascent = juce::roundToInt(m_editor.getFont().getAscent());
    for (int line = first + 1; line <= last; ++line) {
        int x = juce::roundToInt(float(digits() - digits_of(line)) * m_editor.getCharWidth() + 4);
        g.drawSingleLineText(juce::String(line), x, ascent + (line - first - 1) * m_editor.getLineHeight());
    }
}

// ---- errors ------------------------------------------------------------------------------------------------------------------

JedCodeAnnotation::JedCodeAnnotation(JedCodeAnnotationComponent& holder, int line, const juce::String& text)
    : m_holder(holder)
    , m_line(line)
    , m_text(text)
{
    for (juce::Component* part : std::initializer_list<juce::Component*> { &m_mark, &m_overlay }) {
        part->setAlwaysOnTop(true);
        holder.addChildComponent(part);
    }
    place();
}

void JedCodeAnnotation::place()
{
    auto& editor = m_holder.editor;
    int first = editor.getFirstLineOnScreen() + 1;
    int last = std::min(first + editor.getNumLinesOnScreen(), editor.getDocument().getNumLines());
    bool is_visible = first <= m_line && m_line <= last;
    int height = editor.getLineHeight(), y = (m_line - first) * height;
    if (is_visible) {
        m_mark.setBounds(4, y, height, height);
        m_overlay.setBounds(editor.getX(), y, editor.getWidth(), height);
    }
    m_mark.setVisible(is_visible);
    m_overlay.setVisible(is_visible);
}

void JedCodeAnnotation::JedCodeAnnotationButtonComponent::paint(juce::Graphics& g)
{
    auto& font = annotation.m_holder.editor.getFont();
    g.setColour(Colour(255, 35, 35));
    g.fillEllipse(getLocalBounds().reduced(1).toFloat());
    g.setColour(Colour(224, 255, 255));
    g.setFont(font);
    int x = juce::roundToInt(float(getWidth()) * 0.5f - font.getStringWidthFloat("!") * 0.5f);
    g.drawSingleLineText("!", x, juce::roundToInt(font.getAscent()) + 1);
}

void JedCodeAnnotation::JedCodeAnnotationButtonComponent::mouseUp(const juce::MouseEvent& e)
{
    if (!contains(e.getPosition()))
        return;
    annotation.m_is_expanded = !annotation.m_is_expanded;
    annotation.m_overlay.repaint();
}

static int columns_of(const juce::String& line, int tab_size)
{
    int columns = 0;
    for (auto c = line.getCharPointer(); !c.isEmpty();)
        columns += c.getAndAdvance() == '\t' ? tab_size - columns % tab_size : 1;
    return columns;
}

void JedCodeAnnotation::JedCodeAnnotationLineComponent::paint(juce::Graphics& g)
{
    if (!annotation.m_is_expanded)
        return;
    auto& editor = annotation.m_holder.editor;
    auto line = editor.getDocument().getLine(annotation.m_line - 1);
    int begin = juce::roundToInt(float(columns_of(line, editor.getTabSize()) + 2) * editor.getCharWidth()) + 4;
    g.setColour(Colour(30, 30, 30));
    g.setFont(editor.getFont());
    g.drawFittedText(annotation.m_text, begin, 0, getWidth() - begin, getHeight(), juce::Justification::centredRight, 1, 0.85f);

    auto glass = juce::ColourGradient::vertical(
        Colour(255, 255, 255).withAlpha(uint8_t(204)), Colour(46, 46, 46).withAlpha(uint8_t(25)), getLocalBounds());
    glass.addColour(0.48, Colour(193, 193, 193).withAlpha(uint8_t(38)));
    glass.addColour(0.52, Colour(46, 46, 46).withAlpha(uint8_t(25)));
    g.setGradientFill(glass);
    g.fillAll();
    g.setColour(Colour(229, 229, 229));
    g.drawHorizontalLine(0, 0, float(getWidth()));
    g.setColour(Colour(209, 209, 209));
    g.drawHorizontalLine(getHeight() - 1, 0, float(getWidth()));
}

// ---- together ----------------------------------------------------------------------------------------------------------------

JedCodeAnnotationComponent::JedCodeAnnotationComponent(
    juce::CodeDocument& document, juce::CodeTokeniser* tokeniser, t_object* owner)
    : editor(document, tokeniser, owner)
{
    addAndMakeVisible(editor);
    addAndMakeVisible(line_numbers);
    editor.view_changed = [this] { update(); };
}

void JedCodeAnnotationComponent::setFont(const juce::Font& font)
{
    editor.setFont(font);
    resized();
    repaint();
}

void JedCodeAnnotationComponent::addAnnotation(int line, const juce::String& text)
{
    m_annotations.push_back(std::make_unique<JedCodeAnnotation>(*this, line, text));
}

void JedCodeAnnotationComponent::update()
{
    line_numbers.repaint();
    if (line_numbers.getWidth() != line_numbers.wantedWidth())
        return resized();
    for (auto& annotation : m_annotations)
        annotation->place();
}

void JedCodeAnnotationComponent::resized()
{
    // The width of the line numbers depends on how many lines fit into the height.
    editor.setSize(editor.getWidth(), getHeight());
    int left = line_numbers.wantedWidth();
    line_numbers.setBounds(0, 0, left, getHeight());
    editor.setBounds(left, 0, std::max(0, getWidth() - left), getHeight());
    for (auto& annotation : m_annotations)
        annotation->place();
}
