// What users can take away from a request for models: programs and statements, as tables of text.
#pragma once

#include "actions/models/fit_question.h"
#include "engines/models/fitted_model.h"
#include "host/api/results.h"

namespace zolt {

// The models as the program "CodeGen", which predicts the response.
QJTable WriteProgram(const RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                     const FittedModels& fitted);
// Whether it looks numbers up, and the table "Estimates" that has them.
bool LooksUpEstimates(const FitQuestion& question, const ModelDesign& design, const FittedModels& fitted);
QJTable WriteEstimates(const RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                       const FittedModels& fitted);
// The statements by which users of the client would ask for the same models, as the table "VorpelCode".
QJTable WriteStatements(const RequestContext& ccx, const FitQuestion& question, const ModelDesign& design,
                        const FittedModels& fitted);

}  // namespace zolt
