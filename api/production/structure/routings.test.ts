/*
 * Pins down the rules for routings and their drafts with small worked tables. One group feeds
 * wages, product matching, output kinds, speeds and batch sizes straight to the rules. The other
 * turns typed text into inputs and a draft card into a step, then checks the finished steps for
 * the first fault. The card tests spread their changes over one shared draft that passes, so each
 * row shows the effect of just the fields it names.
 */
import { expect, test } from 'vitest'
import { inputLines, inputsOf, routingFault, type StepDraft, stepOfDraft } from './routing-drafts'
import {
  idealHours,
  makesFew,
  productsAnHour,
  routingsOf,
  stepOfOperation,
  stepOutKind,
  wageOf,
  workedWage,
} from './routing-rules'
import type { Routing, RoutingStep } from './routings'

// Standard hours are stated for 10,000 units: 125 units at 2 hours give 0.025, rounded to 0.03,
// and 0.03 × 30 pays 0.9. Zero standard hours pay nothing here.
test.each([
  ['计件', 0.02, 0, 10_000, 200],
  ['计件', 0.015, 0, 67, 1.01],
  // The hours are rounded before they are paid.
  ['计时', 30, 2, 125, 0.9],
  ['计时', 30, 2, 9411, 56.4],
  ['计时', 30, 0, 9411, 0],
] as const)('%s at %d with %d standard hours pays %d units with %d', (mode, rate, stdH, qty, wage) => {
  expect(wageOf({ mode, rate, stdH }, qty)).toBe(wage)
})

// The 1.5 hours count and the 100 units don't: 48 is 1.5 × 32.
test('hours worked at a step without a rate are paid the default one', () => {
  expect(workedWage({ mode: '计时', rate: 0, stdH: 0 }, 100, 1.5)).toBe(48)
})

// An exact name wins, then the name without its size. Variants are offered together only where no
// plain name exists, as for 裤, and a longer word such as T恤衫 is no match for T恤.
test.each([
  ['T恤 长袖 L', ['T恤 长袖']],
  ['T恤 长袖', ['T恤 长袖']],
  ['T恤 L', ['T恤']],
  ['裤 L', ['裤 短', '裤 长']],
  ['T恤衫 长袖', []],
  ['T恤600×500', ['T恤']],
  ['T恤（60.5cm×50cm）', ['T恤']],
])('%s is made by the routings %j', (prod, made) => {
  const routings = ['T恤 短袖', 'T恤 长袖', 'T恤', '裤 短', '裤 长'].map((name) => ({ prod: name }))
  expect(routingsOf(routings, prod).map((routing) => routing.prod)).toEqual(made)
})

// Both steps have id 1, so the id alone can't tell the routings apart. RT-1 has no 喷涂, and the
// lookup must not fall back to RT-2.
test('an operation belongs to the routing that was chosen for its work order, or to none', () => {
  const routings = [
    { code: 'RT-1', prod: '货架', steps: [{ id: 1, name: '裁切' }] },
    { code: 'RT-2', prod: '钢制货架', steps: [{ id: 1, name: '喷涂' }] },
  ] as Routing[]
  const found = (rt?: string) => stepOfOperation(routings, { prod: '钢制货架', rt }, { name: '喷涂' })
  expect([found('RT-1'), found()?.routing.code]).toEqual([undefined, 'RT-2'])
})

test('what a step produces follows from its output, unless it says so itself', () => {
  const outputs = [
    { outName: '' },
    { outName: '半成品·坯' },
    { outName: '福字（成品）' },
    { outName: '坯' },
    { outKind: 'semi' as const },
  ]
  expect(outputs.map(stepOutKind)).toEqual(['none', 'semi', 'finished', 'semi', 'semi'])
})

// Full-width commas and digits count like plain ones, and blank lines yield nothing. A line
// without commas still yields an input, with NaN as its quantity, so that it can be refused later.
test.each([
  ['半成品,坯,9800,副', { kind: '半成品', name: '坯', qty: 9800, unit: '副', basis: 'batch' }],
  ['原料，油墨，１.2，桶，每小时', { kind: '原料', qty: 1.2, basis: 'hour' }],
  ['OPP 包装袋, 10', { kind: '辅料', name: 'OPP 包装袋', qty: 10, unit: '件' }],
  ['别的,半成品·坯,,,H', { kind: '半成品', qty: 0, unit: '件', basis: 'hour' }],
  ['钢板 2 张', { qty: NaN }],
])('the input line %s', (line, input) => expect(inputsOf(`\n${line}\n `)).toMatchObject([input]))

