import { App } from "../../core/app";
import type { ExprApi } from "../../panels/properties/api";

export const Expr = {} as ExprApi;
App.Expr = Expr;
