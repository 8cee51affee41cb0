/** The material side of production: running lines, the line-side store, assembly, recipes and unit costs. */
import { joined } from '../../../api/joined'
import type { MaterialsApi } from '../../../api/production/materials'
import type { Subsystem } from '../../base/subsystem'
import { assemblyRoutings } from './assembly/routings'
import { consumables } from './usage/consumables'
import { costs } from './recipes/costs'
import { workForTheDemo } from './demo-work'
import { linkTypedGoods } from './goods'
import { lineSide, assemblyUndo } from './assembly/line-side'
import { expiringLots, lots } from './usage/lots'
import { recipes } from './recipes/recipes'
import { running } from './running/running'
import { usage } from './usage/usage'

/**
 * Joins the endpoints of the material side into one subsystem and hands its other parts to the
 * base: the demonstration data, the job that gives typed goods their codes, the expiring lots that
 * wait for somebody, and the assembly's answer to an undo. An endpoint group that isn't joined
 * here isn't served by this subsystem.
 */
export const materials: Subsystem<MaterialsApi> = {
  endpoints: joined(running, usage, consumables, lineSide, assemblyRoutings, costs, recipes, lots),
  demo: { lineSide: workForTheDemo },
  jobs: { linkTypedGoods },
  waiting: [expiringLots],
  hears: {
    undo: [assemblyUndo],
  },
}
