// The methods that read blob cells of the current table, whole, in ranges, or as they are stored.
#include "python/bindings/corv_storage.h"
#include "python/results.h"
#include "storage/on_demand/snapshot/blob_store.h"

namespace corvane {
namespace {

using Ids = std::vector<int64_t>;
using Cell = std::optional<std::string>;

// Turns the stored cell of the `index`-th id into what the caller wants of it.
using Resolve = FunctionRef<Result<std::string>(BlobReader&, std::string cell, size_t index)>;

// One for each id; nothing where there is no blob.
std::vector<Cell> read_cells(CorvStorage& self, std::string_view column, const Ids& ids, Resolve resolve) {
  if (column.empty()) return {};
  if (std::ranges::all_of(ids, [](int64_t id) { return id < 0; })) return std::vector<Cell>(ids.size());
  return self.current_table().read([&](const SnapshotPtr& table) -> Result<std::vector<Cell>> {
    BlobReader reader(table->path());
    std::vector<Cell> cells;
    for (const int64_t id : ids) {
      Cell cell = TRY(read_blob_cell(*table, column, id));
      if (cell) cell = TRY(resolve(reader, std::move(*cell), cells.size()));
      cells.push_back(std::move(cell));
    }
    return cells;
  });
}

std::vector<Cell> stored_cells(CorvStorage& self, std::string_view column, const Ids& ids) {
  return read_cells(self, column, ids,
                    [](BlobReader&, std::string cell, size_t) -> Result<std::string> { return cell; });
}

nb::list bytes_list(const std::vector<Cell>& cells) {
  nb::list list;
  for (const Cell& cell : cells) list.append(cell ? nb::object(nb::bytes(cell->data(), cell->size())) : nb::none());
  return list;
}

nb::list contents(CorvStorage& self, std::string_view column, const Ids& ids,
                  FunctionRef<std::optional<BlobRange>(size_t index)> range_of) {
  const auto resolve = [&](BlobReader& reader, std::string cell, size_t index) -> Result<std::string> {
    ByteWriter content;
    TRY(reader.read(cell, range_of(index), content));
    return std::string(as_text(content.view()));
  };
  return bytes_list(read_cells(self, column, ids, resolve));
}

nb::list read_blobs(CorvStorage& self, std::string_view column, const Ids& ids) {
  return contents(self, column, ids, [](size_t) { return std::optional<BlobRange>(); });
}

nb::list read_blob_ranges(CorvStorage& self, std::string_view column, const Ids& ids,
                          const std::vector<uint64_t>& offsets, std::optional<uint64_t> length) {
  if (ids.size() != offsets.size()) raise(PyExc_ValueError, "ids and offsets must have the same length");
  return contents(self, column, ids, [&](size_t index) { return std::optional(BlobRange{offsets[index], length}); });
}

nb::object info_of(const Cell& cell) {
  const std::optional<BlobDescriptor> blob = cell ? BlobDescriptor::parse(*cell) : std::nullopt;
  if (!blob) return nb::none();
  nb::dict info;
  info["mode"] = to_python(kBlobModeNames[std::to_underlying(blob->mode)]);
  info["length"] = blob->blob_length;
  info["checksum"] = blob->checksum;
  info["locator_length"] = blob->payload.size();
  return info;
}

nb::list read_blob_infos(CorvStorage& self, std::string_view column, const Ids& ids) {
  nb::list infos;
  for (const Cell& cell : stored_cells(self, column, ids)) infos.append(info_of(cell));
  return infos;
}

nb::object only(const nb::list& answers) { return answers.size() == 0 ? nb::none() : nb::object(answers[0]); }

nb::object read_blob(CorvStorage& self, std::string_view column, int64_t id) {
  return only(read_blobs(self, column, {id}));
}

nb::object read_blob_range(CorvStorage& self, std::string_view column, int64_t id, uint64_t offset,
                           std::optional<uint64_t> length) {
  return only(read_blob_ranges(self, column, {id}, {offset}, length));
}

nb::object read_blob_descriptor(CorvStorage& self, std::string_view column, int64_t id) {
  return only(bytes_list(stored_cells(self, column, {id})));
}

nb::object read_blob_info(CorvStorage& self, std::string_view column, int64_t id) {
  return only(read_blob_infos(self, column, {id}));
}

}  // namespace

Methods blob_methods() {
  return {
      method<read_blob>("read_blob($self, column, id)"),
      method<read_blobs>("read_blobs($self, column, ids)"),
      method<read_blob_range>("read_blob_range($self, column, id, offset, length=None)"),
      method<read_blob_ranges>("read_blob_ranges($self, column, ids, offsets, length=None)"),
      method<read_blob_descriptor>("read_blob_descriptor($self, column, id)"),
      method<read_blob_info>("read_blob_info($self, column, id)"),
      method<read_blob_infos>("read_blob_infos($self, column, ids)"),
  };
}

}  // namespace corvane
