/** The demonstration company's devices and their history, oldest first. A date is written as days from today. */
import { DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import type { Lists } from '../../../api/records'
import { dayText } from '../../../api/times'
import { RAW_STORE } from '../../../api/warehouse/rules'

/**
 * Both are taken by their position in `DEMO_PEOPLE`, so a changed order there gives these plans
 * and repairs to other people.
 */
const [manager, worker] = [DEMO_PEOPLE[1]!, DEMO_PEOPLE[2]!]

// prettier-ignore
const DEVICES = [
  ['#01 胶印机', '印刷机', '鸿彩印机', 'HC-1040', 'L-01', '运行', 7, -2, 18620, 45, '2019', '印刷', 92, 1_200_000],
  ['#02 胶印机', '印刷机', '澜版重工', 'LB-740', 'L-01', '待检', 7, -8, 15340, 38, '2021', '印刷', 78, 980_000],
  ['#02 烫金机', '烫金机', '丰印机械', 'FY-660', 'L-02', '运行', 7, -3, 9840, 15, '2020', '烫金', 85, 560_000],
  ['#01 模切机', '模切机', '锐墨机械', 'RM-520', 'L-03', '故障', 7, -6, 11250, 22, '2018', '模切', 0, 680_000],
  ['#01 装订机', '装订机', '丰印机械', 'ZD-450', 'L-04', '维修中', 14, -11, 7680, 12, '2022', '装订', 0, 420_000],
  ['#01 裁切机', '裁切机', '自研改装', 'QZ-1150', 'L-03', '待机', 14, -4, 9200, 7.5, '2020', '裁切', 40, 180_000],
  ['#01 烘干机', '烘干机', '自制', 'HG-30', 'L-02', '运行', 30, -16, 13500, 15, '2019', '烘干', 90, 95_000],
] as const

/**
 * A device's id comes from its position, and the checks, repairs, events and plans below refer to
 * it, so a new device belongs at the end. The next check is counted from the last one: EQ-02 was
 * checked 8 days ago with a cycle of 7 and was due yesterday.
 */
export const devices = (): Lists['devices'][] =>
  DEVICES.map(([name, cat, brand, model, line, st, cycle, last, runH, kw, y, step, util, val], at) => ({
    id: `EQ-0${at + 1}`,
    name,
    cat,
    brand,
    model,
    line,
    st,
    cycle,
    runH,
    kw,
    y,
    step,
    util,
    val,
    last: dayText(last),
    next: dayText(last + cycle),
  }))

/**
 * The note decides the result: a row with one is abnormal, a row without is 合格. Each date equals
 * the `last` of its device above, as with EQ-02 at -8. The rows have no `before`, so they can't be
 * taken back.
 */
export const checks = (): Lists['deviceChecks'][] =>
  (
    [
      ['DC-1106', 'EQ-02', DEMO_STAFF.printer, -8, '输纸带轻微磨损'],
      ['DC-1107', 'EQ-03', DEMO_STAFF.workshopTwo, -3, ''],
      ['DC-1108', 'EQ-01', DEMO_STAFF.printer, -2, ''],
    ] as const
  ).map(([id, dev, by, at, note]) => ({
    id,
    dev,
    by,
    at: dayText(at),
    result: note ? '异常' : '合格',
    items: 6,
    note,
  }))

/**
 * The transfer of EQ-01 ends at L-01, the line that its row in `DEVICES` has.
 */
export const lifeEvents = (): Lists['deviceEvents'][] => [
  { id: 1, dev: 'EQ-01', at: dayText(-42), type: '调拨', note: 'L-02 → L-01' },
  { id: 2, dev: 'EQ-06', at: dayText(-6), type: '封存', note: '订单不足临时封存' },
]

/**
 * The states go with those of the devices: EQ-05 is 维修中 and EQ-04 is 故障, each with an unfinished
 * order here. An unfinished order has a cost of 0 and no hours yet.
 */
export const repairs = (): Lists['repairs'][] =>
  (
    [
      ['FX-2196', 'EQ-03', '烫金温度波动', manager, -18, '中', '已修复', 'L-02', 640, 2.5],
      ['FX-2197', 'EQ-01', '飞达吸嘴堵塞', manager, -29, '低', '已修复', 'L-01', 150, 1.5],
      ['FX-2198', 'EQ-01', '墨辊压力异常，网点发虚', manager, -16, '中', '已修复', 'L-01', 1200, 3],
      ['FX-2199', 'EQ-02', '输纸带跑偏', manager, -11, '低', '已修复', 'L-01', 280, 2],
      ['FX-2200', 'EQ-05', '装订胶锅温控失效', worker, -1, '高', '维修中', 'L-04', 0, undefined],
      ['FX-2201', 'EQ-04', '模切压力不稳，产品毛边', worker, 0, '中', '待维修', 'L-03', 0, undefined],
    ] as const
  ).map(([id, dev, fault, by, at, level, st, line, cost, durH]) => ({
    id,
    dev,
    fault,
    level,
    st,
    line,
    cost,
    durH,
    by: by.name,
    byId: by.id,
    at: dayText(at),
  }))

/**
 * The number and the shelf both follow from the position: the first spare is SP-01 at A-11, the
 * fifth SP-05 at A-15. `spareUses` refers to these numbers.
 */
export const spares = (): Lists['spares'][] =>
  (
    [
      ['输纸带', '胶印机', 12, '条', 280],
      ['模切刀模', '模切机', 6, '套', 1450],
      ['胶锅加热管', '装订机', 4, '根', 620],
      ['轴承 6204', '通用', 24, '个', 38],
      ['气缸密封圈', '通用', 40, '个', 12],
    ] as const
  ).map(([name, spec, qty, unit, price], at) => ({
    name,
    spec,
    qty,
    unit,
    price,
    sku: `SP-0${at + 1}`,
    wh: RAW_STORE,
    loc: `A-${11 + at}`,
  }))

/**
 * Name and price are written out again and have to agree with the row in `spares`, such as 280 for
 * SP-01.
 */
export const spareUses = (): Lists['spareUses'][] => [
  { id: 1, fid: 'FX-2198', spare: 'SP-01', name: '输纸带', qty: 1, price: 280, at: dayText(-4) },
  { id: 2, fid: 'FX-2200', spare: 'SP-03', name: '胶锅加热管', qty: 1, price: 620, at: dayText(-1) },
]

/**
 * The position says which device a plan is for: the first belongs to EQ-01, the fifth to EQ-05.
 */
const PLANS = [
  ['周保', 7, -2, manager, '清洁滚筒、检查墨路、润滑导轨'],
  ['周保', 7, -8, manager, '清洁输纸带、检查气压'],
  ['月保', 30, -21, manager, '更换烫金版、校验温度'],
  ['周保', 7, -6, worker, '检查刀模、校准压力'],
  ['月保', 30, -11, worker, '清洗胶锅、检查温控'],
] as const

/**
 * Plan and device get their numbers from the same position, so MT-04 is for EQ-04. MT-02 was last
 * done 8 days ago with a cycle of 7, so it has been overdue since yesterday.
 */
export const plans = (): Lists['maintenancePlans'][] =>
  PLANS.map(([type, cycle, last, owner, items], at) => ({
    type,
    cycle,
    items,
    id: `MT-0${at + 1}`,
    dev: `EQ-0${at + 1}`,
    last: dayText(last),
    next: dayText(last + cycle),
    owner: owner.name,
    ownerId: owner.id,
  }))

/**
 * The second value is a position in `PLANS`, counted from 0, not a plan's number: 2 means MT-03.
 */
export const maintenanceLog = (): Lists['maintenanceLog'][] =>
  (
    [
      ['ML-1107', 2, 1200, '烫金版', 4],
      ['ML-1108', 0, 450, '导轨油、擦拭布', 2],
    ] as const
  ).map(([id, plan, cost, parts, durH]) => {
    // Device, owner, date and items come from the plan itself, so the log agrees with the plan's
    // `last`: ML-1107 lies 21 days back, ML-1108 2 days.
    const { dev, type, owner, last, items } = plans()[plan]!
    return { id, dev, type, by: owner, at: last, items, cost, parts, durH }
  })

/**
 * Written with the highest number first, unlike the lists above.
 */
export const knownFaults = (): Lists['faultKnowledge'][] =>
  (
    [
      ['FK-06', '裁切机', '裁切尺寸偏差', '推纸器松动、刀片钝', '紧固推纸器，更换刀片', '低'],
      ['FK-05', '装订机', '胶锅温控失效、胶层不均', '加热管烧毁', '更换胶锅加热管并检查线路', '高'],
      ['FK-04', '烫金机', '烫金温度波动、烫印不牢', '温控器故障、加热管老化', '校准温控，更换加热管', '中'],
      ['FK-03', '模切机', '模切压力不稳，产品毛边', '刀模磨损、压力不均', '更换刀模，重新校准压力', '中'],
      [
        'FK-02',
        '印刷机',
        '飞达吸嘴堵塞、走纸不稳',
        '纸粉堆积、气路压力不足',
        '清洁吸嘴，调整气路压力至 0.6MPa',
        '低',
      ],
      [
        'FK-01',
        '印刷机',
        '墨辊压力异常，网点发虚',
        '墨辊老化或压力设定不当',
        '重新校准墨辊压力，老化则更换墨辊',
        '中',
      ],
    ] as const
  ).map(([id, cat, fault, cause, solution, level]) => ({ id, cat, fault, cause, solution, level }))
