/*
 * Checks the rules for attendance, pay and imports by worked examples and by properties over
 * random input. The cases follow the way of the data: single punches are judged, days are tallied
 * into a month, and a month's `all`, `here` and `missed` go with overtime, piece wages and late
 * changes into `reckoned`, whose slip `payFigures` sums up to a net. The tests share only
 * constants and small builders that fill in what a case leaves out, so they can run in any order.
 * Where the rules change, the expected figures have to be worked out by hand again.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { daysFrom, instantOf, isWorkDay } from '../times'
import type { Hours } from './attendance'
import { type Day, judgeIn, judgeOut, type MonthOfPerson, shiftAt, tallied } from './attendance-rules'
import { autoPayFor, calcPay, taxInMonth } from './demo-pay'
import { parseImport } from './import-rules'
import {
  isPieceWorker,
  payFigures,
  reckoned,
  salaryFor,
  type Typed,
  type Work,
  taxable,
  type YearSoFar,
} from './pay-rules'

/**
 * Grace adds up on arrival: 08:30 with 10 minutes of `flex` and 5 of `late` makes 08:45 the first
 * late minute, and `flex` with `absent` makes 09:40 the first that counts as absent. On leaving
 * only `flex` helps, so 17:20 still passes and 17:19 is early.
 */
const DAY = { in: '08:30', out: '17:30', flex: 10, late: 5, absent: 60 } as Hours
const NIGHT = { in: '20:00', out: '05:00', flex: 0, late: 3, absent: 30 } as Hours

test.each([
  [DAY, judgeIn, '10 08:44', '正常', '10'],
  [DAY, judgeIn, '10 08:45', '迟到', '10'],
  [DAY, judgeIn, '10 09:40', '旷工', '10'],
  [DAY, judgeOut, '10 17:20', '正常', '10'],
  [DAY, judgeOut, '10 17:19', '早退', '10'],
  // Whoever works until after midnight still belongs to the day before.
  [DAY, judgeOut, '11 00:40', '正常', '10'],
  [DAY, judgeIn, '11 07:50', '正常', '11'],
  [NIGHT, judgeIn, '10 19:50', '正常', '10'],
  [NIGHT, judgeIn, '11 00:30', '旷工', '10'],
  [NIGHT, judgeOut, '10 23:00', '早退', '10'],
  [NIGHT, judgeOut, '11 04:50', '早退', '10'],
  [NIGHT, judgeOut, '11 05:00', '正常', '10'],
])('punch %#', (hours, judge, time, st, day) => {
  // The last argument tells that the punch is one of leaving. It decides to which day a time after
  // midnight belongs, so it has to agree with the judge that the case names.
  const shift = shiftAt(hours, instantOf(`2026-03-${time}`), judge === judgeOut)
  expect([judge(hours, shift).st, shift.day]).toEqual([st, `2026-03-${day}`])
})

const none = { day: '', emp: '', came: '', came_st: '', went: '', went_st: '', on_leave: '' }
const day = (found: Partial<Day>): Day => ({ ...none, vouched_in: 0, vouched_out: 0, ...found })
const MARCH = daysFrom('2027-03-01', 31).filter(isWorkDay)
/**
 * The date lies after the month, so that its last days can already count as absent. `more` is
 * spread last and can replace any default, the days included.
 */
const tally = (days: Day[], more: Partial<MonthOfPerson> = {}) =>
  tallied({ workdays: MARCH, stay: {}, days, shifts: new Map(), ...more }, '2027-04-01')

test('a passed field punch or fix card stands for the punch that was late or missing', () => {
  const late = { came: '08:50', came_st: '迟到', went_st: '早退' }
  const tooLate = { came: '10:00', came_st: '旷工' }
  const days = [
    day({ day: '2027-03-01', ...late }),
    day({ day: '2027-03-02', ...late, vouched_in: 1 }),
    day({ day: '2027-03-03', ...tooLate }),
    // A card for the evening says nothing of the morning.
    day({ day: '2027-03-04', ...tooLate, vouched_out: 1 }),
    day({ day: '2027-03-05', ...tooLate, vouched_in: 1 }),
  ]
  // Here `absent` and `missed` differ: the 3rd and 4th are absent for coming too late, but no day
  // is missed, and missed days are what pay is cut for. The three good days are the 1st, 2nd and
  // 5th; the card of the 2nd lifts its lateness but not its early leaving.
  expect(tally(days)).toMatchObject({ days: 3, late: 1, early: 2, absent: 2, missed: 0 })
})

