/** The line and the steps that the set-up wizard offers to each industry. */
import type { Advised, CostIndustry } from './choices'
import type { CostLine, Step } from './config'

/**
 * Both measures reach the steps through `stepsOf`. At 0.338 m per piece, one metre of web holds
 * just under three pieces.
 */
export const FIRST_LINE: CostLine['line'] = {
  name: '主生产线',
  workshop: '生产车间',
  web_width_mm: 889,
  meters_per_pcs: 0.338,
}

/**
 * The web's measures belong to the line, not to a template, so they are left out here until
 * `stepsOf` adds them.
 */
export type TemplateStep = Omit<Step, 'web_width_mm' | 'meters_per_pcs'>

/**
 * Four numbers stand side by side, so two swapped by mistake would still compile. A row without a
 * unit counts pieces per hour.
 */
type Row = [name: string, power_kw: number, speed: number, man_count: number, wage: number, unit?: 'm_min']

/** Numbers the segments from 1, and makes the last step of each its reporting point. */
const line = (segments: Record<string, Row[]>): readonly TemplateStep[] =>
  Object.entries(segments).flatMap(([seg_name, rows], seg) =>
    rows.map(([name, power_kw, speed, man_count, wage, unit], at): TemplateStep => ({
      name,
      seg_no: seg + 1,
      seg_name,
      is_checkpoint: Number(at === rows.length - 1),
      power_kw,
      speed,
      speed_unit: unit ?? 'pcs_h',
      man_count,
      wage,
    })),
  )

/**
 * The order of the keys numbers the segments, so moving one renumbers those after it. In `print`,
 * 印刷线 is segment 2 and only its last row, 烘干定型, is a checkpoint; a segment with a single row
 * reports at that row.
 */
export const COST_TEMPLATES: Record<CostIndustry, readonly TemplateStep[]> = {
  print: line({
    备料: [['开料', 5, 3000, 1, 28]],
    印刷线: [
      ['纸张预涂', 12, 150, 1, 30, 'm_min'],
      ['印刷', 22, 150, 2, 32, 'm_min'],
      ['覆膜', 8, 120, 1, 30, 'm_min'],
      ['烫金', 12, 90, 1, 26, 'm_min'],
      ['烘干定型', 15, 120, 1, 28, 'm_min'],
    ],
    模切: [['模切', 7.5, 10_000, 1, 35]],
    糊盒: [['糊盒', 3, 5000, 1, 25]],
    包装: [
      ['质检', 0.5, 2000, 1, 30],
      ['包装', 1, 1500, 2, 30],
    ],
  }),
  electron: line({
    备料: [['备料', 3, 2000, 1, 26]],
    贴装: [
      ['SMT 贴片', 18, 8000, 2, 32],
      ['回流焊', 25, 8000, 1, 30],
    ],
    检测: [['AOI 检测', 4, 6000, 1, 30]],
    组装: [
      ['组装', 2, 1200, 3, 26],
      ['功能测试', 5, 1000, 1, 32],
    ],
    包装: [['包装', 1, 1500, 2, 25]],
  }),
  machine: line({
    下料: [['下料', 15, 300, 1, 30]],
    粗加工: [
      ['车削', 22, 120, 1, 35],
      ['铣削', 18, 100, 1, 35],
    ],
    精加工: [['磨削', 12, 80, 1, 38]],
    检验: [['检验', 2, 400, 1, 30]],
    包装: [['包装', 1, 300, 1, 25]],
  }),
  chem: line({
    投料: [['投料', 10, 50, 2, 28]],
    反应: [['反应釜', 60, 20, 2, 30]],
    分离: [['分离', 25, 40, 1, 28]],
    包装: [['灌装包装', 8, 100, 2, 25]],
  }),
  general: line({
    备料: [['备料', 5, 1000, 1, 26]],
    加工: [['加工', 15, 500, 2, 30]],
    检验: [['检验', 2, 800, 1, 28]],
    包装: [['包装', 1, 600, 1, 25]],
  }),
}

/** The steps with their line's web. Its length per piece counts only where output is measured in metres. */
export function stepsOf(
  steps: readonly TemplateStep[],
  { web_width_mm, meters_per_pcs }: CostLine['line'],
  unit: Advised['meter_unit'],
): Step[] {
  // Each step is copied, since the templates are shared and must stay unchanged. With `FIRST_LINE`
  // and the unit 'm' every step gets 889 and 0.338; with another unit it gets 889 and 0.
  return steps.map((step) => ({ ...step, web_width_mm, meters_per_pcs: unit === 'm' ? meters_per_pcs : 0 }))
}
