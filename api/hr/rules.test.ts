import { expect, test } from 'vitest'
import { instantOf } from '../times'
import type { Hours } from './attendance'
import { countDays, type Day, judgeIn, judgeOut, shiftAt } from './attendance-rules'
import { parseImport } from './import-rules'
import { autoPayFor, calcPay, payFigures, salaryDue, taxByCumulative } from './pay-rules'

const DAY = { in: '08:30', out: '17:30', flex: 10, late: 5, absent: 60 } as Hours
const NIGHT = { in: '20:00', out: '05:00', flex: 0, late: 3, absent: 30 } as Hours

test.each([
  [DAY, judgeIn, '10 08:44', '正常', '10'],
  [DAY, judgeIn, '10 08:45', '迟到', '10'],
  [DAY, judgeIn, '10 09:40', '旷工', '10'],
  [DAY, judgeOut, '10 17:20', '正常', '10'],
  [DAY, judgeOut, '10 17:19', '早退', '10'],
  [NIGHT, judgeIn, '10 19:50', '正常', '10'],
  [NIGHT, judgeIn, '11 00:30', '旷工', '10'],
  [NIGHT, judgeOut, '10 23:00', '早退', '10'],
  [NIGHT, judgeOut, '11 04:50', '早退', '10'],
  [NIGHT, judgeOut, '11 05:00', '正常', '10'],
])('punch %#', (hours, judge, time, st, day) => {
  const at = instantOf(`2026-03-${time}`)
  expect([judge(hours, at).st, shiftAt(hours, at).day]).toEqual([st, `2026-03-${day}`])
})

test('a passed field punch or fix card stands for the punch that was late or missing', () => {
  const none = { day: '', emp: '', came: '', came_st: '', went: '', went_st: '', on_leave: '' }
  const day = (found: Partial<Day>): Day => ({ ...none, vouched_in: 0, vouched_out: 0, ...found })
  const days = [
    day({ came_st: '迟到', went_st: '早退' }),
    day({ came_st: '迟到', went_st: '早退', vouched_in: 1 }),
    day({ came_st: '旷工' }),
    day({ came_st: '旷工', vouched_out: 1 }),
    day({ on_leave: '年假' }),
  ]
  expect(countDays(days)).toEqual({ days: 3, late: 1, early: 2, absent: 1, leave: 1 })
})

test('first figures and automatic pay', () => {
  expect(calcPay(8500, 15)).toMatchObject({ ot: 1099, perf: 850, ins: 893, fund: 595, tax: 119 })
  expect(payFigures(calcPay(3000, 15))).toMatchObject({ gross: 3688, net: 3163 })
  const work = { days: 22, otH: 19, leaveH: 0, qty: 80_000 }
  const [boss, cutter] = [{ pos: '总经理' }, { pos: '模切工' }]
  expect([autoPayFor(boss, 35_000, work).amount, autoPayFor(cutter, 0, work).amount]).toEqual([41_135, 9600])
})

test('whoever reports pieces and has no salary is paid by the piece, whatever their post is called', () => {
  const work = { days: 20, otH: 0, leaveH: 0, qty: 150, wages: 390 }
  expect(autoPayFor({ pos: '车缝工' }, 0, work)).toMatchObject({ wt: '计件', amount: 390 })
  // The slip's own figure stands in for a salary once it was reckoned.
  expect(autoPayFor({ pos: '车缝工', salary: 0 }, 390, work).amount).toBe(390)
  const paidByTime = autoPayFor({ pos: '车缝工', salary: 2175 }, 2175, work)
  expect(paidByTime).toMatchObject({ wt: '计时', amount: 2000 })
  expect(paidByTime.detail).toContain('报工工资 ¥390 未计入')
})

// March 2027 begins on a Monday and has 23 working days. In May, the 3rd is the first one.
test.each([
  ['2027-03', {}, 6525],
  ['2027-03', { left: '2027-03-12' }, 3000],
  ['2027-03', { join: '2027-03-15' }, 3900],
  ['2027-03', { join: '2027-03-02' }, 6525],
  ['2027-05', { join: '2027-05-03' }, 6525],
  ['2027-03', { join: '2027-03-08', left: '2027-03-12' }, 1500],
])('in %s, who stayed for %o is due %i of 6,525', (month, stay, due) => {
  expect(salaryDue(6525, month, stay)).toBe(due)
})

test.each([
  [8500, 1, [], 119],
  [8500, 11, [], 396],
  [35_000, 11, [], 7975],
  // January on record: 31,902 taxable with 957 withheld. With February's 3,961, the year is still in the first bracket.
  [8500, 2, [35_000], 119],
  [35_000, 2, [35_000], 2903],
  [35_000, 2, [3000], 902],
])('a salary of %i in month %i after %o withholds %i', (salary, month, before, tax) => {
  const earlier = before.map((each) => calcPay(each, 15))
  expect(taxByCumulative(calcPay(salary, 15), month, earlier)).toBe(tax)
})

test('an import tells each row’s first fault', () => {
  const text =
    '\uFEFF姓名,手机号\r\n甲,138-0000-0001,后道 ,,2026/3/5\n,,\n乙\n丙\t1380\n丁，13900000004，新部门\n戊,13900000005,,,,"8,500"\n己,13900000006,,,,8,500'
  const known = [{ no: 'E1', name: '丁', dept: '', pos: '', ph: '138****0004' }]
  expect(parseImport(text, known, [{ n: '后道', p: ['装订工'] }])).toMatchObject([
    { err: '', pos: '装订工', join: '2026-03-05', salary: 6000 },
    { err: '手机号缺失', dept: '生产部', deptWarn: false },
    { err: '手机号需 11 位' },
    { err: '疑似重复（同名同尾号）', deptWarn: true },
    { err: '', salary: 8500 },
    { err: '工资请填数字' },
  ])
})
