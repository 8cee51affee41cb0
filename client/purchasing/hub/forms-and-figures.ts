/** The hub's forms, and how its screens show figures, pictures and signatures. */
import { yuan } from '../../../api/money'
import { SIGNERS } from '../../../api/purchasing/hub/choices'
import type { Receipt } from '../../../api/purchasing/hub/records'
import { html, actions, button, note, type View, toast } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import type { Fields } from '../../kit/fieldset'
import { field, type Form } from '../../kit/form'
import { pictureUrl } from '../../kit/links'
import { photoRow, previewImg } from '../../kit/pictures'
import { backTo } from '../../shell/routing/routing'
import { lockPanel } from '../texts'

export const hubHead = () => ({ back: backTo('返回费控中心', 'vCost'), title: '采购付款管理' })

export function hubLock(...below: View[]) {
  const head = { ...hubHead(), sub: '采购单 · 验收单 · 付款单' }
  lockPanel(head, '付款数据仅管理层可见', '采购金额与付款记录属于敏感数据。', ...below)
}

/** Where the other purchases are paid, for who looks for them among the hub's. */
export function warehouseNote(owed: number) {
  return (
    !!owed &&
    note(
      `仓储「采购订单」另有已验收未付 ${yuan(owed)}，不在本页付款：由财务新建会计凭证（借：应付账款，贷：银行存款）`,
    )
  )
}

/** One of the hub's forms. Opening another replaces it. `buttons` stand after "取消". */
export function formSheet(title: string, body: () => View, buttons: () => View) {
  return sheet(
    title,
    (box) =>
      html`<form
        class="form pur-form"
        novalidate
        autocomplete="off"
        @submit=${(event: Event) => event.preventDefault()}
      >
        ${body()}${actions(button('取消', box.close), buttons())}
      </form>`,
    { id: 'purchaseForm' },
  )
}

export function evidence(label: string, hint?: string) {
  return field.photos(label, { required: true, max: 3, camera: true, note: hint })
}

export const serialField = () =>
  field.text('付款流水号（可选）', { hint: '如：2026 1127 0012 3456', max: 60 })

export function thumbnails(pictures: readonly string[] = []) {
  return pictures.length > 0 && photoRow(pictures)
}

export function signatures({ signs }: Receipt) {
  return html`<div class="pur-signs">
    ${SIGNERS.map(([signer, who]) => {
      const address = pictureUrl(signs[signer].img)
      return html`<button type="button" @click=${() => previewImg(address)}>
        <img src=${address} alt="" loading="lazy" />${who} ${signs[signer].name}
      </button>`
    })}
  </div>`
}

/**
 * Sends a form of the hub. Its rule speaks first, in its own order and words; the form then refuses what only it can
 * see, such as a text in a number field.
 */
export function sendUnless<F extends Fields>(fault: string | undefined, entry: Form<F>, send: () => unknown) {
  return fault ? toast(fault, false) : entry.submit(send)
}
