/*
 * Runs the document screens in a browser against prepared replies, and checks both what the page
 * says and what it sends. The tests share one quote document, put into its starting state by the
 * real approval engine, with 陈国梁 as first approver, 岚峪 as second and 吴晓燕 as filer. Each test signs
 * in as one of them with enter(), registers replies with answer() and only then opens a screen,
 * because the screens load their data on opening. Where a test needs a different document, it
 * spreads the shared one into a copy, so the order of the tests does not matter.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { act, start } from '../../../../api/approval/documents/engine'
import { nodeOf } from '../../../../api/approval/flows'
import { show } from '../../../shell/routing/routing'
import { answer, enter, openPage, refusal } from '../../../testing/page'
import { screens } from '../screens'
import { bookingOf } from './payout'

const AT = '2026-01-05 08:30:00'
/**
 * A price of 60,000 over a cost of 36,000 leaves 24,000, the margin of 40.0% that the first test
 * looks for.
 */
const QUOTE = {
  no: 'Q-1',
  cus: '瑞丰',
  prod: '台历',
  cost: 36_000,
  sug: 50_000,
  real: 60_000,
  st: '待审批',
  by: '吴晓燕',
}

/**
 * The value 60000 exceeds the 50,000 in the condition of the second node, so that node takes part
 * and the route runs from 陈国梁 to 岚峪. Lowering the value to 50,000 or less would change the route
 * the first test expects.
 */
const doc = {
  hours: 1,
  ...start({
    no: 'Q-1',
    type: '报价审批',
    source: 'quote',
    st: '待审批',
    at: AT,
    startedAt: AT,
    limit: 24,
    noInv: false,

    by: '吴晓燕',
    byId: 5,
    dept: '',
    pos: '',
    cur: 0,
    step: 0,
    urgeReadCount: 0,
    rules: {},
    coords: {},
    files: {},
    attach: [],
    log: [],
    valsLog: [],
    urges: [],
    readers: [],
    ccs: [],
    viewers: [],
    vals: { 实际报价: '60000' },
    nodes: [
      nodeOf('一级审批', { id: 2, name: '陈国梁' }),
      nodeOf('二级审批', { id: 1, name: '岚峪' }, { conds: [{ field: '实际报价', op: '>', val: 50_000 }] }),
    ],
  }),
}
/**
 * Removes all whitespace, which is why the expected texts in the patterns below are written
 * without any spaces.
 */
const shown = () => document.querySelector('#content')!.textContent.replace(/\s+/g, '')

// What one test stores on the device, such as a reminder, would otherwise still be there in the
// next.
beforeEach(() => {
  localStorage.clear()
  openPage(screens)
})

test('the approver of a quote sees its row and its flow, and rejects there only with an opinion', async () => {
  enter({ user: 2 })
  const decision = { do: 'decide', seen: 0, ok: false, op: '太低' } as const
  // The reply to the rejection is computed by the engine from the same decision, so the page gets
  // a document in the state a real rejection leaves, history included.
  const rejected = act(doc, { id: 2, name: '陈国梁' }, decision, AT) as typeof doc
  const sent = answer({
    'GET /lists': {},
    'GET /approval/doc': doc,
    'GET /lists/window': { rows: [QUOTE], more: false },
    'POST /approval/decide': rejected,
  })
  await show('vFlowInfo', 'Q-1')
  expect(shown()).toMatch(/毛利率40\.0%.*实际报价大于50000时加签岚峪本单已触发.*当前审批人：陈国梁→岚峪/)

  // The first click comes without an opinion and must be met with a message. The second, after the
  // opinion is filled in, goes through.
  await page.getByText('✖ 驳回').click()
  await expect.element(page.getByText('驳回时请填写审批意见')).toBeVisible()
  await page.getByText('知道了').click()
  await page.getByLabelText('审批意见').fill('太低')
  await page.getByText('✖ 驳回').click()
  await expect.element(page.getByText('意见：太低')).toBeVisible()
  // Comparing the whole list of posts also proves that the first click sent nothing: a second
  // entry would fail here.
  expect(sent.filter(([key]) => key.startsWith('POST'))).toEqual([
    ['POST /approval/decide', { no: 'Q-1', step: 0, ok: false, op: '太低' }],
  ])
})

test('who may not read the quotes gets the values of the document, and no buttons before their turn', async () => {
  enter({ user: 1 })
  answer({ 'GET /approval/doc': doc })
  await show('vTodoDetail', 'Q-1')
  // User 1 is the second approver while the first node is still open. The page shows the price
  // from the document's own values, and the check after this one makes sure the button for
  // rejecting is absent.
  expect(shown()).toMatch(/实际报价¥60,000单据编号Q-1.*当前节点：一级审批（陈国梁）/)
  expect(shown()).not.toContain('驳回')
})

