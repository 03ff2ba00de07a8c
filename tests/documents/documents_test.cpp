// The documents' snippets stand in programs that are built and run, their links lead somewhere, and what they list of
// the code is there.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <regex>
#include <string>
#include <vector>

namespace {

namespace fs = std::filesystem;

fs::path const root = QEL_ROOT;

// Without indentation and blank lines.
std::vector<std::string> lines_of(fs::path const& path) {
  std::vector<std::string> lines;
  // A file that can't be opened gives no lines and no error, so a snippet that names a missing
  // program fails in the search further down.
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    // For a line of spaces alone the search gives npos, which erases the whole line, and the next
    // test then drops it.
    line.erase(0, line.find_first_not_of(' '));
    if (!line.empty()) lines.push_back(line);
  }
  return lines;
}

std::vector<fs::path> documents() {
  std::vector<fs::path> pages = {root / "README.md", root / "CONTRIBUTING.md"};
  for (auto const& entry : fs::recursive_directory_iterator(root / "docs")) {
    if (entry.path().extension() == ".md") pages.push_back(entry.path());
  }
  return pages;
}

// A snippet follows a comment that names its program: <!-- examples/corner.cpp -->
TEST(Documents, SnippetsStandInPrograms) {
  for (fs::path const& page : documents()) {
    std::vector<std::string> const lines = lines_of(page);
    for (auto fence = lines.begin(); (fence = std::find(fence, lines.end(), "```cpp")) != lines.end(); ++fence) {
      auto const end = std::find(fence, lines.end(), "```");
      std::smatch program;
      // The test for the first line comes first, as fence[-1] would otherwise reach before the
      // page. Since blank lines are gone, the naming comment may stand apart from its snippet. A
      // failure here ends the whole test.
      ASSERT_TRUE(fence != lines.begin() && std::regex_match(fence[-1], program, std::regex("<!-- (.*) -->")))
          << page << " does not say where this is from: " << fence[1];
      std::vector<std::string> const source = lines_of(root / program[1].str());
      // The snippet must be one unbroken run of the program's lines. Different indentation or
      // blank lines don't matter, but a line left out does.
      EXPECT_NE(std::search(source.begin(), source.end(), fence + 1, end), source.end())
          << page << " differs from " << program[1] << " at: " << fence[1];
    }
  }
}

TEST(Documents, LinksLeadSomewhere) {
  // The target ends before a `#` or a closing bracket: `](a.md#b)` gives `a.md`, while `](#b)` is
  // not matched at all.
  std::regex const link(R"(\]\(([^)#]+)[^)]*\))");
  for (fs::path const& page : documents()) {
    for (std::string const& line : lines_of(page)) {
      for (std::sregex_iterator found(line.begin(), line.end(), link), none; found != none; ++found) {
        std::string const target = (*found)[1];
        // Relative targets start from the folder of their page, not from the root. Those on the
        // web are accepted by their prefix and not fetched.
        EXPECT_TRUE(target.starts_with("http") || fs::exists(page.parent_path() / target)) << page << ": " << target;
      }
    }
  }
}

// The first words of the table in a page that follows the mention of `name`.
std::vector<std::string> rows_below(std::vector<std::string> const& page, std::string const& name) {
  auto const mention = std::ranges::find_if(page, [&](auto const& line) { return line.find(name) != line.npos; });
  // Searching for the rule under the headings skips the heading row. If the name is not mentioned,
  // `mention` is already the end, and the result is empty.
  auto row = std::find_if(mention, page.end(), [](auto const& line) { return line.starts_with("|---"); });
  std::vector<std::string> rows;
  if (row == page.end()) return rows;
  // The cell lies between the opening "| " and the next " |": in "| abc | d |" that is found at 5,
  // so 3 characters from position 2 give "abc".
  for (++row; row != page.end() && row->starts_with("|"); ++row) rows.push_back(row->substr(2, row->find(" |") - 2));
  return rows;
}

TEST(Documents, WaysAreThoseOfTheCode) {
  std::regex const title(R"(constexpr way\S* (\w+)\[\] = \{)"), way(R"x(\{"([^"]+)", .*)x");
  std::vector<std::string> const page = lines_of(root / "docs/internals/methods.md");
  int tables = 0;
  for (auto const& entry : fs::recursive_directory_iterator(root / "blnd")) {
    if (entry.path().extension() != ".cpp") continue;
    std::smatch name, row;
    std::vector<std::string> const source = lines_of(entry.path());
    for (auto line = source.begin(); line != source.end(); ++line) {
      if (!std::regex_match(*line, name, title)) continue;
      std::vector<std::string> ways;
      // A table ends at a line that is exactly `};` once its indentation is gone.
      for (auto next = line; *next != "};"; ++next) {
        if (std::regex_match(*next, row, way)) ways.push_back(row[1]);
      }
      // The lists are compared in order, so the page must name the ways in the sequence of the
      // code.
      EXPECT_EQ(rows_below(page, "`" + name[1].str() + "`"), ways) << name[1];
      ++tables;
    }
  }
  // Without this the test would pass if the pattern for titles no longer matched anything.
  EXPECT_GT(tables, 0);
}

}  // namespace
