/*
 * Pins down the contract check, due dates, renewals, proposed numbers and funnel figures by
 * example. Each date rule gets its day as an argument, so the clock doesn't matter. The first two
 * tables share the texts below, so a word changed there shifts both.
 */
import { expect, test } from 'vitest'
import { checkContract } from './contract-check'
import { daysLeft, isDueSoon, proposedNumber, renewalOf } from './contract-rules'
import { funnelOf } from './crm-rules'

const WHOLE = '采购合同 甲\n方 乙方 产品 数量 1,200.00 元 付款 自2026年1月1日至2026年12月31日 验收 违约 仲裁'
/**
 * Removes the four risks that `WHOLE` alone raises, so that further advice can only come from an
 * added clause.
 */
const SAFE = ' 壹仟 保密 不可抗力 终止'

// A missing element costs 8 points, and the four risks together another 8: 100 - 8 - 8 = 84.
test.each([
  ['nothing', '', 0, 0, 4],
  ['every element and no risk', WHOLE + SAFE, 100, 12, 0],
  ['every element, four risks', WHOLE, 92, 12, 4],
  ['eleven elements, four risks', WHOLE.replace('仲裁', ''), 84, 11, 4],
  ['an amount in 万 is none', WHOLE.replace('1,200.00 元', '5万元') + SAFE, 92, 11, 0],
])('the check of %s', (_, text, score, passN, riskN) => {
  expect(checkContract(text)).toMatchObject({ score, passN, riskN })
})

// Only the first rate after 违约金 counts, and none beyond a full stop.
test.each([
  ['违约金为合同总额的 35%', '违约金比例 35%'],
  ['违约金 35.5%', '违约金比例 35.5%'],
  ['违约金 1000 %', '违约金比例 1000%'],
  ['违约金为 30%，再犯 50%', undefined],
  ['违约金另议。税率 35%', undefined],
  [`违约金${'字'.repeat(31)}35%`, undefined],
  ['定 金 20.5%', '定金比例 20.5%'],
  ['定金 25％', undefined],
  ['地址（\u3000 ）', '空白待填'],
  ['（见附件）', undefined],
  ['甲方可单方书面通知解除', '单方解除'],
  ['期满自动续期', '自动续约'],
])('the risk in "%s"', (clause, risk) => {
  const raised = checkContract(`${WHOLE}。${SAFE}。${clause}`).advice.map(({ t }) => t)
  expect(raised).toEqual(risk ? [expect.stringContaining(risk)] : [])
})

// Both ends count: 0 and 30 days left are due soon, -1 and 31 aren't.
test.each([
  ['2026-12-25', false],
  ['2026-12-26', true],
  ['2027-01-25', true],
  ['2027-01-26', false],
  ['长期', false],
])('on 26 December, a contract that ends on %s is due soon: %s', (to, due) => {
  expect(isDueSoon(daysLeft(to, '2026-12-26'))).toBe(due)
})

// 29 February has no match in 2029, so that term rolls over to 1 March. Without an end, today
// begins it.
test.each([
  ['2026-12-31', '2027-01-01', '2028-01-01'],
  ['2028-02-28', '2028-02-29', '2029-03-01'],
  ['', '2026-12-26', '2027-12-26'],
])('a term that ends on "%s" is renewed from %s to %s', (end, from, to) => {
  const renewal = renewalOf({ no: 'A-R', name: '供货（续签）', to: end }, '2026-12-26')
  expect(renewal).toEqual({ no: 'A-R-R', name: '供货（续签）', from, to, sign: '2026-12-26' })
})

test('a proposed number passes over those of other parties', () => {
  const all = [
    { party: 'C-001', no: 'XS-2026-001' },
    { party: 'C-002', no: 'XS-2026-002' },
  ]
  // Both customers draw on one XS series, where 001 and 002 are taken; the supplier's HT series is
  // still unused.
  const proposed = ['C-001', 'C-003', 'S001'].map((party) => proposedNumber(party, all, '2026-12-26'))
  expect(proposed).toEqual(['XS-2026-003', 'XS-2026-003', 'HT-2026-001'])
})

test('the funnel expects only what is open, and ranks namesakes apart', () => {
  const opp = (stage: 'need' | 'win' | 'lose', amount: number, owner_id = 1) => {
    return { stage, amount, owner_id, owner: '王伟', win_rate: { need: 30, win: 100, lose: 0 }[stage] }
  }
  // Two won of three closed make 67%, and 30% of the open 1000 makes 300.
  const all = funnelOf([opp('need', 1000), opp('win', 100), opp('win', 400, 2), opp('lose', 9000)])
  expect(all).toMatchObject({
    conversion: 67,
    weighted_amount: 300,
    rank: [{ amount: 400 }, { amount: 100 }],
  })
  expect(all.funnel.map(({ pct }) => pct)).toEqual([0, 100, 0, 0, 50])
  expect(funnelOf([])).toMatchObject({ conversion: 0, rank: [] })
})
