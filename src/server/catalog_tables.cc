#include "server/catalog_tables.h"

#include "query/executor/context/query_output.h"
#include "query/executor/context/table_names.h"
#include "server/wire_type.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

using ValueRows = std::vector<std::vector<Value>>;

constexpr int64_t kFirstTableOid = 16'384;
constexpr int64_t kPublicSchema = 2200;
constexpr int64_t kSystemSchema = 11;
constexpr int64_t kOwner = 10;
constexpr int64_t kTablespace = 1663;

constexpr CatalogType kTypes[] = {
    {20, "bigint"},
    {23, "integer"},
    {25, "text"},
    {701, "double precision"},
    {16, "boolean"},
    {17, "bytea"},
    {1043, "character varying"},
    {1082, "date"},
    {1114, "timestamp without time zone"},
};

Value cell(bool value) { return Value::boolean(value); }
Value cell(int value) { return Value::int64(value); }
Value cell(int64_t value) { return Value::int64(value); }
Value cell(double value) { return Value::float64(value); }
Value cell(std::string_view value) { return Value::string(std::string(value)); }
Value cell(const char* value) { return cell(std::string_view(value)); }
Value cell(std::nullopt_t) { return Value(); }

std::vector<Value> row(const auto&... cells) { return {cell(cells)...}; }

struct UserTable {
  int64_t oid;
  std::string name;
};

// The tables of the session's database, which the catalogs describe.
class Tables {
 public:
  Tables(const Names& names, const Execution& execution) : execution_(execution) {
    std::set<int64_t> taken;
    for (const std::string& name : names) {
      // Clients ask for it first and for the columns later, while other tables come and go: the name alone decides.
      int64_t oid = kFirstTableOid + std::hash<std::string>()(name) % (INT32_MAX / 2);
      while (!taken.insert(oid).second) ++oid;
      all_.push_back({oid, name});
    }
  }

  ValueRows each(auto make_row) const {
    ValueRows rows;
    for (const UserTable& table : all_) rows.push_back(make_row(table));
    return rows;
  }

  // `make_row` gets the number of a column, from 1, its field, and whether it may hold NULL. A table that cannot be read
  // has none. Tools ask for one table after the other, so only those are read whose `key`, which the rows have at
  // `position`, may pass the filter.
  ValueRows each_column(int position, auto UserTable::*key, auto make_row) const {
    ValueRows rows;
    for (const UserTable& table : all_) {
      const Value value = cell(table.*key);
      const auto extremes_of = [&](int column) {
        return column == position ? ScanPredicate::Extremes({value, value}) : std::nullopt;
      };
      if (!filter.may_match(extremes_of)) continue;
      const Result<TablePtr> found = resolve_table(concat('"', table.name, '"'), *execution_.state);
      const Result<SnapshotPtr> snapshot = found ? visible_snapshot(*found, execution_) : Failure(found.error());
      if (!snapshot) continue;
      const arrow::Schema& fields = *(*snapshot)->arrow_schema();
      for (int i = 0; i < fields.num_fields(); ++i) {
        const arrow::Field& field = *fields.field(i);
        rows.push_back(make_row(table, i + 1, field, may_be_null(field.name(), *(*snapshot)->schema())));
      }
    }
    return rows;
  }

  ScanPredicate filter;  // of the rows that are wanted

 private:
  static bool may_be_null(const std::string& column, const FileSchema& table) {
    if (column == kIdColumn) return false;
    const std::optional<size_t> place = table.column_index(column);
    return !place || !(table.columns[*place].constraints.not_null || table.columns[*place].constraints.primary_key);
  }

  const Execution& execution_;
  std::vector<UserTable> all_;
};

int64_t type_oid_of(const arrow::Field& column) {
  const WireType type = wire_type_of(*logical_type(column.type()));
  return std::to_underlying(type == WireType::Varchar ? WireType::Text : type);
}

std::string_view type_name_of(const arrow::Field& column) {
  const int64_t oid = type_oid_of(column);
  return oid == 1114 ? "timestamp" : std::ranges::find(kTypes, oid, &CatalogType::oid)->sql_name;
}

ValueRows pg_class(const Tables& tables) {
  return tables.each([](const UserTable& table) {
    return row(table.oid, table.name, kPublicSchema, 0, 0, kOwner, 2, table.oid, 0, 0, -1.0, 0, 0, false, false, "p",
               "r", 0, 0, false, false, false, false, false, true, "d", false);
  });
}

ValueRows pg_attribute(const Tables& tables) {
  const auto describe = [](const UserTable& table, int number, const arrow::Field& column, bool may_be_null) {
    return row(table.oid, column.name(), number, type_oid_of(column), !may_be_null);
  };
  return tables.each_column(0, &UserTable::oid, describe);
}

