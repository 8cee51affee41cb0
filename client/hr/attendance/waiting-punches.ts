/** The approval centre's block of field punches that wait for the user. */
import type { FieldPunch } from '../../../api/hr/punch-requests'
import { shortDay } from '../../../api/times'
import { tag, row, rows } from '../../kit/records'
import { html, fold } from '../../kit/page'
import { show } from '../../shell/routing/routing'

export function waitingPunches(punches: readonly FieldPunch[]) {
  if (!punches.length) return false
  // Many of them would hide the documents below.
  return fold(`🛵 外勤打卡待确认（${punches.length}）`, rows(punches, punchRow), punches.length <= 3)
}

function punchRow({ no, type, name, date, hm, kind, reason, loc, photo, anomaly }: FieldPunch) {
  const hints = anomaly.length ? [html`<span class="bad">⚠️ ${anomaly.join(' ｜ ')}</span>`] : []
  return row({
    title: `${type} · ${name}`,
    mark: tag('待确认', 'amber'),
    text: [`${no} ｜ ${shortDay(date)} ${hm} ｜ ${kind}`, reason, `📍 ${loc} ｜ 📷 ${photo}`, ...hints],
    open: () => show('vFieldConfirm', no),
  })
}
