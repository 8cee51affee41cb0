/**
 * Leave, overtime and transfers, and the register of lent files. A request follows its approval document, wherever
 * that is decided. Used days and overtime credit are counted from the requests, so they can't drift from them.
 */
import { awaitedAt, isMyTurn } from '../../api/approval/documents/record'
import { DEMO_COMPANY } from '../../api/demo'
import { daysBetween, daysFrom } from '../../api/hr/attendance-rules'
import { HOURS_A_DAY, QUOTA_KEYS, type QuotaKey, QUOTAS } from '../../api/hr/choices'
import {
  type Balance,
  Exchange,
  type Leave,
  NewLeave,
  NewLoan,
  NewOvertime,
  NewTransfer,
  type Overtime,
  type RequestsApi,
  Totals,
  type Transfer,
  Verdict,
} from '../../api/hr/requests'
import { round, sum } from '../../api/money'
import { ByNumber } from '../../api/schemas'
import { dayText, timeText } from '../../api/times'
import { carryOut } from '../approval/documents/decisions'
import { fileDocument, onStatus } from '../approval/documents/door'
import { findDocument } from '../approval/documents/store'
import { type Endpoints, refuse } from '../base/endpoints'
import { newId } from '../base/ids'
import { type Acting, type InCompany, type List, list } from '../base/lists'
import { ownRecord } from '../org/employees'
import { markLeave } from './days'
import { DEMO_CREDIT, demoLeaves, demoLentFiles, demoOvertime, demoTransfers } from './demo'
import { checkedDay, EDIT, employeeByNo, myself, PERSONAL, personOf, READ } from './staff'

/**
 * It seeds the company's quota row and also stands in for it in balanceOf when none is stored.
 * With comp at 0, compensatory days come from exchanged overtime alone until someone sets a total.
 */
const FIRST_TOTALS = { id: 'quota', annual: 10, personal: 5, sick: 10, comp: 0 } as const

export const LEAVES = list('leaves', { key: 'no', ...PERSONAL, demo: demoLeaves })
export const OVERTIME = list('overtime', {
  key: 'no',
  ...PERSONAL,
  at: ({ date }) => date,
  demo: demoOvertime,
})
export const TRANSFERS = list('transfers', { key: 'no', ...PERSONAL, demo: demoTransfers })
export const ARCHIVES = list('archives', { key: 'no', read: READ, demo: demoLentFiles })
/**
 * One row per company, under the id 'quota', holds the totals for all its employees.
 */
const LEAVEQUOTA = list('leaveQuota', { key: 'id', read: 'member', initial: () => [FIRST_TOTALS] })
/**
 * An exchange is stored once and counted twice by balanceOf: its days add to the compensatory
 * leave, and its hours come off the overtime credit.
 */
const EXCHANGES = list('otExchanges', { key: 'id', read: { role: 'admin' }, of: ({ emp }) => emp })

/**
 * A count of 7 with the letter L gives L-1007.
 */
const numbered = (letter: string) => (count: number) => `${letter}-${1000 + count}`

