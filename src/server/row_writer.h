// The rows of a result as messages.
#pragma once

#include "server/message_stream.h"
#include "server/wire_type.h"

namespace corvane {

// 2000-01-01, from which binary dates and timestamps count.
inline constexpr int32_t kWireEpochDay = 10'957;

enum class WireFormat : uint16_t { Text, Binary };

// How a column of a result is sent.
struct WireColumn {
  std::string name;
  WireType type;
  WireFormat format = WireFormat::Text;
};

using WireColumns = std::vector<WireColumn>;

// "\x01ff"
std::string hex_text(std::string_view bytes);

// Fails for more columns than a message can count.
Result<WireColumns> wire_columns(const arrow::Schema& schema);

void write_row_description(const WireColumns& columns, ByteWriter& out);

// The first `count` rows of `rows`, which keeps the others.
Batches take_rows(Batches& rows, int64_t count);

// Fails for a row that is too long to be sent.
Status check_rows(const Batches& batches);

// A DataRow for each row, which `check_rows` has passed. A column that was announced as `Varchar` is sent as text
// whatever its type. Ends early when the thread's work is cancelled.
Status write_rows(const Batches& batches, const WireColumns& columns, MessageStream& stream);

}  // namespace corvane
