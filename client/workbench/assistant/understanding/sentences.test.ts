/*
 * Pins down what the assistant makes of typed Chinese sentences. One group sends whole sentences
 * through `replyTo` and checks the reply that comes out of taught phrases, patterns, keywords and
 * the form, tried in that order. Another calls the readers of goods, quantities and work orders
 * directly with small stock lists, and a third compares the finished texts for the day's figures
 * and the rankings. The tables share only constants that no test changes, so the cases do not
 * depend on their order. The last test is about speed and looks at no result.
 */
import { expect, test } from 'vitest'
import type { DayFigures, Vocabulary } from '../../../../api/workbench/assistant'
import { expectSoonRead } from '../../../../test/large-texts'
import { commandKind, goodsAsked, goodsIn, reportIn, similarGoods } from './commands'
import { dayFiguresText, rankingText } from '../answers/figure-texts'
import { DESTINATIONS } from './keywords'
import { replyTo } from './resolve'

/**
 * With no terms and no taught phrases `byPhrase` finds nothing, so these replies come from the
 * patterns, the keywords, the form or the fallback.
 */
const UNTAUGHT: Vocabulary = { list: [], terms: {} }

// Many rows guard a number against its neighbours: 3号机做了500 is 500 and not 3, and 干了18小时做了300件 is
// 300. After 万 a lone digit counts thousands, so 1万2 is 12,000, while 2千3百50 adds up to 2350. A
// comma must part off three digits: 1,200 is 1200, but 1,5 gives no quantity and opens the plain
// report.
test.each([
  ['空调怎么接', { guide: 'ac' }],
  ['监控怎么装', { guide: 'cam' }],
  ['新买的灯', { guide: 'light' }],
  ['空调关了没有', { device: 'state' }],
  ['关一下会议室的灯', { device: 'switch' }],
  ['今天多少人上班', { opens: ['aiDashAns', 'att'] }],
  ['今天做了多少', { opens: ['aiDashAns', 'prod'] }],
  ['这个月做了多少', { opens: ['aiDashAns', 'month'] }],
  ['几个人请假', { opens: ['aiDashAns', 'leave'] }],
  ['哪些要补', { lookup: 'lowStock' }],
  ['今天有多少待审批', { lookup: 'claims' }],
  ['生产了123456789张', { say: expect.stringContaining('123456789 张'), opens: ['vReportQty', 123_456_789] }],
  ['生产了1,200个', { opens: ['vReportQty', 1200] }],
  ['生产了1,5吨', { opens: ['vReport'] }],
  ['今天做了1.5万张', { say: expect.stringContaining('1.5万 张'), opens: ['vReportQty', 15_000] }],
  ['做了1万2', { opens: ['vReportQty', 12_000] }],
  ['生产了2千3百50个', { opens: ['vReportQty', 2350] }],
  ['做了三百五十张', { opens: ['vReportQty', 350] }],
  ['3号机做了500', { opens: ['vReportQty', 500] }],
  ['完成冲压300', { opens: ['vReportQty', 300] }],
  ['完成冲压3号机300件', { opens: ['vReportQty', 300] }],
  ['折弯500件做完了', { opens: ['vReportQty', 500] }],
  ['焊接1千2百件完成', { opens: ['vReportQty', 1200] }],
  ['工单2201完成', { say: expect.stringContaining('没听懂') }],
  ['12月完成率98%', { say: expect.stringContaining('没听懂') }],
  ['不良5个', { opens: ['vReport'] }],
  ['昨天入库多少', { offers: ['打开出入库管理', ['vWInOut']] }],
  ['今天领了多少料', { offers: ['打开出入库管理', ['vWInOut']] }],
  ['粉还有多少', { opens: ['aiStockAns'] }],
  ['钢板还剩几张', { opens: ['aiStockAns'] }],
  ['年假还剩几天', { opens: ['vLeave'] }],
  ['还有多少单没做', { say: expect.stringContaining('没听懂') }],
  ['冲床坏了', { opens: ['vDevices'] }],
  ['我要请明天的假', { opens: ['vLeave'] }],
  ['今天该做什么', { opens: ['vTodo'] }],
  ['要盘点了', { opens: ['vWhCheck'] }],
  ['做了2千万个', { say: expect.stringContaining('没听懂') }],
  ['干了8小时', { say: expect.stringContaining('没听懂') }],
  ['干了18小时做了300件', { opens: ['vReportQty', 300] }],
  ['多少人请假', { opens: ['aiDashAns', 'leave'] }],
  ['帮我开发票', { opens: ['vInvoices'] }],
  ['昨天产量', { say: expect.stringContaining('今天和本月') }],
  ['三号机坏了', { opens: ['vDevices'] }],
  ['今天上什么班', { opens: ['vRosterHome'] }],
  ['谁还欠我们钱', { say: expect.stringContaining('账龄分析') }],
  ['我今天报工', { opens: ['vReport'] }],
  ['这个月利润多少', { opens: ['vFinReport', 'pl'] }],
  ['现金还有多少', { opens: ['vFinReport', 'cf'] }],
  ['这个月要交多少税', { opens: ['vFinReport', 'tb'] }],
  ['采购订单', { opens: ['vPurchase'] }],
  ['客户的合同', { opens: ['openCustomers'] }],
  ['mes', { say: expect.stringContaining('没听懂') }],
])('a manager says %s', (text, reply) => {
  // Only the fields a row names are compared, but an array in it must match in length too, so
  // `['vReport']` fails if a quantity comes along.
  expect(replyTo(text, 'manager', UNTAUGHT)).toMatchObject(reply)
})

