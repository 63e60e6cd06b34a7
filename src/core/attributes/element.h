// One value as it lies in an object's field, by the type of the attribute that stands for it.
#pragma once

#include <cstring>

#include "core/atoms/atom.h"

enum class Element : uint8_t { UNKNOWN, CHAR, LONG, FLOAT32, FLOAT64, SYMBOL, OBJECT, ATOM, FILEPATH };

Element element_of(t_symbol* type);

constexpr size_t element_size(Element element)
{
    constexpr uint8_t sizes[] = { 0, 1, 4, 4, 8, sizeof(t_symbol*), sizeof(t_object*), sizeof(t_atom), 2 };
    return sizes[static_cast<size_t>(element)];
}

template<class T> T value_at(const void* field)
{
    T value;
    std::memcpy(&value, field, sizeof value);
    return value;
}

inline t_atom read_element(Element element, const void* field)
{
    switch (element) {
    case Element::CHAR: return as_atom(value_at<uint8_t>(field));
    case Element::LONG: return as_atom(value_at<int32_t>(field));
    case Element::FLOAT32: return as_atom(value_at<float>(field));
    case Element::FLOAT64: return as_atom(value_at<double>(field));
    case Element::SYMBOL: return as_atom(value_at<t_symbol*>(field));
    case Element::OBJECT: return as_atom(value_at<t_object*>(field));
    case Element::ATOM: return value_at<t_atom>(field);
    case Element::FILEPATH: return as_atom(value_at<int16_t>(field));
    default: return as_atom(0);
    }
}

template<class T> void write_as(void* field, const t_atom& a)
{
    T value = atom_as<T>(a);
    std::memcpy(field, &value, sizeof value);
}

inline void write_element(Element element, void* field, const t_atom& a)
{
    switch (element) {
    case Element::CHAR: return write_as<uint8_t>(field, a);
    case Element::LONG: return write_as<int32_t>(field, a);
    case Element::FLOAT32: return write_as<float>(field, a);
    case Element::FLOAT64: return write_as<double>(field, a);
    case Element::SYMBOL: return write_as<t_symbol*>(field, a);
    case Element::OBJECT: return write_as<t_object*>(field, a);
    case Element::ATOM: return write_as<t_atom>(field, a);
    case Element::FILEPATH: return write_as<int16_t>(field, a);
    default: return;
    }
}