ValueRows columns(const Tables& tables) {
  const auto describe = [](const UserTable& table, int number, const arrow::Field& column, bool may_be_null) {
    return row("corvane", "public", table.name, column.name(), number, type_name_of(column),
               may_be_null ? "YES" : "NO");
  };
  return tables.each_column(2, &UserTable::name, describe);
}

ValueRows pg_tables(const Tables& tables) {
  return tables.each([](const UserTable& table) {
    return row("public", table.name, "corv", std::nullopt, false, false, false, false);
  });
}

ValueRows pg_stat_tables(const Tables& tables) {
  return tables.each([](const UserTable& table) { return row(table.oid, "public", table.name, 0, 0); });
}

ValueRows information_schema_tables(const Tables& tables) {
  return tables.each([](const UserTable& table) { return row("corvane", "public", table.name, "BASE TABLE"); });
}

ValueRows pg_namespace(const Tables&) {
  return {row(kSystemSchema, "pg_catalog", kOwner), row(kPublicSchema, "public", kOwner)};
}

ValueRows schemata(const Tables&) { return {row("corvane", "pg_catalog", "corv"), row("corvane", "public", "corv")}; }

ValueRows pg_database(const Tables&) { return {row(1, "corvane", kOwner, 6)}; }

ValueRows pg_tablespace(const Tables&) { return {row(kTablespace, "pg_default", kOwner)}; }

ValueRows pg_type(const Tables&) {
  ValueRows rows;
  for (const CatalogType& type : kTypes) {
    const auto wire_type = static_cast<WireType>(type.oid);
    rows.push_back(row(type.oid, name_of(wire_type), kSystemSchema, size_of(wire_type)));
  }
  return rows;
}

ValueRows pg_settings(const Tables&) {
  return {row("server_version", "15.0"), row("server_encoding", "UTF8"), row("client_encoding", "UTF8"),
          row("standard_conforming_strings", "on"), row("search_path", "public")};
}

ValueRows no_rows(const Tables&) { return {}; }

// Each column is its type and its name; int4 is an Int64 that is sent in 32 bits.
struct CatalogDefinition {
  std::string_view name, columns;
  ValueRows (*rows)(const Tables&);
};

constexpr std::string_view kStatColumns = "int4 relid,text schemaname,text relname,int8 n_live_tup,int8 n_dead_tup";

constexpr CatalogDefinition kCatalogs[] = {
    {"pg_class",
     "int4 oid,text relname,int4 relnamespace,int4 reltype,int4 reloftype,int4 relowner,int4 relam,int4 relfilenode,"
     "int4 reltablespace,int4 relpages,float8 reltuples,int4 relallvisible,int4 reltoastrelid,bool relhasindex,"
     "bool relisshared,text relpersistence,text relkind,int4 relnatts,int4 relchecks,bool relhasrules,"
     "bool relhastriggers,bool relhassubclass,bool relrowsecurity,bool relforcerowsecurity,bool relispopulated,"
     "text relreplident,bool relispartition",
     pg_class},
    {"pg_attribute", "int4 attrelid,text attname,int4 attnum,int4 atttypid,bool attnotnull", pg_attribute},
    {"pg_namespace", "int4 oid,text nspname,int4 nspowner", pg_namespace},
    {"pg_database", "int4 oid,text datname,int4 datdba,int4 encoding", pg_database},
    {"pg_tablespace", "int4 oid,text spcname,int4 spcowner", pg_tablespace},
    {"pg_type", "int4 oid,text typname,int4 typnamespace,int4 typlen", pg_type},
    {"pg_settings", "text name,text setting", pg_settings},
    {"pg_tables",
     "text schemaname,text tablename,text tableowner,text tablespace,bool hasindexes,bool hasrules,bool hastriggers,"
     "bool rowsecurity",
     pg_tables},
    {"pg_stat_user_tables", kStatColumns, pg_stat_tables},
    {"pg_stat_all_tables", kStatColumns, pg_stat_tables},
    {"information_schema.tables", "text table_catalog,text table_schema,text table_name,text table_type",
     information_schema_tables},
    {"information_schema.columns",
     "text table_catalog,text table_schema,text table_name,text column_name,int8 ordinal_position,text data_type,"
     "text is_nullable",
     columns},
    {"information_schema.schemata", "text catalog_name,text schema_name,text schema_owner", schemata},
    {"pg_am", "text amname,int4 oid", no_rows},
    {"pg_index", "int4 indexrelid,int4 indrelid", no_rows},
    {"pg_constraint", "text conname,text contype", no_rows},
    {"pg_proc", "text proname,int4 oid", no_rows},
    {"pg_description", "int4 objoid,text description", no_rows},
};

