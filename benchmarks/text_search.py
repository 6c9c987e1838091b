"""Text search in a million short texts. Ties differ between engines, so only the numbers of rows are compared."""

from types import SimpleNamespace

import numpy as np
import pyarrow as pa
import tantivy
from harness import Line, Work

TEXTS = 1_000_000
WORDS = 200_000
WORDS_PER_TEXT = 10
SKEW = 0.93  # of the power law; the commonest word stands in 400,000 texts


def make_texts(bench):
    random, count = bench.random(), bench.size(TEXTS)
    words = np.array([f"w{number:x}" for number in random.permutation(WORDS) * 7919 + 4096])
    chances = np.arange(1, WORDS + 1) ** -SKEW
    lengths = random.integers(1, 2 * WORDS_PER_TEXT, count)
    numbers = np.searchsorted(np.cumsum(chances / chances.sum()), random.random(lengths.sum()))
    pieces = np.split(words[np.minimum(numbers, WORDS - 1)], np.cumsum(lengths)[:-1])
    # By how many texts they stand in: 400,000, 150,000, 800.
    return SimpleNamespace(
        table=pa.table({"s": [" ".join(piece) for piece in pieces]}),
        common=words[0],
        frequent=words[3],
        rare=words[990],
    )


def tantivy_index(bench):
    schema = tantivy.SchemaBuilder()
    schema.add_integer_field("id", stored=True, fast=True)
    schema.add_text_field("s", tokenizer_name="default")
    return tantivy.Index(schema.build(), path=str(bench.directory()))


def fill_tantivy(index, documents):
    writer = index.writer(500_000_000)
    for document in documents:
        writer.add_document(document)
    writer.commit()
    writer.wait_merging_threads()
    index.reload()
    return index


def search_tantivy(index, query):
    searcher = index.searcher()
    found = searcher.search(index.parse_query(query, ["s"]), 10).hits
    return [searcher.doc(address)["id"][0] for _, address in found]


def search_fts5(db, query):
    return db.execute("SELECT rowid FROM f WHERE f MATCH ? ORDER BY rank LIMIT 10", (query,)).fetchall()


def make_indexes(bench):
    texts = bench.shared("texts", make_texts)
    corvane, sqlite = bench.corvane(t=texts.table), bench.sqlite(t=texts.table)
    sqlite.execute("CREATE VIRTUAL TABLE f USING fts5(s, content='t', content_rowid='rowid')")
    documents = [tantivy.Document(id=id, s=text) for id, text in enumerate(texts.table["s"].to_pylist(), 1)]
    return SimpleNamespace(corvane=corvane, sqlite=sqlite, documents=documents, tantivy=None)


def build(bench):
    made, word = bench.shared("indexes", make_indexes), bench.shared("texts", make_texts).rare

    def build_ours():
        made.corvane.execute("CREATE FTS INDEX ON t")
        return made.corvane.execute(f"SELECT COUNT(*) FROM t WHERE MATCH('{word}')")

    def build_tantivy():
        made.tantivy = fill_tantivy(tantivy_index(bench), made.documents)
        return search_tantivy(made.tantivy, word)

    def build_fts5():
        made.sqlite.execute("INSERT INTO f(f) VALUES ('rebuild')")
        return search_fts5(made.sqlite, word)

    return {engine: Work(run, answer=bool) for engine, run in
            {"corvane": build_ours, "tantivy": build_tantivy, "sqlite": build_fts5}.items()}  # fmt: skip


def top_ten(query, by_sql=False):
    def contenders(bench):
        made, texts = bench.shared("indexes", make_indexes), bench.shared("texts", make_texts)
        if not made.corvane._is_fts_enabled():
            made.corvane.use_table("t")
            made.corvane.execute("CREATE FTS INDEX ON t")
            made.corvane._init_fts()
        made.tantivy = made.tantivy or fill_tantivy(tantivy_index(bench), made.documents)
        text = query.format(**vars(texts))
        sql = f"SELECT _id FROM t WHERE MATCH('{text}') ORDER BY FTS_SCORE() DESC LIMIT 10"
        ours = (
            (lambda: made.corvane.execute(sql)["columns_dict"]["_id"])
            if by_sql
            else (lambda: made.corvane.search_text(text, 10))
        )
        both = text if text.startswith('"') else " AND ".join(text.split())
        searches = {
            "corvane": ours,
            "tantivy": lambda: search_tantivy(made.tantivy, both),
            "sqlite": lambda: search_fts5(made.sqlite, text),
        }
        return {engine: Work(search, answer=len) for engine, search in searches.items()}

    return contenders


def insert_and_search(bench):
    def run_ours(db):
        found = 0
        for number in range(10_000):
            db.execute(f"INSERT INTO t (s) VALUES ('red fox u{number}x')")
            found += len(db.execute(f"SELECT _id FROM t WHERE MATCH('u{number}x')")["columns_dict"]["_id"])
        return found

    def run_sqlite(db):
        found = 0
        for number in range(10_000):
            db.execute(f"INSERT INTO t (s) VALUES ('red fox u{number}x')")
            found += len(db.execute(f"SELECT rowid FROM f WHERE f MATCH 'u{number}x'").fetchall())
        return found

    def prepare_ours():
        db = bench.corvane()
        db.execute("CREATE TABLE t (s TEXT)")
        db.execute("CREATE FTS INDEX ON t")
        return db

    def prepare_sqlite():
        db = bench.sqlite()
        db.execute("CREATE TABLE t (s TEXT)")
        db.execute("CREATE VIRTUAL TABLE f USING fts5(s, content='t', content_rowid='rowid')")
        db.execute("CREATE TRIGGER i AFTER INSERT ON t BEGIN INSERT INTO f(rowid, s) VALUES (new.rowid, new.s); END")
        return db

    return {"corvane": Work(run_ours, prepare_ours), "sqlite": Work(run_sqlite, prepare_sqlite)}


def misspelt_word(bench):
    made, texts = bench.shared("indexes", make_indexes), bench.shared("texts", make_texts)
    made.corvane.use_table("t")
    made.corvane._init_fts()
    words = np.unique(np.concatenate([text.split() for text in texts.table["s"].to_pylist()]))
    duckdb, word = bench.duckdb(words=pa.table({"w": words})), texts.rare[:3] + "q" + texts.rare[4:]
    sql = f"SELECT w FROM words WHERE levenshtein(w, '{word}') <= 2"
    return {
        "corvane": Work(lambda: made.corvane.fuzzy_search_text(word), answer=bool),
        "duckdb": Work(lambda: duckdb.sql(sql).fetchall(), answer=bool),
    }


LINES = [
    Line("CREATE FTS INDEX on 1 M texts, until the first answer", build, bar=0.25, rounds=2),
    Line("top 10 of a word in 400,000 texts", top_ten("{common}"), bar=0.5),
    Line("top 10 of that word beside one in 150,000", top_ten("{common} {frequent}"), bar=0.5),
    Line("top 10 of both as a phrase", top_ten('"{common} {frequent}"'), bar=0.5),
    Line("top 10 of a word in 800 texts", top_ten("{rare}"), bar=1.0),
    Line("top 10 of the word in 400,000 texts by SQL", top_ten("{common}", by_sql=True), bar=2.0),
    Line("10,000 times one INSERT, then MATCH of its word", insert_and_search, bar=0.5, rounds=2),
    Line("a misspelt word", misspelt_word, bar=0.25),
]
