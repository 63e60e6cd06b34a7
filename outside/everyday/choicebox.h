// The base of boxes that choose one of several names, by index, by name or with the mouse. The index leaves the left outlet, and
// before it the name leaves the right one. What ValueBox says of its classes holds here, too. The list of names may change on one
// thread while another sends or draws, so it is only reached under its lock.
#pragma once

#include <kiv/atomtext.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "valuebox.h"

template<class Self> class ChoiceBox : public ValueBox<Self> {
    using Base = ValueBox<Self>;

public:
    void build(t_dictionary* d)
    {
        m_name_out = outlet_new(this, nullptr);
        Base::build(d);
    }

    static constexpr int32_t parameter_type = PARAMETER_ENUM;
    void describe_parameter()
    {
        auto items = this->items();
        this->set_parameter_setting("parameter_enum", items);
    }

    void attribute_changed(t_symbol* name)
    {
        if (name == s_items_name && this->parameter_setting(PARAMETER_INFO_TYPE) == PARAMETER_ENUM)
            describe_parameter();
    }

    // An item that still reads the same stays what it is, such as a number.
    void items_changed()
    {
        int32_t argc = 0;
        t_atom* argv = nullptr;
        if (object_parameter_getinfo(this, PARAMETER_INFO_ENUM, &argc, &argv) != 0)
            return;
        auto items = this->items();
        std::vector<t_atom> all(argv, argv + argc);
        sysmem_freeptr(argv);
        size_t same = 0;
        for (size_t i = 0; i < std::min(items.size(), all.size()); ++i)
            if (text_of(1, &items[i]) == text_of(1, &all[i])) {
                all[i] = items[i];
                ++same;
            }
        if (!all.empty() && (same < all.size() || same < items.size()))
            object_attr_setvalueof(this, s_items_name, int32_t(all.size()), all.data());
    }

    int32_t fit(int32_t index) const { return std::clamp(index, 0, std::max(m_count - 1, 0)); }
    void send()
    {
        m_value = chosen();      // the list of names may have changed
        auto item = this->item(this->value());
        if (!item)
            return;
        if (item->type == ATOM_LONG)
            outlet_int(m_name_out, atom_getlong(&*item));
        else if (item->type == ATOM_FLOAT)
            outlet_float(m_name_out, atom_getfloat(&*item));
        else
            outlet_anything(m_name_out, atom_getsym(&*item), 0, nullptr);
        Base::send();
    }

protected:
    using Base::m_value;

    static void add_choice_messages(kiv::BoxClass<Self>& c, const char* items)
    {
        s_items_name = gensym(items);
        Base::add_value_messages(c);
        c.template on<&Self::send>("bang").template on<&ChoiceBox::take_name>("symbol");
        c.template attribute<&ChoiceBox::m_items, &ChoiceBox::items, &ChoiceBox::set_items>(items);
    }

    int32_t chosen() const { return fit(m_value); }
    int32_t count() const { return m_count; }
    std::string name_of(int32_t index) const
    {
        auto item = this->item(index);
        return item ? text_of(1, &*item) : std::string();
    }

private:
    std::vector<t_atom> items() const
    {
        std::lock_guard guard(m_lock);
        return { m_items, m_items + m_count };
    }
    std::optional<t_atom> item(int32_t index) const
    {
        std::lock_guard guard(m_lock);
        return index >= 0 && index < m_count ? std::optional(m_items[index]) : std::nullopt;
    }
    void set_items(kiv::Atoms atoms)
    {
        std::lock_guard guard(m_lock);
        m_count = int32_t(std::min(atoms.size(), std::size(m_items)));
        std::copy_n(atoms.begin(), m_count, m_items);
    }

    static std::string text_of(int32_t argc, const t_atom* argv)
    {
        int32_t size = 0;
        char* text = nullptr;
        atom_gettext(argc, argv, &size, &text, ATOM_TEXT_PLAIN);
        std::string result = text ? text : "";
        sysmem_freeptr(text);
        return result;
    }

    void take_name(t_symbol*, kiv::Atoms atoms)
    {
        auto name = text_of(int32_t(atoms.size()), atoms.data());
        for (int32_t i = 0; auto& item : items()) {
            if (text_of(1, &item) == name)
                return this->take(i);
            ++i;
        }
    }

    static inline t_symbol* s_items_name = nullptr;
    t_outlet* m_name_out = nullptr;
    mutable std::mutex m_lock;      // guards the next two
    t_atom m_items[256] {};
    int32_t m_count = 0;
};
