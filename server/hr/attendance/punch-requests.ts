/** Field punches and fix cards. Each counts as attendance once it is passed. */
import { RUNS_COMPANY } from '../../../api/rights'
import { stateOf } from '../../../api/approval/documents/record'
import { seesAllDocuments } from '../../../api/approval/templates'
import { FIELD_PUNCH_STATES } from '../../../api/hr/states'
import { metresBetween, isCoord } from '../../../api/hr/attendance-rules'
import {
  type FieldPunch,
  FieldVerdict,
  FixedCard,
  type FixCard,
  NewFieldPunch,
  NewFixCard,
  type PunchRequestsApi,
} from '../../../api/hr/punch-requests'
import { Verdict } from '../../../api/hr/requests'
import { isEmployed } from '../../../api/org/employee-rules'
import type { Employee } from '../../../api/org/people'
import { dayText, timeText } from '../../../api/times'
import { approvalRights } from '../../approval/forms/lists'
import { checkedDay } from '../../base/days'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { type Acting, type InCompany, list } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { firstOf, type Waiting } from '../../base/subsystem'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { dependOnPeople } from '../../org/duties'
import { employeeByNo, ownRecord } from '../../org/employees'
import { belowAdmins, headsOf, membersWho, ownerOf, turnsOf } from '../../org/people'
import { keepFile } from '../../base/files'
import { vouch } from './days'
import { demoFieldPunches, demoFixCards } from '../demo'
import { dutyOf } from './hours'
import { correctable } from '../applications/request-documents'
import { EDIT, myself, ownRows, PERSONAL, personOf } from '../staff'

/**
 * Rows are keyed by `no`, such as W-1001, while the fix cards below go by `id`. Both lists feed
 * the same two marks of a day, `vouched_in` and `vouched_out`, and only through `vouchAnew`.
 */
export const FIELD_PUNCHES = list('fieldPunches', {
  key: 'no',
  ...PERSONAL,
  at: ({ date }) => date,
  // Only a state marked as waiting keeps a punch open. The approval centre, the confirming heads
  // and the handover of duties all start from these open rows.
  open: ({ st }) => FIELD_PUNCH_STATES[st].waiting === true,
  demo: demoFieldPunches,
})
const FIX_CARDS = list('fixCards', {
  ...PERSONAL,
  open: ({ st }) => stateOf(st).waits === true,
  demo: demoFixCards,
})

