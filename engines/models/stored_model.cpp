/*
 * Turns one fitted model into a sequence of nested binary items: sizes, variables, effects, class
 * levels, columns and estimates. The constructor of StoredModels prepares what the models share:
 * the list of levels of each class variable, and for each class effect a translation from its own
 * level numbers to places in these lists. Write then hands a single model to a new Writer, which
 * appends item after item to one buffer and fills in each item's length once its content is known.
 */
#include "engines/models/stored_model.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>

#include "engines/models/fit_design.h"
#include "groups/serialization.h"

namespace zolt {
namespace {

std::string_view BytesOf(TextView text) {
  return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(QJChar)};
}

// Numbers the levels by their position in the list. They must be distinct: a repeated level isn't
// inserted, and the numbers after it would fall behind the positions. The keys are views, so the
// texts must outlive the map.
std::map<std::string_view, std::int32_t> NumbersOf(const std::vector<std::string_view>& levels) {
  std::map<std::string_view, std::int32_t> numbers;
  for (const std::string_view level : levels) {
    numbers.emplace(level, static_cast<std::int32_t>(numbers.size()));
  }
  return numbers;
}

}  // namespace

// Collects the bytes of one model. Write moves the buffer out at its end, so a Writer serves for a
// single call.
class StoredModels::Writer {
 public:
  Writer(const StoredModels& itsStore, std::size_t itsPlace)
      : store(itsStore),
        design(store.design),
        fitted(store.fitted),
        model(fitted.models[itsPlace]),
        place(itsPlace) {}

  std::vector<std::byte> Write() {
    AddItem(U"ModSizes", [&] { AddSizes(); });
    AddItem(U"ModVars", [&] { AddVariables(); });
    AddItem(U"ModEffects", [&] {
      for (const auto& effect : Effects()) AddItem(effect->name, [&] { AddEffect(*effect); });
    });
    if (!design.effects.ClassVars().empty()) AddItem(U"ClassVars", [&] { AddLevels(); });
    AddItem(U"LocSizes", [&] { AddColumns(); });
    if (!fitted.columns.Effects().empty()) AddItem(U"LocEfTrees", [&] { AddCells(); });
    AddItem(U"Parameters", [&] {
      // `raw` has to stay in scope while the estimates are written, because `fit` may refer to it.
      // Without a raw fit, the estimates are those of the model itself.
      const std::optional<LinearFit> raw = RawFit(design, model);
      const LinearFit& fit = raw ? *raw : model.fit;
      Append(bytes, std::string_view(fit.isEstimated));
      for (const double estimate : fit.Estimates()) Append(bytes, estimate);
    });
    return std::move(bytes);
  }

 private:
  const std::vector<std::unique_ptr<ModelEffect>>& Effects() const { return design.effects.Effects(); }
  void AddNumber(std::size_t number) { Append(bytes, static_cast<std::int32_t>(number)); }
  void AddText(TextView text) {
    AddNumber(text.size());
    Append(bytes, BytesOf(text));
  }
  // A variable that the model doesn't have becomes an empty text, a length of 0, so that the
  // variables after it keep their position.
  void AddName(const qjVar* variable) { AddText(variable ? TextView(variable->name) : TextView()); }

  template <typename Fill>
  void AddItem(TextView name, Fill fill) {
    // The length isn't known before `fill` has run, so 8 bytes are reserved and overwritten
    // afterwards. It counts the content alone, not the name or itself: an item with two 32-bit
    // numbers has the length 8. Items within items work the same way, since each call remembers
    // its own position.
    AddText(name);
    const std::size_t length = bytes.size();
    Append(bytes, std::int64_t{0});
    fill();
    const auto size = static_cast<std::int64_t>(bytes.size() - length - sizeof(std::int64_t));
    // Copied bytewise, because texts before it can leave the position unaligned for a 64-bit
    // number.
    std::memcpy(&bytes[length], &size, sizeof size);
  }

  void AddSizes() {
    std::size_t classes = 0, numbers = 0, mostClasses = 0, mostNumbers = 0;
    for (const auto& effect : Effects()) {
      classes += effect->classVars.size();
      numbers += effect->contVars.size();
      mostClasses = std::max(mostClasses, effect->classVars.size());
      mostNumbers = std::max(mostNumbers, effect->contVars.size());
    }
    const std::size_t usual = fitted.family.HasEvents() ? 2 : 0;
    // Without a list of response levels, a family with events counts as having 2 levels, and
    // others have 0.
    const std::size_t responseLevels = design.levels ? design.levels->order.size() : usual;
    for (const std::size_t number :
         {classes, numbers, design.classes.keys.size(), mostClasses, mostNumbers, responseLevels}) {
      AddNumber(number);
    }
    Append(bytes, store.testColumnLimit);
    AddNumber(Effects().size());
  }

