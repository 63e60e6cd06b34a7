// Expressions for plug-ins, written as in the box "expr": "$i1" to "$s9" stand for the atoms that an evaluation is given.
#pragma once

#include <kiv/object.h>

typedef struct t_expr t_expr;

KIV_BEGIN

// Null when the atoms make no expression. `types`, nine atoms, get the types that the inputs take, 0 for those not used.
// Free it with object_free.
t_expr* expr_new(int32_t argc, const t_atom* argv, t_atom* types) noexcept;

// 1 with a result, 0 when it failed. An atom of another type than its input takes leaves that as it was.
int32_t expr_eval(void* x, int32_t argc, const t_atom* argv, t_atom* result) noexcept;

KIV_END