export const punchRequests: Endpoints<PunchRequestsApi> = {
  'POST /att/field/submit': {
    right: 'member',
    body: NewFieldPunch,
    limit: 4_000_000,
    // The row keeps two days. `date` is the calendar day of sending, `day` is the day of the shift
    // that runs then. Sent at 02:00 on the 6th during a night shift that began on the 5th, it has
    // `date` 6th and `day` 5th, and once passed it counts for the 5th.
    async run(change, body) {
      const { sql, session } = change
      const reason = body.reason.trim() || refuse('请填写外勤事由')
      const loc = body.loc.trim() || refuse('请先获取或填写位置')
      const me = await myself(change)
      const { group, shift } = await dutyOf(change, me.no)
      // The first head who is not the sender confirms. Where there is none it falls to the owner,
      // even when the owner is the sender, so there is always an `approverId`.
      const head =
        (await headsOf(change, me.deptId ?? 0)).find(({ id }) => id !== session.user) ??
        (await ownerOf(change))
      const [date, hm] = [dayText(), timeText().slice(11, 16)]
      // Counts by calendar day and in whatever state, rejected ones included, among the newest
      // 200. It is read before the new row is put, so the new one is not in it.
      const earlier = (await FIELD_PUNCHES.all(change, { of: me.no, newest: 200 })).filter(
        (each) => each.date === date,
      )
      const punch = await FIELD_PUNCHES.put(change, {
        no: await FIELD_PUNCHES.newKey(change, (count) => `W-${1000 + count}`),
        ...personOf(me),
        date,
        hm,
        day: shift.day,
        kind: body.kind,
        type: body.type,
        reason,
        loc,
        photo: body.photo,
        photoUrl: await keepFile(sql, session, { data: body.picture }),
        st: '待确认',
        approver: head.name,
        approverId: head.id,
        at: '—',
        anomaly: fieldAnomaly(loc, body.unlocated, group.coord, earlier.length),
      })
      const title = `🛵 ${me.name} 提交外勤打卡待确认`
      // The kind 外勤 and the number together name this notice. The decision settles it by the same
      // pair, so the two places must stay alike.
      await notify(change, head.id, title, `单号 ${punch.no} · ${reason} · ${hm}`, '外勤', punch.no)
      return punch
    },
  },

  'GET /att/field/mine': {
    right: 'member',
    run: (reading) => ownRows(reading, FIELD_PUNCHES),
  },

  'GET /att/field/waiting': {
    right: 'member',
    run: async (reading) => (await confirmable(reading, await FIELD_PUNCHES.open(reading))).toReversed(),
  },

  'GET /att/field/one': {
    right: 'member',
    // A punch that does not exist and one that the caller may not see get the same refusal.
    // Whoever may confirm it sees it even if the list itself would not show it to them.
    async run(reading, query) {
      const no = query.no ?? ''
      const punch = await FIELD_PUNCHES.get(reading, no)
      const mayConfirm = punch !== undefined && (await confirmerIn(reading))(punch)
      if (!punch || !(mayConfirm || (await FIELD_PUNCHES.seen(reading, no)))) return refuse('外勤记录不存在')
      return { ...punch, mayConfirm }
    },
  },

  'POST /att/field/decide': {
    right: 'member',
    body: FieldVerdict,
    passes: async (change) => filerOf(change, await FIELD_PUNCHES.get(change, change.body.no)),
    // All refusals come before the first write. The row is then put with its new state before the
    // day is reckoned anew, because `vouchAnew` reads the stored rows and would miss this punch
    // otherwise.
    async run(change, body) {
      const { no, ok } = body
      const punch = await FIELD_PUNCHES.get(change, no)
      if (!punch || !(await confirmerIn(change))(punch)) return refuse('这条外勤记录不是由你确认')
      // A second decision is refused, so the filer is told once and the first verdict stands. The
      // message names who decided, since `approver` is overwritten with that person below.
      if (!FIELD_PUNCH_STATES[punch.st].waiting)
        refuse(`该记录已处理（${punch.st}），确认人 ${punch.approver}`)
      const op = body.op.trim()
      if (!ok && !op) refuse('驳回请填写原因')
      await settleNoticesOf(change, '外勤', no)
      const { name: approver, user: approverId } = change.session
      await FIELD_PUNCHES.put(change, {
        ...punch,
        st: ok ? '已通过' : '已驳回',
        approver,
        approverId,
        at: timeText(),
      })
      // An employee without a user account gives an empty list of recipients.
      const to = (await employeeByNo(change, punch.emp))?.userId ?? []
      if (ok) {
        // Takes the shift's `day`, not `date`, so that a punch after midnight is credited to the
        // shift it belongs to.
        await vouchAnew(change, punch.emp, punch.day)
        await notify(change, to, `✅ 外勤打卡已通过：${no}`, '已计入考勤', '外勤', no)
      } else await notify(change, to, `❌ 外勤打卡被驳回：${no}`, `原因：${op}`, '外勤', no)
      await audit(change, ok ? '通过外勤打卡' : '驳回外勤打卡', `${no} · ${punch.name}`)
    },
  },

  'GET /att/fix/mine': {
    right: 'member',
    run: (reading) => ownRows(reading, FIX_CARDS),
  },

  'POST /att/fix/submit': {
    right: 'member',
    body: NewFixCard,
    // The day is checked before a number is drawn and anybody is notified, so a refused card
    // leaves no notice behind.
    async run(change, body) {
      const reason = body.reason.trim() || refuse('请填写补卡原因')
      const me = await myself(change)
      const { period } = body
      const date = await checkedFix(change, me, body)
      const id = await FIX_CARDS.newKey(change, monthly('BK'))
      const title = `🩹 ${me.name} 申请补卡，请审批`
      await notify(change, await fixersOf(change, me), title, `${date} ${period} · ${reason}`, '补卡', id)
      return FIX_CARDS.put(change, { id, ...personOf(me), date, period, reason, st: '待审批' })
    },
  },

  'POST /att/fix/decide': {
    right: EDIT,
    body: Verdict,
    passes: async (change) => filerOf(change, await FIX_CARDS.get(change, change.body.no)),
    async run(change, { no, ok }) {
      const card = (await FIX_CARDS.seen(change, no)) ?? refuse('补卡申请不存在')
      if (!stateOf(card.st).waits) refuse(`该申请${card.st}，无需再处理`)
      await settleNoticesOf(change, '补卡', no)
      // Stored before the reckoning below, which looks for passed cards in the list and has to
      // find this one among them.
      const { st } = await FIX_CARDS.put(change, { ...card, st: ok ? '已通过' : '已驳回' })
      if (ok && card.date) {
        await vouchAnew(change, card.emp, card.date)
      }
      const to = (await employeeByNo(change, card.emp))?.userId ?? []
      const title = `${ok ? '✅ 补卡已通过' : '❌ 补卡被驳回'}：${card.date}`
      await notify(change, to, title, card.period, '补卡', no)
      return { st }
    },
  },

  'POST /att/fix/correct': {
    right: EDIT,
    body: FixedCard,
    // Only a passed card can be corrected. With a date it moves to that day and period and stays
    // passed; with an empty date there was no missed punch, and the card is withdrawn.
    async run(change, body) {
      const { id, period } = body
      const before = (await FIX_CARDS.get(change, id)) ?? refuse('补卡申请不存在')
      if (!stateOf(before.st).passed) refuse(`该申请${before.st}，无需更正`)
      const employee = (await correctable(change, before, '补卡')) ?? refuse('员工不存在')
      // `body` carries the card's own `id`, so the search for a twin skips the card that is being
      // corrected.
      const date = body.date && (await checkedFix(change, employee, body))
      await FIX_CARDS.put(change, date ? { ...before, date, period } : { ...before, st: '已撤回' })
      // The old day must be reckoned as well as the new one, or it would keep a mark that nothing
      // supports any more. A card moved from the 3rd to the 4th has both done; one that changes
      // only its period has its day done once, and an empty date drops out.
      const days = [...new Set([before.date, date])].filter(Boolean)
      for (const day of days) await vouchAnew(change, before.emp, day)
      const message = `${before.name}：原 ${before.date} ${before.period}，更正为 ${date ? `${date} ${period}` : '没有漏打卡'}`
      await notify(change, employee.userId ?? [], '📝 补卡已更正', message, '补卡', id)
      await audit(change, '更正补卡', `${id} ${message}`)
    },
  },
}

