import type { AssemblyRoutingsApi } from './assembly-routings'
import type { CostsApi } from './costs'
import type { LineSideApi } from './line-side'
import type { ConsumablesApi } from './consumables'
import type { RunningApi } from './lines'
import type { UsageApi } from './usage'
import type { LotsApi } from './lots'
import type { RecipesApi } from './recipes'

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
