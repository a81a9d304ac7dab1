#include "language/sync.h"

#include <doctest/doctest.h>

#include <functional>
#include <string>
#include <vector>

#include "language/vars.h"

namespace {

struct object {
  int32_t number = 0;
  double pair[2] = {};
  uint32_t dirty = 0;
};

sync_item item_of(object& owner, uint32_t flags = SYNC_BOTH) {
  sync_item item;
  item.base = &owner;
  item.base_size = sizeof owner;
  item.field = &owner.number;
  item.field_size = sizeof owner.number;
  item.flags = flags;
  item.dirty = &owner.dirty;
  item.dirty_bits = 4;
  return item;
}

// Objects whose numbers are 1, 2, ... and which leave the engine when the test ends.
struct objects {
  std::vector<object> all;

  explicit objects(int count) : all(count) {
    for (int i = 0; i < count; ++i) all[i].number = i + 1;
  }
  ~objects() {
    for (object& each : all) sync_remove_base(&each, sizeof each);
  }
  int pair(int a, int b) {
    sync_item first = item_of(all[a]), second = item_of(all[b]);
    return sync_add_pair(&first, &second);
  }
  int set(int index, int value) {
    all[index].number = value;
    sync_item item = item_of(all[index]);
    return sync_send(&item);
  }
  std::string numbers() const {
    std::string text;
    for (const object& each : all) text += std::to_string(each.number) + " ";
    return text;
  }
};

}  // namespace

TEST_CASE("linked fields take and keep one value") {
  objects o(5);
  CHECK(o.pair(0, 1) == 1);
  CHECK(o.numbers() == "1 1 3 4 5 ");
  CHECK(o.all[1].dirty == 4);
  CHECK(o.all[0].dirty == 0);
  CHECK(o.pair(1, 2) == 1);  // one list of three
  CHECK(o.set(2, 7) == 2);
  CHECK(o.numbers() == "7 7 7 4 5 ");
  CHECK(o.pair(3, 4) == 1);
  CHECK(o.pair(2, 3) == 1);  // merges the lists
  CHECK(o.set(4, 9) == 4);
  CHECK(o.numbers() == "9 9 9 9 9 ");
  CHECK(o.pair(0, 4) == 0);  // linked already

  sync_item gone = item_of(o.all[0]);
  CHECK(sync_remove(&gone) == 1);
  CHECK(o.set(1, 2) == 3);
  CHECK(o.numbers() == "9 2 2 2 2 ");
  for (int i = 1; i < 4; ++i) CHECK(sync_remove_base(&o.all[i], sizeof(object)) == 1);
  CHECK(sync_remove_base(&o.all[4], sizeof(object)) == 0);  // nobody is linked to itself
}

TEST_CASE("items may only send or only receive") {
  objects o(2);
  sync_item sender = item_of(o.all[0], SYNC_SENDS), receiver = item_of(o.all[1], SYNC_RECEIVES);
  CHECK(sync_add_pair_ext(&sender, &receiver, 1) == 1);
  CHECK(o.numbers() == "1 2 ");  // only linked
  CHECK(o.set(1, 5) == 0);
  CHECK(o.set(0, 6) == 1);
  CHECK(o.numbers() == "6 6 ");

  sync_item wide = item_of(o.all[0]);
  wide.field = o.all[0].pair;
  wide.field_size = sizeof o.all[0].pair;
  CHECK(sync_add_pair(&wide, &receiver) == 0);  // sizes differ
}

TEST_CASE("a part of a field announces all of it") {
  objects o(2);
  sync_item items[2];
  for (int i = 0; i < 2; ++i) {
    items[i] = item_of(o.all[i]);
    items[i].field = o.all[i].pair;
    items[i].field_size = sizeof o.all[i].pair;
  }
  sync_add_pair(&items[0], &items[1]);
  o.all[0].pair[0] = 1;
  o.all[0].pair[1] = 2;
  CHECK(sync_send_field(&o.all[0], &o.all[0].number) == 0);
  CHECK(sync_send_field(&o.all[0], &o.all[0].pair[1]) == 1);
  CHECK(o.all[1].pair[0] == 1);
  CHECK(o.all[1].pair[1] == 2);
}

TEST_CASE("an item follows a pointer to the next object, or to none") {
  objects o(3);
  void* current = &o.all[0];
  sync_item follower = item_of(o.all[0]), partner = item_of(o.all[2]);
  follower.follow = &current;
  sync_add_pair(&follower, &partner);
  current = &o.all[1];
  CHECK(sync_send_indirect(&current) == 1);
  CHECK(o.numbers() == "1 2 2 ");
  current = nullptr;
  CHECK(o.set(2, 8) == 0);
  current = &o.all[0];
  CHECK(o.set(2, 9) == 1);
  CHECK(o.numbers() == "9 2 9 ");
  CHECK(o.all[0].dirty == 4);
  current = nullptr;
  CHECK(sync_remove_base(&o.all[0], sizeof(object)) == 0);  // it waits for the next object
  CHECK(sync_remove_indirect(&current) == 1);
}

TEST_CASE("callbacks may announce the field again and end its partners") {
  static std::function<void()> act;
  objects o(3);
  sync_item items[3];
  for (int i = 0; i < 3; ++i) {
    items[i] = item_of(o.all[i]);
    items[i].callback = [](sync_item*) { act(); };
  }
  act = [] {};
  sync_add_pair(&items[0], &items[1]);
  sync_add_pair(&items[1], &items[2]);
  int calls = 0;
  act = [&] {
    ++calls;
    o.set(1, o.all[1].number);
  };
  CHECK(o.set(0, 5) == 2);
  CHECK(calls == 2);
  act = [&] { sync_remove_base(&o.all[2], sizeof(object)); };
  CHECK(o.set(0, 6) == 1);
  CHECK(o.numbers() == "6 6 5 ");
}

TEST_CASE("variables announce their changes and leave when they end") {
  const var_scope_ptr scope(var_scope_create());
  varentry* const variable = var_add_int(scope.get(), "number", 3);
  objects o(1);
  sync_item item, partner = item_of(o.all[0]);
  item.base = variable;
  item.base_size = sizeof *variable;
  item.field = variable->value;
  item.field_size = sizeof(int32_t);
  item.flags = SYNC_BOTH;
  sync_add_pair(&item, &partner);
  CHECK(o.numbers() == "3 ");
  var_set_int(variable, 4);
  CHECK(o.numbers() == "4 ");
  o.set(0, 5);
  CHECK(variable->as_int() == 5);
  var_var_destroy_inscope(scope.get(), variable);
  CHECK(o.set(0, 6) == 0);
  CHECK(!varentry_changed);
  CHECK(!varentry_destroyed);
}
