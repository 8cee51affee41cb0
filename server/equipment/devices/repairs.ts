/** A fault opens a repair order, which is assigned and then closed. */
import {
  Assignment,
  ByKey,
  FaultReport,
  type RepairsApi,
  type Reported,
} from '../../../api/equipment/devices'
import { repairStats } from '../../../api/equipment/devices/costs'
import type { Device, Repair } from '../../../api/equipment/devices/records'
import { isStopped } from '../../../api/equipment/devices/rules'
import { REPAIR_STATES } from '../../../api/equipment/states'
import { round } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { dayText } from '../../../api/times'
import { RAW_STORE } from '../../../api/warehouse/rules'
import type { Reminder } from '../../../api/workbench/workbench'
import { mayUse } from '../../base/caller'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import { firstOf, type Teller, type Waiting } from '../../base/subsystem'
import { type Entry, isSame } from '../../base/same-event'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { departmentOfDuty } from '../../org/department-ids'
import { dependOnPeople } from '../../org/duties'
import { dependOn } from '../../org/endings'
import { activeMembers, checkedName, headsOf, memberById, whoSeesTo } from '../../org/people'
import { colleagues, theOneCalled } from '../../org/typed-names'
import { bookStock } from '../../warehouse/stock/stock'
import { lineToStart, startAgain, stopLineOf } from './lines'
import {
  DEVICE_CHECKS,
  deviceNames,
  DEVICES,
  edit,
  MAINTENANCE_LOG,
  move,
  read,
  REPAIRS,
  SPARE_USES,
  SPARES,
} from './records'

/**
 * The copy is turned round before it is reckoned with, so repairStats meets the last order of the
 * list first.
 */
const statsOfRepairs = reckonedFrom(['repairs'], async (reading) =>
  repairStats((await REPAIRS.all(reading)).toReversed()),
)

