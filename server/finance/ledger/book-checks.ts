/** Whether the books are begun, kept and balanced. */
import { type Finding, judged } from '../../../api/finance/ledger/health'
import { SUBJECTS } from '../../../api/finance/ledger/subjects'
import { thisMonth } from '../../../api/times'
import type { Check } from '../../base/subsystem'
import { alikeVouchers } from './alike'
import { balancesOf, onNormalSide } from './balances'
import { openingsOf } from './openings'
import { reportOf } from './reports'

export const bookChecks: Check = async (reading) => {
  const period = thisMonth()
  const balances = await balancesOf(reading, period)
  const { list, balanced, diff } = await openingsOf(reading)
  const report = await reportOf(reading, period, balances)
  const pairs = await alikeVouchers(reading)
  const all = [...balances]
  const isMoved = all.some(([, { debit, credit }]) => debit || credit)
  const unused: Finding | false = !isMoved && all.every(([, { open }]) => !open) && ['na', '还没有账务数据']
  // Whoever has paid in the capital by a voucher has founded the company with these books.
  const isNew = balances.get('4001')!.end < 0
  // Cash and goods can't be less than none. Other accounts may well stand on their other side.
  const reversed = all
    .filter(([code, { end }]) => /^1[04]/.test(code) && onNormalSide(code, end) < 0)
    .map(([code]) => SUBJECTS.get(code)!.name)
  return {
    期初余额: judged(
      `已录 ${list.length} 个科目，借贷平衡；以后每月、每年自动结转`,
      !list.length && isNew && ['na', '账从股东投入开始，没有期初余额'],
      !list.length && ['missing', '还没有导入期初余额'],
      !balanced && ['part', `期初借贷不平，差 ${diff.toFixed(2)} 元`],
    ),
    本期凭证: isMoved ? ['ok', `${period} 已有凭证`] : ['missing', `${period} 还没有凭证`],
    资产负债表平衡: judged(
      '资产等于负债加所有者权益',
      !report.balanced && ['missing', `差额 ${report.diff.toFixed(2)} 元，请核对期初余额和手工录入的金额`],
      unused,
    ),
    现金核对: judged(
      '现金流量与货币资金的变动一致',
      !report.cash_match && ['missing', '现金流量与货币资金的变动不一致，请核对手工录入的金额'],
      unused,
    ),
    资金与存货余额: judged(
      '没有负数余额',
      reversed.length && ['part', `${reversed.join('、')}余额为负，可能缺少期初或入库凭证`],
      unused,
    ),
    重复登记: pairs.length ? ['part', `${pairs.length} 笔可能重复登记，请核对`] : undefined,
  }
}
