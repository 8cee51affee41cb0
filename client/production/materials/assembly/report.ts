/** Reports of assembly work, with their wages beside the crew's quota. */
import { yuan } from '../../../../api/money'
import type {
  FinishedGood,
  NewReport,
  ReportFields,
} from '../../../../api/production/materials/assembly/routings'
import { assemblyWage } from '../../../../api/production/materials/assembly/rules'
import { kpiOf } from '../../../kit/amounts'
import { fmt, kpi, kpis, toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { html, callout, card, notes } from '../../../kit/page'
import { table } from '../../../kit/table'
import { enteredIn } from '../../../shell/words/hints'
import { made } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { newestIn } from '../../../shell/requests/mirrors'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage } from '../../../shell/routing/routing'
import { takeBack } from '../../../shell/requests/taking-back'
import { amount } from '../../../warehouse/stock/goods-and-papers'
import { fixed, headed, hourly, money, nameCell, toLineWork } from '../figures-and-marks'
import { mayTakeBack } from '../../mistyped'
import { ASSEMBLY_ROUTINGS } from '../records'
import { seenOf } from '../../../kit/edits'

export async function vAsmReport() {
  const [{ count, qty, wage, newest }, goods, last] = await ready(
    [ASSEMBLY_ROUTINGS],
    apiGet('/asm/reports'),
    apiGet('/asm/goods'),
    newestIn('assemblyReports'),
  )
  // The quantities come one entry per unit. A wage per piece makes sense only with a single unit:
  // 300 yuan over 1,200 pieces shows ¥0.250, no reports show ¥0.000, and a second unit shows a
  // dash, since pieces and sets can't share one average.
  const [one, others] = qty
  const routings = ASSEMBLY_ROUTINGS.map(({ code, name }) => [code, `${code} · ${name}`] as const)
  // The first routing is chosen from the start; with none, the value stays undefined and the field
  // says so.
  const report = form({
    art: field.select('组装工艺', routings, {
      value: routings[0]?.[0],
      none: !routings.length && '暂无组装工艺',
      note: enteredIn('组装工艺', 'vAsmSetup', routings),
    }),
    qty: field.number('组装数量'),
    hours: field.number('实际工时 小时', { min: 0 }),
    mode: field.one('计价方式', ['计件', '计时'], { value: '计件', required: true }),
    rate: field.number('单价 / 时薪', { note: '组装工资只在这里统计，不计入工资条，发放时请人事另加' }),
  })
  // The same typed values feed both the live preview and the saving, each through whole, so the
  // two work from the same figures.
  drawPage(
    { back: toLineWork(), title: '📋 组装报工', sub: '组装工时 · 计件工资 · 与定额对比' },
    kpis(
      kpi('报工笔数', fmt(count), '笔', '累计'),
      kpiOf('组装数量', made(qty), '累计'),
      kpi('工资合计', yuan(wage), '', '累计'),
      kpi('单件工资', others ? '—' : money(one ? wage / one.qty : 0, 3), '', others ? '有多种单位' : '平均'),
    ),
    may('mes.edit') &&
      card(
        '新报工',
        report.view('提交组装报工', (typed) => save({ ...whole(typed), seen: seenOf(last, 'newest') }), {
          live: (typed) => expected(whole(typed), goods),
        }),
      ),
    card(
      `报工记录（${count}）`,
      table(
        newest,
        [
          ['单号', ({ no }) => no],
          ['成品', nameCell, 'name'],
          ['数量', (each) => amount(each), 'n'],
          ['工时', ({ hours }) => `${hours} h`, 'n'],
          ['工资', (each) => money(each.wage), 'sum'],
          ['报工人', ({ by }) => by],
          may('mes.edit') && [
            '操作',
            ({ no, ...report }) =>
              mayTakeBack(report) && takeBack(() => apiPost('/asm/report/undo', { no }), `组装报工 ${no}`),
            'acts',
          ],
        ],
        { none: '暂无报工' },
      ),
      count > newest.length && `最近 ${newest.length} 笔`,
    ),
    notes('计件：工资 = 数量 × 单价', '计时：工资 = 工时 × 时薪 × 定员', '与定额人工对比：工艺定员×工时×¥32'),
  )
}

/**
 * Fills what is still blank, since the preview runs on a half-filled form. The defaults apply only
 * to undefined, so a 0 that was typed stays as it is.
 */
function whole({
  art = '',
  qty = 0,
  hours = 0,
  mode = '计件',
  rate = 0,
}: Partial<ReportFields>): ReportFields {
  return { art, qty, hours, mode, rate }
}

function expected(report: ReportFields, goods: FinishedGood[]) {
  const routing = ASSEMBLY_ROUTINGS.by('code').get(report.art)
  // No preview until a known routing is chosen, as crew and quota depend on it.
  if (!routing) return false
  const { qty, hours, mode } = report
  const { crew, wage, quota, stdHours, efficiency } = assemblyWage(routing, report)
  // A wage of 120 against a quota of 100 reads "超 ¥20.00" in red; 80 reads "省 ¥20.00" in green.
  // Equal amounts fall on the green side with ¥0.00.
  const against =
    wage > quota ? toned(`超 ${money(wage - quota)}`, 'red') : toned(`省 ${money(quota - wage)}`, 'green')
  // Efficiency and the comparison with the quota wait until hours are entered, for piecework too.
  // The wage per piece waits for a quantity, which also keeps the division away from 0.
  return callout(
    headed(
      `${routing.code} · ${routing.name}`,
      `· 标准产能 ${hourly(routing, goods)} ｜ 定员 ${crew} 人`,
      `· 标准工时 ${fixed(stdHours, 2)} h${hours ? `（实际 ${hours} h，效率 ${fixed(efficiency, 0)}%）` : ''}`,
      `· 本次工资 ${money(wage)}（${mode}）`,
      html`· 定额人工 ${money(quota)} ${!!hours && against}`,
      `· 单件工资 ${qty ? money(wage / qty, 4) : '—'}`,
    ),
  )
}

function save(report: NewReport) {
  // Number and wage are those of the answer, so the user sees what was recorded and not the figure
  // of the preview.
  return saved(apiPost('/asm/report', report), { done: ({ no, wage }) => `报工已提交：${no} ${money(wage)}` })
}
