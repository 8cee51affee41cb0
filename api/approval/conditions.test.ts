import { expect, test } from 'vitest'
import { claimNodes, needTopApproval, reimbNodes } from './claims'
import { cmpVal, type Condition, evalConds, type Operator } from './conditions'
import { nodeOf } from './flows'

test.each<[string | undefined, Operator, string | number, boolean]>([
  ['3', '>', 3, false],
  ['3.5', '>', 3, true],
  ['3.0', '=', 3, true],
  ['2,500', '>', 2000, false],
  ['—', '>', 0, false],
  ['—', '≠', 0, true],
  ['—', '=', '—', true],
  ['', '<', 1, true],
  [undefined, '=', 0, false],
  [undefined, '≠', 0, true],
  [' 0x10 ', '=', 16, true],
  ['b', '>', 'a', false],
  ['纸张、油墨', '包含', '油墨', true],
  ['纸张、油墨', '属于', '油墨，版材', true],
  ['纸张', '不属于', '油墨/纸张', false],
])('%s %s %s is %s', (actual, op, target, holds) => {
  expect(cmpVal(actual, op, target)).toBe(holds)
})

test('conditions are joined by their logic, and those without a field are ignored', () => {
  const doc = { by: '李小满', dept: '后道车间', pos: '装订工', vals: { 天数: '2' } }
  const conds: Condition[] = [
    { field: '发起人部门', op: '=', val: '后道车间' },
    { field: '天数', op: '>', val: 3 },
  ]
  expect([evalConds(doc, conds), evalConds(doc, conds, 'or')]).toEqual([false, true])
  expect(evalConds(doc, [{ field: '', op: '=', val: 1 }], 'or')).toBe(true)
})

const [supervisor, director, accountant, boss] = ['主管', '厂长', '会计', '老板'].map((name, at) => ({
  id: at + 1,
  name,
}))
const drawn = claimNodes(supervisor!, director!, accountant!, boss!)
const chain = (vals: Record<string, string>, nodes = drawn) =>
  reimbNodes(vals, nodes, boss!)
    .map(({ name }) => name)
    .join(' ')

test.each([
  [{ 报销金额: '500' }, '主管审核 会计审核 财务打款'],
  [{ 报销金额: '501' }, '主管审核 厂长审核 会计审核 财务打款'],
  [{ 报销金额: '10000' }, '主管审核 厂长审核 会计审核 财务打款'],
  [{ 报销金额: '10001' }, '主管审核 厂长审核 会计审核 总经理审批 财务打款'],
  [{ 报销金额: '300', 无票报销: '是' }, '主管审核 会计审核 总经理特批 财务打款'],
  [{ 报销金额: '—', 无票金额: '900', 无票报销: '是' }, '主管审核 会计审核 总经理特批 财务打款'],
])('the chain of the claim %o', (vals, names) => {
  expect(chain(vals as Record<string, string>)).toBe(names)
})

test('a claim meets a node that was drawn into its flow, and without an invoice always the general manager', () => {
  const own = [nodeOf('内审', director!), nodeOf('出纳打款', accountant!)]
  expect(chain({ 报销金额: '80', 无票报销: '是' }, own)).toBe('内审 总经理特批 出纳打款')
})

test('each kind of expense has its limit', () => {
  const above = (报销类型: string, 报销金额: string) => needTopApproval({ 报销类型, 报销金额 })
  expect([above('差旅费', '2000'), above('差旅费', '2001'), above('constructor', '501')]).toEqual([
    false,
    true,
    true,
  ])
})