export const repairs: Endpoints<RepairsApi> = {
  'GET /device/history': {
    right: read,
    // Orders are matched by the device code alone. A code that the ledger lacks therefore gets its
    // orders too, and one without any gets two empty lists, not a refusal.
    async run(reading, { id }) {
      const isOfDevice = ({ dev }: { dev: string }) => dev === id
      const [repairs, maintenance] = [await REPAIRS.all(reading), await MAINTENANCE_LOG.all(reading)]
      return {
        repairs: repairs.filter(isOfDevice).toReversed(),
        maintenance: maintenance.filter(isOfDevice).toReversed(),
      }
    },
  },

  'GET /device/repair/stats': {
    right: read,
    run: statsOfRepairs,
  },

  'POST /device/repair/report': {
    // Whoever stands before a broken machine may say so.
    right: 'member',
    body: FaultReport,
    again: true,
    // The question about a colleague's report comes before anything is written. Then the device is
    // moved, the order filed with both the old and the new row, and the supervisors are told under
    // the order's number, by which settleRepair later finds the notice.
    async run(change, body) {
      const { id, level } = body
      const fault = body.fault.trim() || refuse('请填写故障描述')
      const who = await reporter(change, body)
      await sameFault(change, id, { drops: true })
      // A label may name a device that the ledger lacks. The fault is still worth an order.
      const before = await DEVICES.get(change, id)
      // The row from before the move is kept beside the new one, because openRepair notes from it
      // how the device stood, and taking the report back needs that.
      const device = before && (await move(change, before, 'fault'))
      const reported = await openRepair(change, before, device, { ...who, dev: id, fault, level })
      const message = `${reported.fid} ${device?.name ?? id}：${fault}（${level}级）`
      await audit(change, '设备报修', `${id} ${fault}`)
      await notify(change, await supervisors(change), '🛠 设备报修', message, '报修', reported.fid)
      return reported
    },
  },

  'POST /device/repair/assign': {
    right: edit,
    body: Assignment,
    again: true,
    async run(change, body) {
      const { id, estH, sku, qty } = body
      const { name: assignee, id: assigneeId } = await personNamed(
        change,
        checkedName(body.assignee, '维修人'),
        body.assigneeId,
      )
      // Assigning works on any open order, so the same call also hands a repair from one person to
      // another.
      const repair = await openRepairOf(change, id)
      // Without a part nothing is taken and left stays undefined, which differs from 0, the answer
      // when the last piece was used.
      const left = sku ? await takeSpare(change, id, sku, qty) : undefined
      await REPAIRS.put(change, { ...repair, st: '维修中', assignee, assigneeId, estH, at2: dayText() })
      const device = await DEVICES.get(change, repair.dev)
      if (device) await move(change, device, 'assign')
      // The old notices are settled before the new ones go out. The notice below has the same kind
      // and number, so in the other order it would count as read at once.
      await settleRepair(change, id)
      await audit(change, '维修指派', `${id} → ${assignee}`)
      const message = `${id} ${device?.name ?? repair.dev}：${repair.fault}`
      await notify(change, assigneeId ?? [], '🧑‍🔧 维修任务指派', `${message}（预计 ${estH}h）`, '维修', id)
      // Only a change of hands tells the former repairer. Assigning the same person again, for
      // instance with another part, sends them just the task itself.
      if (repair.assigneeId && repair.assigneeId !== assigneeId)
        await notify(
          change,
          repair.assigneeId,
          '🧑‍🔧 维修任务已改派',
          `${message}，现由 ${assignee} 处理`,
          '维修',
          id,
        )
      return { left }
    },
  },

  'POST /device/repair/undo': {
    right: 'member',
    body: ByKey,
    async run(change, { id }) {
      const repair = await openRepairOf(change, id)
      // A reporter may take back their own order only while it waits. Once somebody is named for
      // it, that takes the right to edit devices.
      const isOwn = REPAIR_STATES[repair.st].waiting && repair.byId === change.session.user
      if (!isOwn && !mayUse(change.session, edit))
        refuse('只能撤回自己报修、还没有指派维修人的单，其他的请找设备管理人员', 403)
      // Parts that were drawn have already left the stock, and nothing here books them back, so
      // such an order has to be closed by a repair.
      if ((await SPARE_USES.all(change)).some(({ fid }) => fid === id)) refuse(`${id} 已领用备件，不能撤回`)
      await REPAIRS.remove(change, id)
      // An order may carry the key of a device check. That check goes with it, or it would go on
      // telling of a fault that was taken back.
      if (repair.check) await DEVICE_CHECKS.remove(change, repair.check)
      await putBack(change, repair)
      await settleRepair(change, id)
      const about = `${id} ${(await deviceNames(change))(repair.dev)}：${repair.fault}`
      await audit(change, '撤回报修', about)
      await notify(
        change,
        repair.assigneeId ?? [],
        '🧑‍🔧 误报的维修已撤回',
        `${about}，不用再修`,
        '设备',
        repair.dev,
      )
    },
  },

  'POST /device/repair/done': {
    right: 'member',
    body: ByKey,
    async run(change, { id }) {
      const repair = await openRepairOf(change, id)
      if (!mayUse(change.session, edit) && repair.assigneeId !== change.session.user)
        refuse('只有设备管理人员或本单维修人可以标记修复', 403)
      // Who mends a device without being named for it has done the work, not whoever reported the fault.
      const { name: assignee, user: assigneeId } = change.session
      // The name decides, not the account: a repairer who was named without an account keeps the
      // credit, and the caller is entered only where no name stands. Spreading false adds no
      // fields.
      await REPAIRS.put(change, {
        ...repair,
        ...(!repair.assignee && { assignee, assigneeId }),
        st: '已修复',
        mendedAt: dayText(),
      })
      await settleRepair(change, repair.id)
      const broken = await DEVICES.get(change, repair.dev)
      // This must follow the put above, or the order just closed would still count as open. With
      // two open orders for one device, closing the first leaves the device broken, and closing
      // the second mends it.
      const isMended = !(await REPAIRS.open(change)).some(({ dev }) => dev === repair.dev)
      const device = broken && isMended ? await move(change, broken, 'repair') : broken
      // lineToStart reads all devices from the ledger, so the mended one has to be stored first.
      // The line isn't started here; the message only says that it still stands.
      const idle = device && isMended ? await lineToStart(change, device) : undefined
      await audit(change, '设备修复', repair.id)
      await notify(
        change,
        // The workshop can plan with the device again.
        [repair.byId ?? [], isMended ? await whoSeesTo(change, PLANNING) : []].flat(),
        '✅ 设备已修复',
        `${repair.id} ${device?.name ?? repair.dev}${idle ? `\n${idle.name}还停着，可在产线页启动` : ''}`,
        '设备',
        repair.dev,
      )
      return { st: device?.st }
    },
  },
}

