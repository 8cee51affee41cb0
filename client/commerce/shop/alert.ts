/** Tells the merchant of new orders while the back office is open. */
import { alertBar } from '../../kit/alert-bar'
import { apiGet } from '../../shell/requests/rest'
import { here, leaving } from '../../shell/routing/routing'

const POLL_EVERY = 20_000
const BAR_STAYS = 12_000

/** `heard` runs when new orders have come in, `look` when the merchant asks to see them. */
export function watchForOrders({ heard, look }: Record<'heard' | 'look', () => unknown>) {
  let known: number | undefined
  const poll = async () => {
    const reply = await here(apiGet('/shop/stats'))
    if (!reply.ok) return
    const { received } = reply.data
    const fresh = received - (known ??= received)
    if (fresh <= 0) return
    known = received
    alertBar(`🔔 有 ${fresh} 个新订单！`, '去看 ›', look, { stays: BAR_STAYS })
    heard()
  }
  // The first answer only tells how many there are already.
  void poll()
  const timer = setInterval(poll, POLL_EVERY)
  leaving(() => clearInterval(timer))
}
