// Transactions are snapshots. Each keeps the state that a table had at BEGIN, and lays its own changes over it.
//
// A table is kept from its first use. A write of this process that comes earlier hands the old state over before the
// new one is swapped in. Writes of other processes show until the first use, but `keep` sees to it that all states were
// there at one moment.
#pragma once

#include <chrono>
#include <map>
#include <shared_mutex>

#include "base/fork.h"
#include "storage/engine/write_rows.h"
#include "storage/fts/fts_settings.h"
#include "storage/table/backend_cache.h"
#include "storage/table/given_numbers.h"
#include "txn/change_list.h"

namespace corvane {

// The stored rows of one table that a transaction has changed or deleted.
struct CommittedRows {
  uint64_t transaction;
  std::shared_ptr<const RowIds> ids;  // sorted
};

class TableLocks;

// The error of a write to several tables that has failed. Programs read in it whether that may have happened.
Failure commit_error(uint64_t transaction, const CommitFailure& failure);

// It rolls back when it is destroyed. But for `view`, only the holder of its turn may use it.
class Transaction {
 public:
  static constexpr std::chrono::seconds kIdleTimeout{30};

  // The right to run one statement. The transaction is idle while nobody has it.
  class Turn {
   public:
    Turn(Turn&&) = default;
    ~Turn();

   private:
    friend class Transaction;
    explicit Turn(Transaction& transaction) : transaction_(&transaction), lock_(transaction.turn_mutex_) {}

    Transaction* transaction_;
    std::unique_lock<std::mutex> lock_;
  };

  // A point to come back to. It owns the states that the tables had there, so that they go when it does.
  struct Mark {
    size_t steps;
    std::vector<std::shared_ptr<const KeyedTable>> states;
  };

  explicit Transaction(bool read_only);
  ~Transaction();

  uint64_t id() const { return id_; }
  bool has_ended() const;

  // Fails when the transaction has ended, and ends it when it has been idle for too long.
  Result<Turn> take_turn();

  // To be called with all tables that a statement reads, before it reads the first. Those that the transaction has not
  // read yet are kept as they were at the moment to which all that it has read belongs. Fails as `WouldBlock` when there
  // is none. With `may_lock`, the thread holds no lock, and may take those of the tables.
  Status keep(std::vector<TablePtr> tables, bool may_lock);

  // To be called at BEGIN, for a transaction that is to read many tables: then no later `keep` of these fails.
  void keep_all(std::vector<TablePtr> tables);

  // The same as `keep` for one statement without a transaction: the states that `tables` had at one moment after the
  // call. Those that are missing are left out.
  static Result<std::vector<KeyedTable>> present_states(const std::vector<TablePtr>& tables, bool may_lock);

  // The table as at BEGIN, with the transaction's own changes. For all threads of a statement. Who reads the rows has
  // called `keep` before.
  Result<KeyedTable> view(const TablePtr& table);

  Status check_writable() const;
  // What it has done to `table`; null when it has not used it. For all threads of a statement too.
  const ChangeList* changes_to(const TablePtr& table);

  // `changes` were made to `view(table)` by a statement that reports `count`. Answers the id of the first new row; the
  // others follow it.
  Result<RowId> add(const TablePtr& table, RowChanges changes, uint64_t count);
  // New rows were added to `table` because no row had their key in `columns`. COMMIT fails if one has it by then.
  void rely_on_new_keys(const TablePtr& table, std::vector<std::string> columns);

  // From now on COMMIT fails if a table has changed since the transaction has read it.
  void hold_reads() { holds_reads_ = true; }

  // What the transaction changes from now on may be copied from these tables.
  void note_read(std::span<const TablePtr> tables);
  // To be called under the lock of `table`, as the last check before a column of it goes at once, or it goes `wholly`. If
  // the transaction has read it, this fails when it can't be read now, when others have written there since, or when changes
  // wait for COMMIT: they may be the only copies. Then `must_store` tells that the statement has to run again, under the
  // locks of `store`.
  Status check_loss(TableBackend& table, bool wholly);
  bool must_store() const { return losing_ != nullptr; }
  // Stores all changes. The transaction goes on, and sees what it saw.
  Result<TableLocks> store(DurabilityLevel durability, CommitCheck check);
  // As `locks.reveal`, for what the transaction itself has done there. `check_loss` won't take that for work of others.
  void reveal(TableLocks& locks);

  // Reserves `count` numbers of an AUTOINCREMENT column of a table that it has used, for new rows. They follow the
  // answer, which is at least `last`. Until the transaction ends, nobody else gets them.
  int64_t reserve_numbers(const TablePtr& table, const std::string& column, int64_t last, int64_t count);

  // How the rows of `view(table)` are indexed for MATCH; null when they are not.
  const FtsSettings* text_index(const TablePtr& table);

  // That others have changed `table` so that it can't be read as the transaction sees it.
  static Failure read_conflict(const Path& table);

  // A savepoint is a mark with a name. Rolling back to one ends it, and all later ones.
  Mark mark();
  void rollback_to(const Mark& mark);
  void set_savepoint(std::string name);
  Status release_savepoint(std::string_view name);
  Status rollback_to_savepoint(std::string_view name);

  // Definitions take effect at once. After one of the transaction's own it sees the table anew; changes that can't be
  // carried over make COMMIT fail, unless they are rolled back.
  void table_altered(const TablePtr& table, ColumnRename rename = {});
  // It has truncated or dropped the table, and with it all that it had done to it.
  void table_cleared(const Path& path);
  // It has created a table at the path. What it had done to an earlier one there was lost when another dropped that.
  void table_created(const Path& path);
  void text_index_changed(const TablePtr& table);

