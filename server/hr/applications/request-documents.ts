/**
 * A request and its approval document are one thing under one number, on whichever screen it is filed or decided: the
 * general approval form makes a request too, and every request follows its document.
 */
import type { Right } from '../../../api/rights'
import { mayUse } from '../../base/caller'
import { HIRING, INVITING } from '../../../api/org/hr-rights'
import { inScope, isWorking } from '../../../api/org/employee-rules'
import type { Static } from '@sinclair/typebox'
import { takeTurn } from '../../../api/approval/documents/engine'
import {
  type ApprovalDocument,
  awaited,
  awaitedAt,
  isMyTurn,
  isOpenToLeaders,
  stateOf,
  type Status,
} from '../../../api/approval/documents/record'
import { HR_FIELDS } from '../../../api/approval/templates'
import {
  type Leave,
  type LeaveEnd,
  MOST_HOURS,
  type Overtime,
  type OvertimeDone,
  type Personal,
  type Transfer,
  Verdict,
} from '../../../api/hr/requests'
import { round } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import { isEmployee, type Who } from '../../../api/org/who'
import { daysBetween, daysFrom, dayText, instantOf } from '../../../api/times'
import { filledIn } from '../../approval/documents/claim-figures'
import { carryOut } from '../../approval/documents/decisions'
import { fileDocument, onForm, onStatus } from '../../approval/documents/door'
import { findDocument } from '../../approval/documents/store'
import { checkedDay } from '../../base/days'
import { audit, refuse } from '../../base/endpoints'
import type { Acting, List } from '../../base/lists'
import { notify } from '../../messaging/notices'
import { departmentNamed } from '../../org/department-ids'
import { headsOf } from '../../org/people'
import { employeeByNo, employeesOf, enrolMembers, leaderOf, ownRecord, scopeOf } from '../../org/employees'
import { markLeave } from '../attendance/days'
import { checkLeave, checkOvertime, LEAVES, OVERTIME, TRANSFERS } from './request-records'
import { EDIT, myself, personOf } from '../staff'
import { deptIn } from './transfers'

type Request = Leave | Overtime | Transfer

interface Kind<Row> {
  rows: List<Row>
  /** What a document asks for. Nothing where the company has redesigned the form, and the fields for it are gone. */
  read(doc: ApprovalDocument): Omit<Row, keyof Personal | 'no' | 'st'> | undefined
  /** Whom a newly filed document is about. */
  about(change: Acting, doc: ApprovalDocument): Promise<Employee | undefined>
  /** Stores a request in its new state. */
  settle(change: Acting, row: Row): Promise<unknown>
  /** What whoever leads the person needs besides, to decide where the flow names nobody. */
  leaders: Right
}

export function checkedLeave({
  type,
  from,
  to,
  reason = '',
}: Pick<Leave, 'type' | 'from' | 'to' | 'reason'>) {
  if (!checkedDay(from, '开始日期') || !checkedDay(to, '结束日期')) refuse('请选择请假起止日期')
  if (to < from) refuse('结束日期不能早于开始日期')
  return { type, from, to, days: daysBetween(from, to) + 1, reason: reason.trim() || '（未填写事由）' }
}

export function checkedOvertime({ date, hours, reason }: Pick<Overtime, 'date' | 'hours' | 'reason'>) {
  return { date: checkedDay(date, '加班日期'), hours: round(hours), reason: reason.trim() || '（未填写）' }
}

/** Each request is filed as a document, under the labels of its template. `at` is only given for the demonstration's. */
export function fileLeave(change: Acting, leave: Leave, deptId?: number, at?: string) {
  const { no, type, from, to, days, reason = '' } = leave
  const vals = { 请假类型: type, 开始日期: from, 结束日期: to, 请假天数: String(days), 请假事由: reason }
  return fileDocument(change, { source: 'leave', no, template: 'leave', type: '请假', deptId, vals }, at)
}

export function fileOvertime(change: Acting, work: Overtime, deptId?: number, at?: string) {
  const { no, date, hours, reason } = work
  const vals = { 加班日期: date, 加班时长: String(hours), 加班事由: reason }
  return fileDocument(change, { source: 'ot', no, template: 'overtime', type: '加班', deptId, vals }, at)
}

