/** The frame, the look and the form fields of the public pages. */
import { hash } from 'node:crypto'
import type { FastifyReply } from 'fastify'
import { Refusal, refuse } from '../../base/endpoints'
import { Markup, markup } from '../../base/markup'
import { sendText } from '../../base/replies'
import { inBrowser } from './in-browser'

/**
 * A theme is a class on the root element that overrides `--fill` and `--pale`; `blue` has no rule
 * of its own and so keeps the values of `:root`. Dark mode changes neither of the two, only points
 * `--ink` at the paler one, so each theme works in both. The `!important` on `[hidden]` is needed
 * because rules such as the footer's `display:flex` would otherwise show hidden elements.
 */
const STYLE = `
:root{color-scheme:light dark;--ground:#f5f7fb;--card:#fff;--line:#dde2eb;--text:#111827;--soft:#5b6577;--red:#c81e1e;--fill:#1d4ed8;--ink:var(--fill);--pale:#93b4ff}
.orange{--fill:#c2410c;--pale:#fdba74}.green{--fill:#15803d;--pale:#5fd38a}
@media (prefers-color-scheme:dark){:root{--ground:#0d121c;--card:#161d2b;--line:#33405a;--text:#eef2f9;--soft:#a7b1c4;--red:#ff8a8a;--ink:var(--pale)}}
*{box-sizing:border-box}[hidden]{display:none!important}
body{max-width:640px;margin:auto;padding:0 0 90px;background:var(--ground);color:var(--text);font:16px/1.5 -apple-system,'PingFang SC','Microsoft YaHei',sans-serif;overflow-wrap:anywhere}
a{color:var(--ink);text-decoration:none}h1{margin:0;font-size:22px}h2,h3{margin:0;font-size:16px}
p,label,small,del{margin:4px 0;color:var(--soft);font-size:14px}
header{display:flex;gap:14px;align-items:center;padding:22px 16px;background:var(--fill)}header *{color:#fff}
header img,.item img{flex:none;width:72px;height:72px;border-radius:12px;object-fit:cover;background:var(--line)}
.cover{display:block;width:100%;height:160px;object-fit:cover}
section{margin:12px;padding:14px 16px;border-radius:14px;background:var(--card)}
nav{display:flex;gap:8px;margin:12px;overflow-x:auto;white-space:nowrap}
nav>*{padding:10px 16px;border-radius:22px;background:var(--card);color:var(--text);font-size:15px}nav .on{background:var(--fill);color:#fff}
nav span{padding:4px 10px;border:1px dashed;border-radius:8px;color:var(--ink);font-size:13px}
.item,.line{display:flex;gap:12px;align-items:center;justify-content:space-between;padding:6px 0}
.item{padding:12px 0}.item+.item,.review{border-top:1px solid var(--line)}.item>details,summary>div{flex:1;min-width:0}.review{margin-top:8px;padding-top:8px}
summary{display:flex;gap:12px;align-items:center;cursor:pointer}
details:not([open]) p{display:-webkit-box;overflow:hidden;-webkit-box-orient:vertical;-webkit-line-clamp:2}
.item:has([open]){flex-wrap:wrap;justify-content:end}[open]{flex-basis:100%!important}[open] summary{display:block}[open] img{width:100%;height:auto;margin-bottom:8px}
.line>:last-child{flex:none}b{color:var(--ink);font-variant-numeric:tabular-nums}
.step{display:flex;align-items:center}.step output{min-width:28px;text-align:center}
.step button{width:44px;height:44px;min-height:0;margin:0;padding:0;border-radius:50%;font-size:22px}.step .less{border:1px solid;background:none;color:var(--ink)}
label{display:block;margin-top:10px}
input,select,textarea,button,.go{display:block;width:100%;min-height:46px;margin-top:4px;padding:10px 12px;border:1px solid var(--line);border-radius:10px;background:var(--card);color:var(--text);font:inherit;font-size:16px}
button,.go{margin-top:16px;border:0;background:var(--fill);color:#fff;font-weight:600;text-align:center;cursor:pointer;touch-action:manipulation}
footer{position:fixed;inset:auto 0 0;display:flex;align-items:center;justify-content:space-between;max-width:640px;margin:auto;padding:10px 16px;border-top:1px solid var(--line);background:var(--card)}footer .go{width:130px;margin:0}
.code{display:block;font:700 40px ui-monospace,monospace;letter-spacing:.15em}.middle{text-align:center}
.told{padding:12px;border:1px solid;border-radius:10px;color:var(--ink);font-size:15px}.red{color:var(--red)}`