// March 2027 begins on a Monday and has 23 working days.
test('a month adds up by one calendar: the roster, else Monday to Friday', () => {
  // The leave runs from Friday the 12th to Monday the 15th, so only two of its four days are
  // working days.
  const weekend = daysFrom('2027-03-12', 4).map((day) => [day, '事假'] as const)
  const came = MARCH.slice(0, 20)
  const leave = new Map(weekend)
  const days = [...new Set([...came, ...leave.keys()])].map((date) =>
    day({ day: date, ...(leave.has(date) ? { on_leave: '事假' } : { came: '08:00', came_st: '正常' }) }),
  )
  // Of the first 20 working days 2 are leave, which leaves 18 days of work. The 29th to 31st have
  // no record and make 3 absences, and `missed` is the 2 and the 3 together.
  const whole = { all: 23, here: 23, expected: 23, days: 18, leave: 2, absent: 3, missed: 5 }
  expect(tally(days, { punchesSince: '2027-03-01' })).toMatchObject(whole)
  // Whoever has never punched isn't missed, nor expected to have punched.
  // A Saturday on which somebody came anyway counts on both sides, and nobody is absent on it.
  const saturday = day({ day: '2027-03-20', came: '10:00', came_st: '旷工' })
  expect(tally([...days, saturday], { punchesSince: '2027-03-01' })).toMatchObject({
    ...whole,
    expected: 24,
    days: 19,
  })
  expect(tally(days)).toMatchObject({ expected: 20, absent: 0, missed: 2 })
  // The roster outdoes the calendar both ways: Wednesday the 31st is taken out and Saturday the
  // 27th put in, so `all` stays 23.
  const shifts = new Map([
    ['2027-03-31', { cls: '休息' as const }],
    ['2027-03-27', { cls: '早班' as const }],
  ])
  // Both the day of leaving and the day of return count as here, which gives the 1st and the 30th.
  // An empty `punchesSince` expects punches from the start, unlike a missing one, so both days are
  // absent.
  const stay = { away: [{ left: '2027-03-01', back: '2027-03-30' }] }
  expect(tally([], { shifts, stay, punchesSince: '' })).toMatchObject({ all: 23, here: 2, absent: 2 })
  expect(tallied({ workdays: MARCH, stay: {}, days, shifts }, '2027-03-10').expected).toBe(20)
})

test('the demonstration’s first figures and automatic pay', () => {
  expect(calcPay(8500, 15)).toMatchObject({ ot: 1099, perf: 850, ins: 893, fund: 595, tax: 119 })
  expect(payFigures(calcPay(3000, 15))).toMatchObject({ gross: 3688, net: 3163 })
  const work = { days: 22, otH: 19, leaveH: 0, qty: 80_000 }
  const [boss, cutter] = [{ pos: '总经理', salary: 35_000 }, { pos: '模切工' }]
  expect([autoPayFor(boss, work).amount, autoPayFor(cutter, work).amount]).toEqual([41_135, 9600])
  // Tax is reckoned on the year's running total, so equal pay costs more later. With 3,961 taxable
  // a month, ten months come to 39,610, past the 36,000 that are taxed at 3%; November's share is
  // then taxed at 10%, which is 396.
  expect([1, 11].map((month) => taxInMonth(calcPay(8500, 15), month))).toEqual([119, 396])
  expect([1, 11].map((month) => taxInMonth(calcPay(35_000, 15), month))).toEqual([957, 7975])
})

/** A month of 23 working days, unless told otherwise. */
const work = (
  salary: number,
  { all = 23, here = all, missed = 0, otH = 0, wages, late }: WorkCase = {},
): Work => {
  const settled = late ? [{ month: '2027-01', amount: late, otH: 0, why: '' }] : []
  return { salary, otH, wages, late: settled, tally: { all, here, missed } }
}
/** `late` is what has changed in an earlier month. */
type WorkCase = Partial<Work['tally'] & Pick<Work, 'otH' | 'wages'> & { late: number }>
const inJuly = { all: 22 }
const NOTHING = { taxable: 0, tax: 0 }
const NEWCOMER: YearSoFar = { paid: NOTHING, others: 0 }

