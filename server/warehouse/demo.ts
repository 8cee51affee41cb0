/** The demonstration company's warehouses and what lies in them. */
import { DEMO_PEOPLE, DEMO_STAFF, DEMO_SUPPLIERS } from '../../api/demo'
import { dayText } from '../../api/times'
import type { StockCount } from '../../api/warehouse/counts'
import type { Weight } from '../../api/warehouse/weights'
import type { Material } from '../../api/warehouse/materials'
import type { StockRow, Warehouse } from '../../api/warehouse/stock'
import type { StockTransfer } from '../../api/warehouse/transfers'
import { monthly } from '../base/numbers'

/**
 * Taken by position, so DEMO_PEOPLE needs at least three entries. With fewer, loading still works,
 * but the functions below throw as soon as they read a name. The first entry is the user under
 * whom demo-rows.ts books all this.
 */
const supervisor = DEMO_PEOPLE[1]!
const worker = DEMO_PEOPLE[2]!

/**
 * Builds the warehouses from one tuple each, read by position. The ids are those that STOCK and
 * demoTransfers refer to, so renaming one here means renaming it there.
 */
export function demoWarehouses(): Warehouse[] {
  // A keeper known by name only. Without an id, the mgrId of the warehouses kept by this one stays
  // undefined while mgr is filled.
  const driver = { id: undefined, name: DEMO_STAFF.printer }
  const all = [
    ['WH-01', '原料仓', '原料', supervisor, 1200, '厂区东侧 A 区', 860, 'A', 24],
    ['WH-02', '成品仓', '成品', worker, 800, '厂区南侧 C 区', 620, 'C', 18],
    ['WH-03', '半成品仓', '半成品', supervisor, 500, '车间二楼 B 区', 340, 'B', 12],
    ['WH-04', '外协仓', '外协', driver, 300, '外协厂区（3 公里）', 280, 'W', 8],
    ['WH-05', '线边仓', '车间', worker, 200, '印刷车间线边', 120, 'L', 6],
    ['WH-06', '成品二仓', '成品', driver, 600, '厂区北侧 D 区（电商发货）', 480, 'D', 14],
  ] as const
  return all.map(([id, name, type, keeper, cap, loc, area, letter, stacks]) => {
    // Letter A with 24 stacks gives 堆位 A1-A24.
    const stack = `堆位 ${letter}1-${letter}${stacks}`
    return { id, name, type, mgr: keeper.name, mgrId: keeper.id, cap, loc, area, stack, stacks, bad: false }
  })
}

/**
 * One tuple per code and warehouse. A code may lie in two of them, as P-003 does with 300 in WH-05
 * and 420 in WH-01. The sixth column is the minimum, but stockTheDemo prefers that of
 * demoMaterials where the code is listed there: both rows of P-003 are booked with 30, not 60 and
 * 30, while F-001 keeps its 500.
 */
const STOCK = [
  ['P-001', '铜版纸 250g', '纸张', '卷', 86, 40, 'WH-01', 'A-01'],
  ['F-001', '大红春联 28cm（成品）', '成品', '副', 2800, 500, 'WH-02', 'C-01'],
  ['F-002', '烫金福字 35cm（成品）', '成品', '张', 1200, 300, 'WH-02', 'C-02'],
  ['F-003', '窗花 20cm（成品）', '成品', '张', 900, 200, 'WH-06', 'D-01'],
  ['F-004', '礼盒春联套装（成品）', '成品', '套', 420, 100, 'WH-06', 'D-02'],
  ['P-003', '大红联纸 128g', '纸张', '卷', 300, 60, 'WH-05', 'L-01'],
  ['P-009', '红色专用油墨', '油墨', '桶', 26, 6, 'WH-05', 'L-02'],
  ['P-012', '烫金箔 金色', '耗材', '卷', 14, 3, 'WH-05', 'L-03'],
  ['P-015', '瓦楞纸板 B级', '纸张', '扎', 8, 2, 'WH-05', 'L-04'],
  ['S-001', '半成品·春联坯（已印未裁）', '半成品', '副', 1200, 200, 'WH-05', 'L-05'],
  ['S-002', '半成品·福字坯（已烫金）', '半成品', '张', 800, 150, 'WH-05', 'L-06'],
  ['S-003', '半成品·礼盒内衬', '半成品', '个', 600, 100, 'WH-05', 'L-07'],
  ['S-005', '半成品·春联坯（已烫金）', '半成品', '副', 1500, 200, 'WH-05', 'L-08'],
  ['S-006', '半成品·三色春联坯（已裁）', '半成品', '副', 520, 100, 'WH-05', 'L-09'],
  ['P-020', 'OPP 包装袋', '耗材', '个', 5000, 1000, 'WH-01', 'A-08'],
  ['S-007', '半成品·三色春联坯（未裁）', '半成品', '副', 12000, 2000, 'WH-05', 'L-11'],
  ['P-002', '金卡纸 200g', '纸张', '版', 320, 200, 'WH-01', 'A-02'],
  ['P-003', '大红联纸 128g', '纸张', '卷', 420, 30, 'WH-01', 'A-03'],
  ['P-009', '红色专用油墨', '油墨', '桶', 38, 10, 'WH-01', 'A-05'],
  ['P-012', '烫金箔 金色', '耗材', '卷', 26, 8, 'WH-01', 'A-06'],
  ['P-015', '瓦楞纸板 B级', '纸张', '扎', 34, 10, 'WH-01', 'B-02'],
  ['P-004', '瓦楞纸板 B级', '纸张', '扎', 58, 25, 'WH-01', 'B-01'],
  ['H-01', '半成品·福字', '半成品', '万张', 18, 5, 'WH-03', 'B-03'],
  ['H-02', '半成品·对联', '半成品', '万副', 7, 4, 'WH-03', 'B-05'],
  ['F-01', '成品·对联礼盒', '成品', '件', 460, 200, 'WH-02', 'C-01'],
  ['F-02', '成品·福字套装', '成品', '套', 180, 150, 'WH-02', 'C-03'],
  ['F-03', '成品·春联横幅', '成品', '件', 35, 50, 'WH-02', 'D-01'],
  ['F-04', '成品·红包', '成品', '袋', 90, 60, 'WH-05', 'D-02'],
] as const

