/** The home of quality: this device's log of checked batches, and the ways to the inspection orders. */
import type { DataOf } from '../../../api/contract'
import { passRate, resultOf } from '../../../api/equipment/quality/rules'
import { goodRate } from '../../../api/warehouse/units'
import { html, adding, button, ways, card, toast } from '../../kit/page'
import { withWeekday, ymd } from '../../kit/dates'
import { ask } from '../../kit/dialogs'
import { kpi, kpis, tag, toned, row, rows } from '../../kit/records'
import { field, form, type Values } from '../../kit/form'
import { nextNo, PLANNED_ORDERS, saveAll } from '../../production/orders/schedule/records'
import { onlyHere, remove } from '../../shell/storage/only-here'
import { may } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, here, to } from '../../shell/routing/routing'
import { inTrade, worded } from '../../shell/words/industry-words'
import { checkedEver, QUALITY_LOG, type QualityRecord } from './records'

/**
 * Keyed by the verdicts of `resultOf`; a further verdict would need its colour here.
 */
const COLOURS = { 合格: 'green', 待复检: 'amber', 返工: 'red' } as const

/**
 * The page is drawn from the device's own log first, without waiting for the back end.
 */
export async function vQCHome() {
  // Undefined until the statistics have arrived, and for good without the right to see them. Up to
  // then the rate rests on the log alone and the pending count reads 0.
  let counted: DataOf<'GET /qc/insp/stats'> | undefined
  drawPage(() => {
    // Joins the back end's counts with this log. If every entry has an `all` of 0 there is nothing
    // to take a rate of, and the tile shows a dash.
    const tried = checkedEver(counted?.ever)
    // Verdicts aren't stored but worked out from each record, here and in `recordRow`, so the
    // tiles and the tags agree.
    const judged = (verdict: string) => QUALITY_LOG.filter((record) => resultOf(record) === verdict).length
    return [
      {
        back: backTo('返回', 'vMes'),
        title: '🔍 生产质检',
        sub: '批次 · 合格率 · 返工跟踪',
        tools: onlyHere(),
      },
      kpis(
        kpi('质检批次', QUALITY_LOG.length),
        tried.some(({ all }) => all) ? kpi('综合合格率', goodRate(tried), '%') : kpi('综合合格率', '—'),
        kpi('返工批次', judged('返工')),
        kpi('待复检', judged('待复检')),
      ),
      may('qc.view') &&
        ways(
          button('📋 检验单（来料/完工）', to('vQCInsp')),
          button(`待检 ${counted?.pending ?? 0}`, to('vQCInsp', true), counted?.pending ? 'main' : ''),
        ),
      adding('＋ 质检记录', enterRecord),
      card(`质检记录（${QUALITY_LOG.length}）`, rows(QUALITY_LOG.toReversed(), recordRow, '暂无质检记录')),
    ]
  })
  // Assigned to the variable that the drawing function reads each time it runs, so it must stay
  // outside that function.
  if (may('qc.view')) counted = (await here(apiGet('/qc/insp/stats'))).data
}

async function forget(record: QualityRecord) {
  if (await ask(`删除该质检记录？\n${record.batch} · ${record.product}`)) remove(QUALITY_LOG, record)
}

/**
 * The verdict gives both the tag and the rate their colour. Without a work order, and with no
 * rejected pieces, those parts are left out.
 */
function recordRow(record: QualityRecord) {
  const { batch, product, oid, date, pass, total, fail, note } = record
  const verdict = resultOf(record)
  const rate = toned(`${passRate(record)}%`, COLOURS[verdict])
  return row({
    title: `${batch} · ${product}`,
    mark: tag(verdict, COLOURS[verdict]),
    text: [
      `${oid && `工单 ${oid} · `}${withWeekday(date)}`,
      html`合格 ${toned(pass, 'green')} / ${total} · 合格率 ${rate}${!!fail && ` · 不合格 ${fail}`}`,
      note,
    ],
    buttons: [button('删除', () => forget(record), 'small danger')],
  })
}

function enterRecord() {
  const orders = PLANNED_ORDERS.map(({ code, product }) => [code, `${code} · ${product}`] as const)
  const pieces = { hint: '0', min: 0, whole: true }
  const fields = {
    oid: field.select('关联工单（可留空）', orders, { none: '不限工单' }),
    batch: field.text('批次号', { hint: '如 QC-1127-001', required: '请填批次和产品' }),
    product: field.text('产品名称', {
      hint: inTrade('如 精装画册', '如 控制面板'),
      required: '请填批次和产品',
    }),
    total: field.number('总数', pieces),
    pass: field.number('合格数', pieces),
    note: field.text('备注 / 问题说明', { hint: worded('如 色差、套印不准等') }),
  }
  const entry = form(fields)
  // `qcCreate` uses `box`, which is assigned by the time anyone can save.
  const box = entry.sheet('＋ 质检记录', '保存', qcCreate, { as: 'box' })

  function qcCreate({ oid = '', total = 0, pass = 0, ...texts }: Values<typeof fields>) {
    // 97 good of 100 leave 3 rejected. More good ones than the total, such as 12 of 10, give 0 and
    // not -2.
    const fail = Math.max(0, total - pass)
    // The number is worked out before the record goes in, and the record goes to the front of the
    // log. Deleting and redrawing rely on that order only through `toReversed` on the page.
    QUALITY_LOG.unshift({ no: nextNo(QUALITY_LOG), ...texts, oid, total, pass, fail, date: ymd() })
    box.close()
    // The list itself tells when the device doesn't take it.
    if (saveAll(QUALITY_LOG)) toast('质检已保存')
  }
}
