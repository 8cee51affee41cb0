/** The lists of requests. Used days and overtime credit are counted from them, so they can't drift from them. */
import { type Status, stateOf } from '../../../api/approval/documents/record'
import { QUOTA_KEYS, type QuotaKey, quotaOfLeave } from '../../../api/hr/choices'
import type { Balance, Leave, Overtime } from '../../../api/hr/requests'
import { sum } from '../../../api/money'
import { isHr } from '../../../api/org/hr-rights'
import { daysBetween, dayText } from '../../../api/times'
import { leavesDecidedBy } from '../../approval/documents/who-sees'
import { refuse } from '../../base/endpoints'
import { type Acting, type InCompany, list } from '../../base/lists'
import { scopeOf } from '../../org/employees'
import { demoLeaves, demoLentFiles, demoOvertime, demoTransfers } from '../demo'
import { PERSONAL, READ } from '../staff'

const FIRST_TOTALS = { id: 'quota', annual: 10, personal: 5, sick: 10, comp: 0 } as const

const isOpen = ({ st }: { st: Status }) => stateOf(st).waits === true

async function sightOfLeaves(reading: Acting) {
  const decided = isHr(reading.session) ? [] : await leavesDecidedBy(reading)
  return { ...(await scopeOf(reading)), decided }
}

/** Who may see that somebody is away needn't read why: that is for HR, and for who decides. */
export const LEAVES = list('leaves', {
  key: 'no',
  ...PERSONAL,
  sight: sightOfLeaves,
  seesAll: (caller, { no, emp }, sight: Awaited<ReturnType<typeof sightOfLeaves>>) =>
    isHr(caller) || emp === sight.no || sight.decided.includes(no),
  othersSee: 'no emp name dept type from to days st',
  open: isOpen,
  demo: demoLeaves,
})
export const OVERTIME = list('overtime', {
  key: 'no',
  ...PERSONAL,
  at: ({ date }) => date,
  open: isOpen,
  demo: demoOvertime,
})
export const TRANSFERS = list('transfers', {
  key: 'no',
  ...PERSONAL,
  open: (transfer) => isOpen(transfer) || transfer.toDo === true,
  demo: demoTransfers,
})
export const ARCHIVES = list('archives', { key: 'no', read: READ, demo: demoLentFiles })
export const LEAVE_QUOTAS = list('leaveQuota', { read: 'member', initial: () => [FIRST_TOTALS] })
export const EXCHANGES = list('otExchanges', {
  read: { role: 'admin', module: 'hr' },
  of: ({ emp }) => emp,
})

/** Refuses more days than are left, and a second request for the same day. */
export async function checkLeave(change: InCompany, leave: Leave) {
  await checkQuota(change, leave)
  const { no, emp, from, to } = leave
  const twin = (await LEAVES.all(change, { of: emp })).find(
    (each) => each.no !== no && stateOf(each.st).takes && each.from <= to && each.to >= from,
  )
  if (twin) refuse(`${twin.from} 至 ${twin.to} 已申请过${twin.type}（${twin.no}），不能重复请假`)
}

/** A correction may take hours back, but nobody works more than a day's hours on one day. */
export async function checkOvertime(change: InCompany, { no, emp, date, hours }: Overtime) {
  if (!date || hours <= 0) return
  const others = (await OVERTIME.all(change, { of: emp, during: date })).filter(
    (each) => each.no !== no && stateOf(each.st).takes,
  )
  const twin = others.find((each) => each.hours === hours)
  if (twin) refuse(`${date} 的 ${hours} 小时加班已申请过（${twin.no}），不能重复申请`)
  if (sum([hours, ...others.map((each) => each.hours)]) > 24) refuse(`${date} 的加班合计超过 24 小时，请核对`)
}

async function checkQuota(change: InCompany, leave: Leave) {
  const { emp, type } = leave
  const key = quotaOfLeave(type)
  const years = yearsOf(leave)
  for (const year of key ? years : []) {
    const { total, used } = (await quotaOf(change, emp, year))[key!]
    const daysLeft = Math.max(total - used, 0)
    const days = daysIn(leave, year)
    const inYear = years.length > 1 || year !== dayText().slice(0, 4) ? ` ${year} 年` : ''
    if (days > daysLeft)
      refuse(
        `额度不足\n${type}${inYear} 剩余 ${daysLeft} 天，本次申请 ${days} 天\n请调整天数或选择其他假期类型`,
      )
  }
}

function yearsOf({ from, to }: Leave) {
  const [first, last] = [from, to].map((day) => Number(day.slice(0, 4))) as [number, number]
  return Array.from({ length: last - first + 1 }, (_, later) => String(first + later))
}

/** How many days of the leave lie in that year. */
function daysIn({ from, to, days }: Leave, year: string) {
  const [begin, end] = [`${year}-01-01`, `${year}-12-31`]
  const inYear = daysBetween(from > begin ? from : begin, to < end ? to : end) + 1
  return Math.max(0, Math.min(days, inYear))
}

/**
 * A leave counts against each year for the days that lie in it. Days exchanged for overtime never lapse: of 5 such days, 2
 * that were taken last year beyond its own total leave 3 for this one.
 */
export async function quotaOf(reading: InCompany, emp: string, year = dayText().slice(0, 4)) {
  const totals = (await LEAVE_QUOTAS.get(reading, 'quota')) ?? FIRST_TOTALS
  const taken = (await LEAVES.all(reading, { of: emp })).filter(({ st }) => stateOf(st).takes)
  const usedIn = (key: QuotaKey, year: string) =>
    sum(taken, (leave) => (quotaOfLeave(leave.type) === key ? daysIn(leave, year) : 0))
  const quota = Object.fromEntries(
    QUOTA_KEYS.map((key) => [key, { total: totals[key], used: usedIn(key, year) }]),
  ) as Balance['quota']

  const exchanged = sum(await EXCHANGES.all(reading, { of: emp }), ({ days }) => days)
  const otherYears = [...new Set(taken.flatMap(yearsOf))].filter((each) => each !== year)
  const usedElsewhere = sum(otherYears, (each) => Math.max(0, usedIn('comp', each) - totals.comp))
  quota.comp.total += Math.max(0, exchanged - usedElsewhere)
  return quota
}
