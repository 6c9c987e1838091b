#include "query/executor/files/csv_scanner.h"

#include "query/executor/files/byte_marks.h"

namespace corvane {
namespace {

// Room for the marks is made so many bytes ahead, so that the inner loop need not ask.
constexpr size_t kStretch = 64 * kBlock;

constexpr char kTextAfterQuote[] = "text after a closing quote", kOpenQuote[] = "a quote that is never closed";

// Bit i is set where an odd number of the bits up to i are.
uint64_t running_parity(uint64_t bits) {
  for (int shift = 1; shift < 64; shift *= 2) bits ^= bits << shift;
  return bits;
}

// Tells block after block which bytes lie inside quotes. A doubled quote closes them and opens them again.
class Quotes {
 public:
  bool is_open() const { return inside_ != 0; }
  bool has_stray() const { return has_stray_; }
  // The bytes of the last block that follow a closing quote.
  uint64_t after_closing() const { return after_closing_; }

  uint64_t inside(uint64_t quotes, uint64_t separators) {
    uint64_t inside = inside_;
    if (quotes) {
      inside ^= running_parity(quotes);
      // The first quote that would open in the middle of a field is none, and that changes all that follow it.
      while (const uint64_t stray = quotes & inside & ~((quotes | separators) << 1 | may_open_)) [[unlikely]] {
          const uint64_t first = stray & -stray;
          quotes ^= first;
          inside ^= -first;
          has_stray_ = true;
        }
      inside_ = -(inside >> 63);
    }
    const uint64_t closing = quotes & ~inside;
    after_closing_ = closing << 1 | closes_;
    closes_ = closing >> 63;
    may_open_ = (quotes | separators) >> 63;
    return inside;
  }

 private:
  uint64_t inside_ = 0;    // all bits or none
  uint64_t may_open_ = 1;  // at the first byte of the next block
  uint64_t closes_ = 0;    // just before it
  uint64_t after_closing_ = 0;
  bool has_stray_ = false;
};

// Of the `marks` for the last byte of a delimiter of several, those that have the other bytes before them.
uint64_t whole_delimiters(uint64_t marks, const char* text, size_t block, std::string_view delimiter) {
  for (uint64_t rest = marks; rest; rest &= rest - 1) {
    if (!std::string_view(text, block + std::countr_zero(rest) + 1).ends_with(delimiter)) marks ^= rest & -rest;
  }
  return marks;
}

// What ends the fields of a text, block after block.
class Separators {
 public:
  Separators(std::span<const char> text, std::string_view delimiter)
      : text_(text.data()), size_(text.size()), delimiter_(delimiter) {}

  const Quotes& quotes() const { return quotes_; }
  // The first byte that follows a closing quote and does not end its field.
  std::optional<size_t> text_after_quote() const { return text_after_quote_; }

  struct Marks {
    uint64_t line_ends;
    uint64_t all;
  };
  Marks in_block(size_t block) {
    const char* const bytes = text_ + block;
    const uint64_t line_ends = matches(bytes, '\n');
    uint64_t delimiters = matches(bytes, delimiter_.back());
    if (delimiter_.size() > 1) [[unlikely]]
      delimiters = whole_delimiters(delimiters, text_, block, delimiter_);
    const uint64_t quotes = matches(bytes, '"'), outside = ~quotes_.inside(quotes, line_ends | delimiters);
    if (const uint64_t others = quotes_.after_closing() & ~(quotes | line_ends | delimiters)) [[unlikely]]
      look_for_text(block, others);
    return {line_ends & outside, (line_ends | delimiters) & outside};
  }

 private:
  // Among the bytes `after_quotes` in a block. A field also ends at a carriage return before a line feed, and where a
  // delimiter of several bytes begins.
  void look_for_text(size_t block, uint64_t after_quotes) {
    const char* const bytes = text_ + block;
    after_quotes &= ~(matches(bytes, '\r') & matches(bytes + 1, '\n'));
    for (; after_quotes && !text_after_quote_; after_quotes &= after_quotes - 1) {
      const size_t at = block + std::countr_zero(after_quotes);
      if (at + std::max<size_t>(delimiter_.size(), 2) > size_) return;  // the text has been cut
      if (!std::string_view(text_ + at, delimiter_.size()).starts_with(delimiter_)) text_after_quote_ = at;
    }
  }

