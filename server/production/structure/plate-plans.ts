/** The company's saved plans for ganging orders on one press sheet. */
import { NewPlatePlan, type PlatePlansApi } from '../../../api/production/structure/plate-plans'
import { ById } from '../../../api/schemas'
import type { Endpoints } from '../../base/endpoints'
import { newId } from '../../base/database'
import { list } from '../../base/lists'
import { declared } from '../../base/edits'

/**
 * Lists, saves and removes the plate plans, all through this one list and all with no more than a
 * member's right. Saving gives each plan a new id, so a changed plan is stored as another one
 * beside the old.
 */
const PLATE_PLANS = list('platePlans', { read: 'member' })

export const platePlans: Endpoints<PlatePlansApi> = {
  'GET /plate/plans': {
    right: 'member',
    // Plans beyond the newest 200 stay stored but aren't listed.
    run: async (reading) => (await PLATE_PLANS.all(reading, { newest: 200 })).toReversed(),
  },

  'POST /plate/plans': {
    right: 'member',
    body: NewPlatePlan,
    again: true,
    async run(change, body) {
      await PLATE_PLANS.put(change, { id: newId(), ...declared(NewPlatePlan, body) })
    },
  },

  'POST /plate/plans/del': {
    right: 'member',
    body: ById,
    run: (change) => PLATE_PLANS.remove(change, change.body.id),
  },
}