// The figures are base, deduction, insurance with housing fund, tax and net. They leave out a
// tenth that is paid on top of a salary, but not on piece wages: 8,700 + 870 − 1,675 − 87 = 7,808.
// A typed deduction stops at the net that is left, as 50,000 does at 7,808. Missed days cost 400
// each, but for 22 of 23 the deduction stops at 8,300, so that one day's pay remains.
test.each<[string, Work, Typed, YearSoFar, number[]]>([
  ['the whole of March', work(8700), {}, { paid: NOTHING, others: 2 }, [8700, 0, 1675, 87, 7808]],
  ['joined on the 15th', work(8700, { here: 13 }), {}, NEWCOMER, [5200, 0, 1001, 0, 4719]],
  [
    'left with 3 days missed',
    work(8700, { all: 22, here: 10, missed: 3 }),
    {},
    NEWCOMER,
    [4000, 1200, 770, 0, 2430],
  ],
  ['sick all March', work(8700, { missed: 23 }), {}, NEWCOMER, [0, 0, 0, 0, 0]],
  [
    '3 days missed',
    work(8700, { missed: 3 }),
    {},
    { paid: NOTHING, others: 2 },
    [8700, 1200, 1675, 51, 6644],
  ],
  ['22 days missed', work(8700, { missed: 22 }), {}, NEWCOMER, [8700, 8300, 1270, 0, 0]],
  ['pieces and a bonus', work(0, { wages: 4000 }), { bonus: 200 }, NEWCOMER, [4000, 0, 735, 0, 3465]],
  ['left, with late pieces', work(5000, { here: 0, late: 500 }), {}, NEWCOMER, [0, 0, 88, 0, 412]],
  ['left, and was paid too much', work(5000, { here: 0, late: -1000 }), {}, NEWCOMER, [0, 0, -175, 0, -825]],
  ['more taken back than there is', work(8700, { late: -20_000 }), {}, NEWCOMER, [8700, 0, 0, 0, 0]],
  ['more taken off than there is', work(8700), { deduct: 50_000 }, NEWCOMER, [8700, 7808, 1675, 87, 0]],
  [
    'a deduction for who was sick',
    work(8700, { missed: 23 }),
    { deduct: 200, ins: 900 },
    NEWCOMER,
    [0, 0, 0, 0, 0],
  ],
  [
    'a first month in July',
    work(12_000, inJuly),
    {},
    { paid: NOTHING, others: 6 },
    [12_000, 0, 2310, 543, 10_347],
  ],
  [
    'overtime and a day missed',
    work(20_000, { ...inJuly, otH: 10, missed: 1 }),
    {},
    { paid: NOTHING, others: 6 },
    [20_000, 920, 4152, 1365, 17_287],
  ],
  ['a newcomer with 35,000', work(35_000), {}, NEWCOMER, [35_000, 0, 6738, 803, 30_959]],
])('pay for %s', (_, facts, typed, year, figures) => {
  const slip = reckoned(facts, typed, year)
  const { base, ins, fund, tax, deduct } = slip
  expect([base, deduct, ins + fund, tax, payFigures(slip).net]).toEqual(figures)
})

// July's 5,890 taxable also stands for each of the six months without slips, so 41,230 come before
// August. August's 22,390 then fall wholly under the rate of 10%, which gives 2,239. The bonus
// must not raise what is assumed for the earlier months.
test('a bonus in a company’s second month here is taxed as if the year’s earlier months had been paid, too', () => {
  const july = reckoned(work(12_000, inJuly), {}, { paid: NOTHING, others: 6 })
  const august = reckoned(
    work(12_000, inJuly),
    { bonus: 20_000 },
    {
      paid: { taxable: taxable(july), tax: july.tax },
      others: 6,
    },
  )
  expect([august.tax, payFigures(august).net]).toEqual([2239, 25_151])
})

test('more days missed never pay more, and never less than nothing', () => {
  fc.assert(
    fc.property(fc.integer({ min: 1, max: 60_000 }), fc.integer({ min: 15, max: 23 }), (salary, all) => {
      for (let here = 1; here <= all; here++) {
        // Position in the list is the number of days missed, so each net is compared with that of
        // one day fewer; the first has none before it and is held against infinity.
        const nets = Array.from(
          { length: here + 1 },
          (_, missed) =>
            payFigures(reckoned(work(salary, { all, here, missed }), {}, { paid: NOTHING, others: 3 })).net,
        )
        // Each figure is rounded to whole yuan.
        expect(nets.every((net, at) => net >= 0 && net <= (nets[at - 1] ?? Infinity) + 1)).toBe(true)
      }
    }),
  )
})

test('more overtime always pays more, also where the year’s earlier months have no slips here', () => {
  fc.assert(
    fc.property(fc.integer({ min: 3000, max: 60_000 }), fc.integer({ min: 0, max: 11 }), (salary, others) => {
      // Four hours are worth far more than the yuan that rounding may take, so the comparison can
      // be strict.
      const netOf = (otH: number) =>
        payFigures(reckoned(work(salary, { otH }), {}, { paid: NOTHING, others })).net
      expect(netOf(4)).toBeGreaterThan(netOf(0))
    }),
  )
})