  void AddVariables() {
    Append(bytes, design.response->type);
    AddName(design.response);
    for (const qjVar* const variable :
         {design.weight, design.frequency, design.offset, design.validation.role}) {
      AddName(variable);
    }
  }

  void AddEffect(const ModelEffect& effect) {
    AddText(effect.name);
    AddNumber(effect.contVars.size() + effect.classVars.size());
    AddNumber(effect.contVars.size());
    AddNumber(effect.classVars.size());
    Append(bytes, effect.RestClassCount());
    for (const qjVar* const variable : effect.contVars) AddName(variable);
    for (const qjVar* const variable : effect.classVars) AddName(variable);
  }

  void AddLevels() {
    const EffectVars& variables = design.effects.ClassVars();
    for (std::size_t i = 0; i < variables.size(); ++i) {
      const std::vector<std::string_view>& its = store.levels[i];
      AddItem(variables[i]->name, [&] {
        AddNumber(its.size());
        // The levels follow without lengths of their own. A reader can only separate them by this
        // one length, that of the first level, so they must be equally long.
        AddNumber(its.empty() ? 0 : its.front().size());
        for (const std::string_view level : its) Append(bytes, level);
      });
    }
  }

  void AddColumns() {
    Append(bytes, model.fit.columns);
    Append(bytes, PackedRow(model.fit.columns));
    Append(bytes, std::int64_t{0});
    for (const char isIn : model.isIn) Append(bytes, isIn ? '1' : '0');
    for (const ColumnRange& range : model.ranges) Append(bytes, range.first);
    for (const ColumnRange& range : model.ranges) Append(bytes, range.count);
  }

  // Writes the levels of each column, as indices in the lists of levels.
  void AddCells() {
    // Null if the model has no cells; each effect is then written with 0 columns.
    const std::vector<ClassColumns::Cells>* const cells = fitted.Cells(place);
    std::size_t nextClass = 0;
    for (const auto& effect : Effects()) {
      AddItem(effect->name, [&] {
        const bool hasCells = cells && !effect->classVars.empty();
        const ClassColumns::Cells its = hasCells ? (*cells)[nextClass] : ClassColumns::Cells();
        Append(bytes, std::int64_t{its.columns.count});
        for (std::int32_t i = 0; i < its.columns.count; ++i) AddCell(nextClass, its.first, i);
      });
      // Counts only effects with class variables, as the lists of cells and of class effects do.
      // Effects of continuous variables alone don't advance it.
      nextClass += !effect->classVars.empty();
    }
  }
  void AddCell(std::size_t classEffect, std::size_t first, std::int32_t column) {
    const ClassColumns::Effect& effect = fitted.columns.Effects()[classEffect];
    const std::uint32_t cell = effect.order[first + static_cast<std::size_t>(column)];
    const auto& its = store.places[classEffect];
    for (std::size_t i = 0; i < its.size(); ++i) {
      // The key columns of a cell begin with those of the groups. With one group variable, the
      // class variables of a two-way effect are at 1 and 2.
      Append(bytes, its[i][effect.cells.Level(cell, design.groups.keys.size() + i)]);
    }
  }

  const StoredModels& store;
  const ModelDesign& design;
  const FittedModels& fitted;
  const FittedModel& model;
  const std::size_t place;
  std::vector<std::byte> bytes;
};

StoredModels::StoredModels(const ModelDesign& itsDesign, const FittedModels& itsModels,
                           std::int32_t itsTestColumnLimit)
    : design(itsDesign), fitted(itsModels), testColumnLimit(itsTestColumnLimit) {
  for (std::size_t i = 0; i < design.effects.ClassVars().size(); ++i) {
    levels.push_back(fitted.columns.LevelsOf(design, static_cast<std::int32_t>(i)));
  }
  for (const ClassColumns::Effect& effect : fitted.columns.Effects()) {
    auto& ofVariables = places.emplace_back();
    std::size_t column = design.groups.keys.size();
    for (const std::int32_t variable : design.effects.Effects()[effect.number]->classIndex) {
      const std::vector<std::string_view>& its = levels[static_cast<std::size_t>(variable)];
      // An effect numbers the levels of a variable in its own way. The translation goes by their
      // text, and `at` throws for a level that the common list lacks.
      const std::map<std::string_view, std::int32_t> numbers = NumbersOf(its);
      const Levels& known = effect.cells.Column(column++);
      std::vector<std::int32_t>& ofLevels = ofVariables.emplace_back();
      for (std::uint32_t level = 0; level < known.Size(); ++level) {
        ofLevels.push_back(numbers.at(known.Text(level)));
      }
    }
  }
}

std::vector<std::byte> StoredModels::Write(std::size_t model) const { return Writer(*this, model).Write(); }

}  // namespace zolt
