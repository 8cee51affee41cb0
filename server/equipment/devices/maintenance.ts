/** Performing a maintenance plan moves its due date on. */
import { type MaintenanceApi, Performed } from '../../../api/equipment/devices'
import { maintenanceStats } from '../../../api/equipment/devices/costs'
import type { MaintenancePlan } from '../../../api/equipment/devices/records'
import { isDue } from '../../../api/equipment/devices/rules'
import { sum } from '../../../api/money'
import { dayText, shortDay, thisMonth } from '../../../api/times'
import type { Reminder } from '../../../api/workbench/workbench'
import { type Caller, mayUse } from '../../base/caller'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Teller } from '../../base/subsystem'
import { audit } from '../../base/audit'
import { notify } from '../../messaging/notices'
import { DEVICES, edit, MAINTENANCE_LOG, MAINTENANCE_PLANS, read, SPARE_USES } from './records'

const sparesUsed = SPARE_USES.telling(({ qty, price }) => qty * price)

export const maintenance: Endpoints<MaintenanceApi> = {
  'GET /device/upkeep/figures': {
    right: read,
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
    run: async (reading) => maintenanceStats((await MAINTENANCE_LOG.all(reading)).toReversed()),
  },

  'POST /device/maintenance/done': {
    right: 'member',
    body: Performed,
    async run(change) {
      const plan = (await MAINTENANCE_PLANS.get(change, change.body.id)) ?? refuse('保养计划不存在')
      if (!mayPerform(plan, change.session)) refuse('只有设备管理人员或本计划负责人可以登记保养', 403)
      if (plan.rev !== change.body.rev) refuse('这项保养刚被其他人登记完成')
      const { id, dev, type, owner, items, demo } = plan
      const next = dayText(plan.cycle)
      await MAINTENANCE_PLANS.put(change, { ...plan, last: dayText(), next })
      await MAINTENANCE_LOG.put(change, {
        id: await MAINTENANCE_LOG.newKey(change, (count) => `ML-${1108 + count}`),
        dev,
        type,
        by: owner,
        at: dayText(),
        items,
        demo,
      })
      const name = (await DEVICES.get(change, dev))?.name ?? dev
      await audit(change, '设备保养', `${id} ${name} ${type}`)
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

export const maintenanceDue: Teller<Reminder> = {
  right: 'member',
  async tell(sql, session) {
    const due = (await MAINTENANCE_PLANS.all({ sql, session })).filter(
      (plan) => isDue(plan) && mayPerform(plan, session),
    )
    return due.length
      ? { icon: '🗓', title: `${due.length} 项设备保养逾期或临期`, lines: [], view: 'maint' }
      : undefined
  },
}
