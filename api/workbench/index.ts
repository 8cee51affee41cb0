/*
 * Joins the routes that the workbench's parts declare into one type, keyed by route.
 */
import type { AssistantApi } from './assistant'
import type { CockpitApi } from './cockpit'
import type { ReportsApi } from './reports'
import type { TodosApi } from './todos'
import type { HomeApi } from './workbench'

export interface WorkbenchApi extends TodosApi, HomeApi, CockpitApi, ReportsApi, AssistantApi {}