export const requests: Endpoints<RequestsApi> = {
  'GET /hr/balance': {
    right: 'member',
    // Unlike myself, this enrols nobody: a caller without an employee record is looked up under an
    // empty number.
    run: async (reading) => balanceOf(reading, (await ownRecord(reading))?.no ?? ''),
  },

  'POST /hr/leave/submit': {
    right: 'member',
    body: NewLeave,
    async run(change) {
      const { type, from, to } = change.body
      if (!checkedDay(from, '开始日期') || !checkedDay(to, '结束日期')) refuse('请选择请假起止日期')
      // Days are text with the year first, so comparing text compares days. A leave that begins
      // and ends on one day passes.
      if (to < from) refuse('结束日期不能早于开始日期')
      const [days, reason] = [daysBetween(from, to), change.body.reason.trim() || '（未填写事由）']
      const person = personOf(await myself(change))
      const no = await LEAVES.newKey(change, numbered('L'))
      const leave: Leave = { no, ...person, type, from, to, days, reason, st: '待审批' }
      // This must come before the row is stored, because balanceOf counts pending requests too.
      // With 10 days in all and 6 used, a request for 4 fits; stored first, it would find all 10
      // used and be refused.
      await checkQuota(change, leave)
      await LEAVES.put(change, leave)
      const vals = { 请假类型: type, 开始日期: from, 结束日期: to, 请假天数: String(days), 请假事由: reason }
      // The document bears the request's own number. That is how decide finds it, and how follow
      // finds the request again when the document's status changes.
      await fileDocument(change, {
        source: 'leave',
        no,
        template: 'leave',
        type: '请假',
        dept: person.dept,
        vals,
      })
      return leave
    },
  },
  'POST /hr/leave/decide': {
    right: EDIT,
    body: Verdict,
    run: (change) => decide(change, LEAVES, settleLeave),
  },

  'POST /hr/leave/quota': {
    right: EDIT,
    body: Totals,
    async run(change) {
      const { annual, personal, sick, comp } = change.body
      // Balances are worked out on each reading, so new totals apply at once to everyone, and to
      // leave that was already taken.
      await LEAVEQUOTA.put(change, { id: 'quota', annual, personal, sick, comp })
      return null
    },
  },

  'POST /hr/ot/submit': {
    right: 'member',
    body: NewOvertime,
    async run(change) {
      const [date, hours] = [checkedDay(change.body.date, '加班日期'), round(change.body.hours)]
      const reason = change.body.reason.trim() || '（未填写）'
      const person = personOf(await myself(change))
      const no = await OVERTIME.newKey(change, numbered('O'))
      const row = await OVERTIME.put(change, { no, ...person, date, hours, reason, st: '待审批' })
      const vals = { 加班日期: date, 加班时长: String(hours), 加班事由: reason }
      await fileDocument(change, {
        source: 'ot',
        no,
        template: 'overtime',
        type: '加班',
        dept: person.dept,
        vals,
      })
      return row
    },
  },
  'POST /hr/ot/decide': {
    right: EDIT,
    body: Verdict,
    run: (change) => decide(change, OVERTIME, settleOvertime),
  },

  'POST /hr/ot/exchange': {
    right: 'member',
    body: Exchange,
    async run(change) {
      const { days } = change.body
      const { no: emp } = await myself(change)
      const { credit } = await balanceOf(change, emp)
      // With a credit of 20 hours, 2 days need 16 and pass, while 3 days need 24 and are refused.
      if (credit < days * HOURS_A_DAY)
        refuse(`可兑换调休不足\n当前 ${credit} 小时，至少 8 小时（1 天）才可兑换`)
      // Nothing is changed in the overtime rows. The balance is read again afterwards, so the
      // answer already has the new days and the smaller credit.
      await EXCHANGES.put(change, { id: newId(), emp, days, at: timeText() })
      return balanceOf(change, emp)
    },
  },

  'POST /hr/transfer/submit': {
    right: EDIT,
    body: NewTransfer,
    async run(change) {
      const { body, session } = change
      const [dept, pos] = [body.dept.trim(), body.pos.trim()]
      if (!dept || !pos) refuse('请填写调入部门和岗位')
      const employee = (await employeeByNo(change, body.emp)) ?? refuse('员工不存在')
      // The old department and position are kept as text, so the request still shows them after
      // the employee's record has changed.
      const row = await TRANSFERS.put(change, {
        no: await TRANSFERS.newKey(change, numbered('T')),
        ...personOf(employee),
        from: `${employee.dept} · ${employee.pos}`,
        to: `${dept} · ${pos}`,
        date: checkedDay(body.date, '生效日期'),
        kind: body.kind,
        reason: body.reason.trim() || '（未填写）',
        st: '待审批',
        by: session.name,
      })
      const vals = {
        调岗员工: row.name,
        原部门岗位: row.from,
        调入部门岗位: row.to,
        生效日期: row.date,
        调岗原因: row.reason,
      }
      await fileDocument(change, { source: 'transfer', no: row.no, template: 'transfer', type: '调岗', vals })
      return row
    },
  },
  'POST /hr/transfer/decide': {
    right: EDIT,
    body: Verdict,
    run: (change) => decide(change, TRANSFERS, settleTransfer),
  },

  'POST /hr/archive/lend': {
    right: EDIT,
    body: NewLoan,
    async run(change) {
      const { emp, file, use, out, due } = change.body
      const { name } = (await employeeByNo(change, emp)) ?? refuse('员工不存在')
      return ARCHIVES.put(change, {
        no: await ARCHIVES.newKey(change, numbered('F')),
        name,
        file,
        use: use.trim() || '（未填写）',
        out: checkedDay(out, '调出日期'),
        due: checkedDay(due, '预计归还'),
        back: '—',
        st: '调出中',
      })
    },
  },

  'POST /hr/archive/return': {
    right: EDIT,
    body: ByNumber,
    async run(change) {
      const lent = (await ARCHIVES.get(change, change.body.no)) ?? refuse('调出记录不存在')
      // A second return is refused, so the day of the first one stays on record.
      if (lent.st === '已归还') refuse(`该档案已于 ${lent.back} 归还`)
      await ARCHIVES.put(change, { ...lent, st: '已归还', back: dayText() })
      return null
    },
  },
}

