// Fields and links are both named entries of a list that a volume, a view, a renderer or the whole program
// holds. What their commands share is written once, for either kind of entry.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "commands/command_call.h"
#include "language/reply.h"
#include "language/results.h"
#include "volume/attachments.h"
#include "volume/field_access.h"
#include "volume/linked_list.h"

template <class Entry>
struct entry_kind;

template <>
struct entry_kind<extrafield> {
  static constexpr const char* name = "field";
  static constexpr bool may_be_nameless = false;
  static constexpr size_t longest_name = sizeof extrafield::name - 1;
  static constexpr auto& find_list = field_getdir_nolinks;
  static constexpr auto& find = extrafield_get_byname;
  static constexpr auto& destroy = extrafield_free;
  static bool rename(extrafield* field, const std::string& name) {
    snprintf(field->name, sizeof field->name, "%s", name.c_str());
    return true;
  }
};

template <>
struct entry_kind<aliaslist> {
  static constexpr const char* name = "link";
  static constexpr bool may_be_nameless = true;
  static constexpr size_t longest_name = SIZE_MAX;
  static constexpr auto& find_list = field_getal_nolinks;
  static constexpr auto& find = aliaslist_get_byfrom;
  static constexpr auto& destroy = aliaslist_free;
  static bool rename(aliaslist* link, const std::string& name) {
    char* const copy = strdup(name.c_str());
    if (!copy) return false;
    free(link->from);
    link->from = copy;
    return true;
  }
};

// The result is -1 until the command has done its work, then 0.
struct field_call : command_call {
  field_call(const cmdentry* row, cmd_context* context, char* args, const char* synopsis)
      : command_call(row, context, args, synopsis) {
    rc_set_int(context, -1);
  }

  bool forced() {
    bool force = false;
    while (option("f")) force = true;
    return force;
  }
  int done() { return succeed(), ok(); }
  int done(const std::string& text) { return succeed(), ok(text.c_str()); }

  // Whoever draws with a field or a link sees that something became of it.
  void changed(extrafield* field) {
    changes(field);
    mark_changed();
  }
  void changed(aliaslist*) {
    changes_views();
    mark_changed();
  }

 private:
  void succeed() {
    if (!answered()) rc_set_int(context(), 0);
  }
};

// What a path in a command's arguments leads to: a list, the name in it, and the entry of that name, if there
// is one.
template <class Entry>
class named_entry {
  using kind = entry_kind<Entry>;

 public:
  enum purpose { any, to_create };

  // 506 with `what` when there is no path, with `not_valid` when it leads nowhere.
  named_entry(field_call* call, const char* what, const char* not_valid = "path not valid", purpose use = any)
      : call_(call) {
    const std::string path = call->word(127, what);
    if (call->answered()) return;
    const char* name = "";
    list_ = kind::find_list(path.c_str(), GF_VOL_CURRENT, nullptr, &name);
    if (!list_ || (use == to_create && !*name && !kind::may_be_nameless)) {
      call->invalid(not_valid);
      return;
    }
    name_ = std::string(name).substr(0, kind::longest_name);
    entry_ = kind::find(list_, name_.c_str());
  }

  Entry* get() const { return entry_; }
  Entry* first() const { return list_ ? *list_ : nullptr; }
  const std::string& name() const { return name_; }

  void must_exist() const {
    if (!call_->answered() && !entry_) call_->invalid((std::string(kind::name) + " not found").c_str());
  }
  void must_be_free(bool force, const char* prefix = "") const {
    if (call_->answered() || !entry_ || force) return;
    call_->invalid((std::string(prefix) + kind::name + " exists").c_str());
  }

  // The list gets another entry in place of the one that it had, if any.
  void put(Entry* entry) {
    remove();
    list_push(list_, entry);
    entry_ = entry;
    call_->changed(entry);
  }
  void remove() {
    if (Entry* const old = take()) kind::destroy(old);
  }
  // The entry leaves its list, but lives on.
  Entry* take() {
    Entry* const taken = entry_;
    entry_ = nullptr;
    if (!taken) return nullptr;
    call_->changes_views();  // they make the buffers anew that they draw into
    call_->changed(taken);
    return list_unlink(list_, taken) ? taken : nullptr;
  }

 private:
  field_call* const call_;
  Entry** list_ = nullptr;
  std::string name_;
  Entry* entry_ = nullptr;
};

template <class Entry>
int delete_entry(cmdentry* row, cmd_context* context, char* args, const char* answer) {
  field_call call(row, context, args, "(name)");
  named_entry<Entry> entry(&call, "name");
  entry.must_exist();
  if (call.answered()) return 0;
  entry.remove();
  return call.done(answer);
}

// Calls print(entry) for all that lie where the path leads; its last part does not matter.
template <class Entry, class Print>
int show_entries(cmdentry* row, cmd_context* context, char* args, const Print& print) {
  field_call call(row, context, args, "(path)");
  const named_entry<Entry> entries(&call, "name");
  if (call.answered()) return 0;
  tcp_printf(context->reply, "303-List follows:\n");
  for (const Entry* entry = entries.first(); entry; entry = entry->next) print(*entry);
  tcp_printf(context->reply, "303 End of List.\n");
  rc_set_int(context, 0);
  return 0;
}

// The two paths of a command that moves or copies an entry.
template <class Entry>
struct entry_move {
  field_call call;
  const bool force;
  named_entry<Entry> from, to;

  entry_move(cmdentry* row, cmd_context* context, char* args)
      : call(row, context, args, "([-f] from to)"),
        force(call.forced()),
        from(read_source(&call)),
        to(&call, "to", "to path not valid", named_entry<Entry>::to_create) {
    to.must_be_free(force, "target ");
  }
  bool onto_itself() const { return from.get() == to.get(); }

 private:
  static named_entry<Entry> read_source(field_call* call) {
    named_entry<Entry> source(call, "from", "from path not valid");
    source.must_exist();
    return source;
  }
};

template <class Entry>
int move_entry(cmdentry* row, cmd_context* context, char* args) {
  entry_move<Entry> move(row, context, args);
  field_call& call = move.call;
  if (call.answered()) return 0;
  if (move.onto_itself()) return call.done();
  if (!entry_kind<Entry>::rename(move.from.get(), move.to.name())) {
    return call.fail((std::string("Problem moving ") + entry_kind<Entry>::name + ".").c_str());
  }
  move.to.put(move.from.take());
  return call.done();
}