/** The day of a missed punch. Each punch is made up for once, and on a day on which its employee was here. */
async function checkedFix(
  change: InCompany,
  employee: Employee,
  { id = '', date: typed, period }: Pick<FixCard, 'date' | 'period'> & { id?: string },
) {
  // Both a new card and a correction pass through here. Dates are compared as text, which works
  // because year, month and day stand in that order with leading zeros.
  const date = checkedDay(typed, '补卡日期')
  if (date > dayText()) refuse('补卡日期不能晚于今天')
  if (!isEmployed(employee, date)) refuse(`${date} ${employee.name} 还未入职或不在职，不能补卡`)
  // Only cards whose state still takes the day stand in the way. For a new card `id` is empty and
  // excludes none.
  const twin = (await FIX_CARDS.all(change, { of: employee.no })).find(
    (card) =>
      card.id !== id && card.date === date && stateOf(card.st).takes && isSamePunch(card.period, period),
  )
  if (twin) refuse(`${date} 的${twin.period}已申请过补卡（${twin.id}），不能重复申请`)
  return date
}

/** A day's punches are vouched for by all that was passed for it, so a correction takes nothing that another request says. */
async function vouchAnew(change: InCompany, emp: string, day: string) {
  // Reckons both marks from scratch instead of adding to them. Callers must have stored their
  // change first. Cards are matched by `date`, field punches by the `day` of their shift.
  const cards = (await FIX_CARDS.all(change, { of: emp })).filter(
    ({ date, st }) => date === day && stateOf(st).passed,
  )
  const punches = (await FIELD_PUNCHES.all(change, { of: emp })).filter(
    (punch) => punch.day === day && FIELD_PUNCH_STATES[punch.st].passed,
  )
  // A card for 上下班卡 is neither of the single ones, so it passes both tests and sets both marks. If
  // it is withdrawn while a passed 上班打卡 field punch remains, `came` stays true and `went` turns
  // false.
  const came =
    cards.some(({ period }) => period !== '下班卡') || punches.some(({ kind }) => kind === '上班打卡')
  const went =
    cards.some(({ period }) => period !== '上班卡') || punches.some(({ kind }) => kind === '下班打卡')
  // Both marks are written, also when false, since that is how a withdrawn card loses its effect.
  // The punched times in the row are left alone.
  await vouch(change, emp, day, came, went)
}

/**
 * Gives undefined where the row, its employee or that employee's user account is missing.
 */
const filerOf = async (reading: InCompany, row?: { emp: string }) =>
  row && (await employeeByNo(reading, row.emp))?.userId

/**
 * 上下班卡 covers both punches and so clashes with each kind, while 上班卡 and 下班卡 can stand side by side
 * on one day.
 */
const isSamePunch = (one: FixCard['period'], other: FixCard['period']) =>
  one === other || one === '上下班卡' || other === '上下班卡'