// Patterns run before keywords, and among keywords the longest hit wins. A new pattern or a longer
// keyword can therefore capture a word of another row; saying each keyword alone brings that to
// light.
test('no pattern and no other row takes a keyword away, and a row refuses the roles that it does not name', () => {
  for (const { keywords, screen, title, roles } of DESTINATIONS)
    for (const word of keywords)
      for (const role of ['admin', 'manager', 'staff'] as const) {
        // `hasOwnRole` stays false here, so the role in the loop is the one that the row's `roles`
        // are checked against.
        const { opens, say } = replyTo(word, role, UNTAUGHT)
        // The word is passed as the message, as a failure inside three loops would not tell which
        // keyword it was.
        if (!roles || roles.includes(role)) expect(opens, word).toEqual(screen)
        else expect([opens, say]).toEqual([undefined, expect.stringContaining(`没有「${title}」的权限`)])
      }
})

// All sentences are said by a member of staff, the one role for which `replyTo` puts an action's
// refusal in the place of its reply.
test('taught phrases come before the patterns, keep their rights, and an ignored one silences only itself', () => {
  // 领纸 stands both among the terms and in the list, with different intents. The term wins, so 去领纸
  // opens `pick` and not `out`.
  const taught: Vocabulary = {
    terms: { 领纸: 'pick' },
    list: [
      { q: '库存', intent: 'none' },
      { q: '还剩啥？', intent: 'stock' },
      { q: '谁厉害', intent: 'agg_worker' },
      { q: '领纸', intent: 'out' },
    ],
  }
  const reply = (text: string) => replyTo(text, 'staff', taught)
  // Spaces and punctuation are stripped from the sentence and from the taught phrase alike, so
  // 还剩，啥 still contains 还剩啥？.
  expect(reply('仓库 还剩，啥').opens).toEqual(['aiStockAns'])
  expect(reply('去领纸').opens).toEqual(['vFieldOps', 'pick'])
  // `toEqual` also proves that nothing but the refusal is left: no screen may be opened along with
  // it.
  expect(reply('谁厉害')).toEqual({ say: '排名数据需管理层权限。' })
  expect(reply('库存。')).toEqual({ say: '这句我先跳过，你直接说要做的事。' })
  // An ignored phrase must equal the whole sentence. This one is longer, so the search goes on and
  // a later step answers it with the stock.
  expect(reply('库存还有多少').opens).toEqual(['aiStockAns'])
})