export function fileTransfer(change: Acting, transfer: Transfer, employee: Who, at?: string) {
  const { no, name, from, to, date, reason } = transfer
  const vals = { 调岗员工: name, 原部门岗位: from, 调入部门岗位: to, 生效日期: date, 调岗原因: reason }
  const means = { 调岗员工: employee }
  return fileDocument(change, { source: 'transfer', no, template: 'transfer', type: '调岗', vals, means }, at)
}

/** Files what employees ask for themselves. */
export async function submit<Row extends Leave | Overtime>(
  change: Acting,
  { settle }: Kind<Row>,
  asked: Omit<Row, keyof Personal | 'st'>,
  file: (change: Acting, row: Row, deptId?: number) => Promise<unknown>,
) {
  const me = await myself(change)
  const row = { ...personOf(me), ...asked, st: '待审批' } as Row
  await settle(change, row)
  await file(change, row, me.deptId)
  return row
}

export const LEAVE: Kind<Leave> = {
  rows: LEAVES,
  leaders: INVITING,
  read(doc) {
    const type = filledIn(doc, '请假类型')
    const [from, to] = [filledIn(doc, '开始日期'), filledIn(doc, '结束日期')]
    if (!type || !from || !to) return undefined
    const leave = checkedLeave({ type, from, to, reason: filledIn(doc, '请假事由') })
    const days = Number(filledIn(doc, '请假天数') || leave.days)
    const edited = doc.valsLog.map(({ field }) => field)
    // The flow chooses its approvers by the number, and attendance counts the dates.
    if (days !== leave.days && !edited.length)
      refuse(`请假天数应为 ${leave.days} 天（按起止日期计，含首尾两天）`)
    if (edited.length && leave.days > 366) refuse('修改后的请假时间超过一年，请驳回后重新提交')
    const isShortened = edited.includes('请假天数') && Number.isInteger(days) && days > 0 && days < leave.days
    return isShortened ? { ...leave, days, to: dayText(days - 1, instantOf(from)) } : leave
  },
  about: myself,
  async settle(change, leave) {
    // This holds after a withdrawal too: it gave the days back, and they may have been used since.
    if (stateOf(leave.st).waits) await checkLeave(change, leave)
    if (stateOf(leave.st).passed) {
      const days = daysFrom(leave.from, leave.days)
      await markLeave(change, leave.emp, days, leave.type)
      await tellHeads(change, leave)
    }
    await LEAVES.put(change, leave)
  },
}

/** Whoever plans the department's work hears who will be away, also where others have decided. */
async function tellHeads(change: Acting, { emp, name, type, from, to }: Leave) {
  const employee = await employeeByNo(change, emp)
  const heads = (await headsOf(change, employee?.deptId ?? 0)).map(({ id }) => id)
  const others = heads.filter((id) => id !== change.session.user && id !== employee?.userId)
  await notify(change, others, '🌴 同事请假已批准', `${name} ${type} ${from} 至 ${to}`, 'info')
}

export const OVERTIME_WORK: Kind<Overtime> = {
  rows: OVERTIME,
  leaders: INVITING,
  read(doc) {
    if (!filledIn(doc, '加班时长')) return undefined
    const hours = Number(filledIn(doc, '加班时长'))
    if (!(Math.abs(hours) <= MOST_HOURS)) refuse(`加班时长请填 ${MOST_HOURS} 以内的数字`)
    return checkedOvertime({ date: filledIn(doc, '加班日期'), hours, reason: filledIn(doc, '加班事由') })
  },
  about: myself,
  async settle(change, row) {
    if (stateOf(row.st).waits) await checkOvertime(change, row)
    await OVERTIME.put(change, row)
  },
}