export const waitingFieldPunches: Waiting<'field'> = {
  type: 'field',
  icon: '🛵',
  name: '外勤确认',
  title: '同事的外勤打卡，确认后才计入考勤',
  sub: '有外勤打卡待确认',
  right: 'member',
  async find(reading, most) {
    // Others who may confirm find them in the approval centre.
    const open = await FIELD_PUNCHES.open(reading)
    // A punch without an approver is passed on as 0. What remains goes through `confirmable` as
    // well, so the list offers nothing that the decision would refuse.
    const mine = await turnsOf(reading, open, ({ approverId = 0 }) => approverId, RUNS_COMPANY)
    return firstOf(await confirmable(reading, mine), most, ({ no, name, reason, date, hm }) => {
      return { no, name, reason, time: `${date} ${hm}` }
    })
  },
}

export const waitingFixCards: Waiting<'fix'> = {
  type: 'fix',
  icon: '🩹',
  name: '补卡审批',
  title: '同事申请补卡，通过后计入考勤',
  sub: '有补卡申请待审批',
  right: EDIT,
  async find(reading, most) {
    const { session } = reading
    const waiting = await FIX_CARDS.open(reading)
    // Nobody but the owner is offered their own card. The employee record is looked up only if
    // something waits and the caller is not the owner.
    const myNo = waiting.length && !session.owner ? (await ownRecord(reading))?.no : undefined
    const others = waiting.filter(({ emp }) => emp !== myNo)
    return firstOf(others, most, ({ id, name, reason, date, period }) => ({ id, name, reason, date, period }))
  },
}

/** Who hears of a fix card: the heads of the person's department who may decide, else whoever sees to such things. */
async function fixersOf(change: InCompany, { deptId = 0, userId }: Employee) {
  // The sender is taken out first, so a head who files a card does not hear of their own. If no
  // head of the department may decide, all the others with the right are considered.
  const others = (await membersWho(change, EDIT)).filter(({ id }) => id !== userId)
  const heads = new Set((await headsOf(change, deptId)).map(({ id }) => id))
  const nearest = others.filter(({ id }) => heads.has(id))
  return belowAdmins(nearest.length ? nearest : others)
}

/** The hints by which the head judges a field punch. `earlier` counts the person's others of the day. */
function fieldAnomaly(loc: string, unlocated: boolean, plant: string, earlier: number) {
  // Text without coordinates gives -1, which keeps the hint about distance away. At 7,400 metres
  // the hint says 7 km, and with two earlier punches it says 当日外勤 3 次.
  const metres = isCoord(loc) ? metresBetween(loc, plant) : -1
  return [
    unlocated && '未能定位，位置为厂区默认坐标',
    !isCoord(loc) && '位置无坐标',
    metres > 5000 && `距厂区 ${Math.round(metres / 1000)} km`,
    earlier >= 2 && `当日外勤 ${earlier + 1} 次`,
  ].filter((hint) => hint !== false)
}

/** Of these field punches, the ones that the caller may confirm. */
async function confirmable(reading: Acting, waiting: FieldPunch[]) {
  // With nothing waiting, the rights and the employee record are not read at all.
  return waiting.length ? waiting.filter(await confirmerIn(reading)) : []
}

/** The named head confirms, and so does whoever sees all documents; but only the owner confirms their own. */
async function confirmerIn(reading: Acting) {
  // Reads the rights and the caller's own record once and answers a plain test, so that a whole
  // list can be filtered without a query for each row. Being the named approver is enough by
  // itself; the caller's own number matters only to those who see all documents.
  const { user, owner } = reading.session
  const seesAll = seesAllDocuments(await approvalRights(reading), reading.session)
  const myNo = (await ownRecord(reading))?.no
  return ({ approverId, emp }: FieldPunch) => approverId === user || (seesAll && (owner || emp !== myNo))
}

/**
 * The check that there is an approver keeps rows without one from matching a `user` that is
 * missing and became 0.
 */
const punchesFor = async (reading: InCompany, user = 0) =>
  (await FIELD_PUNCHES.open(reading)).filter(({ approverId }) => approverId && approverId === user)

export const fieldPunchDuty = dependOnPeople('外勤确认', {
  find: (reading, { userId }) => punchesFor(reading, userId),
  name: ({ no }) => no,
  right: 'member',
  // Name and id change together: the id decides who may confirm, and the name is what people read.
  pass: (change, punch, { id, name }) =>
    FIELD_PUNCHES.put(change, { ...punch, approver: name, approverId: id }),
  // Moves the former owner's open punches to the next owner. Those of departments that the former
  // owner still heads stay, because they came to them as head and not as owner.
  async passOwned(change, next, former) {
    for (const punch of await punchesFor(change, former.id)) {
      const { deptId = 0 } = (await employeeByNo(change, punch.emp)) ?? {}
      if ((await headsOf(change, deptId)).some(({ id }) => id === former.id)) continue
      await FIELD_PUNCHES.put(change, { ...punch, approver: next.name, approverId: next.id })
    }
  },
})
