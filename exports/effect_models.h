// The variables and effects of linear models for other modules, as records with their operations. Code inside
// the module uses runtime/varlist/varlist.h and numeric/linear/effect_model.h.
//
// All records are blocks of the caller's pool and end with it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/kernel.h"
#include "host/api/text.h"

namespace zolt::exported {

// Callers fill one for AddVar, which copies it with its texts. A length of 0 stands for no text.
struct qjVar {
  static constexpr std::int32_t kRoles = 12;

  std::int32_t type;     // 1 numeric, 0 character
  std::int32_t measure;  // 1 for a class variable
  std::int32_t role;     // in a model 0 effect, 1 response, 2 trials, 3 offset, 4 weight, 5 frequency
  std::int32_t attrA, attrB;
  std::int32_t tag;  // the number of the column
  const QJChar* name;
  std::int64_t nameLength;
  const QJChar* format;
  std::int64_t formatLength;
  std::int32_t attrC;
  std::int32_t reserved1;
  std::int64_t length;  // bytes of a value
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

struct VarArray {
  qjVar** vars;
  std::int32_t count;
};

struct qjVarList {
  static constexpr std::uint32_t kNamesakes = 0x1;  // a new variable replaces none of its role and name

  // What a variable has in common with the probe.
  enum Match : std::int32_t { kName, kRoleAndName, kAll, kRoleAndTag, kTag };

  QJPool* pool;
  std::int32_t count;
  std::uint32_t flags;
  qjVar *first, *last;
  qjVar* lastInRow;  // the one with the largest offset
  std::uint8_t isFinalized, ownsPool;
  std::uint8_t isIndexed;  // of several variables that match the one with the lowest role is found
  // By what they are for, in the order of the list. Set by FinalizeTheList.
  VarArray ofRole[qjVar::kRoles];
  VarArray ofRoleAndMeasure[2][2];  // of roles 0 and 1
  VarArray ofMeasure[2];            // of roles 0 and 1 together

  qjVar* (*AddVar)(qjVarList* list, const qjVar* var);  // null after a failure
  qjVar* (*FindVar)(const qjVarList* list, const qjVar* probe, std::int32_t match);
  std::int32_t (*DropVar)(qjVarList* list, const qjVar* probe);
  void (*DestroyList)(qjVarList** list, std::int32_t flag);  // with its own pool
  // -1 when one of the roles 2 to 5, which a model has once, has two variables.
  std::int32_t (*FinalizeTheList)(qjVarList* list);
};

struct ModelEffect {
  std::int32_t nameLength;
  QJChar* name;
  std::int32_t varCount;  // slots for variables
  std::int32_t contCount, classCount;
  std::int32_t leadClassCount;  // the first class variables, which form a group of their own
  std::int32_t restClassCount;
  std::int32_t* classAux;  // one element a variable, for whoever fits the model, as are contAux
  std::int64_t* contAux;
  std::int32_t *contIndex, *classIndex;  // places in the arrays of the model. Set by Finalize.
  qjVar** vars;                          // class variables, then continuous ones
  qjVar **contVars, **classVars;         // null without any
  std::int32_t effectType;               // a zolt::ModelEffect::Type
  std::int32_t registered;
  ModelEffect* next;
};

// Each operation that gives an effect gives null after a failure; the others give 0, or 1 after one.
struct EffectModel {
  QJPool* pool;
  std::int32_t effectCount;
  std::int32_t modelType;  // a zolt::EffectModel::Type, set by Finalize

  // Without counts, blocks and type: the caller fills its slots by EffectRegisterOneVar.
  ModelEffect* (*NewEffect)(EffectModel* model, const QJChar* name, std::int32_t nameLength,
                            std::int32_t varCount, std::int32_t leadClassCount);
  std::int32_t (*PopulateMainEffectModel)(EffectModel* model);  // from a finalized list of variables
  std::int32_t (*EffectRegisterOneVar)(ModelEffect* effect, qjVar* var, std::int32_t index);
  // Only variables of the roles 0 and 11 take part.
  ModelEffect* (*AddEffect)(EffectModel* model, const QJChar* name, std::int32_t nameLength, qjVar** vars,
                            std::int32_t varCount, std::int32_t leadClassCount);
  std::int32_t (*Finalize)(EffectModel* model);
  // An effect of the model is found by itself, another record by its name.
  ModelEffect* (*FindEffect)(EffectModel* model, ModelEffect* effectOrKey);
  std::int32_t (*EffectContainment)(const ModelEffect* a, const ModelEffect* b);  // a zolt::Containment
  // The first `leadCount` are class variables and join the leading group.
  ModelEffect* (*AddToEffect)(EffectModel* model, ModelEffect* effect, qjVar** vars, std::int32_t varCount,
                              std::int32_t leadCount);
  std::int32_t (*DropEffect)(EffectModel* model, ModelEffect* effectOrKey, std::uint8_t release);

  qjVarList* varList;
  std::uint8_t ownPool, finalized;
  ModelEffect *first, *last;
  std::int32_t contVarCount, classVarCount;
  qjVar **contVarArray, **classVarArray;  // distinct ones by their tags. Set by Finalize.
  // 3: the sum of all lengths; 4, 5 and 6: of the format widths of type 0, 1 and 2.
  std::int32_t (*getByLength)(const VarArray* vars, std::int32_t selector);
  std::uint8_t mmList;  // the list of variables is indexed
};

}  // namespace zolt::exported

// Without a pool the model makes its own one, which the caller destroys. The name has no meaning.
ZOLT_EXPORT std::int32_t zqjmodl(zolt::QJPool* pool, zolt::exported::EffectModel** model,
                                 const zolt::QJChar* name, std::int32_t length);
ZOLT_EXPORT std::int32_t zqjmodl_mm(zolt::QJPool* pool, zolt::exported::EffectModel** model,
                                    const zolt::QJChar* name, std::int32_t length);
ZOLT_EXPORT std::int32_t zqjmodl_core(zolt::QJPool* pool, zolt::exported::EffectModel** model,
                                      const zolt::QJChar* name, std::int32_t length, std::uint8_t mm);