  const char* text_;
  size_t size_;
  std::string_view delimiter_;
  Quotes quotes_;
  std::optional<size_t> text_after_quote_;
};

// Tells block after block whether a line in it is blank, but for a carriage return.
class BlankLines {
 public:
  bool in_block(const char* block, uint64_t line_ends) {
    const uint64_t starts = line_ends << 1 | starts_, returns = starts & matches(block, '\r');
    const uint64_t blank = line_ends & (starts | returns << 1 | returns_);
    starts_ = line_ends >> 63;
    returns_ = returns >> 63;
    return blank != 0;
  }

 private:
  uint64_t starts_ = 1, returns_ = 0;  // at the first byte of the next block, and just before it
};

// Writes `base` plus the position of each set bit, and up to seven numbers more: a loop of fixed length has no branch
// to mispredict.
void write_positions(uint64_t bits, uint32_t base, uint32_t* out) {
  do {
    for (int i = 0; i < 8; ++i, bits &= bits - 1) {
      *out++ = base + std::countr_zero(bits);
      asm("" : "+r"(bits));  // gcc would gather the eight in a vector, which takes twice as long
    }
  } while (bits);
}

void make_room(RawVector<uint32_t>& marks, size_t used) {
  if (const size_t needed = used + kStretch + kBlock; needed > marks.size()) marks.resize(2 * needed);
}

// The text between the quotes, with doubled quotes single.
[[gnu::noinline]] size_t unquote_in_place(std::span<char> raw) {
  size_t size = 0;
  for (size_t at = 1; at + 1 < raw.size(); ++at) {
    if (raw[at] == '"') ++at;
    raw[size++] = raw[at];
  }
  return size;
}

}  // namespace

CsvRecords::CsvRecords(std::span<char> text, size_t stop, std::string_view delimiter, bool has_last_quote)
    : text_(text.data()), delimiter_size_(delimiter.size()), starts_(stop / 6 + 1), firsts_(stop / 24 + 1) {
  starts_[0] = firsts_[0] = 0;
  size_t records = 0;
  for (std::optional<size_t> next = 0; next;) {
    Separators separators(text, delimiter);
    size_t fields = firsts_[records];
    for (size_t block = *next; block < text.size() && starts_[firsts_[records]] < stop;) {
      if (separators.text_after_quote()) break;
      make_room(starts_, fields);
      make_room(firsts_, records);
      uint32_t *const starts = starts_.data(), *const firsts = firsts_.data();
      for (const size_t end = std::min(block + kStretch, text.size()); block < end; block += kBlock) {
        auto [line_ends, all] = separators.in_block(block);
        write_positions(all, block + 1, starts + fields + 1);
        uint32_t* first = firsts + records + 1;
        records += std::popcount(line_ends);
        do {
          for (int i = 0; i < 2; ++i, line_ends &= line_ends - 1) {
            *first++ = fields + std::popcount(all & (line_ends ^ (line_ends - 1)));
          }
        } while (line_ends);
        fields += std::popcount(all);
      }
    }
    has_stray_quote_ |= separators.quotes().has_stray();
    next.reset();
    if (const auto text_after_quote = separators.text_after_quote()) {
      const auto behind = std::upper_bound(starts_.begin(), starts_.begin() + fields + 1, *text_after_quote);
      next = end_broken_record(behind - starts_.begin() - 1, text, stop, kTextAfterQuote, records);
    } else if (separators.quotes().is_open() && has_last_quote) {
      next = end_broken_record(fields, text, stop, kOpenQuote, records);
    } else {
      has_open_quote_ = separators.quotes().is_open() && offset(records) < stop;
    }
  }
  while (records > 0 && offset(records - 1) >= stop) --records;
  firsts_.resize(records + 1);
}

// Ends the record of `field` with the line on which that begins. Returns where the next one begins, or nothing if it is
// not wanted or the text ends before.
std::optional<size_t> CsvRecords::end_broken_record(size_t field, std::span<const char> text, size_t stop,
                                                    const char* flaw, size_t& records) {
  while (firsts_[records] > field) --records;
  const size_t line_end = std::string_view(text.data(), text.size()).find('\n', starts_[field]);
  if (offset(records) >= stop || line_end == std::string_view::npos) return std::nullopt;
  flaws_.push_back({records, flaw});
  const size_t fields = firsts_[records] + 1;
  starts_[fields] = line_end + 1;
  firsts_[++records] = fields;
  return line_end + 1;
}

inline Field CsvRecords::field_of(std::span<char> raw) {
  const auto size = static_cast<uint32_t>(raw.size());
  if (raw.data()[0] != '"') {
    return std::string_view(raw.data(), size) == "null" ? kNullField : Field{raw.data(), size, Field::Form::Spelled};
  }
  const bool is_simple = size <= kBlock ? std::countr_zero(matches(raw.data() + 1, '"')) + 2u == size
                                        : std::memchr(raw.data() + 1, '"', size - 1) == &raw.back();
  if (is_simple) return {raw.data() + 1, size - 2, Field::Form::Spelled};
  return {raw.data(), static_cast<uint32_t>(unquote_in_place(raw)), Field::Form::Spelled};
}

Field CsvRecords::field(size_t record, size_t column) { return field_of(raw(record, column)); }

void CsvRecords::fields(RowSpan records, size_t column, Fields& out) {
  out.resize(records.size());
  if (records.empty()) return;
  const bool is_last = column + 1 == width(records[0]);
  Field* next = out.data();
  for (const uint32_t record : records) *next++ = field_of(raw_at(firsts_[record] + column, is_last));
}

std::optional<CsvCount> count_records(std::span<const char> text, size_t stop, std::string_view delimiter,
                                      size_t width) {
  if (width == 0) return std::nullopt;
  // For each number of fields that have ended in the present record, which of the next separators end a record.
  std::vector<uint64_t> record_ends(width);
  for (size_t fields = 0; fields < width; ++fields) {
    for (size_t next = width - 1 - fields; next < kBlock; next += width) record_ends[fields] |= uint64_t{1} << next;
  }

  Separators separators(text, delimiter);
  BlankLines blank_lines;
  size_t records = 0, fields = 0;
  for (size_t block = 0; block < text.size(); block += kBlock) {
    auto [line_ends, all] = separators.in_block(block);
    if (separators.text_after_quote()) return std::nullopt;
    std::optional<size_t> end;
    if (block + kBlock >= stop) [[unlikely]] {
      const uint64_t beyond = block < stop ? line_ends >> (stop - 1 - block) << (stop - 1 - block) : line_ends;
      if (beyond) {
        end = block + std::countr_zero(beyond) + 1;
        line_ends &= beyond ^ (beyond - 1);
        all &= beyond ^ (beyond - 1);
      }
    }
    const int count = std::popcount(all);
    const uint64_t expected = count == kBlock ? record_ends[fields] : record_ends[fields] & ~(~uint64_t{0} << count);
    if (gathered(line_ends, all) != expected) return std::nullopt;
    if (width == 1 && blank_lines.in_block(&text[block], line_ends)) return std::nullopt;
    records += std::popcount(line_ends);
    if (end) return CsvCount{records, *end};
    fields = line_ends ? std::popcount(all >> (std::bit_width(line_ends) - 1)) - 1 : fields + count;
  }
  return std::nullopt;
}

char sniff_delimiter(std::string_view text) {
  constexpr std::string_view kCandidates = ",\t;|";
  std::array<size_t, kCandidates.size()> counts{};
  bool inside = false, may_open = true;
  for (const char byte : text) {
    if (byte == '\n' && !inside) break;
    const size_t candidate = inside ? kCandidates.npos : kCandidates.find(byte);
    const bool toggles = byte == '"' && (inside || may_open);
    if (candidate != kCandidates.npos) ++counts[candidate];
    inside ^= toggles;
    may_open = toggles || candidate != kCandidates.npos;
  }
  return kCandidates[std::ranges::max_element(counts) - counts.begin()];
}

}  // namespace corvane
