/** Performing a maintenance plan moves its due date on. */
import { type MaintenanceApi, Performed } from '../../../api/equipment/devices'
import { maintenanceStats } from '../../../api/equipment/devices/costs'
import type { MaintenancePlan } from '../../../api/equipment/devices/records'
import { isDue } from '../../../api/equipment/devices/rules'
import { sum } from '../../../api/money'
import { dayText, shortDay, thisMonth } from '../../../api/times'
import type { Reminder } from '../../../api/workbench/workbench'
import { type Caller, mayUse } from '../../base/caller'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import { firstOf, type Teller, type Waiting } from '../../base/subsystem'
import { notify } from '../../messaging/notices'
import { deviceNames, DEVICES, edit, MAINTENANCE_LOG, MAINTENANCE_PLANS, read, SPARE_USES } from './records'

/**
 * Each use carries its own price, so 3 pieces at 12.5 count as 37.5, whatever the part costs in
 * the spares list by now.
 */
const sparesUsed = SPARE_USES.derived(({ qty, price }) => qty * price)

/**
 * toReversed works on a copy, so the array that the list answered keeps its order.
 */
const statsOfMaintenance = reckonedFrom(['maintenanceLog'], async (reading) =>
  maintenanceStats((await MAINTENANCE_LOG.all(reading)).toReversed()),
)

export const maintenance: Endpoints<MaintenanceApi> = {
  'GET /device/upkeep/figures': {
    right: read,
    // The two figures cover different spans: the spares are summed without regard to their date,
    // while the maintenances are narrowed to this month by the beginning of their day text.
    async run(reading) {
      const maintenances = await MAINTENANCE_LOG.all(reading)
      return {
        spares: sum(await sparesUsed(reading), (amount) => amount),
        maintained: maintenances.filter(({ at }) => at.startsWith(thisMonth())).length,
      }
    },
  },

  'GET /device/maintenance/stats': {
    right: read,
    run: statsOfMaintenance,
  },

  'POST /device/maintenance/done': {
    right: 'member',
    body: Performed,
    // The plan's rev must still be the one that the caller saw. Otherwise two people who register
    // the same maintenance would log it twice.
    async run(change, body) {
      const plan = (await MAINTENANCE_PLANS.get(change, body.id)) ?? refuse('保养计划不存在')
      if (!mayPerform(plan, change.session)) refuse('只有设备管理人员或本计划负责人可以登记保养', 403)
      if (plan.rev !== body.rev) refuse('这项保养刚被其他人登记完成')
      const { id, dev, type, owner, items } = plan
      // The next date is counted from today and not from the date that was due. With a cycle of
      // 30, a plan performed 5 days late comes due 30 days from now, not 25.
      const next = dayText(plan.cycle)
      await MAINTENANCE_PLANS.put(change, { ...plan, last: dayText(), next })
      // The log gets its own copy of the type and the items, so it still tells what was done after
      // the plan is edited. A count of 3 gives the key ML-1111.
      await MAINTENANCE_LOG.put(change, {
        id: await MAINTENANCE_LOG.newKey(change, (count) => `ML-${1108 + count}`),
        dev,
        type,
        by: owner,
        at: dayText(),
        items,
      })
      const name = (await DEVICES.get(change, dev))?.name ?? dev
      await audit(change, '设备保养', `${id} ${name} ${type}`)
      // A plan whose owner has no account yields an empty list of receivers, so nobody is told.
      await notify(
        change,
        plan.ownerId ?? [],
        '🗓 保养完成',
        `${name} ${type} 已完成，下次 ${shortDay(next)}`,
        '设备',
        dev,
      )
      return { next }
    },
  },
}

/** Whoever is named for a plan performs it, whatever role they have, like those who keep the devices. */
const mayPerform = ({ ownerId }: MaintenancePlan, caller: Caller) =>
  ownerId === caller.user || mayUse(caller, edit)

/**
 * The work list and the reminder both draw on this, so they agree on what is due. It needs the
 * session, because a plan counts for its owner and for those who may edit devices, and for nobody
 * else.
 */
async function dueFor(reading: Acting) {
  const due = (await MAINTENANCE_PLANS.all(reading)).filter(
    (plan) => mayPerform(plan, reading.session) && isDue(plan),
  )
  // Nobody looks after a device that was sealed or scrapped.
  const shelved = new Set((await DEVICES.all(reading)).flatMap(({ id, disposal }) => (disposal ? id : [])))
  return due.filter(({ dev }) => !shelved.has(dev))
}

export const maintenanceToDo: Waiting<'upkeep'> = {
  type: 'upkeep',
  icon: '🗓',
  name: '设备保养',
  title: '到期或临期的设备保养',
  sub: '有设备需要保养',
  right: 'member',
  reminded: true,
  async find(reading, most) {
    // The soonest date has to come first before firstOf is given the limit. The dates are compared
    // as text, which relies on day texts that sort in the order of time.
    const due = (await dueFor(reading)).toSorted((a, b) => a.next.localeCompare(b.next))
    const nameOf = await deviceNames(reading)
    return firstOf(due, most, ({ id, dev, type, next }) => ({ id, dev: nameOf(dev), type, next }))
  },
}

export const maintenanceDue: Teller<Reminder> = {
  right: 'member',
  // With nothing due it answers undefined instead of a reminder that counts 0.
  async tell(reading) {
    const due = await dueFor(reading)
    return due.length
      ? { icon: '🗓', title: `${due.length} 项设备保养逾期或临期`, lines: [], view: 'vMaintPlans' }
      : undefined
  },
}
