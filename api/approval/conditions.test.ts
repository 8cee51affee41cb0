/*
 * Tables of cases pin down two things. Conditions must answer true, false or, where a value is
 * empty or can't be compared, undefined. Claims must get the right chain of nodes, payer, unpaid
 * rest and limit. The condition cases share one form and one filer, while the claim cases share
 * four people and the nodes drawn from them.
 */
import { expect, test } from 'vitest'
import { claimNodes, isOverLimit, claimFlow, unpaidRest } from './claims'
import type { Condition, FormField, Operator } from './model'
import { evalConds } from './conditions'
import { isPayout, nodeOf } from './flows'

const CHOICES = '公章/合同章/人事章'
/**
 * 额度 can be compared by size because its clear figures share one unit, 元; "5千" counts as unclear.
 * 时长 mixes 天 and 周, so "1周" > 3 stays undecided.
 */
const FIELDS: FormField[] = [
  { l: '金额', t: '金额' },
  { l: '事由', t: '单行文本' },
  { l: '印章', t: '多选', opt: CHOICES },
  { l: '类别', t: '下拉', opt: CHOICES },
  { l: '额度', t: '下拉', opt: '500元/1.2万元/2万/5千' },
  { l: '时长', t: '单选', opt: '3天/1周' },
  { l: '日期', t: '日期' },
  { l: '关联客户', t: '客户' },
  { l: '合同', t: '附件' },
]
const filer = { by: '李小满', dept: '后道车间', pos: '装订工' }

test.each<[string, string | undefined, Operator, string | number, boolean | undefined]>([
  ['金额', '3', '>', 3, false],
  ['金额', '3.5', '>', 3, true],
  ['金额', '3.0', '=', 3, true],
  ['金额', '3', '属于', '2、3.00', true],
  ['金额', '¥38,098', '>', 2000, true],
  ['金额', '一千', '>', 2000, undefined],
  ['金额', '5千', '>', 2000, undefined],
  ['金额', '3天以上', '>', 3, undefined],
  ['事由', '3天半', '>', 3, undefined],
  ['事由', '５ｗ', '>', 2000, undefined],
  ['额度', '1.2万元', '>', 2000, true],
  ['额度', '5千', '>', 2000, undefined],
  ['时长', '1周', '>', 3, undefined],
  ['金额', '—', '>', 0, undefined],
  ['金额', '—', '≠', 0, undefined],
  ['金额', '', '<', 1, undefined],
  ['金额', undefined, '=', 0, undefined],
  ['合同', '—', '=', '—', true],
  ['合同', '甲方.pdf', '≠', '—', true],
  ['合同', '甲方.pdf、附件.doc', '=', '附件.doc', true],
  ['事由', ' 出差 ', '=', '出差 ', true],
  ['事由', 'b', '>', 'a', undefined],
  ['事由', '纸张、油墨', '包含', '油墨', true],
  ['事由', '纸张、油墨', '=', '油墨', false],
  ['事由', '纸张、油墨', '属于', '油墨，版材', true],
  ['事由', '纸张', '不属于', '油墨/纸张', false],
  ['印章', '公章、合同章', '=', '公章', true],
  ['印章', '公章、合同章', '≠', '公章', false],
  ['印章', '合同章', '=', '公章', false],
  ['印章', '公章、合同章', '属于', '人事章、公章', true],
  ['印章', '合同章', '不属于', '人事章、公章', true],
  // The condition, or the document, goes by an option's former name.
  ['类别', '公章', '=', '法人章', undefined],
  ['类别', '法人章', '≠', '公章', undefined],
  ['类别', '公章', '≠', '公章', false],
  ['日期', '2026-03-05', '=', '2026-03-05', true],
  ['关联客户', '顺达纸业（张 13800000000）', '=', '顺达纸业', true],
  ['关联客户', '顺达纸业（集团）（张 138）', '=', '顺达纸业', false],
  ['发起人部门', undefined, '=', '后道车间', true],
  ['发起人职务', undefined, '包含', '装订', true],
])('%s: %s %s %s is %s', (field, value, op, val, holds) => {
  // An undefined value leaves the field out of `vals` altogether, unlike ''. The filer's
  // department and post are read from `filer` instead.
  const vals: Record<string, string> = value === undefined ? {} : { [field]: value }
  // `toBe` keeps undefined apart from false: only false may skip a node.
  expect(evalConds({ ...filer, vals, form: FIELDS }, [{ field, op, val }])).toBe(holds)
})

