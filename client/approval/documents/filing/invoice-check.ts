/** Where the check of an invoice stands, in a claim or in a purchase. */
import { html, nothing } from 'lit-html'
import { callout, type View } from '../../../kit/page'

export function invoiceCheck<Invoice>(redraw: () => void) {
  let passed: Invoice | undefined
  let result: View = nothing
  /** Counts the checks and recognitions. One that a newer one has overtaken changes nothing. */
  let runs = 0

  function tell(view: View) {
    result = view
    redraw()
  }

  return {
    tell,
    /** Takes back a passed check. The answer tells later whether this run is still the latest. */
    begin(meanwhile: View = nothing) {
      const mine = ++runs
      passed = undefined
      tell(meanwhile)
      return () => mine === runs
    },
    fail({ title, detail }: { title: string; detail: string }) {
      tell(callout(html`<b>✕ ${title}</b>${`\n${detail}`}`, 'red'))
    },
    pass(invoice: Invoice, view: View) {
      passed = invoice
      tell(view)
    },
    /** The invoice as it passed, whatever was typed afterwards. */
    get passed() {
      return passed
    },
    view: () => html`<div role="status" ?hidden=${result === nothing}>${result}</div>`,
  }
}