/**
 * These three share the number, employee and state that decide and follow work with. Lent files
 * need no approval and stay outside.
 */
type Request = Leave | Overtime | Transfer
/** Stores a request in its new state. */
type Settle<Row> = (change: Acting, row: Row) => Promise<unknown>

/**
 * Stores a leave's new state and does what follows from it. The quota is checked before the row is
 * put: until then the stored row still has its old state, so a withdrawn request that comes back
 * isn't counted against itself.
 */
async function settleLeave(change: Acting, leave: Leave) {
  // A withdrawn request gave its days back, and they may have been used since.
  if (leave.st === '待审批') await checkQuota(change, leave)
  // Attendance learns of a leave only here, once it has passed. A refusal changes just the
  // request.
  if (leave.st === '已通过') await markLeave(change, leave.emp, daysFrom(leave.from, leave.days), leave.type)
  await LEAVES.put(change, leave)
}
/**
 * The new state is enough, since balanceOf counts the hours of whatever overtime is marked as
 * passed.
 */
const settleOvertime: Settle<Overtime> = (change, row) => OVERTIME.put(change, row)
const settleTransfer: Settle<Transfer> = (change, row) => TRANSFERS.put(change, row)

/**
 * Carries a document's status over to the request with the same number, whichever screen it was
 * decided on. A number without a request is passed over.
 */
function follow<Row extends Request>(source: string, rows: List<Row>, settle: Settle<Row>) {
  onStatus(source, async (change, { no, st }) => {
    const row = await rows.get(change, no)
    if (row) await settle(change, { ...row, st })
  })
}
// These names must match the source given to fileDocument above, or the requests would stay
// pending after their documents were decided.
follow('leave', LEAVES, settleLeave)
follow('ot', OVERTIME, settleOvertime)
follow('transfer', TRANSFERS, settleTransfer)

/**
 * A decision on one of this subsystem's own screens. A supervisor takes the place of the flow's first approver, and an
 * administrator that of any; the later levels of the flow still follow.
 */
