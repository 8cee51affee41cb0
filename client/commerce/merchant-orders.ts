/** What the merchant's screens have in common. */
import type { Reply } from '../../api/contract'
import { html, button, type View, toast } from '../kit/page'
import type { Colour } from '../kit/colours'
import { ask, say, sheet } from '../kit/dialogs'
import { tag } from '../kit/records'
import { copyText } from '../kit/links'
import { field, form } from '../kit/form'
import { round, sum } from '../../api/money'
import { redraw } from '../shell/routing/routing'
import { saved } from '../shell/requests/service'
import './commerce.css'

/** Medals for the first three places, counted from 0. */
export const placeMark = (at: number) => ['🥇', '🥈', '🥉'][at] ?? `${at + 1}.`

export const statusTag = (status: string, colours: Record<string, Colour>) =>
  tag(status, colours[status] ?? '#64748b')

/**
 * A button for each status that an order can be given. The one that it has is marked, and of an open order what comes next:
 * never the one that such an order `skips`.
 */
export function statusButtons<Status extends string>(
  statuses: readonly Status[],
  now: string,
  isOpen: boolean | undefined,
  set: (status: Status) => unknown,
  skips?: Status,
) {
  const later = statuses.slice(statuses.findIndex((status) => status === now) + 1)
  const next = isOpen ? later.find((status) => status !== skips) : undefined
  return statuses.map((status) =>
    button(
      status,
      () => set(status),
      status === now ? 'small current' : status === next ? 'small main' : 'small',
    ),
  )
}

export async function sendAfterAsking(question: string, request: () => Promise<Reply>) {
  if (await ask(question)) await saved(request())
}

interface Ordered {
  order_no: string
  lines: { id: number; name: string; price: number; qty: number }[]
  total: number
  /** Its goods are counted, and never cut. */
  whole?: boolean
}
type CameBack = { lines: { id: number; qty: number }[]; refund: number }

/** Goods of an order come back. What is proposed for them has the order's coupon taken off. */
export function askWhatCameBack(
  { order_no, lines, total, whole }: Ordered,
  send: (back: CameBack) => Promise<Reply>,
) {
  const goods = sum(lines, ({ price, qty }) => round(price * qty))
  const counted = form(
    Object.fromEntries(
      lines.map(({ id, name, qty: max }) => [
        id,
        field.number(`${name}（共 ${max}）`, { hint: '退回数量', min: 0, max, whole }),
      ]),
    ),
    (back) => {
      const worth = sum(lines, ({ id, price }) => price * (back[id] ?? 0))
      refunded.set({ refund: round(worth * Math.min(1, goods && total / goods)) })
    },
  )
  const refunded = form({ refund: field.amount('退款', { required: true, above: 0, max: total }) })
  sheet(`退货 · ${order_no}`, () => [
    counted.fields(),
    refunded.view('确认退货', async ({ refund }) => {
      const back = await counted.complete()
      if (!back) return
      const returned = lines.flatMap(({ id }) => (back[id] ? { id, qty: back[id] } : []))
      if (!returned.length) return toast('请填写退回数量', false)
      const request = send({ lines: returned, refund })
      await saved(request, { done: '已退货，营业额已更正', refused: redraw })
    }),
  ])
}

/** How something went, in the middle of the screen. Only its button leads on. */
export function resultCard(title: string, lines: View[], next: () => unknown) {
  sheet(
    title,
    (box) =>
      html`<div class="stacked">
        <div>${lines.map((line) => html`<p>${line}</p>`)}</div>
        ${button('好的', () => (box.close(), next()), 'main')}
      </div>`,
    { as: 'box' },
  )
}

/** Copies a link for customers, and says what to do with it. */
export async function handOut(address: string, done: string, byHand: string) {
  if (await copyText(address, '已复制', byHand)) await say(done)
}
