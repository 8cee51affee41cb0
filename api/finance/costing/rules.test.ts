/*
 * Checks the costing rules against figures that can be worked out by hand. Most cost tests spread
 * their changes over one shared `job` and `config`, run `costOf`, and pass the result to
 * `totalsOf` or `sharedOverhead`. The later tests cover the conversions and checkpoints of
 * segments, then the path of pasted bills through `billLinesOf`, `byProduct` and `twoCodesIn`.
 * Changing a shared fixture or the first two steps of the general template moves many expected
 * figures at once.
 */
import { expect, test } from 'vitest'
import { billLinesOf, byProduct, twoCodesIn } from './bill-rules'
import { adviceOf, type CostConfig } from './choices'
import { costOf, type Job, sharedOverhead, totalsOf } from './cost-rules'
import { hoursFor, metersIn, piecesOf, ratingOf, segmentsOf } from './segment-rules'
import { FIRST_LINE, COST_TEMPLATES, stepsOf } from './templates'

/**
 * The overrides must follow the advice they replace. Without loss the hours are those of the bare
 * speeds, and at a price of 1 the energy cost equals the kWh.
 */
const config: CostConfig = {
  industry: 'general',
  ...adviceOf('general'),
  loss_single: 0,
  wip_method: 'none',
  energy_price: 1,
  wizard_done: true,
}
/** 1,000 pieces take 1 h of one person at ¥26 and 5 kW, then 2 h of two at ¥30 and 15 kW. */
const job: Job = {
  qty: 1000,
  done: 0,
  unit: '件',
  finished: false,
  mats: [{ name: '纸', qty: 10, amount: 819 }],
  booked: [],
  steps: stepsOf(COST_TEMPLATES.general.slice(0, 2), FIRST_LINE, 'pcs'),
  reports: [],
}
/**
 * `line_qty` differs from `good_qty`, and one person from the two planned, so that a mix-up of
 * either pair would show in the result.
 */
const report = {
  seg_no: 2,
  good_qty: 900,
  bad_qty: 100,
  run_hours: 3,
  man_count: 1,
  meters: 0,
  qc_status: '部分合格',
  line_qty: 800,
  by: 1,
  at: '',
} as const

// The first row is 26 + 2 × 2 × 30 = 146 for labour and 5 + 2 × 15 = 35 for energy; with 819 of
// material that is 1,000 for 1,000 pieces. Equivalent units count (1000 + 200) / 2 = 600 pieces of
// work, so both costs fall to 60% but the unit cost stays. Booked hours on the line take the
// step's people and wage, 4 × 2 × 30, not the booked 45. With the report, 800 pieces bear 978.8.
test.each<[string, Partial<Job>, Partial<CostConfig>, labor: number, energy: number, unit: number]>([
  ['estimated by the speeds', {}, {}, 146, 35, 1],
  ['one loss rate', {}, { loss_single: 10 }, 160.6, 38.5, 1.0181],
  [
    'three loss rates',
    {},
    { loss_mode: 'multi', loss_start: 5, loss_process: 3, loss_running: 2 },
    160.6,
    38.5,
    1.0181,
  ],
  ['dearer power', {}, { energy_price: 2 }, 146, 70, 1.035],
  ['equivalent units', { done: 200 }, { wip_method: 'equivalent' }, 87.6, 21, 1],
  [
    'booked hours, on and off the line',
    {
      booked: [
        { name: '加工', hours: 4, wage: 45 },
        { name: '贴标', hours: 2, wage: 45 },
      ],
    },
    {},
    356,
    65,
    1.24,
  ],
  ['a report, whose passed pieces bear the cost', { reports: [report] }, {}, 110.8, 49, 1.2235],
])('a work order costs: %s', (_, changed, settings, labor, energy, unit) => {
  const cost = costOf({ ...job, ...changed }, { ...config, ...settings })
  expect([cost.labor_cost, cost.energy_cost, totalsOf(cost, 0).unit_cost]).toEqual([labor, energy, unit])
})

test('only the step method carries a segment’s cost into the next', () => {
  // The first segment holds 819 + 26 + 5 = 850 and the second 120 + 30 = 150 of its own.
  const totals = (cost_method: CostConfig['cost_method']) =>
    costOf(job, { ...config, cost_method }).segs.map(({ total }) => total)
  expect([totals('batch'), totals('batch_step')]).toEqual([
    [850, 150],
    [850, 1000],
  ])
})

test.each([
  ['output', [33.33, 33.34, 33.33]],
  ['machine_hours', [75, 25, 0]],
  ['hours', [83.33, 16.67, 0]],
  ['labor', [50, 50, 0]],
] as const)('overhead is shared to the cent by %s', (base, shares) => {
  // The hand work has the same labour cost, 146, but one hour against 3 machine hours and 5
  // working hours, so each base gives another split. The third job has output only.
  const byHand = { ...job, steps: [], booked: [{ name: '贴标', hours: 1, wage: 146 }] }
  const costs = [job, byHand, { ...job, steps: [] }].map((each) => costOf(each, config))
  expect(sharedOverhead(100, costs, base)).toEqual(shares)
})