// PostgreSQL's other catalogs, but for its many statistics. What they list is not to be had here.
constexpr std::string_view kEmptyCatalogs =
    " aggregate amop amproc attrdef auth_members authid available_extension_versions available_extensions "
    "backend_memory_contexts cast collation config conversion cursors db_role_setting default_acl depend enum "
    "event_trigger extension file_settings foreign_data_wrapper foreign_server foreign_table group hba_file_rules "
    "ident_file_mappings indexes inherits init_privs language largeobject largeobject_metadata locks matviews opclass "
    "operator opfamily parameter_acl partitioned_table policies policy prepared_statements prepared_xacts publication "
    "publication_namespace publication_rel publication_tables range replication_origin replication_origin_status "
    "replication_slots rewrite roles rules seclabel seclabels sequence sequences shadow shdepend shdescription "
    "shmem_allocations shseclabel subscription subscription_rel timezone_abbrevs timezone_names transform "
    "trigger ts_config ts_config_map ts_dict ts_parser ts_template user user_mapping user_mappings views ";
constexpr std::string_view kEmptyInformation =
    " applicable_roles character_sets check_constraints collations column_privileges constraint_column_usage "
    "constraint_table_usage domain_constraints domains element_types enabled_roles foreign_tables key_column_usage "
    "parameters referential_constraints role_table_grants routines sequences table_constraints table_privileges "
    "triggers user_defined_types view_column_usage view_table_usage views ";

// Columns that have one value in every row, unless it depends on the name of what the row describes.
struct WantedColumn {
  std::string_view catalog, column;
  Value value;
  Value (*value_for)(const std::string& name) = nullptr;
};

// `int8recv`, but `date_recv`.
template <char... kEnding>
Value function_of_type(const std::string& type) {
  const std::string_view joint = type.starts_with("date") || type.starts_with("timestamp") ? "_" : "";
  return cell(concat(type, joint, kEnding...));
}

std::span<const WantedColumn> wanted_columns() {
  static const WantedColumn columns[] = {
      {"pg_type", "int4 typarray", cell(0)},
      {"pg_type", "text typdelim", cell(",")},
      {"pg_type", "int4 typcollation", cell(0)},
      {"pg_type", "int4 typbasetype", cell(0)},
      {"pg_type", "int4 typrelid", cell(0)},
      {"pg_type", "int4 typelem", cell(0)},
      {"pg_type", "int4 typtypmod", cell(-1)},
      {"pg_type", "text typtype", cell("b")},
      {"pg_type", "bool typnotnull", cell(false)},
      {"pg_type", "text typreceive", {}, function_of_type<'r', 'e', 'c', 'v'>},
      {"pg_type", "text typsend", {}, function_of_type<'s', 'e', 'n', 'd'>},
      {"pg_database", "bool datistemplate", cell(false)},
      {"pg_database", "bool datallowconn", cell(true)},
      {"pg_database", "int4 dattablespace", cell(kTablespace)},
      {"pg_attribute", "int4 atttypmod", cell(-1)},
      {"pg_attribute", "bool atthasdef", cell(false)},
      // Nobody may define or change `_id`. So tools pass over it, as over the columns that PostgreSQL has dropped.
      {"pg_attribute", "bool attisdropped", {}, [](const std::string& name) { return cell(name == kIdColumn); }},
      {"pg_attribute", "text attidentity", cell("")},
      {"pg_attribute", "text attgenerated", cell("")},
      {"pg_attribute", "int4 attcollation", cell(0)},
      {"pg_attribute", "text attstorage", cell("p")},
      {"information_schema.columns", "text column_default", cell(std::nullopt)},
      {"information_schema.columns", "text is_identity", cell("NO")},
  };
  return columns;
}

// Rows that are there only for queries which look for them by name.
struct WantedRow {
  std::string_view catalog, literal;
  std::vector<Value> cells;
};

std::span<const WantedRow> wanted_rows() {
  static const WantedRow rows[] = {
      {"pg_type", "'name'", row(19, "name", kSystemSchema, 64)},
      {"pg_settings", "'max_index_keys'", row("max_index_keys", "32")},
  };
  return rows;
}

const CatalogDefinition* find_definition(std::string_view name) {
  const auto found = std::ranges::find_if(
      kCatalogs, [&](const CatalogDefinition& catalog) { return equals_ignoring_case(catalog.name, name); });
  return found == std::end(kCatalogs) ? nullptr : found;
}

std::string_view name_in(std::string_view column) { return column.substr(column.find(' ') + 1); }

