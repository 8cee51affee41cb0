/** Deciding many documents at once. The centre and the batch page share one selection. */
import { live } from 'lit-html/directives/live.js'
import { type ApprovalItem, valueText } from '../../../../api/approval/documents/overviews'
import type { DataOf } from '../../../../api/contract'
import { html, actionBar, button, decision, panel, empty } from '../../../kit/page'
import { ask, askText, say } from '../../../kit/dialogs'
import { row, rows } from '../../../kit/records'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { onReload } from '../../../shell/storage/lists'
import { dayOf, loadItems, moreButton, statusTag } from './items'
import './centre.css'
import { reachHere } from '../../../shell/requests/reach'

/** The selected numbers. A batch takes only those among them that are shown. */
const selection = new Set<string>()
// The set lives as long as the module, so ticks made in the centre are still there on the batch
// page; a reload of the lists empties it.
onReload(() => selection.clear())

const selected = (shown: ApprovalItem[]) => shown.filter(({ no }) => selection.has(no))

/**
 * Loads its own to-do items without the centre's type or search, so ticked documents that the
 * centre had filtered out can show up here too.
 */
export async function vBatchApprove() {
  const shown = reachHere(50)
  const [found] = await ready([], loadItems({ scope: 'todo' }, shown))
  const { list, count } = found
  const line = ({ no, st, type, by, at, vals }: ApprovalItem) =>
    row({
      title: no,
      mark: statusTag(st),
      text: `${type} ｜ 提交人 ${by} ｜ ${dayOf(at)}${vals['报销金额'] ? ` ｜ ${valueText('报销金额', vals['报销金额'])}` : ''}`,
      ticked: selection.has(no),
      // A click anywhere on the row ticks it; it doesn't open the document.
      open: () => flip(no),
    })
  drawPage(() => [
    {
      back: backTo('返回审批中心', 'vApprovalCenter'),
      title: '批量处理',
      sub: `待我审批 ${count} 张 · 已选 ${selected(list).length}`,
    },
    list.length > 0 && panel(selectAll(list)),
    rows(list, line, empty('暂无待我审批的单据', button('审批中心', to('vApprovalCenter'), 'small main'))),
    moreButton(found, shown),
    list.length > 0 && actionBar(...batchButtons(list, '张单据')),
  ])
}

export function tickBox({ no }: ApprovalItem) {
  return html`<label class="tick-line appr-tick"
    ><input
      type="checkbox"
      aria-label="选择 ${no}"
      .checked=${live(selection.has(no))}
      @change=${() => flip(no)}
  /></label>`
}

/**
 * The box counts only what is shown: with 3 shown and 2 ticked it is off, and a click adds all 3,
 * where the set ignores the 2 it has. With 3 of 3 ticked a click removes them. Ticks on documents
 * that aren't shown stay.
 */
export function selectAll(shown: ApprovalItem[]) {
  const count = selected(shown).length
  function flipAll() {
    for (const { no } of shown) selection[count === shown.length ? 'delete' : 'add'](no)
  }
  return html`<label class="tick-line"
    ><input type="checkbox" .checked=${live(count === shown.length)} @change=${flipAll} />全选（已选 ${count}
    / ${shown.length}）</label
  >`
}

/**
 * The chosen items are fixed when the buttons are drawn, so the number on a button is the number
 * that it sends.
 */
export function batchButtons(shown: ApprovalItem[], unit: string) {
  const items = selected(shown)
  const no = [`✖ 批量驳回（${items.length}）`, () => batch(items, false, unit)] as const
  const yes = [`✅ 批量通过（${items.length}）`, () => batch(items, true, unit)] as const
  // What would do nothing yet isn't the brightest of the page.
  return items.length ? decision(no, yes) : [button(...no), button(...yes)]
}

/**
 * `delete` tells whether the number was there, so one call both tests and removes.
 */
function flip(no: string) {
  if (!selection.delete(no)) selection.add(no)
}

/**
 * Cancelling either dialog ends quietly and keeps the ticks. A blank reason is refused with a
 * message; an approval passes that check because its `op` is a fixed text.
 */
async function batch(items: ApprovalItem[], ok: boolean, unit: string) {
  if (!items.length) return say('请先勾选要处理的单据')
  const op = ok ? '批量通过' : await askText(`请输入批量驳回原因（应用于 ${items.length} ${unit}）`)
  if (op === null) return undefined
  if (!op.trim()) return say('驳回需填写原因')
  const verdict = ok ? '通过' : '驳回'
  if (!(await ask(`确认${verdict} ${items.length} 张单据？`))) return undefined
  return saved(sendBatch(items, ok, op), {
    alert: true,
    done: (counts) => [`已批量${verdict} ${counts.done} ${unit}`, ...leftOut(counts)].join('\n'),
    // The ticks are dropped before the centre is drawn, or its buttons would still count them.
    next: () => (selection.clear(), show('vApprovalCenter')),
  })
}

/**
 * Each number goes with the step at which the user saw the document, not with the number alone.
 */
export function sendBatch(items: ApprovalItem[], ok: boolean, op: string) {
  return apiPost('/approval/batch', { docs: items.map(({ no, step }) => ({ no, step })), ok, op })
}

/** Why a batch didn't take all of its documents. */
export function leftOut({ payouts, skipped }: DataOf<'POST /approval/batch'>) {
  // A count of 0 is falsy and falls out: 2 payouts and 0 skipped give one line, and none of either
  // gives an empty list.
  return [
    payouts && `${payouts} 张在打款节点，请逐张上传打款凭证`,
    skipped && `${skipped} 张已有变动或需单独办理，未处理`,
  ].filter(Boolean)
}
