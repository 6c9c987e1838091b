// From Arrow batches to the records of row_group.h. Nothing here touches a file, and row groups do not depend on each
// other: encode them in parallel, and place them afterwards.
//
// The batches hold the columns of the schema in its order, without `_id`; those that they lack at the end are NULL.
// Text may be plain or dictionary-encoded, whatever the schema says. A blob is its descriptor.
#pragma once

#include "storage/on_demand/format/header.h"
#include "storage/on_demand/format/row_group.h"
#include "storage/row_changes.h"

namespace corvane {

struct RowGroupFormat {
  Compression compression = Compression::None;
  bool width_fidelity = true;
  bool implicit_ids = false;  // consecutive ids are not listed
};

// The first of consecutive ids, or one for each row.
using RowGroupIds = std::variant<RowId, std::span<const RowId>>;

struct EncodedRowGroup {
  ByteWriter record;
  RowGroupEntry entry;  // complete but for its offset
};

// Slices of `batches`, one list for each row group: `rows_per_group` rows, or fewer where its body would pass 1 GiB.
std::vector<Batches> cut_into_row_groups(const Batches& batches, uint32_t rows_per_group);

// `schema` with each text column as String or StringDict, whichever stores `rows`, one row group, in less room.
Result<FileSchema> choose_text_coding(FileSchema schema, const Batches& rows);

// Columns of a stored row group, by position, with the owners of their bytes and of their zone map.
struct StoredColumns {
  RowGroupPtr group;
  RowGroupViewPtr view;
  std::vector<std::optional<EncodedColumn>> columns;
};

// Without rows the record is a bare head. Columns that `stored` has are copied from there: they are those of `rows`.
Result<EncodedRowGroup> encode_row_group(const FileSchema& schema, const Batches& rows, RowGroupIds ids,
                                         const RowGroupFormat& format, const StoredColumns& stored = {});

}  // namespace corvane