  // `error` is that of a statement which has read `tables`. If the content of a blob was gone with its table, it says so.
  // Programs begin again after a conflict, so once a part is stored, nothing is called one.
  Error explained(Error error, std::span<const TablePtr> tables);

  // Both take their turn themselves, and end the transaction whatever comes of them.
  Status rollback();
  // Answers the sum of the statements' counts. An error says whether the changes may have been made.
  Result<uint64_t> commit(DurabilityLevel durability, CommitCheck check);

 private:
  friend class TxnManager;

  struct Numbers {
    int64_t first, last;
    int64_t mark;  // where the mark begins that covers them
  };

  struct Table {
    static Result<Table> now(const TablePtr& table);

    ChangeList changes;
    Moment since;         // when its state came to show
    Moment seen;          // when it was still there, but for changes of the transaction itself
    Moment from = since;  // earlier if only the transaction itself has written since then
    Moment own = since;   // when the last change showed, if only the transaction itself has made any since then
    uint64_t life = changes.base().table()->life();
    std::vector<CommittedRows> overwritten = {};          // by others, since its base
    std::vector<std::vector<std::string>> new_keys = {};  // see `rely_on_new_keys`
    bool is_read = false;
    std::optional<FtsSettings> text_index = {};
    std::map<std::string, std::vector<Numbers>> numbers = {};  // by column, ascending: those that new rows were given
    GivenNumbers marks = {};                                   // of them, for other processes
  };

  struct Step {
    Table* table;  // null when its change is no longer there
    uint64_t count;
    std::shared_ptr<const Error> lost;
  };

  // What the transaction itself has last done to a table that it hasn't used since.
  struct Definition {
    Moment since;  // when that showed
    Moment from;   // as in `Table`
  };

  Table* find(const Path& path);
  void define(const Path& path, Definition definition);
  // `from` of the state that a table has had `since` then. With `tables_mutex_`.
  Moment first_moment_of(const Path& path, Moment since) const;
  void forget(const Path& path, const std::optional<Error>& lost);
  bool is_overdue() const { return std::chrono::steady_clock::now() - last_activity_ > kIdleTimeout; }
  Failure not_open() const { return not_found("Transaction ", id_, " not found"); }
  static Failure dropped(const Path& table);
  std::vector<TablePtr> tables_read();
  void end();
  void discard();

  // These are in read_together.cc.
  // Those of which the state is not known to have been there when another one of them came to show.
  std::vector<TablePtr> outdated(const std::vector<TablePtr>& tables);
  Status look_again(const std::vector<TablePtr>& tables);
  bool let_go(const TablePtr& table);
  // Keeps `tables` so that their states fit together, and with the tables that were `read` before.
  Status fit(const std::vector<TablePtr>& tables, const std::vector<TablePtr>& read, bool may_lock);

  // These are in commit.cc.
  Status check_conflicts(const Table& table, const RowChanges& net, const TableSnapshot& present, ColumnRename rename);
  static Status check_new_keys(const Table& table, const KeyedTable& present, const RowChanges& changes,
                               ColumnRename rename);
  static Status check_numbers(const Table& table, const RowChanges& net, const KeyedTable& present);
  // Fails if others have written to the table since the transaction has read it.
  Status check_read(TableBackend& table);
  // What it has written shows when the locks go.
  std::expected<TableLocks, CommitFailure> write(DurabilityLevel durability, CommitCheck check);

  const uint64_t id_;
  const bool read_only_;
  std::atomic<bool> ended_ = false;
  bool has_begun_commit_ = false;  // set before `ended_`
  bool holds_reads_ = false;

  std::mutex turn_mutex_;
  std::chrono::steady_clock::time_point last_activity_ = std::chrono::steady_clock::now();
  std::vector<Step> steps_;
  size_t stored_ = 0;  // how many steps are stored already
  std::vector<std::pair<std::string, Mark>> savepoints_;
  // By path: since when a table has been as the transaction has read it, or has created it. What it has created can be
  // made again, until another table has lost what it was made of.
  std::map<std::string, Moment> read_, created_;
  TablePtr losing_;  // while it waits for `store`

  std::mutex tables_mutex_;              // guards the maps and `overwritten`, to which writers add
  std::map<std::string, Table> tables_;  // by path
  std::map<std::string, Definition> defined_;
  const uint32_t process_ = process_number();
};

// The open transactions of the process.
class TxnManager {
 public:
  static TxnManager& instance();

  // Also for a write to several tables that is no transaction.
  uint64_t next_id() { return next_id_++; }

  // The greatest number of the AUTOINCREMENT column that an open transaction has reserved, else 0.
  int64_t greatest_reserved(const Path& table, const std::string& column);

  // While one lives no transaction begins or ends. Any number may live at once.
  class Pause {
   public:
    // Gives every open transaction the state that a table has had `since` then, and that is about to be replaced.
    void hand_over(const KeyedTable& before, Moment since, const std::optional<CommittedRows>& committed) const;

   private:
    friend class TxnManager;
    explicit Pause(TxnManager& manager) : manager_(manager), lock_(manager.mutex_) {}

    TxnManager& manager_;
    std::shared_lock<std::shared_mutex> lock_;
  };
  Pause pause() { return Pause(*this); }

 private:
  friend class Transaction;

  int64_t greatest_reserved_locked(const Path& table, const std::string& column);

  // A transaction that may write also ends those that have been idle for too long.
  void enter(Transaction& transaction);
  void leave(Transaction& transaction);

  std::atomic<uint64_t> next_id_ = 1;
  std::shared_mutex mutex_;
  std::vector<Transaction*> open_;
};

}  // namespace corvane