/**
 * Names the columns of STOCK by their position, so a column that is added or moved there must
 * change in this destructuring too.
 */
export function demoStock(): Omit<StockRow, 'upd'>[] {
  return STOCK.map(([sku, name, cat, unit, qty, min, wh, loc]) => ({
    sku,
    name,
    cat,
    unit,
    qty,
    min,
    wh,
    loc,
  }))
}

/**
 * Papers dated yesterday, whenever this is called. They are numbered by position, W-1188 to
 * W-1190, and stockTheDemo passes that last number to documentNumber. Another paper here means
 * raising the figure there as well.
 */
export function demoDocuments() {
  const all = [
    ['调拨', '半成品·福字', 'H-01', 6, '万张', DEMO_STAFF.printer, 'B-05→B-03', '车间流转', '12:30'],
    ['出库', '成品·对联礼盒', 'F-01', 120, '件', worker.name, 'C-01', '销售发货', '13:45'],
    [
      '入库',
      '铜版纸 250g',
      'P-001',
      40,
      '卷',
      supervisor.name,
      'A-01',
      `${DEMO_SUPPLIERS[0]} 采购入库`,
      '14:10',
    ],
  ] as const
  // The state follows from the kind, so 入库 becomes 已入库. Only that kind has a supplier, whose id
  // S-001 is the one demoMaterials gives to DEMO_SUPPLIERS[0], named in the same paper's rel. It
  // isn't the goods code S-001 of STOCK.
  return all.map(([kind, mat, sku, qty, unit, by, loc, rel, time], at) => ({
    no: `W-${1188 + at}`,
    kind,
    mat,
    sku,
    qty,
    unit,
    by,
    loc,
    rel,
    vid: kind === '入库' ? 'S-001' : undefined,
    at: `${dayText(-1)} ${time}:00`,
    st: `已${kind}` as const,
  }))
}

/**
 * Transfers dated relative to today, the first already received and the others on their way. Their
 * position in the list decides which is which.
 */
export function demoTransfers(): StockTransfer[] {
  const all = [
    ['P-001', '铜版纸 250g', '卷', 40, 'WH-01 A-01 WH-05 L-02', -3, '厂内叉车 2 号', '线边补料'],
    [
      'S-009',
      '烫金福字 35cm（半成品）',
      '张',
      500,
      'WH-03 B-02 WH-02 C-03',
      0,
      '厂内三轮',
      '半成品转成品仓待包装',
    ],
    [
      'F-001',
      '大红春联 28cm（成品）',
      '副',
      3000,
      'WH-02 C-01 WH-05 L-01',
      -1,
      '厂内叉车 1 号',
      '旺季备货 · 成品仓转线边仓',
    ],
  ] as const
  return all.map(([sku, name, unit, qty, way, days, carrier, note], at) => {
    // Splits at single spaces into warehouse and place of departure, then of arrival, so no place
    // may contain a space. The empty defaults only stand in for parts that a shorter text would
    // lack.
    const [fromWh = '', fromLoc = '', toWh = '', toLoc = ''] = way.split(' ')
    const date = dayText(days)
    const sent = {
      no: monthly('TR')(3 - at),
      sku,
      name,
      unit,
      qty,
      fromWh,
      fromLoc,
      toWh,
      toLoc,
      date,
      carrier,
      note,
      by: supervisor.name,
    }
    // Position 0 is falsy, so the first transfer alone is received, on the day it was sent. The
    // others are due a day after leaving: sent yesterday (-1) means due today, sent today (0)
    // means due tomorrow.
    return at
      ? { ...sent, st: '运输中', eta: dayText(days + 1) }
      : { ...sent, st: '已入库', eta: date, recvAt: `${date} 15:20`, recvBy: worker.name }
  })
}

