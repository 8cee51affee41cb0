/*
 * Joins the request maps of the materials areas into the one that `ProductionApi` extends.
 */
import type { AssemblyRoutingsApi } from './assembly/routings'
import type { CostsApi } from './recipes/costs'
import type { LineSideApi } from './assembly/line-side'
import type { ConsumablesApi } from './usage/consumables'
import type { RunningApi } from './running/lines'
import type { UsageApi } from './usage/usage'
import type { LotsApi } from './usage/lots'
import type { RecipesApi } from './recipes/recipes'

/**
 * Two of these may declare the same key only with identical types; otherwise this doesn't compile.
 */
export interface MaterialsApi
  extends
    RunningApi,
    UsageApi,
    ConsumablesApi,
    LineSideApi,
    AssemblyRoutingsApi,
    CostsApi,
    RecipesApi,
    LotsApi {}