/** The open repair of a colleague's report, if its user says that they report the same fault. */
export async function sameFault(
  change: Acting & { entry?: Entry },
  dev: string,
  asking: { drops?: true } = {},
) {
  // The caller's own orders are left out, so someone who reports a second fault of the same device
  // is not asked about their first.
  const others = (await REPAIRS.open(change)).filter(
    (each) => each.dev === dev && each.byId !== change.session.user,
  )
  // Where several colleagues have reported, only the last order of the list is asked about. The
  // number in the question's id ties the answer to that one order.
  const other = others.at(-1)
  if (!other) return undefined
  const question = `${other.by} 已报修：${other.fault}（${other.id}，${other.st}）。是同一个故障吗？`
  const isIt = await isSame(change, { id: `repair ${other.id}`, question, same: '同一个故障', ...asking })
  return isIt ? other : undefined
}

/** Files the order. A running line stops with its device, unless the device was out of use anyway. */
export async function openRepair(
  change: Acting,
  before: Device | undefined,
  device: Device | undefined,
  report: Pick<Repair, 'dev' | 'fault' | 'by' | 'byId' | 'level' | 'check'>,
): Promise<Reported> {
  const line = device?.st === '故障' ? await stopLineOf(change, device, report.fault) : undefined
  // Only a device that was still in use leaves a state to go back to. For one that was already
  // stopped, or that the ledger lacks, this is falsy and the order notes nothing about the device.
  const stood = before && !isStopped(before) && { st: before.st, last: before.last, next: before.next }
  // A count of 4 gives FX-2205. The before field is written even when it is empty, since putBack
  // takes a missing one for an older order and assumes a running device.
  const { id: fid } = await REPAIRS.put(change, {
    ...report,
    id: await REPAIRS.newKey(change, (count) => `FX-${2201 + count}`),
    at: dayText(),
    st: '待维修',
    line: device?.line || '—',
    before: { ...(stood && { device: stood }), ...(line && { line }) },
  })
  return { fid, stoppedLine: line?.id }
}

/** Device and line go on as before the report. If a later fault keeps them down, they do so when that one is taken back. */
async function putBack(change: InCompany, repair: Repair) {
  // An order of an older version doesn't say how the device stood.
  const { id, dev, line, before = { device: { st: '运行' } } } = repair
  // Numbers in the text are compared as numbers, so FX-10000 is later than FX-9999, which a plain
  // comparison of text would turn round.
  const isLater = (other: Repair) => other.id.localeCompare(id, 'en', { numeric: true }) > 0
  // Hands the state from before this order to a later one that is still open, and answers nothing
  // if there is none. Say FX-2205 stopped a running device and FX-2206 followed. Taking back the
  // first writes the running state into the second, and the device stays down. Taking back the
  // second then restores it.
  const passOn = async (part: Repair['before'], isKeptBy: (other: Repair) => boolean) => {
    const other = (await REPAIRS.open(change)).find((other) => isLater(other) && isKeptBy(other))
    return other && REPAIRS.put(change, { ...other, before: { ...other.before, ...part } })
  }
  if (before.device && !(await passOn({ device: before.device }, (other) => other.dev === dev))) {
    const device = await DEVICES.get(change, dev)
    // A device that is no longer stopped keeps its status, since something else has already
    // brought it back.
    if (device && isStopped(device)) await DEVICES.put(change, { ...device, ...before.device })
  }
  // Here the line decides, not the device: an open later order for another machine on the same
  // line takes over the line's state and keeps it standing. Otherwise the line starts with the use
  // it had when it stopped.
  if (before.line && !(await passOn({ line: before.line }, (other) => other.line === line)))
    await startAgain(change, before.line)
}

