/** The report that ends a shift: its output, its consumption, and the energy of its hours. */
import { yuan } from '../../../../api/money'
import { hoursBetween } from '../../../../api/production/floor/crews'
import {
  type EnergyRow,
  estimatedEnergy,
  hoursOfEnergy,
  type Span,
} from '../../../../api/production/floor/energy'
import type { EndedShift, Shift } from '../../../../api/production/floor/shifts'
import { stepOutKind, stepUnit } from '../../../../api/production/structure/routing-rules'
import { html, stack, button, callout, card, note, wrapping } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { fmt, toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { ready, savedAfterAsking } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { formSaved } from '../../../shell/routing/giving-way'
import { drawPage, show } from '../../../shell/routing/routing'
import { ROUTINGS } from '../../structure/records'
import { drawGone } from '../../structure/layout'
import { clockOf, listed, quantity } from '../labels'
import { loadWorkers, WORKERS } from '../people'
import { type Station, stepAt } from '../records'
import { backToStep, quantities, sentFrom } from './station'

/**
 * Keyed by what `stepOutKind` returns; "none" also removes the output card from the page and
 * renumbers the others.
 */
const NATURES = { finished: '产出成品', semi: '产出半成品', none: '纯消耗（不产出）' }

/**
 * The station is looked up only after `ready`, as it comes from the loaded routings. An unknown
 * code draws the "gone" page.
 */
export async function vStepEndReport(code: string, worker: string) {
  const [open] = await ready(
    [ROUTINGS],
    apiGet(`/floor/shifts/open?code=${encodeURIComponent(code)}`),
    loadWorkers(),
  )
  const station = stepAt(code)
  // If the worker has several open shifts in the list, the last one counts. With none, the report
  // is still drawn, with a warning and zero hours.
  const shift = open.list.findLast((each) => each.worker === worker)
  return station ? drawReport(station, worker, shift, open) : drawGone('工序')
}

function drawReport(
  station: Station,
  worker: string,
  shift: Shift | undefined,
  { now, reported }: { now: string; reported: Span[] },
) {
  const { routing, step, code } = station
  // The shift's own name goes first, then the list of workers, then a dash.
  const name = shift?.by ?? WORKERS.find(({ id }) => id === worker)?.name ?? '—'
  const kind = stepOutKind(step)
  // `now` came with the loaded shifts, so the hours don't hang on the device's clock, and they
  // stay fixed while the page is open.
  const out = shift?.out ?? now
  const hours = shift ? hoursBetween(shift.in, out) : 0
  // Leaves out what colleagues have already reported for this step. If a shift of 8 hours has 5
  // left to report, the energy is computed for 5 and the note under the table explains the
  // difference.
  const energyHours = shift ? hoursOfEnergy({ in: shift.in, out }, reported) : 0
  // Computed once, without corrections, because these row objects identify the fields of `used`.
  // Rows computed later are new objects and have to be matched to these by position.
  const computed = estimatedEnergy(step, energyHours)?.rows ?? []
  const output = form({
    outQty: field.number(`产出数量 ${stepUnit(routing, step)}`, { hint: '0' }),
    bad: field.number('不良/废品数（可选）', { min: 0 }),
  })
  const consumed = quantities(
    step.ins,
    (input) => `${input.name} 实际消耗`,
    ({ qty }) => qty,
  )
  const used = quantities(
    computed,
    ({ item }) => `${item} 用量`,
    ({ qty }) => qty,
  )

  // Consumption is read before energy, and either one failing stops the report before anything is
  // sent.
  const submitReport = () =>
    output.submit(({ outQty = 0, bad = 0 }) => {
      const inputs = consumed.read()
      const energy = inputs && used.read()
      if (!inputs || !energy) return undefined
      // An empty output counts as 0, and a negative one such as -5 is raised to 0. For a step
      // without output the fields aren't drawn, so 0 goes out.
      const report = { ...sentFrom(station, inputs), worker, outQty: Math.max(0, outQty), bad, energy }
      // The report is put together once, so what is posted after the user's confirmation differs
      // only in `confirmed`.
      return savedAfterAsking((confirmed) => apiPost('/floor/end-report', { ...report, confirmed }), {
        done: `${name} 已下班，工位释放`,
        // The receipt waits until the step's page is shown, so that it is told over that page and
        // not over the form left behind.
        async next(ended) {
          formSaved()
          await show('vStepScan', code)
          void say(receipt(station, name, ended))
        },
      })
    })

  // The caller words the empty case, because a step without output may use energy alone.
  const consumption = (none: string) =>
    step.ins.length
      ? table(step.ins, [
          ['物料', (input) => wrapping(input.name)],
          ['标准用量', quantity, 'n'],
          ['实际消耗', consumed.field],
        ])
      : note(none)

  // `rows` and `computed` must have the same order and length: the row at index 2 takes the field
  // of `computed[2]`.
  const energyTable = (rows: EnergyRow[]) =>
    table(rows, [
      ['项目', ({ item }) => item],
      ['设备参数', ({ spec }) => wrapping(spec)],
      ['用量', ({ unit }, at) => html`${used.field(computed[at]!)} ${unit}`, 'entry'],
      ['单价', ({ price }) => price && yuan(price), 'n'],
      ['金额', ({ cost }) => (cost ? yuan(cost) : '—'), 'sum'],
    ])

  drawPage(() => {
    // Computed anew at each drawing from the amounts now entered, so the costs and the total
    // follow the user's corrections. Without a result the energy card is left out.
    const energy = estimatedEnergy(step, energyHours, used.values())
    return [
      { back: backToStep(code), title: '下工上报', sub: `${routing.prod} · ${step.name} · ${name}` },
      callout(
        `· 上工时间 ${shift ? clockOf(shift.in, out) : '—'} ｜ 下工时间 ${clockOf(out, shift?.in)}\n· 工序性质 ${NATURES[kind]}`,
      ),
      !shift &&
        callout(
          html`${name} 在本工序没有未下工的记录，这里填写的内容不会记入台账
          ${button('▶ 去上工打卡', () => show('vStepScan', code), 'small main')}`,
          'amber',
        ),
      kind === 'none'
        ? card('① 物料消耗（纯消耗工序，只报消耗）', consumption('无耗材（仅能耗工序）'))
        : [
            card('① 产品产出', html`<div class="form side-by-side">${output.fields()}</div>`),
            card('② 物料消耗（实际用掉多少）', consumption('无耗材')),
          ],
      energy &&
        card(
          `${kind === 'none' ? '②' : '③'} 能耗（按在岗 ${energyHours} 小时自动计算）`,
          stack(
            energyTable(energy.rows),
            html`<div>能耗合计 <b>${yuan(energy.cost)}</b></div>`,
            html`<p class="note">按设备额定功率×负载率×在岗时长自动算，可手工修正实际用量</p>`,
            energyHours < hours && html`<p class="note">同事已上报本工序其余时段的能耗，不重复计算</p>`,
          ),
        ),
      button('提交下工上报', submitReport, 'main'),
    ]
  })
}

/**
 * Built from the server's answer rather than the form, so it shows what was recorded. A missing
 * `outQty` means a step without output, a missing `in` means that no open shift was found, and an
 * `unpaid` of 0 drops its line.
 */
function receipt({ routing, step }: Station, name: string, ended: EndedShift) {
  const { outQty, bad, consume, energy } = ended
  return [
    html`<b>下工完成</b>`,
    '\n',
    html`<b>${step.name}</b>`,
    ` · ${name}\n上工 ${ended.in ? clockOf(ended.in, ended.out) : '—'} → 下工 ${clockOf(ended.out, ended.in)}\n`,
    outQty === undefined
      ? '纯消耗工序，无产出'
      : ['产出 ', html`<b>${fmt(outQty) + stepUnit(routing, step)}</b>`, bad ? `（不良 ${bad}）` : ''],
    !!ended.unpaid && [
      '\n',
      toned(`其中 ${fmt(ended.unpaid)}${stepUnit(routing, step)} 还没有报工，不计工资，请另行报工`, 'amber'),
    ],
    '\n物料消耗：',
    consume.length ? consume.map((line) => `\n· ${listed([line])}`) : '无',
    energy && [
      `\n能耗：${listed(energy.rows)} 合计 `,
      html`<b>${yuan(energy.cost)}</b>`,
      `（在岗 ${energy.hours} h）`,
    ],
    !ended.in && ['\n', toned('没有未下工的记录，以上内容未记入台账', 'amber')],
  ]
}
