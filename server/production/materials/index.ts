/** The material side of production: running lines, the line-side store, assembly, recipes and unit costs. */
import { joined } from '../../../api/joined'
import type { MaterialsApi } from '../../../api/production/materials'
import type { Subsystem } from '../../base/subsystem'
import { assemblyRoutings } from './assembly-routings'
import { consumables } from './consumables'
import { costs } from './costs'
import { workForTheDemo } from './demo-work'
import { linkTypedGoods } from './goods'
import { lineSide } from './line-side'
import { lots } from './lots'
import { recipes } from './recipes'
import { totalsTables } from './records'
import { running } from './running'
import { usage } from './usage'

export const materials: Subsystem<MaterialsApi> = {
  endpoints: joined(running, usage, consumables, lineSide, assemblyRoutings, costs, recipes, lots),
  tables: { lineSideTotals: totalsTables },
  demo: { lineSide: workForTheDemo },
  jobs: { linkTypedGoods },
}