export const TRANSFER: Kind<Transfer> = {
  rows: TRANSFERS,
  // Moving people is for 管理层.
  leaders: HIRING,
  read(doc) {
    const [from, to] = [filledIn(doc, '原部门岗位'), filledIn(doc, '调入部门岗位')]
    const reason = filledIn(doc, '调岗原因') || '（未填写）'
    return to ? { from, to, date: filledIn(doc, '生效日期'), reason, by: doc.by, byId: doc.byId } : undefined
  },
  async about(change, doc) {
    await enrolMembers(change)
    const who = doc.means?.['调岗员工']
    const people = await employeesOf(change.sql, change.session.company)
    return who && people.find((each) => isWorking(each) && isEmployee(who, each))
  },
  async settle(change, row) {
    const passed = stateOf(row.st).passed
    await TRANSFERS.put(change, passed ? { ...row, toDo: true } : row)
    if (passed) await tellOfMove(change, row)
  },
}

/** The employee hears of it, and so do both heads, who plan their work. */
async function tellOfMove(change: Acting, { no, emp, name, from, to, date }: Transfer) {
  const { userId, deptId = 0 } = (await employeeByNo(change, emp)) ?? {}
  const depts = [deptId, await departmentNamed(change, deptIn(to))]
  const heads = await Promise.all(depts.filter(Boolean).map((id) => headsOf(change, id)))
  const others = heads.flat().flatMap(({ id }) => ([userId, change.session.user].includes(id) ? [] : id))
  const news = ['🔄 调岗已批准', `${name}：${from} → ${to}，${date} 生效`] as const
  if (userId !== change.session.user) await notify(change, userId ?? [], ...news, '调岗', no)
  // Not every head may see the request. The text tells all of it.
  await notify(change, others, ...news, 'info')
}

function follow<Row extends Request>(source: string, template: keyof typeof HR_FIELDS, kind: Kind<Row>) {
  async function listener(change: Acting, doc: ApprovalDocument) {
    const { no, st } = doc
    const row = await kind.rows.get(change, no)
    // What counts is what the approvers passed, and a flow may let them change it.
    if (row)
      return kind.settle(change, {
        ...row,
        ...(stateOf(st).passed && doc.valsLog.length && kind.read(doc)),
        st,
      })
    const tells = HR_FIELDS[template].every((label) => Object.hasOwn(doc.vals, label))
    const asked = tells && stateOf(st).waits && kind.read(doc)
    const employee = asked && (await kind.about(change, doc))
    return employee && kind.settle(change, { no, ...personOf(employee), ...asked, st } as Row)
  }
  return [onStatus(source, listener), onForm(template, listener)]
}

export const requestDocuments = [
  ...follow('leave', 'leave', LEAVE),
  ...follow('ot', 'overtime', OVERTIME_WORK),
  ...follow('transfer', 'transfer', TRANSFER),
]

const isLedBy = async (change: Acting, emp: string) =>
  (await leaderOf(change))((await employeeByNo(change, emp)) ?? {})

/** A decision on one of this subsystem's own screens. */
export const deciding = <Row extends Request>(kind: Kind<Row>) => ({
  right: EDIT,
  body: Verdict,
  passes: (change: Deciding) => filersOf(change, kind),
  run: (change: Deciding) => decide(change, kind),
})

type Deciding = Acting & { body: Static<typeof Verdict> }

/** Whose request a decision lets pass; nobody's where the flow asks just them. */
async function filersOf<Row extends Request>(change: Deciding, { rows }: Kind<Row>) {
  const row = await rows.get(change, change.body.no)
  const doc = row && (await findDocument(change, row.no))
  if (!row || (doc && isMyTurn(doc, change.session.user))) return undefined
  return [doc?.byId, (await employeeByNo(change, row.emp))?.userId]
}

/**
 * The drawn approver decides. Where nobody was drawn at the first level, so does whoever leads the applicant; the later
 * levels of the flow still follow. The owner may decide at any.
 */