/**
 * Chosen to be confusing: two goods share a name and differ in their spec, one name is contained
 * in another (卡纸 in 白卡纸 300g), and digits stand in names and specs where they could pass for a
 * quantity.
 */
const STOCK = [
  { sku: 'P1', name: '铜版纸', spec: '157g' },
  { sku: 'P2', name: '铜版纸', spec: '250g 787×1092' },
  { sku: 'K1', name: '白卡纸 300g', spec: '' },
  { sku: 'K0', name: '卡纸', spec: '' },
  { sku: 'S1', name: '螺丝(镀锌)', spec: 'M4' },
  { sku: 'G1', name: '胶水', spec: '25kg/桶' },
  { sku: 'Y1', name: '45 号圆钢', spec: '' },
  { sku: 'B1', name: 'M8×30螺栓', spec: '' },
]

// A number that belongs to the name or spec is not the quantity: 领铜版纸 250g yields `P2` with 0, and
// adding 5卷 makes it 5. The spec of 胶水 is 25kg/桶, yet 领胶水25kg means 25 kg, while 25kg 2桶 means 2
// barrels. 零 stops the short form after 万, so 1万零5百 is 10,500. A malformed 2,5 becomes `NaN`,
// which keeps it apart from the 0 of no quantity.
test.each([
  ['领5卷铜版纸', { mat_name: '铜版纸', sku: undefined, qty: 5, unit: '卷' }],
  ['领铜版纸5卷', { qty: 5, unit: '卷' }],
  ['领铜版纸 5', { qty: 5, unit: '' }],
  ['领5张白卡纸', { mat_name: '白卡纸 300g', sku: 'K1', qty: 5 }],
  ['领30个螺丝', { sku: 'S1', qty: 30 }],
  ['领铜版纸1.2万张', { qty: 12_000, unit: '张' }],
  ['铜版纸入库1万2千张', { qty: 12_000, unit: '张' }],
  ['铜版纸入库1万零5百', { qty: 10_500 }],
  ['领铜版纸两千张', { qty: 2000, unit: '张' }],
  ['领铜版纸 250g 5卷', { sku: 'P2', qty: 5, unit: '卷' }],
  ['领铜版纸 787×1092 2.5', { sku: 'P2', qty: 2.5 }],
  ['领铜版纸 250g', { qty: 0 }],
  ['领铜版纸2,5卷', { qty: NaN }],
  ['白卡纸300g到货1,200张', { mat_name: '白卡纸 300g', sku: 'K1', qty: 1200, unit: '张' }],
  ['领螺丝(镀锌) M4 200', { qty: 200 }],
  ['领胶水 25kg 2桶', { qty: 2, unit: '桶' }],
  ['领胶水25kg', { qty: 25, unit: 'kg' }],
  ['领5根圆钢', { mat_name: '45 号圆钢', sku: 'Y1', qty: 5, unit: '根' }],
  ['领200个螺栓', { sku: 'B1', qty: 200, unit: '个' }],
])('the goods in %s', (text, goods) => {
  expect(goodsIn(text, STOCK)).toMatchObject(goods)
})

