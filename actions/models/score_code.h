// Code for a request's models, as tables of text: programs that predict the response, and client statements.
#pragma once

#include "actions/models/fit_query.h"
#include "engines/models/fitted_model.h"
#include "host/api/results.h"

namespace zolt {

// Writes the models as the program "CodeGen", which predicts the response.
QJTable WriteProgram(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                     const FittedModels& fitted);
// Returns whether the program looks up numbers in the table "Estimates", and creates this table.
bool LooksUpEstimates(const FitQuery& query, const ModelDesign& design, const FittedModels& fitted);
QJTable WriteEstimates(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                       const FittedModels& fitted);
// Writes the client statements that request the same models, as the table "VorpelCode".
QJTable WriteStatements(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                        const FittedModels& fitted);

}  // namespace zolt
