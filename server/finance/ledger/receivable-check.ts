/** Whether the books hold what customers owe by their bills. Where they don't, a voucher is proposed. */
import { type Finding, movedTo, type ProposedVoucher } from '../../../api/finance/ledger/health'
import { LOSS, RECEIVABLE, RECEIVED_AHEAD, SALES } from '../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { dayText, thisMonth } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import type { Check } from '../../base/subsystem'
import { unbookedBills } from '../../sales/orders/receivables/bill-rows'
import { owedInAll } from '../../sales/orders/receivables/owed'
import { balancesOf, dayInBooks } from './balances'
import { unbilledOpenings } from './opening-bills'
import { balancesByParty, type Difference, differencesByCustomer } from './parties'
import { lossOf } from './receipt-vouchers'

export const receivableCheck: Check = async (reading) => ({ 应收账款: await receivables(reading) })

async function receivables(reading: InCompany): Promise<Finding> {
  const { sold: owed } = await owedInAll(reading)
  const booked = toYuan((await balancesOf(reading, thisMonth())).get(RECEIVABLE)!.end)
  const typed = await unbookedBills(reading)
  const unbooked = sum(typed, ({ amount }) => amount)
  const opened = toCents(owed) - unbooked < toCents(booked) ? await unbilledOpenings(reading) : []
  if (opened.length) {
    const debts = opened.map(({ who, missing }) => `${who} ${toYuan(missing).toFixed(2)}`).join('、')
    return ['part', `期初欠款 ${debts} 还没有登记应收`, { action: 'openingBills', actionName: '登记应收' }]
  }
  if (typed.length) {
    const bills = typed.map(({ customer, amount }) => `${customer} ${toYuan(amount).toFixed(2)}`).join('、')
    return ['part', `手工新增的应收 ${bills} 还没有记账`, { action: 'typedBills', actionName: '补记凭证' }]
  }
  if (owed === booked) return owed ? ['ok', '应收台账等于应收账款科目余额'] : ['na', '没有应收余额']
  const sums = `应收台账 ${owed.toFixed(2)}，应收账款科目 ${booked.toFixed(2)}`
  const found = await differencesByCustomer(reading)
  // Vouchers that name nobody may be any customer's.
  if (sum(found, ({ missing }) => missing) !== toCents(owed) - toCents(booked))
    return ['part', `${sums}；有凭证的摘要没有写明客户`]
  const [first] = found
  const names = found.map(({ name, missing }) => `${name} 差 ${toYuan(missing).toFixed(2)}`).join('、')
  return ['part', `${sums}；${names}`, { voucher: await proposed(reading, first!) }]
}

/** What a customer's bills and the books differ by was changed by hand on one side, or was paid after it had been a loss. */
async function proposed(
  reading: InCompany,
  { party, name, missing, day }: Difference,
): Promise<ProposedVoucher> {
  const vdate = await dayInBooks(reading, day || dayText())
  const amount = toYuan(Math.abs(missing))
  if (missing > 0) {
    const lost = await lossOf(reading, { id: party, name })
    const [summary, from] = lost > 0 ? (['收回坏账', LOSS] as const) : (['补记应收', SALES] as const)
    return { vdate, summary: `${summary} ${name}`, items: movedTo(RECEIVABLE, from, amount) }
  }
  // What the customer owes less was paid ahead, or not sold. Opening balances may hold an advance without a name.
  const advances = [...(await balancesByParty(reading, RECEIVED_AHEAD)).values()]
  const ofOthers = advances.filter((each) => foldedName(each.name) !== foldedName(name))
  const { end } = (await balancesOf(reading, thisMonth())).get(RECEIVED_AHEAD)!
  const from = sum(ofOthers, (each) => each.end) - end >= -missing ? RECEIVED_AHEAD : SALES
  return { vdate, summary: `冲减应收 ${name}`, items: movedTo(from, RECEIVABLE, amount) }
}
