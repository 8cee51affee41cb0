/*
 * Merges the four API interfaces of costing into one, for types only.
 */
import type { ConfigApi } from './config'
import type { SegmentsApi } from './segments'
import type { SheetsApi } from './sheets'
import type { WorkCostsApi } from './work-costs'

export interface CostingApi extends ConfigApi, SheetsApi, WorkCostsApi, SegmentsApi {}