// The order number is found before or after the quantity, with or without its hyphen, and comes
// out as WO-2201. Its digits, the 3 of 3号机 and the 2 of 2人 must not end up in `qty`.
test.each([
  ['wo 2201做了8000', { wo: 'WO-2201', qty: 8000 }],
  ['做了300件 WO2201', { wo: 'WO-2201', qty: 300, unit: '件' }],
  ['WO2201做了300个', { wo: 'WO-2201', qty: 300 }],
  ['WO-2201做了2千张', { wo: 'WO-2201', qty: 2000, unit: '张' }],
  ['WO-2201 3号机做了1万2', { wo: 'WO-2201', qty: 12_000 }],
  ['2人 WO-2201做了500', { wo: 'WO-2201', qty: 500 }],
  ['WO-2201完成', { wo: 'WO-2201', qty: 0 }],
  ['做了300', undefined],
])('the report in %s', (text, report) => {
  // 做了300 is still a report by its kind, but without an order number `reportIn` has nothing to
  // book it on and returns `undefined`.
  expect([commandKind(text), reportIn(text)]).toEqual(['report', report])
})

// With two kinds of flour in stock `goodsIn` must not pick one: it gives `undefined`, and
// `similarGoods` supplies the names to choose from. 砂糖 fits one item only and is taken at once.
test('goods are also found by the last word of their names, and of several the user chooses', () => {
  const stock = ['高筋面粉', '低筋面粉', '白砂糖', '切削液'].map((name) => ({ sku: name, name, spec: '' }))
  expect(similarGoods('领20袋面粉', stock)).toEqual(['高筋面粉', '低筋面粉'])
  expect(goodsIn('领20袋面粉', stock)).toBeUndefined()
  expect(goodsIn('领20袋砂糖', stock)).toMatchObject({ mat_name: '白砂糖', qty: 20, unit: '袋' })
  expect(goodsIn('领20袋低筋面粉', stock)).toMatchObject({ mat_name: '低筋面粉', qty: 20 })
  // One character is enough where nothing else is said.
  expect(similarGoods('领20公斤粉', stock)).toEqual(['高筋面粉', '低筋面粉'])
  expect(similarGoods('粉还有多少', stock)).toEqual(['高筋面粉', '低筋面粉'])
  expect(goodsIn('领1千2百斤糖', stock)).toMatchObject({ mat_name: '白砂糖', qty: 1200, unit: '斤' })
  // A number with its unit names no goods, so 公斤 must not be matched against the stock.
  expect(similarGoods('领20公斤', stock)).toEqual([])
})

// When a sentence names another day, `replyTo` swaps the day's figures for a text without `opens`,
// hence the `undefined`. 今天比昨天 names today as well and keeps its figures.
test.each([
  ['昨天产量多少', undefined],
  ['产量昨天多少', undefined],
  ['周一谁请假', undefined],
  ['明天多少人上班', undefined],
  ['今天比昨天多做了多少', 'aiDashAns'],
  ['上个月哪个工序最多', undefined],
])('%s is not answered with the figures of another day', (text, operation) => {
  expect(replyTo(text, 'admin', UNTAUGHT).opens?.[0]).toBe(operation)
})

// 白卡纸 must not bring in 卡纸, although that name is part of what was said. 铜版纸 alone means both
// weights, and 157g in front narrows it to one. A finished product behind 成品· is found by its bare
// name too.
test('a question names goods by their whole name, or by what people call them', () => {
  const stock = ['157g铜版纸', '250g铜版纸', '卡纸', '白卡纸 300g', '支架', '成品·支架'].map((name) => ({
    sku: name,
    name,
    spec: '',
    qty: 1,
    unit: '张',
  }))
  const asked = (text: string) => goodsAsked(text, stock).map(({ name }) => name)
  expect(asked('白卡纸还剩多少')).toEqual(['白卡纸 300g'])
  expect(asked('铜版纸还有多少')).toEqual(['157g铜版纸', '250g铜版纸'])
  expect(asked('157g铜版纸还有多少')).toEqual(['157g铜版纸'])
  expect(asked('支架还有多少')).toEqual(['支架', '成品·支架'])
  expect(asked('库存还有多少')).toEqual([])
})

