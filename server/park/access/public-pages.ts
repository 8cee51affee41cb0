/** The pages that a visitor sees. Each is one small reply without a script, so it opens in any phone's web view. */
import { hash } from 'node:crypto'
import { DECISIONS, WHEREABOUTS } from '../../../api/park/access/labels'
import { Markup, markup } from '../../base/markup'
import { isPast, type StoredVisit } from './visits'

/**
 * Builds the visitor pages as finished HTML strings: the form, the state of a visit, and a plain
 * message, each wrapped by `page`. `ENTRIES` drives both sides of the form: `formPage` draws the
 * inputs from it, and the handler in `invitations.ts` reads and checks the posted values by it.
 * Its order is thus the order on screen and the order in which the first problem is found.
 * `PAGE_POLICY` must go out with the pages, as it admits their style by hash.
 */
export const ENTRIES = [
  { name: 'name', label: '姓名', type: 'text', most: 60 },
  { name: 'phone', label: '手机号', type: 'tel', most: 30 },
  { name: 'org', label: '来访单位', type: 'text', most: 60 },
  { name: 'reason', label: '来访事由', type: 'text', most: 200 },
  { name: 'visit_at', label: '来访时间', type: 'datetime-local', most: 19 },
  { name: 'plate_no', label: '车牌号', type: 'text', most: 20 },
] as const
/**
 * The keys follow `ENTRIES`, so an entry added there also reaches `addVisit`, into which
 * `register` spreads the values.
 */
export type Entries = Record<(typeof ENTRIES)[number]['name'], string>

export interface Invited {
  company_name: string
  host: string
  note: string
}

/**
 * Serves the first opening, with only the time filled in, and a rejected post, with the visitor's
 * own values and the problem. The hidden receipt must stay the same across both, because the pass
 * is hashed from it and a form sent twice is recognised by that pass.
 */
export function formPage(
  { company_name, host, note }: Invited,
  receipt: string,
  entries: Partial<Entries>,
  problem = '',
) {
  const fields = ENTRIES.map(({ name, label, type, most }) => {
    // Matches `problemOf`, which checks an empty name but skips other entries left empty. The
    // browser's limits are only a convenience; lengths are checked again on posting.
    const [star, required] = name === 'name' ? [' *', 'required'] : ['', '']
    return markup`<label>${label}${star}<input name="${name}" type="${type}" maxlength="${most}" value="${entries[name] ?? ''}" ${required}></label>`
  })
  return page(
    '访客登记',
    markup`<p>${company_name} · ${host} 邀请您来访</p>
${note && markup`<p class="told">${note}</p>`}
${problem && markup`<p class="told red" role="alert">${problem}</p>`}
<form method="post"><input type="hidden" name="receipt" value="${receipt}">${fields}<button>提交登记</button></form>
<p>以上信息只用于本次来访，接待人和门岗可以看到。</p>`,
  )
}

/** How the visit stands. While the host hasn't decided, the page asks again by itself. */
export function passPage(visit: StoredVisit & { company_name: string }) {
  const { company_name, name, host, visit_at, approve_status } = visit
  // The last argument makes the page reload while the decision is open. Once the host has decided,
  // the reloading stops.
  return page(
    '访客通行',
    markup`<p>${company_name}</p>${standing(visit)}
<p>访客：${name}<br>接待人：${host}<br>来访时间：${visit_at}</p>`,
    DECISIONS[approve_status].open,
  )
}

/**
 * The order of the cases matters: the pass code appears only when the host has agreed, the visit
 * isn't over and the day hasn't passed.
 */
function standing(visit: StoredVisit) {
  const { host, approve_status, status, qr } = visit
  const { open, welcome } = DECISIONS[approve_status]
  const { over, inside } = WHEREABOUTS[status]
  if (open)
    return markup`<p class="told amber">⏳ 已登记，等待 ${host} 确认接待</p><p>确认后通行码会显示在本页，请收藏或保持打开。</p>`
  if (!welcome) return markup`<p class="told red">⛔ ${host} 暂时无法接待，请另约时间</p>`
  if (over) return markup`<p class="told">本次来访已结束，感谢光临</p>`
  // Someone already inside keeps seeing the code even when the booked day is past.
  if (!inside && isPast(visit)) return markup`<p class="told amber">预约的日期已过，请重新登记</p>`
  return markup`<p class="told green">✅ ${inside ? '已入厂' : `${host} 已确认接待，请向门岗出示通行码`}</p>
<output aria-label="通行码">${qr}</output>`
}

export function messagePage(text: string) {
  return page('访客登记', markup`<p class="told red">${text}</p>`)
}

const STYLE = `
:root{color-scheme:light dark;--ground:#f5f7fb;--card:#fff;--line:#d5dbe6;--text:#111827;--soft:#5b6577;--blue:#1d4ed8;--green:#15803d;--amber:#b45309;--red:#c81e1e}
@media (prefers-color-scheme:dark){:root{--ground:#0d121c;--card:#161d2b;--line:#33405a;--text:#eef2f9;--soft:#a7b1c4;--blue:#93b4ff;--green:#5fd38a;--amber:#f5b355;--red:#ff8a8a}}
*{box-sizing:border-box}
body{margin:0;padding:16px;background:var(--ground);color:var(--text);font:16px/1.5 -apple-system,'PingFang SC','Microsoft YaHei',sans-serif;overflow-wrap:anywhere}
main{max-width:440px;margin:auto;padding:20px;border-radius:14px;background:var(--card)}
h1{margin:0;font-size:22px}
p,label{margin:10px 0;color:var(--soft);font-size:14px}
label,input,button,output{display:block;width:100%}
input,button{min-height:46px;margin-top:4px;padding:0 12px;border:1px solid var(--line);border-radius:10px;background:none;color:var(--text);font:inherit;font-size:16px}
button{margin-top:18px;border:0;background:#1d4ed8;color:#fff;font-weight:600}
output{padding:20px 0;font:700 36px ui-monospace,monospace;letter-spacing:.12em;text-align:center}
.told{padding:12px;border:1px solid;border-radius:10px;color:var(--blue);font-size:15px}
.green{color:var(--green)}.amber{color:var(--amber)}.red{color:var(--red)}`

/**
 * Hashed from `STYLE` when the module loads, so editing the style needs no change here. With
 * `default-src 'none'`, a script, a web font or an outside image would be blocked; `data:` is
 * there for the empty icon.
 */
export const PAGE_POLICY =
  `default-src 'none'; style-src 'sha256-${hash('sha256', STYLE, 'base64')}'; img-src data:; ` +
  `form-action 'self'; base-uri 'none'; frame-ancestors 'none'`

/**
 * `STYLE` goes in as ready `Markup`, since the text between the style tags must equal the hashed
 * text exactly or the browser drops it. Reloading uses a meta refresh every 5 seconds, which works
 * without a script.
 */
function page(title: string, body: Markup, asksAgain = false) {
  return markup`<!doctype html><html lang="zh-CN"><meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1"><meta name="robots" content="noindex">
${asksAgain ? markup`<meta http-equiv="refresh" content="5">` : ''}
<link rel="icon" href="data:,"><title>${title}</title><style>${new Markup(STYLE)}</style>
<main><h1>🚪 ${title}</h1>${body}</main></html>`.text
}
