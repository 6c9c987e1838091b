#include "storage/fts/fts_settings.h"

#include "testing.h"

namespace corvane {

TEST_CASE("full-text settings are kept by table, and a damaged file stays as it is") {
  const TemporaryDirectory root;
  const Path directory = root.path / "sales";
  const Path file = directory / "fts_config.json";
  const Path a = directory / "a.corv", b = directory / "b.corv", z = directory / "z.corv";
  const auto fast = DurabilityLevel::Fast;
  const FtsSettings titled{true, {{"ti\"tle", "body"}}, true, 5};
  must(apply_fts_index_config(b, titled, fast));
  must(apply_fts_index_config(a, titled, fast));
  must(apply_fts_index_config(a, {.enabled = true}, fast));
  CHECK((*must(read_file(file)))->ToString() ==
        R"({"a":{"config":{"cache_size":10000,"lazy_load":false},"enabled":true,"index_fields":null},)"
        R"("b":{"config":{"cache_size":5,"lazy_load":true},"enabled":true,"index_fields":["ti\"tle","body"]}})");
  CHECK(*must(load_fts_config(directory))->find("b") == titled);
  CHECK(must(fts_enabled_databases(root.path)) == std::vector<std::string>{"sales"});

  // What others have written stays, and so does the rest of an entry.
  must(replace_file(file, as_bytes(R"({"z":{"x":[1.5],"enabled":true},"a":7})"), Sync::None));
  must(set_fts_enabled(z, false, fast));
  must(set_fts_enabled(a, true, fast));
  CHECK((*must(read_file(file)))->ToString() == R"({"a":7,"z":{"enabled":false,"x":[1.5]}})");
  must(remove_fts_config(a, fast));
  must(remove_fts_config(a, fast));
  CHECK((*must(read_file(file)))->ToString() == R"({"z":{"enabled":false,"x":[1.5]}})");

  must(replace_file(file, as_bytes("[1]"), Sync::None));
  CHECK(error_of(apply_fts_index_config(a, {}, fast)).starts_with("Corrupt fts_config.json"));
  CHECK((*must(read_file(file)))->ToString() == "[1]");
}

}  // namespace corvane
