// Row programs, as written by users and generated for fitted models, on many rows.
#include "row_language/row_programs.h"

#include <benchmark/benchmark.h>

#include <cstddef>
#include <string>
#include <vector>

namespace zolt {
namespace {

// A decision tree as a program. Run time should depend on its depth, not its size: each row follows a path of
// 10 nodes among `size` branches.
std::string Tree(int size) {
  constexpr int kDepth = 10;
  std::string text = "_node_id_ = 0; next: ;\n";
  for (int node = 0; node < size; ++node) {
    // The nodes on the path are the multiples of step. For size 20 the step is 2 and the path is
    // 0, 2, 4 up to 18, where node + step reaches size and next becomes -1. A size below 10 would
    // make step zero, which the remainder cannot take.
    const int step = size / kDepth;
    const int next = node % step == 0 && node + step < size ? node + step : -1;
    text += (node == 0 ? "if" : "else if") + std::string(" _node_id_ eq ") + std::to_string(node) +
            " then do; if x < " + std::to_string(node) + " then leaf = " + std::to_string(node) +
            "; _new_id_ = " + std::to_string(next) + "; end;\n";
  }
  // A next node of -1 ends the walk; otherwise the program jumps back and tests the whole chain of
  // branches again for the new node.
  return text + "if _new_id_ >= 0 then do; _node_id_ = _new_id_; goto next; end;";
}

// Runs the program for a single row whose only input is x. Compiling happens before the timed
// loop, and sizes 20 and 20000 both give paths of 10 nodes, so a difference in time comes from the
// number of branches.
void WalkTree(benchmark::State& state) {
  const auto compiler = CreateCompiler({CreateTranscoder(kUtf8)});
  compiler->BindNumeric(compiler->DeclareArray(), U"x", 0);
  compiler->AddSource(FromAscii(Tree(static_cast<int>(state.range(0)))));
  if (compiler->ParseProgram().Failed() || compiler->GenerateCode().Failed())
    return state.SkipWithError("no program");
  const auto program = compiler->CreateProgram();
  double x = 5;
  char* const areas[] = {reinterpret_cast<char*>(&x)};
  for (auto _ : state) benchmark::DoNotOptimize(program->Run(areas));
}
BENCHMARK(WalkTree)->Arg(20)->Arg(20000);

// A complete tree in which rows take all paths.
std::string FullTree(int levels) {
  std::string text = "length leaf $4; array names{2} $4 _temporary_ ('low' 'high'); _node_id_ = 0; next: ;\n";
  // With 3 levels there are 7 inner nodes, 0 to 6, and 8 leaves, 7 to 14. The loop bound 2 * inner
  // + 1 counts both.
  const int inner = (1 << levels) - 1;
  for (int node = 0; node < 2 * inner + 1; ++node) {
    const std::string id = std::to_string(node);
    text += (node == 0 ? "if" : "else if") + std::string(" _node_id_ eq ") + id + " then do; ";
    if (node >= inner) {
      // A leaf stops the walk with -1, stores its own number in p and chooses one of the two names
      // by parity: node 7 sets found to 2, which is 'high'.
      text += "_new_id_ = -1; found = " + std::to_string(node % 2 + 1) + "; p = " + id + "; end;\n";
      continue;
    }
    // Inner nodes test v2 to v6 against limits from 2 to 11 and go on to child 2n + 1 or 2n + 2.
    // Node 1 compares v3 with 9 and leads to node 3 or 4.
    text += "_numval_ = v" + std::to_string(node % 5 + 2) +
            "; if missing(_numval_) then _numval_ = -1; if _numval_ < " + std::to_string(node * 7 % 10 + 2) +
            " then _new_id_ = " + std::to_string(2 * node + 1) +
            "; else _new_id_ = " + std::to_string(2 * node + 2) + "; end;\n";
  }
  return text + "if _new_id_ >= 0 then do; _node_id_ = _new_id_; goto next; end; leaf = names{found};";
}

// Input and result of a program.
struct Row {
  char key[8];
  double v[6];
  double result;
};

// Compiles a program against the layout of Row and runs it on 1024 rows per iteration. The names
// key, v1 to v6 and p are bound to byte offsets within a row, so a change to Row carries over
// through offsetof.
void RunRows(benchmark::State& state, TextView text) {
  const auto compiler = CreateCompiler({CreateTranscoder(kUtf8)});
  const std::size_t area = compiler->DeclareArray();
  compiler->BindString(area, U"key", offsetof(Row, key), sizeof(Row::key));
  for (std::size_t i = 0; i < std::size(Row().v); ++i) {
    const auto offset = static_cast<std::int64_t>(offsetof(Row, v) + i * sizeof(double));
    compiler->BindNumeric(area, U"v" + FromAscii(std::to_string(i + 1)), offset);
  }
  compiler->AddSource(text);
  if (compiler->ParseProgram().Failed()) return state.SkipWithError("no program");
  // The inputs are bound before parsing, but p between parsing and code generation. It directs the
  // program's result into Row::result.
  compiler->BindNumeric(area, U"p", offsetof(Row, result));
  if (compiler->GenerateCode().Failed()) return state.SkipWithError("no program");
  const auto program = compiler->CreateProgram();
  std::vector<Row> rows;
  for (int i = 0; i < 1024; ++i) {
    // The remainder is taken in integers before the division, which gives 0 to 12.5 in steps of
    // 1/8: i = 50 with factor 3 gives 49 / 8 = 6.125. Rows whose number is a multiple of 101 have
    // zero in v2 to v6, so the ratio program also meets zero divisors.
    const auto value = [i](int factor) { return i * factor % 101 / 8.; };
    rows.push_back({{'k', static_cast<char>('0' + i % 10), ' ', ' ', ' ', ' ', ' ', ' '},
                    {i % 5 + 1., value(3), value(5), value(7), value(11), value(13)},
                    0});
  }
  // The size of Row is the stride from one row's values to the next.
  const ProgramArea areas[] = {{reinterpret_cast<char*>(rows.data()), sizeof(Row)}};
  for (auto _ : state) {
    if (program->RunRows(areas, rows.size()) == RowProgram::Result::Error)
      return state.SkipWithError("no result");
  }
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(rows.size()));
}
void WalkFullTree(benchmark::State& state) {
  RunRows(state, FromAscii(FullTree(static_cast<int>(state.range(0)))));
}
BENCHMARK(WalkFullTree)->Arg(3)->Arg(6)->Arg(10);

#define PROGRAM(name, text) BENCHMARK_CAPTURE(RunRows, name, text)

PROGRAM(ratio, U"p = v4 / v3;");
PROGRAM(loop_of_ten, U"p = v3; do i = 1 to 10; p = p * 0.9 + v1; end;");
PROGRAM(sum_of_counters, U"p = 0; do i = 1 to 10; p = p + i * v1; end;");
PROGRAM(loop_with_branch, U"p = 0; do i = 1 to 10; if v2 > i then p = p + v3; else p = p - 1; end;");
PROGRAM(loops_of_any_length, U"p = 0; do i = 1 to v1; p = p + i; end;");
PROGRAM(loop_over_columns, U"array v{6} v1-v6; p = 0; do i = 1 to 6; if v{i} > 3 then p = p + v{i}; end;");
// v1 runs from 1 to 5, so it is always a valid index into the six elements.
PROGRAM(column_by_number, U"array v{6} v1-v6; p = v{v1};");
// Trimming t before each step keeps the keys adjacent. Key k3 grows to k3k3k3, which contains
// '3k'; keys with another digit do not.
PROGRAM(loop_with_texts,
        U"length t $20; t = ''; do i = 1 to 3; t = trim(t) || key; end; p = index(t, '3k');");
// In the form that is generated for fitted models.
PROGRAM(linear_model,
        UR"(
  array x{7} _temporary_; array b{7} _temporary_ (1.5 0.2 -3 4.25 0.125 7 -0.5);
  bad = 0; sum = 0;
  if missing(v1) or missing(v2) or missing(v3) or missing(v4) or missing(v5) or missing(v6)
  then do; bad = 1; goto skip; end;
  do i = 1 to 7; x{i} = 0; end;
  x{1} = 1; x{2} = v1; x{3} = v2; x{4} = v3; x{5} = v4; x{6} = v5; x{7} = v6;
  do i = 1 to 7; sum + x{i} * b{i}; end;
  skip: if bad eq 0 and not missing(sum) then do; p = sum; end; else do; sum = .; p = .; end;)");

}  // namespace
}  // namespace zolt
