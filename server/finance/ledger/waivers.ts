/** What a seller takes off the price of their goods. */
import { MATERIAL, PAYABLE, TAX_PAYABLE } from '../../../api/finance/ledger/subjects'
import { sharedBy, sum, toYuan, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { dayText } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { isSame } from '../../base/twins'
import { reckonOrder } from '../../purchasing/hub/records'
import { noteInvoice, openDeliveries } from '../../warehouse/costs/invoiced'
import { bear } from './invoices/purchase-invoices'
import { balancesByParty } from './parties'
import type { VoucherLine } from './voucher-draft'

/**
 * A voucher by hand may lower the price of goods whose invoice is still to come. Only its author knows whether that will be lower, too.
 * Answers the deliveries that cost so much less then.
 */
export async function waivedBy(change: Acting, lines: readonly VoucherLine[]) {
  const cents = sum(lines, ({ code, credit = 0 }) => (code === MATERIAL ? credit : 0))
  const { who = '' } = lines.find(({ code, debit = 0 }) => code === PAYABLE && debit > 0) ?? {}
  const ids = cents && who ? (await balancesByParty(change, PAYABLE)).get(foldedName(who))?.ids : undefined
  const open = ids ? await openDeliveries(change) : []
  const goods = open.filter(({ vid, owed, at }) => ids!.includes(vid) && owed > 0 && at > dayText(-93))
  if (sum(goods, ({ owed }) => owed) <= cents) return undefined
  const question = `${who} 还有没开票的货。他们的发票会少开这 ${yuan(toYuan(cents))} 吗？`
  const asked = { id: `waived ${who}`, question, same: '会少开', other: '照原价开', again: true } as const
  if (!(await isSame(change, asked))) return undefined
  if (lines.some(({ code, credit }) => code === TAX_PAYABLE && credit))
    refuse('发票少开的，税额也会少开，现在不用转出：请把折让全部记入原材料')
  return { cents, goods }
}

export async function noteWaived(
  change: Acting,
  voucher: number,
  { goods, cents }: NonNullable<Awaited<ReturnType<typeof waivedBy>>>,
  head: { date: string; summary: string },
) {
  const shares = sharedBy(
    cents,
    goods.map(({ owed }) => owed),
  )
  for (const [at, { id, record }] of goods.entries()) {
    const less = shares[at]!
    const waived = { voucher, bought: less, cents: -less, more: -less, isOther: true, docs: [id] }
    await bear(change, voucher, await noteInvoice(change, waived), head)
    await reckonOrder(change, record)
  }
}