async function decide<Row extends Request>(change: Deciding, { rows, settle, leaders }: Kind<Row>) {
  const { no, ok } = change.body
  const { user: id, name, owner } = change.session
  const row = (await rows.get(change, no)) ?? refuse('申请不存在')
  if (!stateOf(row.st).waits) refuse(`该申请${row.st}，无需再处理`)
  const doc = await findDocument(change, no)
  if (!doc || !awaited(doc).length) {
    // The document is missing or has ended without its request. Nobody is asked there, so the request is settled here.
    if (!mayUse(change.session, HIRING)) refuse('该申请没有待审批的单据，请由管理层在此处理')
    const st: Status = ok ? '已通过' : '已驳回'
    await settle(change, { ...row, st })
    const to = (await employeeByNo(change, row.emp))?.userId ?? []
    const [title, kind] = ok ? (['✅ 申请已通过', 'pass'] as const) : (['❌ 申请被驳回', 'reject'] as const)
    await notify(change, to, title, `单号 ${no}`, kind, no)
    await audit(change, ok ? '通过申请' : '驳回申请', `${no} · ${row.name}`)
    return { st }
  }
  if (!isMyTurn(doc, id)) {
    const node = doc.nodes.find((each) => awaitedAt(each).length)!
    const asked = awaitedAt(node)[0]!
    const isLeader = mayUse(change.session, leaders) && (await isLedBy(change, row.emp))
    if (!owner && !(isLeader && isOpenToLeaders(doc)))
      refuse(`该申请正在等待 ${asked.name} 审批（${node.name}）`)
    takeTurn(node, asked, { id, name })
  }
  // A document of the general form isn't rejected without an opinion.
  const op = ok || doc.source ? '' : '不同意'
  const { st } = await carryOut(change, doc, { do: 'decide', seen: doc.step, ok, op })
  return { st }
}

/** The employee whose passed request the caller may put right: one of their own people, but not themselves. */
export async function correctable(change: Acting, { emp }: Pick<Personal, 'emp'>, what: string) {
  const me = await ownRecord(change)
  if (emp === me?.no && !change.session.owner) refuse(`不能更正自己的${what}`)
  const employee = await employeeByNo(change, emp)
  if (!inScope(await scopeOf(change), employee ?? {}) && !(await isLedBy(change, emp)))
    refuse(`只能更正本部门员工的${what}`)
  return employee
}

/** A passed request had the wrong day or hours. They count on the right day, as if they had been entered so. */
export async function correctOvertime(change: Acting & { body: Static<typeof OvertimeDone> }) {
  const { no, hours } = change.body
  const before = (await OVERTIME.get(change, no)) ?? refuse('加班单不存在')
  if (!stateOf(before.st).passed) refuse(`该加班单${before.st}，无需更正`)
  const employee = await correctable(change, before, '加班单')
  const right = { ...before, ...checkedOvertime({ ...before, ...change.body }) }
  const after: Overtime = hours ? right : { ...before, hours: 0, st: '已撤回' }
  await checkOvertime(change, after)
  await OVERTIME.put(change, after)
  const message = `${before.name}：原 ${before.date} ${before.hours} 小时，更正为 ${hours ? `${after.date} ${hours} 小时` : '没有加班'}`
  await notify(change, employee?.userId ?? [], '📝 加班已更正', message, 'pass', no)
  await audit(change, '更正加班', `${no} ${message}`)
}

/** Somebody came back early from a passed leave. The days that they didn't take are theirs again. */
export async function endLeave(change: Acting & { body: Static<typeof LeaveEnd> }) {
  const { no, days } = change.body
  const leave = (await LEAVES.get(change, no)) ?? refuse('请假单不存在')
  if (!stateOf(leave.st).passed) refuse(`该请假单${leave.st}，无需更正天数`)
  if (days >= leave.days) refuse(`实际休假天数应少于 ${leave.days} 天`)
  const employee = await correctable(change, leave, '请假单')
  const marked = daysFrom(leave.from, leave.days)
  await markLeave(change, leave.emp, marked.slice(days), '')
  const shortened: Leave = days
    ? { ...leave, days, to: marked[days - 1]! }
    : { ...leave, days: 0, to: leave.from, st: '已撤回' }
  await LEAVES.put(change, shortened)
  const doc = await findDocument(change, no)
  const approvers = doc?.nodes.flatMap(({ agreed = [] }) => agreed) ?? []
  const message = `${leave.name} 的${leave.type}：原 ${leave.days} 天，实际 ${days} 天`
  const others = [employee?.userId ?? [], approvers].flat().filter((id) => id !== change.session.user)
  await notify(change, others, '📝 请假天数已更正', message, 'pass', no)
  await audit(change, '更正请假天数', `${no} ${message}`)
}
