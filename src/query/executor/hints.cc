#include "query/executor/hints.h"

#include "base/text.h"
#include "data/predicates/like_pattern.h"

namespace corvane {
namespace {

struct Hint {
  // What LIKE finds in the message, in upper case and between ^ and $. A syntax error quotes some 30 characters around
  // its place.
  std::string_view refusal;
  std::string_view advice;
  // To PostgreSQL's clients, who have none of Python's methods. Nothing where they may write what others may not.
  std::string_view for_client = advice;
};

// Each for several refusals.
constexpr std::string_view kEmptyTime =
    "write NULLIF(CAST(day AS TEXT), '') for a column with empty texts, in a join with the name of its table, f.day; a "
    "single time that is missing is NULL";
constexpr std::string_view kIntegerAboveText =
    "name the columns, and write CAST(note AS TEXT) AS note for that of integers, as a CSV column without any value is";
constexpr std::string_view kCombined =
    "in a view, write SELECT * FROM (SELECT ... UNION SELECT ...) q, also for EXCEPT and INTERSECT; in a query, "
    "ORDER BY and LIMIT stand at the end";

// The first that fits counts. Every refusal that docs/sql.md lists must find one here.
constexpr Hint kHints[] = {
    // Dates.
    {" INTERVAL ", "DATE_SUB(day, 7) counts days, and FROM_UNIXTIME(UNIX_TIMESTAMP(at) - 3600) seconds"},
    {" DATE '", "write the date as a text: '2024-03-01'"},
    {"DATE WITHOUT QUOTES", "write the date as a text: '2024-03-01'; a difference of numbers has spaces: 2024 - 3 - 1"},
    // The minus behind the year, in a list.
    {"EXPECTED RPAREN, GOT MINUS (NEAR: ________________-__-__", "write the date as a text: '2024-03-01'"},
    {" TIMESTAMP '", "write the time as a text: '2024-03-01 10:00:00'"},
    {"EXTRACT(", "write YEAR(day), MONTH(day), HOUR(at), or DATE_FORMAT(day, '%u') for the day of the week"},
    {"FUNCTION: DATE_TRUNC",
     "write DATE_FORMAT(at, '%Y-%m-01') for months, DATE_SUB(day, CAST(DATE_FORMAT(day, '%u') AS INT) - 1) for weeks, "
     "and "
     "DATE_FORMAT(at, '%Y-%m-%d %H:00:00') for hours"},
    {"FUNCTION: DATE_PART", "write YEAR(day), MONTH(day), DAY(day), HOUR(at)"},
    {"FUNCTION: ISODOW", "write DATE_FORMAT(day, '%u')"},
    {"FUNCTION: DAYOF", "write DATE_FORMAT(day, '%u') for the day of the week, and '%j' for that of the year"},
    {"FUNCTION: DAYNAME", "write DATE_FORMAT(day, '%A')"},
    {"FUNCTION: MONTHNAME", "write DATE_FORMAT(day, '%B')"},
    {"FUNCTION: WEEKDAY", "write DATE_FORMAT(day, '%u')"},
    {"FUNCTION: WEEK", "write DATE_FORMAT(day, '%V')"},
    {"FUNCTION: TODAY", "write CURRENT_DATE"},
    {"FUNCTION: GETDATE", "write NOW()"},
    {"FUNCTION: TO_TIMESTAMP", "write FROM_UNIXTIME(seconds)"},
    {"FUNCTION: DATE_DIFF", "write DATEDIFF(later, earlier) for days"},
    {"^DATEDIFF REQUIRES",
     "write DATEDIFF(later, earlier) for days, and UNIX_TIMESTAMP(later) - UNIX_TIMESTAMP(earlier) for seconds"},
    {"FUNCTION: EPOCH", "write UNIX_TIMESTAMP(at)"},
    {"FUNCTION: STRFTIME", "write DATE_FORMAT(at, '%H:%M')"},
    {"STRPTIME",
     "write DATE_ADD(REGEXP_REPLACE(s, '^([0-9]+)/([0-9]+)/([0-9]{4})$', '$3-$2-$1'), 0) for days as 31/12/2024"},
    {"FUNCTION: TO_CHAR", "write DATE_FORMAT(at, '%H:%M')"},
    {"FUNCTION: QUARTER", "write (MONTH(day) + 2) / 3"},
    {"FUNCTION: LAST_DAY", "write DATE_SUB(ADD_MONTHS(DATE_FORMAT(day, '%Y-%m-01'), 1), 1)"},
    {"FUNCTION: DATE", "there are TO_DATE(at), DATE_ADD(day, 7) and DATE_FORMAT(at, '%H:%M')"},
    {"COLUMN 'CURRENT_", "write the time as a text: '2024-03-01 10:00:00'"},
    {"CAST TO DATE", "write TO_DATE(at)"},
    {"INVALID CAST TO TIMESTAMP FOR VALUE ''$", kEmptyTime},
    {"INVALID CAST TO TIMESTAMP", "write times as '2024-03-01 10:00:00'"},
    {"CAST TO TIMESTAMP", "a text that reads as a time needs no cast"},
    {"NON-DATE STRING", "write the whole date: '2024-03-01'"},

    // Expressions.
    {"UNEXPECTED CHARACTER: |", "write CONCAT(a, b), which leaves NULLs out"},
    {"FUNCTION: ||", "write CONCAT(a, b)"},
    {"UNEXPECTED CHARACTER: :", "write CAST(x AS BIGINT), and TO_DATE(at) for at::DATE"},
    {"UNEXPECTED CHARACTER: ^", "write POWER(a, b)"},
    {"UNEXPECTED CHARACTER: ~", "write REGEXP_LIKE(s, 'pattern')"},
    {"UNEXPECTED CHARACTER: #",
     "write NEGATIVE_INNER_PRODUCT(v, [1, 2]) for v <#> '[1, 2]'; a comment begins with --, and a name with a # stands "
     "in double quotes"},
    {"IN EXPRESSION: STAR", "write POWER(a, b) for a ** b"},
    {"IN EXPRESSION: SLASH", "write a / b, which of integers is an integer"},
    {"UNEXPECTED CHARACTER: ?", "there are no parameters: write the value, with each ' in it doubled",
     "a parameter is written as the driver wants it, most often %s, $1 or :name"},
    {"IN EXPRESSION: EQ", "write a = b"},
    {"IN EXPRESSION: ALL",
     "write > (SELECT MAX(n) FROM u) for > ALL, and < (SELECT MIN(n) FROM u) for < ALL; these pass over NULLs, and "
     "find no row if u is empty"},
    {"IN EXPRESSION: SELECT",
     "a subquery stands in parentheses of its own: write > (SELECT MIN(n) FROM u) for > ANY, < (SELECT MAX(n) FROM u) "
     "for < ANY, and IN (SELECT n FROM u) for = ANY"},
    // Of PostgreSQL's clients, who may write = ANY.
    {"FUNCTION: ANY(SELECT)", "write > (SELECT MIN(n) FROM u) for > ANY, and < (SELECT MAX(n) FROM u) for < ANY"},
    {"IN EXPRESSION: GT",
     "write L2_DISTANCE(v, [1, 2]) for v <-> '[1, 2]', COSINE_DISTANCE(v, [1, 2]) for v <=> '[1, 2]', and "
     "GET_JSON_OBJECT(doc, '$.a') for doc ->> 'a'"},
    {"FUNCTION: LIST_%DISTANCE", "write L2_DISTANCE(v, [1, 2]) or COSINE_DISTANCE(v, [1, 2])"},
    {"FUNCTION: LIST_%SIMILARITY", "write COSINE_SIMILARITY(v, [1, 2])"},
    {"FUNCTION: LIST_%PRODUCT", "write INNER_PRODUCT(v, [1, 2]) or NEGATIVE_INNER_PRODUCT(v, [1, 2])"},
    {"TRY_CAST(", "write CASE WHEN s REGEXP '^-?[0-9]+$' THEN CAST(s AS BIGINT) END"},
    {"^CANNOT CAST TO ",
     "write CASE WHEN flag = TRUE THEN 1 WHEN flag = FALSE THEN 0 END for a Boolean, and UNIX_TIMESTAMP(at) for times"},
    {"^DIVIDE BY ZERO", "write a / NULLIF(b, 0)"},
    {"^NULLIF TYPE", "write IF(x = 0, NULL, x) for numbers, and NULLIF(CAST(x AS TEXT), 'NA') for a text"},
    {"TYPE IN PREDICATE: COLUMN", "write flag = TRUE"},
    {"EXPECTED NULL, GOT % IS NOT ", "write flag <> TRUE OR flag IS NULL, and a = b OR a IS NULL AND b IS NULL"},
    {"EXPECTED NULL, GOT TRUE", "write flag = TRUE"},
    {"EXPECTED NULL, GOT FALSE", "write flag = FALSE"},
    {"EXPECTED NULL, GOT DISTINCT", "write a <> b, and OR a IS NULL where that is meant"},
    {" ILIKE ", "write REGEXP_LIKE(s, '(?i)^start')", ""},
    {" GLOB ", "write s LIKE 'start%', or REGEXP_LIKE(s, 'pattern')"},
    {" SIMILAR TO ", "write REGEXP_LIKE(s, '^pattern$')"},
    {" ESCAPE '", "in LIKE, a \\ before % or _ makes it the character itself; for a last % write RIGHT(s, 1) = '%'",
     ""},
    {"LIKE PATTERN MUST", "write INSTR(s, part) > 0"},
    {"GOT LBRACKET (NEAR: % IN [", "write IN ('a', 'b')"},
    {"REQUIRES COLUMN ON LEFT SIDE",
     "name it first: SELECT ... FROM (SELECT LOWER(s) AS l FROM t) q WHERE l LIKE 'x%'"},
    {"NON-NUMERIC TYPES",
     "write CAST(price AS DOUBLE) for a DECIMAL, CONCAT(a, b) for texts, DATE_SUB(day, 7) for a date less some days, "
     "and "
     "DATEDIFF(later, earlier) for the days between two"},
    {"REQUIRES NUMERIC COLUMN",
     "write CAST(price AS DOUBLE) for a DECIMAL, and COUNT(IF(flag = TRUE, 1, NULL)) for a BOOLEAN"},
    {"FUNCTION: STARTS_WITH", "write s LIKE 'start%'"},
    {"FUNCTION: CONTAINS", "write INSTR(s, 'part') > 0"},
    {"FUNCTION: REGEXP_MATCHES", "write REGEXP_LIKE(s, 'pattern')"},
    {"FUNCTION: STRING_SPLIT", "write SPLIT(s, ',')[0] for the first part"},
    {"FUNCTION: SPLIT_PART", "write SPLIT(s, ',')[0] for the first part"},
    {"FUNCTION: STRLEN", "write LENGTH(s)"},
    {"FUNCTION: IIF", "write IF(condition, a, b)"},
    {"^ISNULL REQUIRES", "write x IS NULL"},
    {"(NEAR: % SUBSTRING(", "write SUBSTR(s, 1, 2)"},
    {"COMPARE INTEGER COLUMN",
     "write a number without quotes, and CAST(note AS TEXT) = 'late' for a text: a CSV column without any value holds "
     "integers"},
    {" TYPE ERROR", "a number becomes a text by CAST(n AS TEXT)"},
    {"REQUIRES STRING ARGUMENT", "a number becomes a text by CAST(n AS TEXT)"},
    {"^QUERY PARSE ERROR: %AS DECIMAL(", "write ROUND(x, 2)"},

    // Aggregates and windows.
    {" FILTER (", "write COUNT(IF(condition, 1, NULL)) or SUM(IF(condition, n, NULL))"},
    {"EXPECTED RPAREN, GOT ORDER", "write GROUP_CONCAT(s, ',') FROM (SELECT s FROM t ORDER BY s) q"},
    {"FUNCTION: STRING_AGG", "write GROUP_CONCAT(s, ',')"},
    {"FUNCTION: ANY_VALUE", "write MIN(x)"},
    {"FUNCTION: BOOL_AND", "write MIN(flag)"},
    {"FUNCTION: BOOL_OR", "write MAX(flag)"},
    {"FUNCTION: ARG_MAX", "write SELECT s FROM t ORDER BY x DESC NULLS LAST LIMIT 1"},
    {"FUNCTION: MAX_BY", "write SELECT s FROM t ORDER BY x DESC NULLS LAST LIMIT 1"},
    {"(NEAR: SELECT FIRST(", "write SELECT s FROM t ORDER BY at LIMIT 1"},
    {"(NEAR: SELECT LAST(", "write SELECT s FROM t ORDER BY at DESC NULLS LAST LIMIT 1"},
    {"FUNCTION: MODE", "write SELECT s FROM t GROUP BY s ORDER BY COUNT(s) DESC LIMIT 1"},
    {"FUNCTION: ARRAY_AGG", "write COLLECT_LIST(s)"},
    {"FUNCTION: LIST$", "write COLLECT_LIST(s)"},
    {"FUNCTION: COUNT_IF", "write COUNT(IF(condition, 1, NULL))"},
    {"FUNCTION: APPROX_COUNT_DISTINCT", "write COUNT(DISTINCT x)"},
    {" SEPARATOR ", "write GROUP_CONCAT(s, ';')"},
    {" WITHIN GROUP ", "write PERCENTILE_APPROX(x, 0.9)"},
    {"FUNCTION: QUANTILE", "write PERCENTILE_APPROX(x, 0.9)"},
    {"DISTINCT % ONLY SUPPORTED", "write SELECT SUM(n) FROM (SELECT DISTINCT n FROM t) q"},
    {"FUNCTION: MEDIAN", "write (PERCENTILE_APPROX(x, 0.5) - PERCENTILE_APPROX(-x, 0.5)) / 2"},
    {"FUNCTION: STDDEV_POP", "write SQRT(AVG(POW(x - mean, 2))) FROM (SELECT x, AVG(x) OVER () AS mean FROM t) q"},
    {"FUNCTION: VAR_POP", "write AVG(POW(x - mean, 2)) FROM (SELECT x, AVG(x) OVER () AS mean FROM t) q"},
    {"FUNCTION: STDDEV",
     "write SQRT(SUM(POW(x - mean, 2)) / NULLIF(COUNT(x) - 1, 0)) FROM (SELECT x, AVG(x) OVER () AS mean FROM t) q"},
    {"FUNCTION: VAR",
     "write SUM(POW(x - mean, 2)) / NULLIF(COUNT(x) - 1, 0) FROM (SELECT x, AVG(x) OVER () AS mean FROM t) q"},
    {"FUNCTION: CORR",
     "write SUM((a - ma) * (b - mb)) / SQRT(SUM(POW(a - ma, 2)) * SUM(POW(b - mb, 2))), where a subquery of the "
     "rows that have both, WHERE a IS NOT NULL AND b IS NOT NULL, gives the means: AVG(a) OVER () AS ma"},
    {"(DISTINCT (", "write SELECT COUNT(*) FROM (SELECT DISTINCT a, b FROM t) q"},
    {"GOT COMMA (NEAR: %(DISTINCT ", "write SELECT COUNT(*) FROM (SELECT DISTINCT a, b FROM t) q"},
    {"EXPRESSION IN GROUP BY", "write the names of the columns"},
    {"FUNCTION: ROLLUP", "write GROUP BY a, b WITH ROLLUP"},
    {"FUNCTION: CUBE", "write GROUP BY a, b WITH CUBE"},
    {"UNSUPPORTED WINDOW FRAME", "take a running total less its LAG: total - LAG(total, 3, 0) OVER (ORDER BY day)"},
    {"AGGREGATE ARGUMENTS IN WINDOW", "name the argument in a subquery, and put the window over that"},
    {"(NEAR: (PARTITION BY ", "name the value in a subquery, and put the window over that"},
    {"EXPECTED LPAREN, GOT IDENTIFIER(% OVER ", "write the window in full: OVER (ORDER BY day)"},

    // Queries.
    {"^COLUMN '%' NOT FOUND",
     "a text stands in single quotes; letter case counts in names; a column of an outer query needs its table's name, "
     "and WHERE doesn't know the names that SELECT gives"},
    {"^COLUMN: ", "no column of that name was found; letter case counts, so Price is not price"},
    {"^PROJECTED COLUMN ", "no column of that name was found; letter case counts, so Price is not price"},
    {"^FROM HAS TWO TABLES ", "give each a name of its own: FROM emp a JOIN emp b ON a.boss = b.id"},
    {"EXPECTED ON, GOT", "write ON a.id = b.id for a join, and DROP INDEX name ON t"},
    {"* EXCEPT (", "write * EXCLUDE (id)"},
    {"(NEAR: SELECT TOP ", "write SELECT ... LIMIT 5"},
    {" FETCH FIRST ", "write LIMIT 5"},
    {" LIMIT %, %)", "write LIMIT 10 OFFSET 20"},
    {" SAMPLE ", "write ORDER BY RAND() LIMIT 100"},
    {" TABLESAMPLE ", "write ORDER BY RAND() LIMIT 100"},
    {" ORDER BY ALL", "write the names of the columns"},
    {"READ_CSV_AUTO(", "write read_csv('file.csv')"},
    {"PARQUET_SCAN(", "write read_parquet('file.parquet')"},
    {"^CANNOT OPEN % FILE '%*", "a path names one file: load several by a COPY each"},
    {"^CANNOT OPEN % FILE '%://", "a path names a file of this machine"},
    {"READ_PARQUET(), GOT LBRACKET", "a path names one file: load several by a COPY each"},
    {"EXPECTED RPAREN, GOT UNION", "write IN (SELECT id FROM (SELECT ... UNION SELECT ...) q)"},
    {"REQUIRES AN ALIAS", "write a name after it: FROM (SELECT ...) q"},
    {"^AGGREGATE COLUMN ", "a condition on groups stands in HAVING"},
    {"EXPRESSION TYPE: WINDOW",
     "write SELECT ... FROM (SELECT ..., ROW_NUMBER() OVER (...) AS place FROM t) q WHERE place = 1"},
    {" QUALIFY ", "write SELECT ... FROM (SELECT ..., ROW_NUMBER() OVER (...) AS place FROM t) q WHERE place = 1"},
    {") IN (", "write EXISTS (SELECT 1 FROM u WHERE u.a = t.a AND u.b = t.b)"},
    {"FUNCTION: UNNEST", "write SELECT item FROM t LATERAL VIEW EXPLODE(SPLIT(s, ',')) e AS item"},
    {"(NEAR: UNPIVOT ", "write SELECT k, v FROM t LATERAL VIEW STACK(2, 'a', a, 'b', b) s AS k, v"},
    {"(NEAR: PIVOT ", "write SUM(CASE WHEN kind = 'a' THEN n END) AS a for each value"},
    {"(NEAR: SUMMARIZE ", "write SELECT COUNT(n), MIN(n), MAX(n), AVG(n) FROM t"},
    {"(NEAR: (SELECT ", "write the queries of a UNION without parentheses"},
    {"EXPECTED SELECT AFTER AS %WITH%RECURSIVE",
     "a view can't hold a recursive query: write CREATE TABLE v AS WITH RECURSIVE ..., which keeps its present rows"},
    {"EXPECTED SELECT AFTER AS %WITH ",
     "a view begins with SELECT: in place of WITH a AS (SELECT ...), write FROM (SELECT ...) a, or first CREATE VIEW a "
     "AS SELECT ..."},
    {"EXPECTED SELECT AFTER %WITH ", "WITH stands before the whole query: WITH a AS (SELECT ...) SELECT ..."},
    {"SELECT AFTER SET OPERATION", "write the queries of a UNION without parentheses"},
    {"CANNOT COMBINE INT64 AND UTF8", kIntegerAboveText},
    {"CANNOT COMBINE UTF8 AND INT64", kIntegerAboveText},
    {" RANGE(", "write WITH RECURSIVE g(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM g WHERE i < 9)"},
    {"GENERATE_SERIES", "write WITH RECURSIVE g(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM g WHERE i < 9)"},
    {"FROM (VALUES", "write FROM (SELECT 1 AS i UNION ALL SELECT 2) v"},
    {" STATEMENT (NEAR: % UNION ", kCombined},
    {" STATEMENT (NEAR: % EXCEPT ", kCombined},
    {" STATEMENT (NEAR: % INTERSECT ", kCombined},
    {"^FTS IS DISABLED",
     "write CREATE FTS INDEX ON t (title, body), or ALTER FTS INDEX ON t ENABLE if it has been disabled"},
    {" MATCH() REQUIRES", "write only the words, as in MATCH('fox'): each column of the index is searched"},
    {"^COLUMN 'EXPR' ALREADY EXISTS", "name each value: id + 1 AS next"},
    {"^CSV ROW % CANNOT TAKE 'N",
     "if that stands for a missing value, write INSERT INTO t (id, n) SELECT id, CAST(NULLIF(CAST(n AS TEXT), 'NA') "
     "AS BIGINT) FROM 'file.csv'"},
    {"^CSV ROW % EXPECTED 1 ", "if another character divides the fields, write read_csv('f.csv', delimiter='auto')"},

    // Changes.
    {"EXPRESSIONS IN UPDATE",
     "for one row, read it and update it between BEGIN and COMMIT; for more, write INSERT OVERWRITE t SELECT * REPLACE "
     "(IF(id > 7, n + 1, n) AS n) FROM t, which gives each row a new _id",
     "for one row, read it and update it in a transaction with REPEATABLE READ; for more, write INSERT OVERWRITE t "
     "SELECT * REPLACE (IF(id > 7, n + 1, n) AS n) FROM t, which gives each row a new _id"},
    {"COLUMN 'EXPR' DOES NOT EXIST",
     "INSERT OVERWRITE finds columns by name, and resets the others: write SELECT * REPLACE (n + 1 AS n)"},
    {"^VECTOR COLUMN '%' HAS DIMENSION %, GOT ",
     "the vectors of a column have one length; to replace all rows by some of another length, write INSERT OVERWRITE t "
     "SELECT ... outside of a transaction"},
    {"STORES %-DIMENSION VECTORS",
     "the vectors of a column have one length; for another, write ALTER TABLE t DROP COLUMN v; ALTER TABLE t ADD "
     "COLUMN v FLOAT32_VECTOR, which loses the old vectors and makes v the last column"},
    {"EXPECTED LITERAL VALUE", "a text stands in single quotes; for other expressions write INSERT INTO t SELECT ..."},
    {"EXPECTED RPAREN, GOT % VALUES (", "write INSERT INTO t (id) SELECT 1 + 1"},
    {"GOT BY (NEAR: % BY NAME ", "write the names: INSERT INTO t (a, b) SELECT a, b FROM u"},
    {"INSERT OR IGNORE", "write INSERT ... ON CONFLICT (id) DO NOTHING"},
    {"INSERT OR ", "write INSERT ... ON CONFLICT (id) DO UPDATE SET n = EXCLUDED.n"},
    {" STATEMENT (NEAR: % ON CONFLICT ",
     "to keep the rows that are there, write INSERT INTO t SELECT ... FROM u WHERE NOT EXISTS (SELECT 1 FROM t WHERE "
     "t.id = u.id); to replace them with all their columns, begin with DELETE FROM t WHERE id IN (SELECT id FROM u), "
     "in one transaction"},
    {" STATEMENT (NEAR: %DED.% WHERE ",
     "write ON CONFLICT (id) DO NOTHING, and then UPDATE t SET n = 5 WHERE id = 1 AND n < 5"},
    {"ON CONFLICT DO", "name the key: ON CONFLICT (id) DO ..."},
    {"HIVE MULTI-TABLE FROM",
     "begin a query with SELECT; for UPDATE ... FROM u write INSERT OVERWRITE t SELECT * REPLACE (IF(id IN (SELECT "
     "id FROM u), (SELECT u.n FROM u WHERE u.id = t.id), n) AS n) FROM t"},
    {" FOR UPDATE", "no row need be locked: COMMIT fails where another has changed one that the transaction changes",
     "no row need be locked with REPEATABLE READ: COMMIT fails where another has changed one that the transaction "
     "changes"},
    {"BEGIN IMMEDIATE", "write BEGIN"},
    {" ON DELETE ", "delete the rows that refer to it first"},
    {"EXPECTED SET, GOT IDENTIFIER", "write UPDATE t SET, without another name for t"},
    {"DELETE FROM % USING ", "write DELETE FROM t WHERE id IN (SELECT ...)"},
    {"(NEAR: START TRANSACTIO", "write BEGIN"},
    {"(NEAR: MERGE ", "between BEGIN and COMMIT, DELETE the rows that change and INSERT them anew"},
    {"EXPECTED VARIABLE AFTER SET", "settings are environment variables; SET VARIABLE x = 5 sets a variable of SQL"},
    {"^SCHEDULER NOT INITIALIZED",
     "call corvane.init_query_scheduler() once in each thread that submits; if the queue is full, wait for earlier "
     "jobs, which a second call would drop"},
    {"TIMED OUT (IDLE", "nothing of the transaction is applied: begin it again"},
    {"TRANSACTION % NOT FOUND", "if the transaction was idle for 30 seconds, nothing of it is applied"},
    {" RETURNING ", "the method store returns the _id of the new row, by which a SELECT finds its other keys",
     "there is no RETURNING: in SQLAlchemy set engine.dialect.insert_returning = False, and give each row its key"},
    {"AFTER COPY TABLE", "write COPY t FROM 'file.csv'; pg_dump --column-inserts writes INSERT in place of COPY"},
    {"^INSERT TARGET COLUMN '%;%'", "write COPY t FROM 'file.csv' (DELIMITER ';')"},
    {"^INSERT TARGET COLUMN ",
     "letter case counts in names; where a file has other names, write INSERT INTO t (id) SELECT no FROM 'file.csv', "
     "and col_0 for a column without a name in the header"},
    {"^CANNOT SAFELY ASSIGN DOUBLE ", "CAST(x AS BIGINT) cuts the fraction off; only a column of type DOUBLE keeps it"},
    {"UNEXPECTED CHARACTER: \\",
     "SHOW TABLES and DESCRIBE t say what there is; of a dump, pg_dump --column-inserts writes INSERT in place of "
     "COPY"},
    {"EXPECTED IDENTIFIER (NEAR: % (COLUMNS ", "write \"columns\" in double quotes"},
    {"UNKNOWN OPTION % COLUMNS", "COPY takes \"columns\" only in double quotes"},
    {"COPY (", "write CREATE VIEW r AS SELECT ...; COPY r TO 'file.csv'; DROP VIEW r"},
    {"^CANNOT ASSIGN VARCHAR TO DATE COLUMN %: ''$", kEmptyTime},
    {"^CANNOT ASSIGN VARCHAR TO TIMESTAMP COLUMN %: ''$", kEmptyTime},
    {"^CANNOT ASSIGN VARCHAR TO DATE ", "write dates as '2024-03-01'"},
    {"^CANNOT ASSIGN VARCHAR TO TIMESTAMP ", "write times as '2024-03-01 10:00:00'"},
    {"OF TYPE 'DATETIME'", "store str(value)"},
    {"OF TYPE 'DATE'", "store str(value)"},
    {"OF TYPE 'TIMESTAMP'", "store str(value)"},

    // Tables.
    {"VARCHAR(", "write VARCHAR, with CHECK (LENGTH(name) <= 20) if the limit matters", ""},
    {" FOREIGN KEY (", "write it behind the column in CREATE TABLE: a BIGINT REFERENCES u(id)", ""},
    {"DATA TYPE: KEY", "write id BIGINT PRIMARY KEY in CREATE TABLE, or else CREATE UNIQUE INDEX name ON t (a, b)"},
    {" UNIQUE (", "write CREATE UNIQUE INDEX name ON t (a, b)", ""},
    {"DATA TYPE: SERIAL", "write BIGINT AUTOINCREMENT", ""},
    {"IDENTIFIER(\"GENERATED\")", "write BIGINT AUTOINCREMENT"},
    {"GOT LBRACKET (NEAR: CREATE TABLE ", "keep a list as JSON: TEXT, read by GET_JSON_OBJECT"},
    {" DATA TYPE% CHECK (",
     "write it behind a column in CREATE TABLE: a BIGINT CHECK (a < b), or DOUBLE, TEXT and others; INSERT INTO new "
     "SELECT ... FROM t copies the rows of an older table"},
    {"UNKNOWN DATA TYPE: % CONSTRAINT ",
     "write a CHECK in CREATE TABLE, and a key as CREATE UNIQUE INDEX name ON t (a, b)"},
    {"UNKNOWN DATA TYPE", "there are BIGINT, DOUBLE, TEXT, BOOLEAN, DATE, TIMESTAMP, BINARY and others"},
    {"(NEAR: TRUNCATE ", "write TRUNCATE TABLE t"},
    {"(NEAR: DROP INDEX ", "write DROP INDEX name ON t"},
    {"CREATE OR REPLACE VIEW", "write CREATE VIEW, which replaces a view of that name"},
    {"CREATE VIEW IF ", "write CREATE VIEW, which replaces a view of that name"},
    {"DROP VIEW IF ", "write DROP VIEW v, which is no error where there is none"},
    {"EXPECTED AS, GOT LPAREN",
     "a view's columns are named in its query: CREATE VIEW v AS SELECT id AS a, n AS b FROM t; elsewhere AS belongs "
     "here, as in LATERAL VIEW EXPLODE(...) e AS item"},
    {"CREATE OR REPLACE T",
     "write INSERT OVERWRITE t SELECT ..., or, if the rows of t may be lost, DROP TABLE IF EXISTS t; CREATE TABLE t "
     "..."},
    {" RENAME TO ",
     "write BEGIN; CREATE TABLE new_name (...); INSERT INTO new_name SELECT * FROM old_name; DROP TABLE old_name; "
     "COMMIT, and create its indexes anew"},
    {" STATEMENT (NEAR: % DEFAULT ", "write UPDATE t SET c = 5 after ADD COLUMN c BIGINT, and name c in later INSERTs"},
    {"EXPECTED IDENTIFIER (NEAR: % COLUMN IF %EXISTS ",
     "leave out IF EXISTS or IF NOT EXISTS: the statement then fails where there is nothing to do; DESCRIBE t names "
     "the columns"},
    {"EXPECTED ADD, DROP, OR RENAME",
     "for another type, rename the column to old, add it anew, write INSERT OVERWRITE t SELECT * REPLACE (COALESCE(n, "
     "CAST(old AS DOUBLE)) AS n) FROM t, and drop old, whose indexes go with it; constraints, NOT NULL and DEFAULT "
     "need a new table, filled by INSERT INTO new SELECT ... FROM t"},
    {"(NEAR: CREATE SCHEMA ", "CREATE TABLE archive.t (...) makes the database archive"},
    {"(NEAR: CREATE DATABASE ", "CREATE TABLE archive.t (...) makes the database archive"},
    {"^UNKNOWN PRAGMA: ",
     "SHOW TABLES names the tables, DESCRIBE t the columns of one; settings are environment variables"},
    {"(NEAR: % TABLE_INFO('", "write PRAGMA table_info(t)"},
    {"AFTER SHOW, GOT ", "SHOW TABLES names the tables, DESCRIBE t the columns of one"},
    {"^TABLE '%.CSV' DOES NOT", "a file stands in single quotes"},
    {"^TABLE '%.PARQUET' DOES NOT", "a file stands in single quotes"},
    {"^TABLE '%' DOES NOT EXIST", "SHOW TABLES names those that there are; letter case counts"},
    {"PAREN, GOT DOT", "a table of another database stands in double quotes: \"archive.visits\""},

    // Names, and signs from slides and web pages.
    {"BYTE 0: UNEXPECTED CHARACTER: ï",
     "the text begins with a byte order mark; in Python, encoding='utf-8-sig' reads a file without it"},
    {"UNEXPECTED CHARACTER: ",
     "write plain quotes, spaces and signs, not those of slides and web pages; a name with other characters than "
     "letters from a to z, digits and _ stands in double quotes"},
    {"EXPECTED IDENTIFIER", "a name belongs here; one that is a keyword stands in double quotes"},
    {"EXPECTED COLUMN LIST", "a column whose name is a keyword stands in double quotes"},
    {"AFTER FUNCTION NAME", "a column whose name is a keyword stands in double quotes"},
    {"EXPECTED LPAREN, GOT FROM", "a column whose name is a keyword stands in double quotes"},
};

}  // namespace

std::string_view hint_for(std::string_view message, bool for_client) {
  const std::string upper = concat('^', ascii_upper(message), '$');
  for (const Hint& hint : kHints) {
    const std::string_view advice = for_client ? hint.for_client : hint.advice;
    // A search for its first letters rules out nearly every hint, and costs a tenth of a pattern.
    const std::string_view start = hint.refusal.substr(0, hint.refusal.find_first_of("%_"));
    if (advice.empty() || !upper.contains(start)) continue;
    if (LikePattern(concat('%', hint.refusal, '%')).matches(upper)) return advice;
  }
  return {};
}

}  // namespace corvane