test('whoever reports pieces and has no salary is paid by the piece, whatever their post is called', () => {
  expect(isPieceWorker({ pos: '车缝工' }, 390)).toBe(true)
  expect(isPieceWorker({ pos: '车缝工', salary: 2175 }, 390)).toBe(false)
  // Such a post is paid by the piece even with a salary on record and no reported work given.
  expect(isPieceWorker({ pos: '操作工', salary: 2175 })).toBe(true)
})

// In May 2027, the 3rd is the first working day, and May has 21.
test.each([
  [23, 23, 6525],
  [23, 10, 3000],
  [23, 13, 3900],
  [23, 22, 6525],
  [21, 21, 6525],
  [23, 5, 1500],
])('who was here on %2$i of a month’s %1$i working days is due their part of 6,525', (all, here, due) => {
  // A day is worth 300, as 6,525 is divided by 21.75 paid days: 13 days give 3,900. For 22 days it
  // would be 6,600, so the salary is the limit. Who was here for all 21 of 21 gets the whole, not
  // 6,300.
  expect(salaryFor(6525, { all, here, missed: 0 }).base).toBe(due)
})

test('an import reads the lists of old factories: merged departments, columns of their own, full-width digits', () => {
  const text =
    '序号\t姓名\t部门\t联系电话\t备注\t月薪\n１\t王芳\t生产部\t１３８００００１１１１\t6月到期\t６０００\n2\t李强\t\t13800002222\t\t5500\n3\t赵敏\t财务部\t13800003333\t\t'
  const rows = parseImport(text, [], [])
  expect(
    rows.map(({ name, ph, dept, salary, isMerged, err }) => [name, ph, dept, salary, isMerged, err]),
  ).toEqual([
    ['王芳', '13800001111', '生产部', 6000, false, ''],
    ['李强', '13800002222', '生产部', 5500, true, ''],
    ['赵敏', '13800003333', '财务部', 0, false, ''],
  ])
  expect(parseImport('姓名,手机号,部门,岗位,入职日期,备注\n甲,13800001111,后道,,,12', [], [])).toMatchObject([
    { salary: 0, err: '' },
  ])
  // Both headings speak of a phone, and the wrong one comes first, so the column can't be chosen
  // by the first likely match.
  const kin = '姓名,紧急联系人电话,手机号\n甲,13900009999,13800001111'
  expect(parseImport(kin, [], [])).toMatchObject([{ ph: '13800001111' }])
})

test('who stands twice in a list is imported once', () => {
  // The third row fails for its number before it is compared with others. The fourth matches the
  // first although its department differs, for only name and number count.
  const text = '甲,138 0000 0001,后道\n乙,13800000002\n甲,1380,后道\n甲,13800000001,印刷'
  expect(parseImport(text, [], []).map(({ err }) => err)).toEqual([
    '',
    '',
    '手机号需 11 位',
    '与第 1 行重复（同名同尾号）',
  ])
})

test('an import tells each row’s first fault', () => {
  const text =
    '\uFEFF姓名,手机号\r\n甲,138-0000-0001,后道 ,,2026/3/5\n,,\n乙\n丙\t1380\n丁，13900000004，新部门\n戊,13900000005,,,,"8,500"\n己,13900000006,,,,8,500\n庚　辛\t13900000007\t\t\t2026年3月5日\t¥ 8,500.00 \n壬\t13900000008\t-\t\t-\t-\n合计\t\t\t\t\t17000'
  // The number on record is masked, so a match can rest only on the name and the digits that still
  // show.
  const known = [{ no: 'E1', name: '丁', dept: '', pos: '', ph: '138****0004' }]
  // The match also fixes the number of rows: the blank line and the line of totals have to vanish.
  // A department with a single post fills in an empty post, and an unquoted 8,500 falls into two
  // cells and must be refused, not read as 8.
  expect(parseImport(text, known, [{ n: '后道', p: ['装订工'] }])).toMatchObject([
    { err: '', pos: '装订工', join: '2026-03-05', salary: 0 },
    { err: '手机号缺失', dept: '生产部', deptWarn: false },
    { err: '手机号需 11 位' },
    { err: '疑似重复（同名同尾号）', deptWarn: true },
    { err: '', salary: 8500 },
    { err: '工资请填数字' },
    { err: '', name: '庚辛', join: '2026-03-05', salary: 8500 },
    { err: '', salary: 0 },
  ])
})
