// Variables and effects of linear models for other modules, as records with function pointers. Code inside
// the module uses runtime/varlist/varlist.h and numeric/linear/effect_model.h.
//
// All records are allocated in the caller's pool and freed with it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/kernel.h"
#include "host/api/text.h"

namespace zolt::exported {

// Filled by the caller and copied by AddVar, including its texts. A length of 0 means that there is no text.
struct qjVar {
  static constexpr std::int32_t kRoles = 12;

  std::int32_t type;     // 1 numeric, 0 character
  std::int32_t measure;  // 1 for a class variable
  std::int32_t role;     // in a model 0 effect, 1 response, 2 trials, 3 offset, 4 weight, 5 frequency
  std::int32_t attrA, attrB;
  std::int32_t tag;  // number of the column
  const QJChar* name;
  std::int64_t nameLength;
  const QJChar* format;
  std::int64_t formatLength;
  std::int32_t attrC;
  std::int32_t reserved1;
  std::int64_t length;  // size of a value in bytes
  std::int64_t formatWidth;
  std::int32_t formatW, formatD;
  std::int32_t extraLength;
  std::int32_t attrD;
  const std::byte* extra;
  std::int64_t attrE, attrF;
  qjVar *next, *prev;   // in the list
  std::int32_t offset;  // of the value in a row
  std::int32_t attrG;
  const QJChar* label;
  std::int64_t labelLength;
  std::int32_t attrH;
  std::int32_t reserved2[23];
};
static_assert(sizeof(qjVar) == 256);
static_assert(offsetof(qjVar, extra) == 96);
static_assert(offsetof(qjVar, labelLength) == 152);

// An array of variables.
struct VarArray {
  qjVar** vars;
  std::int32_t count;
};

// A list of variables, with the functions that change it.
struct qjVarList {
  // New variables don't replace earlier ones with the same role and name.
  static constexpr std::uint32_t kNamesakes = 0x1;

  // Properties that a variable must share with the probe.
  enum Match : std::int32_t { kName, kRoleAndName, kAll, kRoleAndTag, kTag };

  QJPool* pool;
  std::int32_t count;
  std::uint32_t flags;
  qjVar *first, *last;
  qjVar* lastInRow;  // the variable with the largest offset
  std::uint8_t isFinalized, ownsPool;
  std::uint8_t isIndexed;  // if several variables match, the one with the lowest role is found
  // Variables by role and measure, in the order of the list. Set by FinalizeTheList.
  VarArray ofRole[qjVar::kRoles];
  VarArray ofRoleAndMeasure[2][2];  // of roles 0 and 1
  VarArray ofMeasure[2];            // of roles 0 and 1 together

  qjVar* (*AddVar)(qjVarList* list, const qjVar* var);  // null after a failure
  qjVar* (*FindVar)(const qjVarList* list, const qjVar* probe, std::int32_t match);
  std::int32_t (*DropVar)(qjVarList* list, const qjVar* probe);
  void (*DestroyList)(qjVarList** list, std::int32_t flag);  // also frees its own pool
  // Fails with -1 if there are two variables with a role from 2 to 5, which a model can have only once.
  std::int32_t (*FinalizeTheList)(qjVarList* list);
};

// An effect: a product of class variables and continuous variables.
struct ModelEffect {
  std::int32_t nameLength;
  QJChar* name;
  std::int32_t varCount;  // capacity of `vars`
  std::int32_t contCount, classCount;
  std::int32_t leadClassCount;  // number of class variables at the beginning that form a separate group
  std::int32_t restClassCount;
  std::int32_t* classAux;  // like contAux, one element per variable for the code that fits the model
  std::int64_t* contAux;
  std::int32_t *contIndex, *classIndex;  // indexes in the arrays of the model; set by Finalize
  qjVar** vars;                          // class variables, then continuous ones
  qjVar **contVars, **classVars;         // null if there are none
  std::int32_t effectType;               // a zolt::ModelEffect::Type
  std::int32_t registered;
  ModelEffect* next;
};

// The effects of a model, with the functions that change it. Functions that return an effect return null
// after a failure; the other functions return 0, or 1 after a failure.
struct EffectModel {
  QJPool* pool;
  std::int32_t effectCount;
  std::int32_t modelType;  // a zolt::EffectModel::Type, set by Finalize

  // Creates an effect without counts, arrays and type. The caller adds variables with EffectRegisterOneVar.
  ModelEffect* (*NewEffect)(EffectModel* model, const QJChar* name, std::int32_t nameLength,
                            std::int32_t varCount, std::int32_t leadClassCount);
  std::int32_t (*PopulateMainEffectModel)(EffectModel* model);  // from a finalized list of variables
  std::int32_t (*EffectRegisterOneVar)(ModelEffect* effect, qjVar* var, std::int32_t index);
  // Ignores variables with roles other than 0 and 11.
  ModelEffect* (*AddEffect)(EffectModel* model, const QJChar* name, std::int32_t nameLength, qjVar** vars,
                            std::int32_t varCount, std::int32_t leadClassCount);
  std::int32_t (*Finalize)(EffectModel* model);
  // Finds an effect of the model by its address, and other records by their name.
  ModelEffect* (*FindEffect)(EffectModel* model, ModelEffect* effectOrKey);
  std::int32_t (*EffectContainment)(const ModelEffect* a, const ModelEffect* b);  // a zolt::Containment
  // The first `leadCount` variables are class variables and join the leading group.
  ModelEffect* (*AddToEffect)(EffectModel* model, ModelEffect* effect, qjVar** vars, std::int32_t varCount,
                              std::int32_t leadCount);
  std::int32_t (*DropEffect)(EffectModel* model, ModelEffect* effectOrKey, std::uint8_t release);

  qjVarList* varList;
  std::uint8_t ownPool, finalized;
  ModelEffect *first, *last;
  std::int32_t contVarCount, classVarCount;
  qjVar **contVarArray, **classVarArray;  // distinct variables ordered by tag; set by Finalize
  // Selector 3: sum of all lengths; 4, 5 and 6: sum of the format widths for type 0, 1 and 2.
  std::int32_t (*getByLength)(const VarArray* vars, std::int32_t selector);
  std::uint8_t mmList;  // the list of variables is indexed
};

}  // namespace zolt::exported

// Without a pool the model creates one, which the caller destroys. The name is ignored.
ZOLT_EXPORT std::int32_t zqjmodl(zolt::QJPool* pool, zolt::exported::EffectModel** model,
                                 const zolt::QJChar* name, std::int32_t length);
ZOLT_EXPORT std::int32_t zqjmodl_mm(zolt::QJPool* pool, zolt::exported::EffectModel** model,
                                    const zolt::QJChar* name, std::int32_t length);
ZOLT_EXPORT std::int32_t zqjmodl_core(zolt::QJPool* pool, zolt::exported::EffectModel** model,
                                      const zolt::QJChar* name, std::int32_t length, std::uint8_t mm);