/**
 * A function put into a template string yields its source text; the parentheses turn that into an
 * expression, which is called at once.
 */
const SCRIPT = `(${inBrowser})()`
const hashed = (text: string) => `'sha256-${hash('sha256', text, 'base64')}'`
/**
 * The browser applies an inline style or script only if the hash of its exact text is listed here,
 * so inline `style` and `onclick` attributes have no effect on these pages. `connect-src` lets the
 * script post the checkout and ask after an open order. Pictures may come from other hosts, as
 * shops give full addresses for them.
 */
const POLICY =
  `default-src 'none'; style-src ${hashed(STYLE)}; script-src ${hashed(SCRIPT)}; img-src 'self' data: http: https:; ` +
  `connect-src 'self'; form-action 'self'; base-uri 'none'; frame-ancestors 'self'`

/**
 * Style and script must reach the browser character for character, or their hashes no longer match
 * the policy; not even a space may be added inside their tags. The script stands after the body
 * because it looks up its elements as soon as it runs.
 */
export function page(title: string, body: Markup, theme = 'blue') {
  return markup`<!doctype html><html lang="zh-CN" class="${theme}"><meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1"><link rel="icon" href="data:,">
<title>${title}</title><style>${new Markup(STYLE)}</style>${body}<script>${new Markup(SCRIPT)}</script></html>`
}

/**
 * Sets no status: a caller that wants another than the default calls `reply.code` first.
 */
export function send(reply: FastifyReply, { text }: Markup) {
  return sendText(reply.header('content-security-policy', POLICY).type('text/html; charset=utf-8'), text)
}

/**
 * Values may be missing, since a request can leave out any field. In a posted form they arrive
 * trimmed, and of a repeated name the last value counts.
 */
export type Form = Record<string, string | undefined>

/**
 * One list of entries serves both `fields`, which draws the inputs, and `checkLengths`. `required`
 * only reaches the browser, so a handler has to test for missing values itself, as the inquiry
 * page does.
 */
export interface Entry {
  name: string
  label: string
  most: number
  type?: 'tel' | 'date'
  required?: true
}

export function fields(entries: readonly Entry[], form: Form) {
  return entries.map(
    ({ name, label, most, type = 'text', required }) =>
      markup`<label>${label}${required ? ' *' : ''}<input name="${name}" type="${type}" maxlength="${most}" value="${form[name] ?? ''}" ${required ? 'required' : ''}></label>`,
  )
}

/**
 * Stops at the first entry that is too long. With `most` 60, 60 characters pass and 61 are
 * refused; a missing value counts as empty. Like `maxlength`, it counts UTF-16 units, so most
 * emoji count as two.
 */
export function checkLengths(entries: readonly Entry[], form: Form) {
  for (const { name, label, most } of entries)
    if ((form[name] ?? '').length > most) refuse(`${label}最多 ${most} 个字`)
}

/** Each form carries an unguessable receipt, by which a second sending is told from the first. */
export function receiptOf({ receipt = '' }: Form) {
  // The inquiry page calls this outside `refusalOf`, so a bad receipt leads to the plain error
  // page and not back to the form.
  return /^[\w-]{43}$/.test(receipt) ? receipt : refuse('页面已过期，请重新打开', 400)
}

/** Why the work was refused, so that the form can be shown again with what was typed; nothing after success. */
export async function refusalOf(work: () => Promise<unknown>) {
  try {
    // Awaited inside the `try`, otherwise a rejected promise would pass the `catch` by.
    await work()
    return undefined
  } catch (error) {
    // Only a refusal has words for the customer. Anything else is a failure of the program and
    // goes on to the caller.
    if (error instanceof Refusal) return error
    throw error
  }
}

export const problem = (text = '') => (text ? markup`<p class="told red" role="alert">${text}</p>` : '')
