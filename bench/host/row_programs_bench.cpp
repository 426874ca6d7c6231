// Walks through trees, as code of fitted models does them: what counts is their depth, not their size.
#include "host/api/row_programs.h"

#include <benchmark/benchmark.h>

#include <string>

namespace zolt {
namespace {

// A path of 10 nodes, spread among `size` branches of which each row tries only those.
std::string Tree(int size) {
  constexpr int kDepth = 10;
  std::string text = "_node_id_ = 0; next: ;\n";
  for (int node = 0; node < size; ++node) {
    const int step = size / kDepth;
    const int next = node % step == 0 && node + step < size ? node + step : -1;
    text += (node == 0 ? "if" : "else if") + std::string(" _node_id_ eq ") + std::to_string(node) +
            " then do; if x < " + std::to_string(node) + " then leaf = " + std::to_string(node) +
            "; _new_id_ = " + std::to_string(next) + "; end;\n";
  }
  return text + "if _new_id_ >= 0 then do; _node_id_ = _new_id_; goto next; end;";
}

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

}  // namespace
}  // namespace zolt
