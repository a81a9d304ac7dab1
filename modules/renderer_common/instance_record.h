// What a module keeps for each renderer instance: a record among the instance's fields, which ends with it.
//
//   constexpr instance_record<chart> charts{"plot"};
//   chart* const mine = charts.find(*instance);  // null when there is none
#pragma once

#include <memory>
#include <new>
#include <utility>

#include "view/view.h"

template <class T>
class instance_record {
 public:
  explicit constexpr instance_record(const char* name) : name_(name) {}

  T* find(const renderer& instance) const {
    extrafield* const field = field_of(instance);
    return field ? field->plane<T>() : nullptr;
  }
  // Takes the place of the one before. Null when memory is short.
  T* make(renderer* instance, T value) const {
    remove(instance);
    extrafield* const field = extrafield_alloc_1d_private(name_, sizeof(T), 1);
    if (!field) return nullptr;
    T* const record = new (field->plane<void>()) T(std::move(value));
    field->destructor = destroy;
    extrafield_add(&instance->fields, field);
    return record;
  }
  void remove(renderer* instance) const {
    extrafield* const field = field_of(*instance);
    if (field && extrafield_del(&instance->fields, field) == 0) extrafield_free(field);
  }
  void remove_all() const {
    each_instance([this](const view&, renderer* instance) { remove(instance); });
  }
  // body(view, instance, record) for all that have one.
  template <class Body>
  void each(Body&& body) const {
    each_instance([&](const view& where, renderer* instance) {
      if (T* const record = find(*instance)) body(where, instance, record);
    });
  }

 private:
  template <class Body>
  static void each_instance(Body&& body) {
    for (const view* where = viewroot; where; where = where->next) {
      for (const renderer_node* node = where->renderers; node; node = node->next)
        body(*where, node->instance);
    }
  }
  static void destroy(extrafield* field) { std::destroy_at(field->plane<T>()); }
  // Commands may put anything else into the list, under any name.
  extrafield* field_of(const renderer& instance) const {
    extrafield* fields = instance.fields;
    extrafield* const field = extrafield_get_byname(&fields, name_);
    return field && field->destructor == destroy ? field : nullptr;
  }

  const char* name_;
};
