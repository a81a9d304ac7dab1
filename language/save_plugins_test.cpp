#include "language/save_plugins.h"

#include <doctest/doctest.h>

#include <string>

#include "tests/support/captured.h"

TEST_CASE("save plug-ins are listed by module and counted over all") {
  const save_operations operations = {"pictures", nullptr, nullptr, nullptr};
  saveplugin rows[] = {
      {&operations, "old", "No more", ".x", nullptr, SAVE_LISTED, nullptr},
      {&operations, "png", "Small files", ".png", nullptr, SAVE_ENABLED | SAVE_LISTED, nullptr},
      {&operations, "raw", "Hidden", ".raw", nullptr, SAVE_ENABLED, nullptr},
      {},
  };
  resourcelist list;
  resource_register(&list, "Recorder", rows, nullptr, RESOURCE_ACTIVE, 500);

  captured output;
  const std::string all =
      "300- ** MODULE: Recorder\n300- pictures:old - No more\n300- pictures:png - Small files\n";
  for (const std::string pattern : {"", "recorder"}) {
    saveplugin_list(&list, &output, pattern.c_str());
    CHECK(output.take() == all);
  }
  saveplugin_list(&list, &output, "other");
  CHECK(output.take() == "");

  const char *module = nullptr, *plugin = nullptr;
  CHECK(saveplugin_find_pluginname_by_number(&list, 1, &module, &plugin) == 0);
  CHECK(std::string(plugin) == "raw");
  CHECK(saveplugin_find_pluginname_by_number(&list, 2, &module, &plugin) == 1);
  resource_unregister(&list, "Recorder");
}