/**
 * The empty outUnit makes stepOfDraft take the unit passed as its second argument.
 */
const draft: StepDraft = {
  name: '印刷',
  outKind: 'semi',
  outName: '坯',
  outQty: 9800,
  outUnit: '',
  ins: '原料,纸,12,卷,每小时',
  energyType: '',
  workMode: '人工+自动',
  speedUnit: '张/小时',
  mode: '计件',
}

// Kind none clears the output even though the draft names one, and an energy price of 0 takes the
// default for steam.
test.each<[Partial<StepDraft>, object]>([
  [{}, { yield: 100, outUnit: '副', maxWorkers: 1, energy: undefined, motor: undefined }],
  [{ outKind: 'none' }, { outName: '', outQty: 0, outUnit: '' }],
  [{ energyType: '蒸汽', energyRate: 5, energyPrice: 0 }, { energy: { price: 0.18, unit: 'kg/小时' } }],
  [
    { crew: 3, kw: 15 },
    { maxWorkers: 3, motor: { kw: 15, n: 1 } },
  ],
])('a card with %o', (typed, step) => expect(stepOfDraft({ ...draft, ...typed }, '副')).toMatchObject(step))

// The inputs go through text and back, so their codes can only be found again by name.
test('codes stay with the names that stay', () => {
  const step = stepOfDraft(draft, '副')
  const before = { ...step, id: 1, seq: 1, outSku: 'S-1', ins: [{ ...step.ins[0]!, sku: 'P-1' }] }
  const ins = `${inputLines(before.ins)}\n墨,1,桶`
  expect(stepOfDraft({ ...draft, ins }, '副', before)).toMatchObject({
    outSku: 'S-1',
    ins: [before.ins[0], { sku: '' }],
  })
  expect(stepOfDraft({ ...draft, outName: '别的坯' }, '副', before).outSku).toBe('')
})

// The first card is valid, so the fault must carry the number 2.
test.each<[Partial<StepDraft>, string]>([
  [{ name: '' }, '缺名称'],
  [{ outName: '' }, '产出半成品/成品，请填写产出名称'],
  [{ outQty: -1 }, '请填写产出数量'],
  [{ ins: '纸,十二,卷' }, '的耗材「纸」数量请填不小于 0 的数字'],
  [{ ins: '', energyType: '电', energyRate: 0 }, '请填写耗材清单或能耗（至少一项）'],
])('a second card with %o is refused', (typed, fault) => {
  const steps = [draft, { ...draft, ...typed }].map((each) => stepOfDraft(each, '副'))
  expect(routingFault({ prod: '春联', steps })).toBe(`第 2 道工序${fault}`)
})

test.each([
  // A speed, what it counts, and how long 600 of these take.
  [1200, '张/小时', 600, '副', 0.5],
  [1200, '张/小时', 0.06, '万张', 0.5],
  [0.12, '万件/小时', 600, '件', 0.5],
  // Nobody knows how many kilograms that is, so the standard hours hold.
  [1200, '件/小时', 600, 'kg', 0.06],
])('at %d %s, %d %s take %d hours', (speed, speedUnit, qty, unit, hours) => {
  expect(idealHours({ speed, speedUnit, stdH: 1 } as RoutingStep, qty, unit)).toBeCloseTo(hours)
})

// Boxes are converted first: 42 × 24 is 1,008 bottles, but 1 × 24 is only 24. Units that can't be
// compared raise no suspicion.
test.each([
  // Of a batch of 1,000 bottles, a step makes so much. Does it look like a slip?
  [1, '瓶', true],
  [1, '箱(24瓶)', true],
  [42, '箱(24瓶)', false],
  [980, '瓶', false],
  [1, 'kg', false],
  [0, '', false],
])('%d %s of 1000 瓶: %s', (outQty, outUnit, few) =>
  expect(makesFew({ routing: { unit: '瓶', base: 1000 }, step: { outQty, outUnit } })).toBe(few),
)

// Ten books take 160 sheets, so 3,200 sheets an hour serve 3,200 ÷ 16 = 200 books. Metres can't be
// turned into sheets, which gives 0.
test('a line uses as much in an hour as the product takes that it makes by then', () => {
  const routing = { unit: '本', base: 10 }
  const sheets = { routing, step: { outUnit: '张', outQty: 160 } }
  expect(productsAnHour(sheets, { speed: 3200, unit: '张/小时' })).toBe(200)
  expect(productsAnHour(sheets, { speed: 0.32, unit: '万张/小时' })).toBe(200)
  expect(productsAnHour(sheets, { speed: 3200, unit: '米/小时' })).toBe(0)
})
