#include "fts/storage/roaring.h"

#include <bit>

#include "base/check.h"

namespace corvane {
namespace {

constexpr uint32_t kPlainCookie = 12346;
constexpr uint32_t kRunCookie = 12347;
constexpr size_t kLongestArray = 4096;
constexpr size_t kBitsetBytes = 8192;
constexpr size_t kOffsetsFrom = 4;  // containers, where there are runs
constexpr std::string_view kTruncated = "bitmap is cut off";

void append_container(ByteWriter& out, std::span<const uint64_t> ids) {
  if (ids.size() <= kLongestArray) {
    uint8_t* values = out.extend(2 * ids.size());
    for (size_t i = 0; i < ids.size(); ++i) {
      const auto value = static_cast<uint16_t>(ids[i]);
      std::memcpy(values + 2 * i, &value, 2);
    }
    return;
  }
  uint64_t words[kBitsetBytes / 8] = {};
  for (const uint64_t id : ids) words[(id & 0xFFFF) / 64] |= uint64_t{1} << id % 64;
  out.bytes({reinterpret_cast<const uint8_t*>(words), kBitsetBytes});
}

// The ids from `begin` on that share its bits above `shift`.
size_t group_end(std::span<const uint64_t> ids, size_t begin, int shift) {
  const uint64_t last = ids[begin] | ((uint64_t{1} << shift) - 1);
  if (ids.back() <= last) return ids.size();
  return std::ranges::upper_bound(ids.subspan(begin), last) - ids.begin();
}

void append_bucket(ByteWriter& out, std::span<const uint64_t> ids) {
  const size_t cookie = out.size();
  out.write<uint32_t>(kPlainCookie);
  const size_t count_at = out.size();
  out.write<uint32_t>(0);
  uint32_t containers = 0;
  for (size_t begin = 0, end; begin < ids.size(); begin = end, ++containers) {
    end = group_end(ids, begin, 16);
    out.write<uint16_t>(static_cast<uint16_t>(ids[begin] >> 16));
    out.write<uint16_t>(static_cast<uint16_t>(end - begin - 1));
  }
  out.patch<uint32_t>(count_at, containers);
  size_t offset_at = out.size();
  out.zeros(4 * containers);
  for (size_t begin = 0, end; begin < ids.size(); begin = end, offset_at += 4) {
    end = group_end(ids, begin, 16);
    out.patch<uint32_t>(offset_at, static_cast<uint32_t>(out.size() - cookie));
    append_container(out, ids.subspan(begin, end - begin));
  }
}

Status append_values(Bytes values, uint64_t base, DocumentIds& ids) {
  int32_t previous = -1;
  for (size_t i = 0; i < values.size(); i += 2) {
    const int32_t value = load<uint16_t>(values.data() + i);
    if (value <= previous) return invalid_data("array values do not ascend");
    ids.push_back(base + static_cast<uint64_t>(previous = value));
  }
  return {};
}

Status append_bits(Bytes bits, size_t count, uint64_t base, DocumentIds& ids) {
  const size_t before = ids.size();
  for (size_t at = 0; at < bits.size(); at += 8) {
    for (auto word = load<uint64_t>(bits.data() + at); word != 0; word &= word - 1) {
      ids.push_back(base + 8 * at + std::countr_zero(word));
    }
  }
  if (ids.size() - before != count) return invalid_data("bitset has another number of values");
  return {};
}

Status append_runs(Bytes runs, uint64_t base, DocumentIds& ids) {
  int32_t previous = -1;
  for (size_t i = 0; i < runs.size(); i += 4) {
    const int32_t first = load<uint16_t>(runs.data() + i);
    const int32_t last = first + load<uint16_t>(runs.data() + i + 2);
    if (first <= previous || last > 0xFFFF) return invalid_data("runs do not ascend");
    for (int32_t value = first; value <= last; ++value) ids.push_back(base + static_cast<uint64_t>(value));
    previous = last;
  }
  return {};
}

Status read_bucket(ByteReader& reader, uint64_t high, uint64_t most, DocumentIds& ids) {
  const auto cookie = TRY(reader.read<uint32_t>(kTruncated));
  const bool has_runs = (cookie & 0xFFFF) == kRunCookie;
  if (!has_runs && cookie != kPlainCookie) return invalid_data("unknown cookie ", cookie);
  const size_t containers = has_runs ? (cookie >> 16) + 1 : TRY(reader.read<uint32_t>(kTruncated));
  const Bytes run_flags = TRY(reader.bytes(has_runs ? (containers + 7) / 8 : 0, kTruncated));
  const Bytes headers = TRY(reader.items(containers, 4, kTruncated));
  if (!has_runs || containers >= kOffsetsFrom) TRY(reader.items(containers, 4, kTruncated));

  int32_t previous = -1;
  for (size_t i = 0; i < containers; ++i) {
    const int32_t key = load<uint16_t>(headers.data() + 4 * i);
    if (key <= previous) return invalid_data("containers do not ascend");
    previous = key;
    const size_t count = load<uint16_t>(headers.data() + 4 * i + 2) + size_t{1};
    const uint64_t base = high << 32 | static_cast<uint64_t>(key) << 16;
    if (has_runs && run_flags[i / 8] >> i % 8 & 1) {
      const size_t runs = TRY(reader.read<uint16_t>(kTruncated));
      TRY(append_runs(TRY(reader.items(runs, 4, kTruncated)), base, ids));
    } else if (count <= kLongestArray) {
      TRY(append_values(TRY(reader.items(count, 2, kTruncated)), base, ids));
    } else {
      TRY(append_bits(TRY(reader.bytes(kBitsetBytes, kTruncated)), count, base, ids));
    }
    if (ids.size() > most) return invalid_data("bitmap has more than ", most, " ids");
  }
  return {};
}

}  // namespace

void append_bitmap(ByteWriter& out, std::span<const uint64_t> ids) {
  DCHECK(std::ranges::adjacent_find(ids, std::greater_equal()) == ids.end());
  const size_t count_at = out.size();
  out.write<uint64_t>(0);
  uint64_t buckets = 0;
  for (size_t begin = 0, end; begin < ids.size(); begin = end, ++buckets) {
    end = group_end(ids, begin, 32);
    out.write<uint32_t>(static_cast<uint32_t>(ids[begin] >> 32));
    append_bucket(out, ids.subspan(begin, end - begin));
  }
  out.patch<uint64_t>(count_at, buckets);
}

Result<DocumentIds> read_bitmap(Bytes bytes, uint64_t most) {
  ByteReader reader(bytes);
  DocumentIds ids;
  const auto buckets = TRY(reader.read<uint64_t>(kTruncated));
  int64_t previous = -1;
  for (uint64_t i = 0; i < buckets; ++i) {
    const int64_t high = TRY(reader.read<uint32_t>(kTruncated));
    if (high <= previous) return invalid_data("buckets do not ascend");
    previous = high;
    TRY(read_bucket(reader, static_cast<uint64_t>(high), most, ids));
  }
  if (!reader.at_end()) return invalid_data("bytes behind the bitmap");
  return ids;
}

}  // namespace corvane