/** The notices of a repair count as read: for who was to assign it, and for who was to do it. */
async function settleRepair(change: InCompany, id: string) {
  // Both kinds carry the order's number: the first went to the supervisors when the fault was
  // reported, the second to whoever was assigned.
  await settleNoticesOf(change, '报修', id)
  await settleNoticesOf(change, '维修', id)
}

/**
 * Assigning, taking back and closing all start here, so an order that was mended or cancelled
 * can't be changed by a page that still shows it as open.
 */
async function openRepairOf(reading: InCompany, id: string) {
  const repair = (await REPAIRS.get(reading, id)) ?? refuse('报修单不存在')
  return REPAIR_STATES[repair.st].open ? repair : refuse(`${id} ${repair.st}，无需再处理`)
}

/** Answers what is left of the part. */
async function takeSpare(change: Acting, fid: string, sku: string, qty: number) {
  const spare = (await SPARES.get(change, sku)) ?? refuse('备件不存在')
  const { name, price, unit } = spare
  if (!qty) refuse('备件数量要大于 0')
  // Taking exactly what is there is allowed and leaves 0.
  if (qty > spare.qty) refuse(`备件库存不足\n${name} 仅剩 ${spare.qty} ${unit}`)
  // Rounding removes the dust of binary fractions: 0.3 less 0.1 would otherwise be stored as
  // 0.19999999999999998.
  const left = round(spare.qty - qty, 6)
  await SPARES.put(change, { ...spare, qty: left })
  // The price is copied into the use, so the cost of past repairs stands when the part's price
  // changes. The order's number in it is what stops the order from being taken back.
  await SPARE_USES.put(change, {
    id: newId(),
    fid,
    spare: sku,
    name,
    qty,
    price,
    at: dayText(),
  })
  // The warehouse keeps its own count of the same part, so the quantity is booked there too, as a
  // negative one.
  await bookStock(change, [{ sku, wh: RAW_STORE, qty: -qty, unit, short: 'takeAll' }], {
    as: 'repair',
    rel: `${fid} 维修领用`,
  })
  await audit(change, '维修领用备件', `${fid} ${name}×${qty}`)
  return left
}

/** Whoever files for a colleague without an account hears of the repair in their place. */
export async function reporter(reading: Acting, { by, byId }: { by: string; byId?: number }) {
  const { user, name } = reading.session
  // An empty name means the caller. For a name without an account, the report shows that name but
  // carries the caller's id, so byId is filled either way.
  const person = by.trim() ? await personNamed(reading, checkedName(by, '姓名'), byId) : { name, id: user }
  return { by: person.name, byId: person.id ?? user }
}

/** The colleague that a form has chosen, or that a name alone means. */
async function personNamed(
  reading: Acting,
  name: string,
  chosen?: number,
): Promise<{ name: string; id?: number }> {
  // A chosen id is looked up again, because the person may have left since the form was opened. A
  // 0 says outright that the name has no account, whereas a missing id leaves it to the name to
  // find one.
  if (chosen) return (await memberById(reading, chosen)) ?? refuse(`${name}已不是本企业的在职成员`)
  if (chosen === 0) return { name }
  // A caller who names themselves is meant, even where a colleague has the same name.
  if (name === reading.session.name) return { name, id: reading.session.user }
  return theOneCalled(await colleagues(reading), name) ?? { name }
}

/** Who hears of a fault: the heads of the department that keeps the devices, else whoever keeps them. */
export async function supervisors(reading: InCompany) {
  const heads = await headsOf(reading, await departmentOfDuty(reading, '设备部'))
  return heads.length ? heads.map(({ id }) => id) : whoSeesTo(reading, edit)
}

/**
 * Those who keep the devices see to a repair until somebody is named for it, and again when that person has left. Whoever
 * mends it without an account can't report that, so they do.
 */