std::shared_ptr<arrow::Field> field_of(std::string_view column) {
  const std::string_view type = column.substr(0, column.find(' '));
  return arrow::field(std::string(name_in(column)), type == "text"     ? arrow::utf8()
                                                    : type == "bool"   ? arrow::boolean()
                                                    : type == "float8" ? arrow::float64()
                                                                       : arrow::int64());
}

}  // namespace

std::span<const CatalogType> catalog_types() { return kTypes; }

bool names_catalog(std::string_view name) {
  const std::string lower = ascii_lower(name);
  const auto is_listed = [&](std::string_view prefix, std::string_view names) {
    return lower.starts_with(prefix) && names.contains(concat(' ', lower.substr(prefix.size()), ' '));
  };
  return find_definition(name) || lower.starts_with("pg_stat") || is_listed("pg_", kEmptyCatalogs) ||
         is_listed("information_schema.", kEmptyInformation);
}

std::string_view type_in_catalogs(std::string_view name) {
  const auto type_in = [&](std::string_view column) {
    return equals_ignoring_case(name_in(column), name) ? column.substr(0, column.find(' ')) : "";
  };
  for (const CatalogDefinition& catalog : kCatalogs) {
    for (const auto column : std::views::split(catalog.columns, ',')) {
      if (const auto type = type_in({column.begin(), column.end()}); !type.empty()) return type;
    }
  }
  for (const WantedColumn& extra : wanted_columns()) {
    if (const auto type = type_in(extra.column); !type.empty()) return type;
  }
  return "";
}

Result<BoundQuery> bind_catalog(std::string_view name, const std::shared_ptr<const Names>& tables,
                                const std::set<std::string>& expected, const std::set<std::string>& unknown,
                                const Execution& execution) {
  const CatalogDefinition* const known = find_definition(name);
  arrow::FieldVector fields;
  for (const auto column : std::views::split(known ? known->columns : "", ',')) {
    fields.push_back(field_of({column.begin(), column.end()}));
  }
  std::vector<const WantedColumn*> extras;
  for (const WantedColumn& extra : wanted_columns()) {
    if (extra.catalog != name || !expected.contains(std::string(name_in(extra.column)))) continue;
    fields.push_back(field_of(extra.column));
    extras.push_back(&extra);
  }
  // Others have no values, and so no type, but that queries look for patterns in names. Where there are no rows, any name
  // may be one of theirs.
  const bool may_have_any = !known || known->rows == no_rows;
  std::vector<std::pair<size_t, size_t>> respelled;  // RELNAME, which is relname
  for (const std::string& column : expected) {
    const auto is_it = [&](const auto& field) { return equals_ignoring_case(field->name(), column); };
    const size_t place = std::ranges::find_if(fields, is_it) - fields.begin();
    if (column.starts_with('\'') || (place < fields.size() && fields[place]->name() == column)) continue;
    if (place < fields.size()) {
      respelled.emplace_back(fields.size(), place);
      fields.push_back(fields[place]->WithName(column));
    } else if (unknown.contains(column) && (may_have_any || type_in_catalogs(column).empty())) {
      fields.push_back(arrow::field(column, column.ends_with("name") ? arrow::utf8() : arrow::null()));
    }
  }
  const SchemaPtr schema = arrow::schema(std::move(fields));

  const auto scan = [=, &execution](const ScanRequest& request) -> Result<SourcePtr> {
    Tables wanted(*tables, execution);
    wanted.filter = request.filter;
    ValueRows rows = known ? known->rows(wanted) : ValueRows();
    for (const WantedRow& extra : wanted_rows()) {
      if (extra.catalog == name && expected.contains(std::string(extra.literal))) rows.push_back(extra.cells);
    }
    for (std::vector<Value>& row : rows) {
      for (const WantedColumn* extra : extras) {
        row.push_back(extra->value_for ? extra->value_for(row[1].as_bytes()) : extra->value);
      }
      row.resize(schema->num_fields());
      for (const auto& [place, original] : respelled) row[place] = row[original];
    }
    const BatchPtr all = TRY(QueryOutput::of_rows(schema, rows)).batches()[0];
    const auto column_of = [&](int column) -> Result<ArrayPtr> { return all->column(column); };
    const Selection passing = TRY(request.filter.match(all->num_rows(), column_of));
    return pick(source_of(schema, {TRY(take(all, passing))}), request.columns);
  };
  // To open a table costs as much as to read many rows. So joins first find out which ones are wanted.
  const bool opens_tables = known && (known->rows == pg_attribute || known->rows == columns);
  return with_columns_of(*schema, scanned(schema, scan, opens_tables ? 1e7 : 100));
}

}  // namespace corvane