test('a ton of milk and a thousand cups share the overhead by their labour, and 万件 by their pieces', () => {
  const sharesOf = (...changed: Partial<Job>[]) => {
    const costs = changed.map((each) => costOf({ ...job, ...each }, config))
    return sharedOverhead(100, costs, 'output')
  }
  const paid = (wage: number) => ({ steps: [], booked: [{ name: '灌装', hours: 1, wage }] })
  // Tons and cups can't be compared, so labour of 50 and 150 decides. In the next case 0.3 万件 is
  // 3,000 pieces against 1,000.
  expect(sharesOf({ ...paid(50), unit: '吨', qty: 1 }, { ...paid(150), unit: '杯' })).toEqual([25, 75])
  expect(sharesOf({ ...paid(50), unit: '万件', qty: 0.3 }, { ...paid(150), unit: '件' })).toEqual([75, 25])
})

test('work that was paid by the hour bears overhead by its hours', () => {
  const paid = { ...job, steps: [], booked: [] }
  const assembled = { name: '组装', amount: 560 }
  const jobs = [
    { ...paid, paid: [{ ...assembled, hours: 16 }] },
    { ...paid, paid: [assembled] },
  ]
  const costs = jobs.map((each) => costOf(each, config))
  // Both earned 560, but the second reported no hours and so has no weight.
  expect(sharedOverhead(100, costs, 'hours')).toEqual([100, 0])
})

test('a web segment turns hours into metres and pieces, and back', () => {
  const web = ratingOf(segmentsOf(stepsOf(COST_TEMPLATES.print, FIRST_LINE, 'm'))[1]!.steps)
  expect(web).toEqual({ kW: 69, men: 6, spd: 90, isWeb: true, mpp: 0.338 })
  // 90 m a minute for 2.5 h is 13,500 m; divided by 0.338 that is 39,940 whole pieces, the rest
  // being dropped.
  expect([metersIn(web, 2.5), piecesOf(web, 13_500, '本'), hoursFor(web, 1000)]).toEqual([
    13_500, 39_940, 0.19,
  ])
  expect(piecesOf({ mpp: 0.27 }, 8100, '件')).toBe(30_000)
  expect(piecesOf({ mpp: 2700 }, 8100.2, '万本')).toBe(3)
})

test('a segment that lost its reporting step is reported at its last one', () => {
  const steps = stepsOf(COST_TEMPLATES.print, FIRST_LINE, 'm').filter(({ name }) => name !== '烘干定型')
  // The place is counted among the steps that remain, not within the segment.
  expect(segmentsOf(steps)[1]).toMatchObject({ checkpoint_name: '烫金', checkpoint_seq: 5 })
})

test('pasted bills part at tabs and commas only, and numbered products come first', () => {
  const lines = billLinesOf('B1, 画册 ,M1,1.5\r\n \n10\t\tM2\t2\t3\tx\nA|盒｜M3|1\n9,,M4,1\n09,,M4,1')
  expect(lines[0]!.bill).toEqual({
    product_code: 'B1',
    product_name: '画册',
    sku: 'M1',
    mat_name: 'M1',
    qty: 1.5,
    loss_pct: 0,
  })
  // A percentage as quantity becomes a share, 0.03, while the loss stays in per cent.
  expect(billLinesOf('B2\t瓶\t色母\t3%\t5%')[0]!.bill).toMatchObject({ qty: 0.03, loss_pct: 5 })
  const merged = billLinesOf('编码\t名称\t物料\t用量\nB3\t相框\t木条\t2\n\t\t玻璃\tx')
  expect(merged.map(({ typed, bill }) => [typed, bill?.product_code])).toEqual([
    ['B3\t相框\t木条\t2', 'B3'],
    ['B3\t相框\t玻璃\tx', 'B3'],
  ])
  // Plain numbers compare by value, so 9 precedes 10. The leading zero keeps 09 out of them, and
  // it stays in the order of first lines.
  expect(byProduct(lines.flatMap(({ bill }) => bill ?? [])).map(([code]) => code)).toEqual([
    '9',
    '10',
    'B1',
    'A',
    '09',
  ])
})

test('a product that is used under another code than that of its bill is named', () => {
  const line = (product_code: string, product_name: string, sku: string, mat_name: string) => {
    return { product_code, product_name, sku, mat_name, qty: 1, loss_pct: 0 }
  }
  const bills = [
    line('MB', '主板', 'P-01', '芯片'),
    line('TV', '电视', 'P-02', '主板'),
    line('TV', '电视', 'P-01', '芯片'),
  ]
  // 芯片 is also used twice, but under one code and without a bill. In the next case the television
  // uses 主板 under its own code, MB, so nothing is left to name.
  expect(twoCodesIn(byProduct(bills))).toEqual([{ name: '主板', codes: ['MB', 'P-02'] }])
  expect(twoCodesIn(byProduct(bills.with(1, line('TV', '电视', 'MB', '主板'))))).toEqual([])
})
