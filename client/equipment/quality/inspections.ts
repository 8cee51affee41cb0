/** The inspection orders, and the sheet in which an inspector gives the result of one. */
import { html, button, empty, facts, note, minuteOf } from '../../kit/page'
import type { DataOf } from '../../../api/contract'
import type { InspectionOrder } from '../../../api/equipment/quality'
import { DEFECT_TYPES } from '../../../api/equipment/quality/rules'
import { INSPECTION_STATES, type InspectionResult } from '../../../api/equipment/states'
import { asOptions, chips } from '../../kit/choices'
import { sheet } from '../../kit/dialogs'
import { fmt, kpi, kpis, rateText, tag, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { worded } from '../../shell/words/industry-words'
import { myName, may } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, chosenHere, to, redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { takeBack } from '../../shell/requests/taking-back'

/**
 * Keyed by the `source_type` of an order, so a further type needs its label here.
 */
const SOURCES = { purchase: '来料', semi: '半成品', finish: '完工', return: '客户退货' }
/**
 * The empty value comes first and means all states; the others are the keys of the state table, so
 * a state added there turns up as a filter too.
 */
const FILTERS = [['', '全部'] as const, ...asOptions(Object.keys(INSPECTION_STATES) as InspectionResult[])]

/**
 * With `onlyPending` the list opens on the orders still to be inspected, and the chips can widen
 * it from there.
 */
export function vQCInsp(onlyPending = false) {
  const view = chosenHere<{ filter: InspectionResult | '' }>({ filter: onlyPending ? '待检' : '' })
  // Holds how many orders are asked for. `load` sends that as the limit, and `more` in the content
  // offers the older ones.
  const shown = reach()
  return service({
    head: { back: backTo('返回质检', 'vQCHome'), title: '📋 检验单', sub: '来料检验 · 完工检验 · 合格放行' },
    // An empty filter adds nothing to the address; the states are Chinese words and have to be
    // encoded. The statistics are asked for without the filter, so the tiles stay the same
    // whichever chip is chosen.
    load: () =>
      together(
        apiGet(
          `/qc/insp/list?limit=${shown.newest}${view.filter && `&result=${encodeURIComponent(view.filter)}`}`,
        ),
        apiGet('/qc/insp/stats'),
      ),
    // The replies come in the order in which `load` lists the requests.
    content: ([{ list, more }, stats]) => [
      figures(stats),
      chips<typeof view.filter>(FILTERS, view.filter, (chosen) => ((view.filter = chosen), redraw())),
      rows(
        list,
        orderRow,
        empty('暂无检验单', [
          note('来料到货、工单完工后自动生成'),
          button('采购订单', to('vPurchases'), 'small main'),
        ]),
      ),
      shown.more('更早的检验单', more),
    ],
  })
}

function figures({ pending, passed, rejected, month }: DataOf<'GET /qc/insp/stats'>) {
  return kpis(
    kpi('待检', pending, '', '', 'wn'),
    kpi('已合格', toned(passed, 'green')),
    kpi('不合格', rejected, '', '', 'dn'),
    kpi('本月合格率', toned(rateText(month.rate, month.checked), 'blue')),
  )
}

/**
 * The `!!` turns a quantity of 0 into false, which leaves its part out; the bare number would be
 * printed as 0. With 97 passed and 3 rejected both parts appear.
 */
function orderRow(order: InspectionOrder) {
  const { qc_no, mat_name, sku, result, source_type, source_no, idt } = order
  const { qty, unit, ok_qty, ng_qty, defect_type } = order
  return row({
    key: qc_no,
    title: `${qc_no} · ${mat_name || sku}`,
    end: tag(result, INSPECTION_STATES[result].tone),
    text: [
      `${SOURCES[source_type]} · ${source_no || '—'} · ${idt}`,
      html`送检 ${fmt(qty)}
      ${unit}${!!ok_qty && html` · 合格 ${toned(fmt(ok_qty), 'green')}`}${
        !!ng_qty && html` · 不合格 ${toned(fmt(ng_qty), 'red')}`
      }${defect_type && ` · ${worded(defect_type)}`}`,
    ],
    open: () => judge(order),
  })
}

function judge(order: InspectionOrder) {
  const { id, qc_no, mat_name, source_no, batch_no, qty, unit, result } = order
  // Orders for purchased goods are left out here, so their result can't be taken back from this
  // sheet.
  const isJudged = !INSPECTION_STATES[result].waiting && order.source_type !== 'purchase'
  // The inspector who gave the result or the owner may take it back. The button further down asks
  // for the right to edit as well.
  const mayUndo = isJudged && (order.inspector === myName() || may('owner'))
  // The first of each pair is what gets sent, the second only what is read, so the wording for an
  // industry doesn't reach the stored type.
  const defects = DEFECT_TYPES.map((type) => [type, worded(type)] as const)
  const entry = form({
    ok: field.number('合格数量', { value: qty, min: 0 }),
    ng: field.number('不合格数量', { value: 0, min: 0 }),
    defect: field.select('缺陷类型', defects, { none: '无' }),
    note: field.text('备注', { hint: '问题描述', max: 500 }),
  })
  // The form starts with the whole quantity as passed and none rejected. Emptied numbers count as
  // 0, quantities are sent as text, and no defect as an empty text.
  const findings = () =>
    entry.view('提交检验结果', ({ ok = 0, ng = 0, defect, note }) =>
      saved(
        apiPost('/qc/insp/submit', {
          id,
          ok_qty: String(ok),
          ng_qty: String(ng),
          defect_type: defect ?? '',
          note,
        }),
        { done: (reply) => `检验完成：${reply.result}` },
      ),
    )
  // A waiting order shows the form, or nothing in its place without the right to edit; a judged
  // one shows its record. After taking back, the sheet closes and the list is loaded anew, as
  // `order` still has the old result.
  sheet(
    qc_no,
    (box) => [
      facts(
        ['物料', mat_name],
        ['来源', source_no],
        ['批次', batch_no],
        ['送检数量', `${fmt(qty)} ${unit}`],
        ['结果', result],
      ),
      INSPECTION_STATES[result].waiting ? may('qc.edit') && findings() : recorded(order),
      mayUndo &&
        may('qc.edit') &&
        takeBack(
          () => apiPost('/qc/insp/undo', { id }),
          undefined,
          () => (box.close(), redraw()),
        ),
    ],
    { id: 'qiSheet' },
  )
}

function recorded({ ok_qty, ng_qty, defect_type, inspector, hat, note }: InspectionOrder) {
  // Gives one pair or none, so that spreading it leaves out the whole line where the text is
  // empty.
  const given = (label: string, text: string) => (text ? [[label, text] as const] : [])
  return facts(
    ['合格', toned(fmt(ok_qty), 'green')],
    ['不合格', toned(fmt(ng_qty), ng_qty > 0 && 'red')],
    ...given('缺陷', worded(defect_type)),
    ['检验员', inspector],
    ['完成时间', minuteOf(hat)],
    ...given('备注', note),
  )
}