test('the day and the rankings in sentences', () => {
  const pieces = (qty: number) => [{ qty, unit: '件' }]
  const milk = { qty: 50, unit: 'kg' }
  // 900 good and 100 bad pieces make the rate of 90, which lies below the 95% under which the text
  // adds its advice.
  const today = { cnt: 3, good: pieces(900), bad: pieces(100), rate: 90, people: 2, pending: 1 }
  const figures: DayFigures = {
    scope: 'dept',
    dept: '印刷车间',
    att: { came: 2, total: 3, late: 1, due: 3 },
    prod: {
      ...today,
      prevGood: pieces(1200),
      monthGood: pieces(2100),
      monthBad: pieces(100),
      monthRate: 95.5,
    },
    stock: { cnt: 4, low: 0 },
    appr: { pending: 2 },
  }
  // The derived numbers: 2 of 3 people present are 67%, and 900 pieces after 1,200 are 300 fewer,
  // or 25%. A `low` of 0 is put into words as 无缺料.
  expect(dayFiguresText('all', figures).split('\n')).toEqual([
    '👥 出勤· 印刷车间：打卡 2 人（在册 3 人，出勤率 67%），迟到 1 人',
    '　　⚠ 出勤率偏低，建议问一下缺勤原因',
    '🏭 产量· 印刷车间：报工 3 笔，完成 900 件，不良 100 件（良品率 90%），2 人参与',
    '　　比昨天少 300 件（-25%）',
    '　　⚠ 良品率低于 95%，建议查一下不良原因',
    '　　1 笔报工待确认',
    '📊 库存：4 个品类，无缺料',
    '📝 审批：2 单待审批',
  ])
  // Before the shift and on a day off, nobody is missed.
  expect(dayFiguresText('att', { ...figures, att: { came: 0, total: 3, late: 0, due: 0 } })).not.toContain(
    '偏低',
  )
  // In the scope `mine` the text is about one person, so it tells how late they came instead of an
  // attendance rate.
  const own = { came: 1, total: 1, late: 0, absent: true, lateMin: 120, firstIn: '10:00' }
  expect(dayFiguresText('att', { ...figures, scope: 'mine', att: own })).toMatch('晚到 120 分钟，按旷工计')
  expect(dayFiguresText('month', figures)).toContain('本月良品率 95.5%')
  // Each unit is compared with its own yesterday: 900 after 800 pieces is 100 more, 12.5% rounded
  // to 13, and 50 after 100 kg is half.
  const dairy = { ...today, good: [...pieces(900), milk], prevGood: [...pieces(800), { ...milk, qty: 100 }] }
  expect(dayFiguresText('prod', { ...figures, prod: { ...figures.prod!, ...dairy } })).toMatch(
    /完成 900 件、50 kg，.*\n　　比昨天多 100 件（\+13%），少 50 kg（-50%）/,
  )
  const rows = [
    { k: '甲', good: pieces(3000), bad: [] },
    { k: '乙', good: pieces(1000), bad: pieces(2) },
  ]
  // The lead is the first less the second, 3,000 − 1,000. 甲 has no bad pieces, so no bracket
  // follows the name.
  expect(rankingText('worker', rows)).toBe(
    '🏆 今天产量排名\n  🥇 甲：3,000 件\n  🥈 乙：1,000 件（不良 2）\n　　甲 领先第二 2000 件',
  )
  // Once a row counts in kilograms there is no common measure for a lead, and the line is left
  // out.
  expect(rankingText('worker', [...rows, { k: '丙', good: [milk], bad: [] }])).not.toContain('领先')
})

test('whatever somebody says, it is soon understood', () =>
  expectSoonRead((text) => {
    // The readers get the last 500 characters at most, so the time is measured for an input of
    // bounded length.
    const said = text.slice(-500)
    replyTo(said, 'admin', UNTAUGHT)
    // With an order number in front `reportIn` does not give up for want of one and has to work
    // through the rest of the text.
    reportIn(`WO-123${said}`)
    goodsIn(said, [{ sku: '', name: '157g铜版纸（大度）', spec: '' }])
  }))
