/*
 * Joins the routes of the production structure into one interface, for the type checker alone.
 * Parts that declare the same route must agree on its type, or this doesn't compile.
 */
import type { FactoriesApi } from './factories'
import type { LineDispatchesApi, LinesApi, LineSetupApi } from './lines'
import type { OperationBoardsApi } from './operation-boards'
import type { OperationLibraryApi } from './operation-library'
import type { PlatePlansApi } from './plate-plans'
import type { ProcessLogsApi } from './process-logs'
import type { RoutingsApi } from './routings'

export interface StructureApi
  extends
    FactoriesApi,
    LineDispatchesApi,
    LinesApi,
    LineSetupApi,
    OperationBoardsApi,
    OperationLibraryApi,
    PlatePlansApi,
    ProcessLogsApi,
    RoutingsApi {}
