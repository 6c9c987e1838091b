#include "query/parser/statement_cache.h"

#include <list>
#include <mutex>
#include <unordered_map>

#include "base/stack.h"
#include "query/ast/tree_walk.h"
#include "query/parser/classify.h"
#include "query/parser/parser.h"

namespace corvane {
namespace {

constexpr size_t kCacheBytes = 32 << 20;
constexpr size_t kLargestEntry = kCacheBytes / 16;

// Nobody waits for it: a thread that finds it busy parses the text, and so does a child that was forked while it was.
class StatementCache {
 public:
  ParsedStatements find(size_t hash, std::string_view sql) {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock) return nullptr;
    const auto found = by_hash_.find(hash);
    if (found == by_hash_.end() || found->second->sql != sql) return nullptr;
    entries_.splice(entries_.begin(), entries_, found->second);
    return found->second->statements;
  }

  // A text is kept from its second run on, so that a stream of texts that differ in a constant neither pays for
  // entries nor pushes the useful ones out.
  bool seen_before(size_t hash) {
    std::atomic<size_t>& last = visits_[hash % visits_.size()];
    const bool seen = last.load(std::memory_order_relaxed) == hash;
    last.store(hash, std::memory_order_relaxed);
    return seen;
  }

  void keep(size_t hash, std::string_view sql, const ParsedStatements& statements) {
    // The text stands once in the entry and at most once more in names and constants.
    size_t bytes = sizeof(Entry) + 2 * sql.size();
    for (const SqlStatement& statement : *statements) {
      bytes += sizeof statement + measure(&statement).nodes * sizeof(SelectColumn);
    }
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock || bytes > kLargestEntry || by_hash_.contains(hash)) return;
    entries_.push_front({hash, std::string(sql), statements, bytes});
    by_hash_.emplace(hash, entries_.begin());
    for (bytes_ += bytes; bytes_ > kCacheBytes; entries_.pop_back()) {
      bytes_ -= entries_.back().bytes;
      by_hash_.erase(entries_.back().hash);
    }
  }

 private:
  struct Entry {
    size_t hash;
    std::string sql;
    ParsedStatements statements;
    size_t bytes;
  };

  std::mutex mutex_;
  std::list<Entry> entries_;  // the most recently used first
  std::unordered_map<size_t, std::list<Entry>::iterator> by_hash_;
  size_t bytes_ = 0;
  std::array<std::atomic<size_t>, 1024> visits_{};
};

Result<ParsedStatements> parse_shared(std::string_view sql) {
  return std::make_shared<const std::vector<SqlStatement>>(TRY(parse_statements(sql)));
}

}  // namespace

Result<ParsedStatements> parse_cached(std::string_view sql, ParsedFor purpose) {
  // A thread with little stack can't take every tree that another has parsed.
  const bool takes_all = affordable_levels(kMaxTreeDepth, kStackOfWalk) == kMaxTreeDepth;
  if (sql.size() > kLargestEntry || !takes_all) return parse_shared(sql);
  static StatementCache& cache = *new StatementCache;  // threads may still use it while the process ends
  const size_t hash = std::hash<std::string_view>()(sql);
  if (ParsedStatements known = cache.find(hash, sql)) return known;
  ParsedStatements parsed = TRY(parse_shared(sql));
  const bool may_stay = purpose == ParsedFor::Run && std::ranges::all_of(*parsed, is_query);
  if (may_stay && cache.seen_before(hash)) cache.keep(hash, sql, parsed);
  return parsed;
}

}  // namespace corvane