test('an approver changes a field, names the next people and mentions somebody in one decision', async () => {
  enter({ user: 2 })
  // The ids follow the positions: 岚峪 is 1, 陈国梁 2 and 李小满 3. The expected mentions and next people
  // below rely on that.
  const all = ['岚峪', '陈国梁', '李小满'].map((name, at) => ({
    id: at + 1,
    name,
    dept: '生产部',
    deptId: 1,
    pos: '',
  }))
  // with() returns a new array, so the shared document keeps its node without editable fields and
  // without the choice of next people.
  const nodes = doc.nodes.with(0, { ...doc.nodes[0]!, editable: ['实际报价'], pickNext: true })
  // The decision is refused on purpose, to see whether the page keeps what was typed.
  const sent = answer({
    'GET /approval/doc': { ...doc, nodes },
    'GET /approval/people': { all, next: [3] },
    'POST /approval/decide': refusal('稍后再试'),
  })
  await show('vDocDetail', 'Q-1')
  await page.getByLabelText('实际报价').fill('58000')
  await page.getByRole('checkbox', { name: '李小满' }).click()
  await page.getByLabelText('审批意见').fill('请复核')
  await page.getByText('@ 提醒某人').click()
  await page.getByRole('button', { name: '岚峪' }).click()
  await page.getByText('确定@').click()
  await page.getByText('知道了').click()
  await page.getByText('✅ 通过').click()
  await page.getByText('知道了').click()
  // Only 李小满 was ticked, yet next holds 1 as well: 岚峪 is already the approver of the second node.
  // The mention appears twice, as text at the end of the opinion and as an id in mentions.
  const decision = {
    no: 'Q-1',
    step: 0,
    ok: true,
    op: '请复核 @岚峪',
    mentions: [1],
    vals: { 实际报价: '58000' },
    next: [1, 3],
  }
  expect(sent).toContainEqual(['POST /approval/decide', decision])
  // After the refusal the input must still hold 58000; a panel built anew from the document would
  // show 60000 again.
  await expect.element(page.getByLabelText('实际报价')).toHaveValue('58000')
})

test('an approver who decides later finds the document among their reminders, once', async () => {
  enter({ user: 2 })
  answer({
    'GET /approval/doc': doc,
    'GET /approval/people': { all: [], next: [] },
    'GET /todo/board': refusal(''),
  })
  // Opens the page again with the reminders screen added, as the last step of this test goes
  // there.
  openPage({ ...screens, vTodo: () => import('../../../workbench/todos/todos') })
  // The second round picks another limit but must be told that the reminder exists. 3天内 counts
  // today as the first day, so it ends the day after tomorrow.
  for (const [limit, said] of [
    ['3天内', '已加入待办（后天）'],
    ['今天', '该审批已在待办中'],
  ]) {
    await show('vDocDetail', 'Q-1')
    await page.getByRole('button', { name: '加入待办' }).click()
    await page.getByRole('button', { name: limit! }).click()
    await expect.element(page.getByText(said!)).toBeVisible()
  }
  await show('vTodo')
  // One open item, still due the day after tomorrow, shows that the second attempt neither added a
  // reminder nor moved the first.
  expect(shown()).toMatch(/1项未完成.*报价审批·吴晓燕（Q-1）审批剩2天负责.*｜后天｜来自「审批Q-1」/)
})

// The same line of history is expected on all three screens, so a change in how one of them shows
// corrections fails under that screen's name.
test.each(['vDocDetail', 'vDocTrace', 'vTodoDetail'] as const)(
  '%s tells what an approver has changed',
  async (screen) => {
    enter({ user: 5 })
    const change = { field: '实际报价', from: '65000', to: '60000', by: '陈国梁', at: AT }
    answer({
      'GET /approval/doc': { ...doc, valsLog: [change] },
      'GET /approval/people': { all: [], next: [] },
    })
    await show(screen, 'Q-1')
    expect(shown()).toContain('陈国梁2026-01-0508:30修改「实际报价」：¥65,000→¥60,000')
  },
)

test('a document’s page shows what its template asks for', async () => {
  enter({ user: 5 })
  const rules = { titleField: '实际报价', showDur: true, showDept: 'bottom' as const }
  const entry = {
    kind: 'decision',
    node: '一级审批',
    user: '陈国梁',
    userId: 2,
    ok: true,
    op: '同意',
  } as const
  const log = [{ ...entry, at: AT, hours: 3.5 }]
  const people = { all: [], next: [] }
  answer({ 'GET /approval/doc': { ...doc, rules, log, dept: '销售部' }, 'GET /approval/people': people })
  await show('vDocDetail', 'Q-1')
  // The title carries ¥60,000 because titleField names that value, the department comes after it
  // because showDept is bottom, and the 3.5 hours appear because showDur is set.
  expect(shown()).toMatch(/^.*报价审批·¥60,000.*提交部门销售部.*08:30·耗时3.5h/)
})

test('a filer sends what their document says to a colleague, where its template allows that', async () => {
  enter({ user: 5 })
  const members = [{ id: 2, name: '陈国梁', pos: '' }]
  // No chats exist yet, so the colleague can only be picked from the members.
  const sent = answer({
    'GET /approval/doc': { ...doc, rules: { sendChat: true } },
    'GET /corp/chats': { me: 5, chats: [], members, stamp: '' },
    'POST /corp/msg': { id: 1, at: 0 },
  })
  await show('vDocTrace', 'Q-1')
  await page.getByText('发送到聊天').click()
  await page.getByRole('button', { name: '陈国梁' }).click()
  await expect.element(page.getByText('已发送到「陈国梁」')).toBeVisible()
  const content = '📄 报价审批 Q-1（待审批）\n实际报价：¥60,000'
  // The key of the message is not predictable here, so any text is accepted for it, while the
  // content must match exactly, line break included.
  expect(sent).toContainEqual(['POST /corp/msg', { ckey: expect.any(String), content }])
})

test('who has paid a document’s money reads whether the books have it', () => {
  expect(bookingOf({ type: '费用报销' })).toBe('')
  // Wages are booked when their payslips are paid. By hand, they would be there twice.
  expect(bookingOf({ type: '工资核算', source: 'salary' })).toMatch(/工资发放.*自动记账/)
  expect(bookingOf({ type: '押金退还' })).toContain('请财务新建会计凭证')
})
