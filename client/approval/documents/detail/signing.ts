/** The approver's signature by hand. The last one is offered again for the next document. */
import { html, nothing } from 'lit-html'
import { link } from '../../../kit/page'
import { signaturePad } from '../../../kit/signature'
import { me } from './document'

/** The signature of the last approval on this page. It is never stored, and never offered to another user. */
let LAST_SIGN: { user: number; picture: string; isReused: boolean } | undefined

export function signing(draw: () => void) {
  const last = LAST_SIGN?.user === me() ? LAST_SIGN : undefined
  let pad = newPad()

  function newPad() {
    return signaturePad({ height: 120, ink: 2.4, start: last?.isReused ? last.picture : undefined })
  }

  function reuse(isReused: boolean) {
    if (last) last.isReused = isReused
    pad = newPad()
    draw()
  }

  return {
    view: () => html`
      <h3 class="appr-heading">手写签名${last ? '（默认沿用上次签名）' : ''}</h3>
      ${pad.view()}
      <div class="appr-links">
        ${link('✎ 重签', () => reuse(false))} ${last ? link('↩ 使用上次签名', () => reuse(true)) : nothing}
        <span class="note">直接在框内手写</span>
      </div>
    `,
    signature() {
      const picture = pad.data()
      return picture ? { picture, device: deviceKind() } : undefined
    },
    offerAgain(picture: string) {
      LAST_SIGN = { user: me(), picture, isReused: last?.isReused ?? true }
    },
  }
}

function deviceKind() {
  if (/android/i.test(navigator.userAgent)) return 'Android' as const
  return /iphone|ipad/i.test(navigator.userAgent) ? ('iOS' as const) : ('PC' as const)
}
