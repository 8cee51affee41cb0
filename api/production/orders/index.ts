/*
 * Merges the route maps of work orders into one by interface extension.
 */
import type { CostsApi } from './costs'
import type { OverviewsApi } from './overviews'
import type { OperationsApi, StepsApi } from './work-orders'

export interface WorkOrdersApi extends CostsApi, OperationsApi, OverviewsApi, StepsApi {}