async function decide<Row extends Request>(
  change: Acting & { body: Verdict },
  rows: List<Row>,
  settle: Settle<Row>,
) {
  const { no, ok } = change.body
  const { user: id, name, role } = change.session
  const row = (await rows.get(change, no)) ?? refuse('申请不存在')
  // Only a pending request can be decided, so a second click or a late colleague can't overturn
  // the first answer.
  if (row.st !== '待审批') refuse(`该申请${row.st}，无需再处理`)
  const doc = await findDocument(change, no)
  // A request is one's own if one filed its document or if it is about oneself. A transfer can be
  // both, for two different people: whoever entered it and whoever is to move.
  const isOwn = doc?.byId === id || row.emp === (await ownRecord(change))?.no
  const isAsked = doc !== undefined && isMyTurn(doc, id)
  // One's own request may still be decided if the flow itself asks for it, or by an administrator.
  if (isOwn && !isAsked && role !== 'admin') refuse('不能审批自己的申请')

  // The demonstration's first requests have no document.
  if (!doc) {
    // Without a document there are no further levels, so this one answer is final and is settled
    // directly. Otherwise the change of the document's status brings it to the request through
    // follow.
    const st = ok ? '已通过' : '已驳回'
    await settle(change, { ...row, st })
    return { st } as const
  }
  if (!isAsked) {
    // The caller takes the place of the first person still awaited; others at the same node stay.
    // Once anybody has agreed, only an administrator may step in. So with two levels, a supervisor
    // can stand in at the first, but is refused at the second and told who is awaited.
    const node = doc.nodes.find((each) => awaitedAt(each).length)!
    const asked = awaitedAt(node)[0]!
    const hasBegun = doc.nodes.some(({ agreed }) => agreed?.length)
    if (hasBegun && role !== 'admin') refuse(`该申请正在等待 ${asked.name} 审批（${node.name}）`)
    node.users = node.users.map((who) => (who.id === asked.id ? { id, name } : who))
  }
  // The state comes from the document and not from ok, as an agreement can leave the request
  // pending for a later level.
  const { st } = await carryOut(change, doc, { do: 'decide', seen: doc.step, ok, op: '' })
  return { st }
}

/**
 * Refuses a leave that is longer than what remains for its type in the year in which it begins:
 * with 10 days in all and 7 used, 3 pass and 4 don't. If the totals were lowered below what is
 * used, nothing remains.
 */
async function checkQuota(change: InCompany, { emp, type, from, days }: Leave) {
  const key = QUOTA_KEYS.find((each) => QUOTAS[each] === type)!
  const { total, used } = (await balanceOf(change, emp, from.slice(0, 4))).quota[key]
  const left = Math.max(total - used, 0)
  if (days > left)
    refuse(`额度不足\n${type} 剩余 ${left} 天，本次申请 ${days} 天\n请调整天数或选择其他假期类型`)
}

export const passedHours = (rows: Overtime[]) =>
  Math.max(
    0,
    sum(rows, ({ st, hours }) => (st === '已通过' ? hours : 0)),
  )

/** A leave counts against the year in which it begins. Days exchanged for overtime never lapse. */
export async function balanceOf(at: InCompany, emp: string, year = dayText().slice(0, 4)): Promise<Balance> {
  const totals = (await LEAVEQUOTA.get(at, 'quota')) ?? FIRST_TOTALS
  // Pending requests take up days as well, so two of them can't be granted the same ones. Those
  // refused or withdrawn free theirs.
  const taken = (await LEAVES.all(at, { of: emp })).filter(({ st }) => st === '待审批' || st === '已通过')
  const usedIn = (key: QuotaKey, year: string) =>
    sum(taken, ({ type, from, days }) => (type === QUOTAS[key] && from.startsWith(year) ? days : 0))
  const quota = Object.fromEntries(
    QUOTA_KEYS.map((key) => [key, { total: totals[key], used: usedIn(key, year) }]),
  ) as Balance['quota']

  const exchanged = sum(await EXCHANGES.all(at, { of: emp }), ({ days }) => days)
  // This takes in later years as well as earlier ones, since leave may be requested ahead.
  const otherYears = [...new Set(taken.map(({ from }) => from.slice(0, 4)))].filter((each) => each !== year)
  // Exchanged days carry over, less those that other years used beyond their own yearly total.
  // With a total of 1, 3 days exchanged and 2 used last year, last year took 1 of the 3, so this
  // year has 1 + 2 = 3.
  quota.comp.total += Math.max(
    0,
    exchanged - sum(otherYears, (each) => Math.max(0, usedIn('comp', each) - totals.comp)),
  )

  const earned =
    passedHours(await OVERTIME.all(at, { of: emp })) + (at.session.company === DEMO_COMPANY ? DEMO_CREDIT : 0)
  // With 30 hours passed and 2 days exchanged, 14 remain. If the passed hours fall below what was
  // exchanged, the credit is 0 and not a debt.
  return { quota, credit: Math.max(0, round(earned - exchanged * HOURS_A_DAY)) }
}
