// The text of a CHECK, which is stored and shown as it was written. Only its references to columns ever change.
#pragma once

#include "query/ast/syntax_tree.h"

namespace corvane {

// `check` with another name for the column `name`. A type or a word in a string may be spelled alike, and stays.
std::string with_references_renamed(const std::string& check, std::string_view name, std::string_view new_name);

// `check` with CAST(… AS DOUBLE) around the columns `decimals` wherever two of them are compared. Their values are kept
// as texts, and the schema of a table doesn't tell them from other texts.
std::string with_decimals_compared(const std::string& check, const Names& decimals);

}  // namespace corvane