/**
 * Finished counts only. Their diffs are empty, and approving a count without any is refused, so
 * one that is to wait for approval needs real lines here.
 */
export function demoCounts(): StockCount[] {
  const all = [
    ['PD-1105', 'WH-02', worker, -9, '-1 件'],
    ['PD-1108', 'WH-01', supervisor, -7, '+2 卷'],
  ] as const
  // The difference is ready-made text with its unit. It isn't worked out from lines, nor does it
  // change what STOCK says.
  return all.map(([no, wh, { id: byId, name: by }, days, diff]) => {
    return { no, wh, by, byId, at: dayText(days), items: 4, diff, diffs: [], st: '已完成' }
  })
}

/**
 * The master data of materials. Codes that STOCK lacks are stocked by stockTheDemo with twice
 * their minimum: P-018 with 24 and P-021 with 16. A material added here therefore gets stock
 * without a row of its own there.
 */
export function demoMaterials(): Material[] {
  const all = [
    [
      'P-001',
      '铜版纸 250g',
      '纸张',
      '787×1092mm',
      '卷',
      0,
      680,
      40,
      24,
      'GB/T 10335.1',
      '春联、礼盒面纸',
      'A-01',
    ],
    ['P-002', '金卡纸 200g', '纸张', '889×1194mm', '版', 1, 420, 100, 24, 'QB/T 2352', '福字、礼盒', 'A-02'],
    ['P-003', '大红联纸 128g', '纸张', '700mm 卷筒', '卷', 1, 360, 30, 36, '—', '春联', 'A-03'],
    ['P-009', '红色专用油墨', '油墨', '20kg/桶', '桶', 2, 520, 10, 18, 'QB/T 2624', '春联底色印刷', 'A-05'],
    ['P-012', '烫金箔 金色', '耗材', '640mm×120m', '卷', 4, 260, 8, 24, 'BB/T 0031', '烫金', 'A-06'],
    ['P-015', '瓦楞纸板 B级', '纸张', '1200×800mm', '扎', 3, 96, 10, 12, 'GB/T 6544', '礼盒、外箱', 'B-02'],
    ['P-018', '装订白乳胶', '耗材', '25kg/桶', '桶', 3, 180, 12, 12, 'HG/T 2727', '装订、裱糊', 'B-04'],
    ['P-021', '洗车水', '耗材', '18L/桶', '桶', 2, 150, 8, 24, '—', '墨辊清洗', 'B-05'],
  ] as const
  return all.map(([sku, name, cat, spec, unit, supplier, price, min, shelf, std, use, loc]) => {
    // The supplier column counts from 0 while the ids count from 1: 2 gives S-003 and
    // DEMO_SUPPLIERS[2]. The fixed zeros keep ids at three digits only up to index 8.
    const from = { vid: `S-00${supplier + 1}`, vendor: DEMO_SUPPLIERS[supplier] }
    return { sku, name, cat, spec, unit, ...from, price, min, shelf, std, use, loc }
  })
}

/**
 * Weights of one unit each, in kg. They needn't match the other lists: P-010 is in neither STOCK
 * nor demoMaterials.
 */
export function demoWeights(): Weight[] {
  const all = [
    ['P-001', '铜版纸 250g', 28, '卷'],
    ['P-002', '金卡纸 200g', 12, '版'],
    ['P-003', '大红联纸 128g', 25, '卷'],
    ['P-009', '红色专用油墨', 20, '桶'],
    ['P-010', '金色油墨', 20, '桶'],
    ['P-011', '黑色油墨', 20, '桶'],
    ['P-012', '烫金箔 金色', 1.5, '卷'],
    ['P-015', '瓦楞纸板 B级', 15, '扎'],
    ['P-004', '瓦楞纸板 B级', 15, '扎'],
  ] as const
  const weights = all.map(([sku, name, kg, unit]) => ({ sku, name, kg, desc: `${kg} kg/${unit}` }))
  // Added apart because its text is in grams. The pattern above would say 0.002 kg/个.
  return [...weights, { sku: 'P-020', name: 'OPP 包装袋', kg: 0.002, desc: '2 g/个' }]
}
