/** The demonstration's schedule and materials: of printing, of electronics, or of machining for any other industry. */
import { dayText } from '../../../../api/times'
import { INDUSTRY } from '../../../shell/words/industry'
import type { LocalMaterial, PlannedOrder } from './types'

/**
 * The result must be a key of both WORK and MATERIALS, so a further industry needs an entry in
 * each before it is let through here.
 */
const industry = INDUSTRY === 'print' || INDUSTRY === 'electron' ? INDUSTRY : 'machining'

/**
 * Each row holds product, device and line. A row takes its quantities and state from the row of
 * STATES at the same position, so no industry may have more rows than STATES.
 */
const WORK = {
  print: [
    ['精装画册 A4', 'EQ-01 印刷机', '印刷'],
    ['礼盒面纸', 'EQ-02 烫金机', '烫金'],
    ['手提袋 中号', 'EQ-03 模切机', '模切'],
    ['产品说明书', 'EQ-04 装订机', '装订'],
  ],
  electron: [
    ['控制主板 V3', 'EQ-01 贴片机', '贴片'],
    ['电源模块 24V', 'EQ-02 回流焊', '焊接'],
    ['温湿度传感器', 'EQ-03 测试台', '测试'],
    ['智能网关', 'EQ-04 组装线', '组装'],
  ],
  machining: [
    ['传动轴 φ32', 'EQ-01 数控车床', '车削'],
    ['法兰盘 DN50', 'EQ-02 加工中心', '铣削'],
    ['安装支架', 'EQ-03 冲床', '冲压'],
    ['轴承座', 'EQ-04 磨床', '磨削'],
  ],
} as const

/**
 * `due` and `created` are numbers that become day texts only in `demoOrders`; the other values go
 * into the order unchanged.
 */
const STATES = [
  { qty: 20_000, done: 8000, st: '生产中', due: 5, created: -6 },
  { qty: 12_000, done: 3600, st: '生产中', due: 8, created: -4 },
  { qty: 30_000, done: 0, st: '排产中', due: 12, created: -2 },
  { qty: 5000, done: 5000, st: '已完成', due: -1, created: -9 },
] as const

export function demoOrders(): PlannedOrder[] {
  return WORK[industry].map(([product, dev, line], at) => {
    const { due, created, ...state } = STATES[at]!
    // The first row becomes number 1 with code WO-2411-001. The fixed zeros keep three digits only
    // up to nine rows.
    const code = `WO-2411-00${at + 1}`
    return {
      no: at + 1,
      code,
      product,
      dev,
      line,
      ...state,
      due: dayText(due),
      created: dayText(created),
      note: '',
      mat: '',
    }
  })
}

/**
 * Each row holds name, category, unit, stock, warning level, price and specification, in the order
 * in which `demoMaterials` takes them apart. In each industry one material is below its warning
 * level, such as 白卡纸 with 18 against 20.
 */
const MATERIALS = {
  print: [
    ['铜版纸 157g', '纸张', '令', 120, 30, 420, '787×1092'],
    ['白卡纸 300g', '纸张', '令', 18, 20, 860, '889×1194'],
    ['双胶纸 80g', '纸张', '令', 200, 50, 210, '787×1092'],
    ['四色油墨', '油墨', 'kg', 160, 40, 48, 'CMYK'],
    ['烫金箔', '辅料', '卷', 36, 10, 260, '640mm×120m'],
    ['CTP 版材', '板材', '张', 400, 100, 22, '1030×790'],
  ],
  electron: [
    ['PCB 主板', '板材', '片', 5200, 1000, 12, '四层 1.6mm'],
    ['贴片电阻', '元件', '盘', 16, 20, 35, '0603'],
    ['主控芯片', '芯片', '颗', 4800, 1000, 9, 'QFN48'],
    ['连接器', '元件', '个', 12_000, 3000, 1, '2.54mm'],
    ['无铅锡膏', '辅料', '罐', 42, 10, 180, '500g'],
    ['塑胶外壳', '其他', '套', 3000, 800, 4, 'ABS'],
  ],
  machining: [
    ['45# 圆钢', '钢材', '根', 260, 60, 96, 'φ35×3000'],
    ['铝合金板', '板材', '张', 18, 20, 320, '6061 10mm'],
    ['冷轧钢板', '板材', '张', 140, 40, 180, '2mm'],
    ['硬质合金刀片', '刀具', '盒', 48, 12, 150, '10 片/盒'],
    ['切削液', '辅料', '桶', 22, 6, 280, '18L'],
    ['内六角螺栓', '其他', '盒', 90, 20, 26, 'M8×25'],
  ],
} as const

export function demoMaterials(): LocalMaterial[] {
  return MATERIALS[industry].map(([name, cat, unit, stock, warn, price, spec], at) => {
    return { no: at + 1, name, cat, unit, stock, warn, price, spec, note: '' }
  })
}
