#include "core/registry.h"

#include <doctest/doctest.h>

#include <functional>
#include <string>

#include "language/command.h"

namespace {

std::string names(const resourcelist& list) {
  std::string all;
  for (const resource* node = list.first; node; node = node->next) all += std::string(node->name) + " ";
  return all;
}

cmdentry named(const char* name) {
  cmdentry row;
  row.name = name;
  return row;
}

// Registers a table that was made at run time, as scripts do.
void add_table(resourcelist& list, const char* name, std::initializer_list<const char*> rows,
               int priority = 500) {
  cmdentry* table = table_alloc<cmdentry>();
  for (const char* row : rows) table = table_insert(table, -1, named(row));
  resource_register(&list, name, table, nullptr, RESOURCE_ACTIVE | RESOURCE_ALLOCATED, priority);
}

void edit(resourcelist& list, const char* name, const std::function<cmdentry*(cmdentry*)>& change) {
  resource* node = resource_find_by_name(&list, name);
  node->table = change(static_cast<cmdentry*>(node->table));
}

}  // namespace

TEST_CASE("tables are kept by priority, the newest of equals first") {
  resourcelist list;
  add_table(list, "middle", {});
  add_table(list, "last", {}, 1);
  add_table(list, "first", {}, 1000);
  add_table(list, "newer", {});
  CHECK(names(list) == "first newer middle last ");
  CHECK(resource_register(&list, std::string(31, 'x').c_str(), nullptr, nullptr, 0, 0) == 1);
  CHECK(resource_register(nullptr, "x", nullptr, nullptr, 0, 0) == 2);
  CHECK(resource_unregister(&list, "Middle") == 1);
  table_unregister_all<cmdentry>(&list);
  CHECK(names(list) == "");
}

TEST_CASE("rows are inserted and deleted in place") {
  static int destroyed;
  destroyed = 0;
  cmdentry* table = command_list_alloc();
  cmdentry row = named("b");
  row.destructor = [](cmdentry*) { return ++destroyed; };
  table = command_list_insert(table, -1, &row);
  row.name = "a";
  table = command_list_insert(table, 0, &row);
  CHECK(command_list_insert(table, 3, &row) == nullptr);
  CHECK(command_list_delete(table, 2) == nullptr);
  CHECK(command_list_delete(table, -1) == nullptr);
  CHECK(std::string(table[0].name) + table[1].name == "ab");
  table = command_list_delete(table, 0);
  CHECK(destroyed == 1);
  CHECK(std::string(table[0].name) == "b");
  CHECK(table[1].name == nullptr);
  command_list_free(table);
  CHECK(destroyed == 2);
  free(table);
}

TEST_CASE("a walk stays right while its handlers change the list") {
  const struct {
    std::string what;
    std::function<void(resourcelist&)> change;  // made when the walk is at "2"
    std::string seen;
  } cases[] = {
      {"nothing", [](resourcelist&) {}, "123456"},
      {"a row behind is deleted",
       [](resourcelist& list) { edit(list, "one", [](auto* t) { return table_delete(t, 2); }); }, "12456"},
      {"the row itself is deleted",
       [](resourcelist& list) { edit(list, "one", [](auto* t) { return table_delete(t, 1); }); }, "123456"},
      {"a row is inserted before",
       [](resourcelist& list) { edit(list, "one", [](auto* t) { return table_insert(t, 0, named("x")); }); },
       "123456"},
      {"a row is appended: it waits for the next walk",
       [](resourcelist& list) { edit(list, "one", [](auto* t) { return table_insert(t, -1, named("x")); }); },
       "123456"},
      {"the next table goes",
       [](resourcelist& list) {
         void* table = resource_find_by_name(&list, "two")->table;
         resource_unregister(&list, "two");
         free(table);
       },
       "123"},
      {"all tables go", [](resourcelist& list) { table_unregister_all<cmdentry>(&list); }, "12"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    resourcelist list;
    add_table(list, "two", {"4", "5", "6"});
    add_table(list, "one", {"1", "2", "3"});
    std::string seen;
    {
      table_walk<cmdentry> walk(&list);
      while (const cmdentry* row = walk.next()) {
        seen += row->name;
        if (seen == "12") c.change(list);
      }
    }
    CHECK(seen == c.seen);
    table_unregister_all<cmdentry>(&list);
  }
}
