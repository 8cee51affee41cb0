/*
 * Joins the floor's route maps into one type; two that typed the same route incompatibly wouldn't
 * compile.
 */
import type { FieldRecordsApi } from './field-records'
import type { PicksApi } from './picks'
import type { ReportsApi } from './reports'
import type { ShiftsApi } from './shifts'
import type { StepDispatchesApi } from './step-dispatches'

export interface FloorApi extends ShiftsApi, PicksApi, StepDispatchesApi, ReportsApi, FieldRecordsApi {}
