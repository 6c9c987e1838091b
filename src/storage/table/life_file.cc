#include "storage/table/life_file.h"

#include <random>

namespace corvane {
namespace {

Path life_path(const Path& table) { return concat(table, ".life"); }

// Little-endian, as all files are. A reader beside the writer must find the guard raised before the token changes, so
// the bytes go out in this order, in one call.
using LifeBytes = std::array<uint64_t, 4>;

}  // namespace

Result<LifeFile> LifeFile::read(const Path& table, const LifeFile& known) {
  const SeenFile seen = TRY(SeenFile::look(life_path(table), known.file));
  if (!seen) return LifeFile();
  LifeBytes numbers = {};
  const std::span<uint8_t> bytes(reinterpret_cast<uint8_t*>(numbers.data()), sizeof numbers);
  if (TRY(seen.held->file().read_at(0, bytes)) < sizeof numbers) numbers = {};
  return LifeFile{seen.held, {numbers[0], numbers[1], numbers[2], numbers[3]}};
}

Status LifeFile::write(const Path& table, const TableLife& next) {
  if (!file) file = TRY(HeldFile::create(life_path(table), table));
  const LifeBytes numbers = {next.number, next.dropped_columns, next.guard, next.token};
  TRY(TRY(file->writable())->write_at(0, {reinterpret_cast<const uint8_t*>(numbers.data()), sizeof numbers}));
  life = next;
  return {};
}

Status remove_life_file(const Path& table) { return remove_file(life_path(table)); }

uint64_t random_token() {
  std::random_device device;
  const uint64_t number = uint64_t{device()} << 32 | device();
  return number ? number : 1;
}

}  // namespace corvane
