#include "storage/table/life_file.h"

#include <unistd.h>

#include <random>

namespace corvane {
namespace {

// Little-endian, as all files are. A reader beside the writer must find the guard raised before the token changes, so
// the bytes go out in this order, in one call.
using LifeBytes = std::array<uint64_t, 4>;

constexpr uint64_t place_of(uint64_t dropped_column) { return sizeof(LifeBytes) + dropped_column * sizeof(uint32_t); }

}  // namespace

Result<LifeFile> LifeFile::read(const Path& table, const LifeFile& known) {
  const SeenFile seen = TRY(SeenFile::look(life_path(table), known.file));
  if (!seen) return LifeFile();
  LifeBytes numbers = {};
  const std::span<uint8_t> bytes(reinterpret_cast<uint8_t*>(numbers.data()), sizeof numbers);
  if (TRY(seen.held->file().read_at(0, bytes)) < sizeof numbers) numbers = {};
  const auto low = static_cast<uint32_t>(numbers[1]), high = static_cast<uint32_t>(numbers[1] >> 32);
  return LifeFile{seen.held, {numbers[0], low, high, numbers[2], numbers[3]}};
}

Status LifeFile::write(const Path& table, const TableLife& next) {
  if (!file) file = TRY(HeldFile::create(life_path(table), table));
  const LifeBytes numbers = {next.number, next.dropped_columns | uint64_t{next.columns_before} << 32, next.guard,
                             next.token};
  TRY(TRY(file->writable())->write_at(0, {reinterpret_cast<const uint8_t*>(numbers.data()), sizeof numbers}));
  life = next;
  return {};
}

Status LifeFile::write_next_place(uint32_t place) const {
  const auto bytes = std::bit_cast<std::array<uint8_t, sizeof place>>(place);
  return TRY(file->writable())->write_at(place_of(life.dropped_columns), bytes);
}

Result<std::vector<uint32_t>> places_of_dropped_columns(const Path& table, uint32_t first, uint32_t end) {
  std::vector<uint32_t> places(std::max(first, end) - first);
  if (places.empty()) return places;
  const File file = TRY(File::open(life_path(table), OpenMode::Read));
  const std::span<uint8_t> bytes(reinterpret_cast<uint8_t*>(places.data()), places.size() * sizeof(uint32_t));
  if (TRY(file.read_at(place_of(first), bytes)) < bytes.size()) return invalid_data("cut off: ", file.path());
  return places;
}

Path life_path(const Path& table) { return concat(table, ".life"); }

uint64_t random_token() {
  uint64_t token = 0;
  // A `std::random_device` asks the processor, which may take 50 µs in a virtual machine.
  if (getentropy(&token, sizeof token) != 0) {
    std::random_device device;
    token = uint64_t{device()} << 32 | device();
  }
  return token ? token : 1;
}

}  // namespace corvane
