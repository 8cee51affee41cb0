/** The report at a segment's end. Where a web runs, hours, metres and pieces follow whichever of them is typed. */
import { hoursFor, metersIn, piecesOf, ratingOf } from '../../../api/finance/costing/segment-rules'
import type { Flow, NewSegmentReport, Segment } from '../../../api/finance/costing/segments'
import { yuan, round } from '../../../api/money'
import { html, callout, note, notes, type View, toast, facts } from '../../kit/page'
import { field, form } from '../../kit/form'
import { apiPost } from '../../shell/requests/rest'
import { savedAfterAsking } from '../../shell/requests/service'

/**
 * Opens the report as a sheet. `isWeb` decides the whole course: with a running web the pieces are
 * derived from hours or metres, otherwise the order's quantity is the starting value. An undefined
 * `kwhPrice` leaves out the notes on how costs are reckoned.
 */
export function reportSegment(wo: Flow['wo'], segment: Segment, kwhPrice: number | undefined) {
  const { seg_no, seg_name, steps, checkpoint_seq } = segment
  const rating = ratingOf(steps)
  const { kW, men, spd, isWeb, mpp } = rating
  // Hours at the slowest step's pace: 500 pieces at 200 an hour give 2.5. Without a speed it is 0,
  // which avoids a division by zero.
  const estimate = spd ? round(wo.qty / spd) : 0
  const made = (meters: number) => piecesOf(rating, meters, wo.unit)
  const counted = `· ${wo.unit}`
  const reckoned = (meters: number) =>
    html`走料 ${meters} m ÷ ${mpp} m/${wo.unit} ≈ <b>${made(meters)}</b> ${wo.unit}`
  // The hours and metres as they were last seen, which tells which of the two the user has changed.
  let seen: { run_hours?: number; meters?: number } = isWeb
    ? { run_hours: 1, meters: metersIn(rating, 1) }
    : { run_hours: estimate }
  // Kept outside the form because it is text for the callout. followHours and followMeters replace
  // it whenever they refill the fields.
  let calculation: View = reckoned(seen.meters ?? 0)

  const report = form(
    {
      run_hours: isWeb
        ? field.number('开机时长（小时）', { value: 1, min: 0 })
        : field.number('实际开机时长（小时）', {
            value: estimate,
            min: 0,
            note: `· 按节拍约 ${estimate.toFixed(2)} h`,
          }),
      meters: field.number('走料米数（可反填）', { value: seen.meters, min: 0, when: () => isWeb }),
      good_qty: isWeb
        ? field.number('合格件数（系统按米数算，可修正）', {
            value: made(seen.meters!),
            min: 0,
            note: counted,
          })
        : field.number('产出数量', { value: wo.qty, min: 0, note: counted }),
      bad_qty: field.number('不良数量', { value: 0, min: 0, note: counted }),
      man_count: field.number(`实际人数（默认按配置 ${men} 人）`, { value: men, min: 0 }),
    },
    ({ run_hours, meters }): void => {
      if (!isWeb) return
      // Whichever value differs from `seen` was typed, and hours are tested first. A corrected
      // piece count changes neither, so it stands until hours or metres are typed again.
      if (run_hours !== seen.run_hours) followHours(run_hours)
      else if (meters !== seen.meters) followMeters(meters)
    },
  )

  // `seen` is updated before the form is filled, so the metres set here already match it and
  // aren't taken for the user's typing.
  function followHours(run_hours?: number) {
    const meters = metersIn(rating, run_hours ?? 0)
    seen = { run_hours, meters }
    calculation = reckoned(meters)
    report.set({ meters, good_qty: made(meters) })
  }

  function followMeters(typed?: number) {
    const meters = typed ?? 0
    const run_hours = hoursFor(rating, meters)
    // Keeps the metres as typed, undefined included. If an emptied field were remembered as 0, the
    // next change anywhere would look like new metres and overwrite a corrected piece count.
    seen = { run_hours, meters: typed }
    calculation = html`${reckoned(meters)} · 用时 ${run_hours.toFixed(2)} h`
    report.set({ run_hours, good_qty: made(meters) })
  }

  function sendReport({
    good_qty = 0,
    bad_qty = 0,
    run_hours = 0,
    man_count = 0,
    meters = 0,
  }: Partial<NewSegmentReport>) {
    // Good and bad pieces are judged together, so 0 good and 3 bad can be reported, while an empty
    // report is refused before anything is sent.
    if (good_qty + bad_qty <= 0) return toast('请填写数量', false)
    const figures = { good_qty, bad_qty, run_hours, man_count, meters: isWeb ? meters : undefined }
    // The report is booked on the segment's checkpoint step, not on the segment's own number. This
    // object hides the form of the same name inside this function.
    const report = { wo_no: wo.wo_no, op_seq: checkpoint_seq, ...figures }
    // The request is built by a function so that the same report can be sent with the `confirmed`
    // that savedAfterAsking supplies.
    return savedAfterAsking((confirmed) => apiPost('/prod/seg/report', { ...report, confirmed }), {
      done: ({ meters, kwh, seg_cost }) =>
        `段${seg_no} 报工完成 · ${meters ? `${meters}m · ` : ''}耗电 ${kwh}kWh${seg_cost === undefined ? '' : ` · 段成本 ${yuan(seg_cost)}`}`,
      failed: '报工失败',
    })
  }

  // `laidOut` is a function declaration, so it can be handed over before the line that defines it.
  report.sheet(html`段${seg_no} ${seg_name} · 报工`, '提交报工', sendReport, {
    id: 'ofReport',
    laidOut,
  })
  // Puts first what the user knows: hours and metres where a web runs, with the pieces after the
  // calculation, and otherwise the output before the hours. The price is tested against undefined,
  // so a price of 0 still brings the notes.
  function laidOut() {
    return [
      note(`${steps.length} 个工步连续走料 · 段末出半成品`),
      facts(
        ['段功率', `${kW.toFixed(1)} kW`],
        ['配置人数', `${men} 人`],
        isWeb ? ['走料速度', `${spd} m/min（瓶颈）`] : ['瓶颈节拍', `${spd} ${wo.unit}/h`],
        isWeb && ['每件用纸', `${mpp} m/${wo.unit}`],
      ),
      isWeb
        ? [report.fields('run_hours', 'meters'), callout(calculation), report.fields('good_qty')]
        : [report.fields('good_qty'), report.fields('run_hours')],
      report.fields('bad_qty', 'man_count'),
      kwhPrice !== undefined &&
        notes(
          `能耗 = ${kW.toFixed(1)} kW × 开机时长 × ${kwhPrice} 元/kWh`,
          '人工 = 人数 × 时薪 × 开机时长',
          '单位成本 = (能耗+人工) ÷ 产出件数（整段摊销）',
        ),
    ]
  }
}