test('conditions are joined by their logic, and those without a field are ignored', () => {
  const doc = { ...filer, vals: { 天数: '2', 金额: '—' } }
  const conds: Condition[] = [
    { field: '发起人部门', op: '=', val: '后道车间' },
    { field: '天数', op: '>', val: 3 },
    { field: '金额', op: '>', val: 3 },
  ]
  // Alone, the three give true, false (2 > 3) and undefined (no amount). Each gets its own list so
  // that pairs can be joined.
  const [own, long, dear] = conds.map((each) => [each])
  expect([evalConds(doc, conds), evalConds(doc, conds, 'or')]).toEqual([false, true])
  expect(evalConds(doc, [...own!, ...dear!])).toBe(undefined)
  expect(evalConds(doc, [...long!, ...dear!], 'or')).toBe(undefined)
  // With its only condition dropped, even an "or" holds, as a list without conditions does.
  expect(evalConds(doc, [{ field: '', op: '=', val: 1 }], 'or')).toBe(true)
})

const [supervisor, director, accountant, boss] = ['主管', '厂长', '会计', '老板'].map((name, at) => ({
  id: at + 1,
  name,
}))
const drawn = claimNodes(supervisor!, director!, accountant!, boss!)
/**
 * Joining the names checks their order too. 老板 is the owner, who stands in where no fitting node
 * is found.
 */
const chain = (vals: Record<string, string>, nodes = drawn) =>
  claimFlow(vals, nodes, boss!)
    .map(({ name }) => name)
    .join(' ')

// Both limits are exclusive: 500 skips 厂长 and 501 doesn't. "—" is taken before 无票金额 and is no
// number, so the 900 is never read and the claim counts as the largest, as does one with only 总额.
test.each([
  [{ 报销金额: '500' }, '主管审核 会计审核 财务打款'],
  [{ 报销金额: '501' }, '主管审核 厂长审核 会计审核 财务打款'],
  [{ 报销金额: '10000' }, '主管审核 厂长审核 会计审核 财务打款'],
  [{ 报销金额: '10001' }, '主管审核 厂长审核 会计审核 总经理审批 财务打款'],
  [{ 报销金额: '300', 无票报销: '是' }, '主管审核 会计审核 总经理特批 财务打款'],
  [{ 报销金额: '—', 无票金额: '900', 无票报销: '是' }, '主管审核 厂长审核 会计审核 总经理特批 财务打款'],
  [{ 总额: '300' }, '主管审核 厂长审核 会计审核 总经理审批 财务打款'],
])('the chain of the claim %o', (vals, names) => {
  expect(chain(vals as Record<string, string>)).toBe(names)
})

// The added node goes in before the payout, not at the end.
test('a claim meets a node that was drawn into its flow, and without an invoice always the general manager', () => {
  const own = [nodeOf('内审', director!), nodeOf('出纳打款', accountant!)]
  expect(chain({ 报销金额: '80', 无票报销: '是' }, own)).toBe('内审 总经理特批 出纳打款')
})

// A 抄送 node doesn't stop the document, so it neither pays nor lends its person as payer; the owner
// pays.
test.each([
  [[nodeOf('老板审批', boss!)], '老板审批 财务打款 老板'],
  [[nodeOf('主管审核', supervisor!), nodeOf('会计审核', accountant!)], '主管审核 会计审核 财务打款 会计'],
  [
    [nodeOf('主管审核', supervisor!), nodeOf('财务付款', accountant!, { pays: true })],
    '主管审核 财务付款 会计',
  ],
  [[nodeOf('打款知会', accountant!, { kind: '抄送' })], '打款知会 财务打款 老板'],
])('a claim is paid, whatever its flow’s nodes are called', (nodes, names) => {
  const payer = claimFlow({ 报销金额: '80' }, nodes, boss!).findLast(isPayout)
  expect(`${chain({ 报销金额: '80' }, nodes)} ${payer?.users[0]?.name}`).toBe(names)
})

// An overpayment (4999 − 5000) and a document without an amount both leave 0, never a negative
// rest.
test.each([
  [{ 报销金额: '700' }, 70, 630],
  [{ 实发合计: '¥4,999' }, 1, 4998],
  [{ 实发合计: '¥4,999' }, 5000, 0],
  [{ 事由: '年会' }, 70, 0],
])('of %o, once ¥%i is paid, there is left ¥%i', (vals, amt, left) => {
  const payProof = { amt, date: '', way: '', serial: '', imgs: [], by: '' }
  const nodes = [nodeOf('财务打款', accountant!)]
  // The user has to stand at a payout node, or the rest would be 0 whatever was paid.
  expect(unpaidRest({ vals, nodes, payProof }, accountant!.id)).toBe(left)
})

// "constructor" is inherited by every plain object. It must get the default of 500, not the
// inherited function, against which 501 would never be above.
test('each kind of expense has its limit', () => {
  const above = (报销类型: string, 报销金额: string) => isOverLimit({ 报销类型, 报销金额 })
  expect([above('差旅费', '2000'), above('差旅费', '2001'), above('constructor', '501')]).toEqual([
    false,
    true,
    true,
  ])
})