async function repairsToSeeTo(reading: InCompany) {
  const open = await REPAIRS.open(reading)
  // The members are read only if some order has an assignee with an account. Otherwise the set
  // stays empty and harmless, as each order already passes for want of an id.
  const isAssigned = open.some(({ assigneeId }) => assigneeId)
  const members = new Set(isAssigned ? (await activeMembers(reading)).map(({ id }) => id) : [])
  return open.filter(({ assigneeId }) => !assigneeId || !members.has(assigneeId))
}

export const untakenRepairs: Waiting<'repair'> = {
  type: 'repair',
  icon: '🛠',
  name: '设备报修',
  title: '等待指派维修人，或维修人没有账号、修好后由你标记的设备',
  sub: '有报修等待指派或标记修复',
  right: edit,
  async find(reading, most) {
    const nameOf = await deviceNames(reading)
    // A name is shown only for a repairer without an account, whose work is to be marked as done.
    // If the order carries an id, that person has left, so it appears as one to be assigned anew.
    return firstOf(await repairsToSeeTo(reading), most, ({ id, dev, fault, level, assignee, assigneeId }) => {
      return { no: id, dev: nameOf(dev), fault, level, assignee: assigneeId ? undefined : assignee }
    })
  },
}

/**
 * The work list and the reminder share this, so both count the same orders.
 */
const assignedTo = async (reading: Pick<Acting, 'sql' | 'session'>) =>
  (await REPAIRS.open(reading)).filter(({ assigneeId }) => assigneeId === reading.session.user)

export const repairsToDo: Waiting<'mend'> = {
  type: 'mend',
  icon: '🧑‍🔧',
  name: '待我维修',
  title: '指派给你维修的设备，修好后标记修复',
  sub: '有设备等你维修',
  right: 'member',
  reminded: true,
  async find(reading, most) {
    const nameOf = await deviceNames(reading)
    return firstOf(await assignedTo(reading), most, ({ id, dev, fault }) => {
      return { no: id, dev: nameOf(dev), fault }
    })
  },
}

export const ownRepairs: Teller<Reminder> = {
  right: 'member',
  async tell(reading) {
    const mine = await assignedTo(reading)
    if (!mine.length) return undefined
    const nameOf = await deviceNames(reading)
    // The title counts all the orders, but only three are spelled out: with 5 open, it says 5 and
    // lists the first 3.
    const lines = mine.slice(0, 3).map(({ id, dev, fault }) => `${id} ${nameOf(dev)}：${fault}`)
    return { icon: '🧑‍🔧', title: `${mine.length} 项维修任务待完成`, lines, view: 'vDevices' }
  },
}

/** Nobody mends what was scrapped. */
export const repairsOfDevice = dependOn('device', {
  find: async (reading, { id }) =>
    (await REPAIRS.open(reading))
      .filter(({ dev }) => dev === id)
      .map((repair) => ({
        repair,
        label: `维修单 ${repair.id}：${repair.fault}${repair.assignee ? `（${repair.assignee}）` : ''}，不用再修`,
        people: [repair.assigneeId ?? []].flat(),
      })),
  async end(change, { repair }) {
    // The order is cancelled, not removed, so the device's history still shows it. Its notices are
    // settled as well, or they would go on asking for a repair that nobody needs.
    await settleRepair(change, repair.id)
    await REPAIRS.put(change, { ...repair, st: '已取消' })
  },
})

export const repairDuty = dependOnPeople('设备维修', {
  // The id must be there before it is compared, so that an order without one can't match a person
  // whose userId is unset.
  find: async (reading, { userId }) =>
    (await REPAIRS.open(reading)).filter(({ assigneeId }) => assigneeId && assigneeId === userId),
  name: ({ id }) => id,
  right: edit,
  // Only the person changes. The order's status, its estimate and the day of its assignment stay
  // as they were.
  pass: (change, repair, { id, name }) => REPAIRS.put(change, { ...repair, assignee: name, assigneeId: id }),
})
