/**
 * Runs in the customer's browser. Its source text is put into each public page, so it must use nothing from outside
 * itself. It keeps the cart while the customer turns pages; what the cart costs is decided at the checkout.
 */
export function inBrowser() {
  const one = (selector: string, within: ParentNode = document) => within.querySelector<HTMLElement>(selector)
  const shop = one('[data-shop]')?.dataset.shop
  if (!shop) return

  /** The cart of whoever has ordered, and chosen nothing since. */
  const ORDERED = ''
  // A browser that stores nothing still has the cart of this page.
  const stored = (name: string, value?: string) => {
    try {
      if (value !== undefined) localStorage.setItem(`shop ${shop} ${name}`, value)
      return localStorage.getItem(`shop ${shop} ${name}`)
    } catch {
      return null
    }
  }

  // The checkout: another way of delivery or another coupon has the back end work out the sum anew.
  document.addEventListener('change', ({ target }) => {
    if ((target as Element).matches('select[data-requote]')) one('#requote')!.click()
  })
  // What a form is answered never becomes a step of the browser's history, and the order takes the checkout's place: Back
  // would lead to an error, or to a second order.
  document.addEventListener('submit', async (event) => {
    const form = event.target as HTMLFormElement
    if (!form.matches('[data-cart]')) return
    event.preventDefault()
    const body = new URLSearchParams(new FormData(form) as unknown as Record<string, string>)
    const pressed = event.submitter as HTMLButtonElement | null
    if (pressed?.name) body.set(pressed.name, pressed.value)
    form.inert = true
    try {
      const answer = await fetch(form.action, { method: 'POST', body })
      if (answer.redirected) return location.replace(`${answer.url}#new`)
      const next = new DOMParser().parseFromString(await answer.text(), 'text/html')
      document.body.replaceWith(next.body)
      stored('cart', one('[data-cart]')?.dataset.cart)
      if (!answer.ok) scrollTo(0, 0)
    } catch {
      // Sent again, it is the same order.
      form.inert = false
      alert('网络错误，请再试一次')
    }
  })
  addEventListener('pageshow', ({ persisted }) => {
    const checkout = one('[data-cart]')
    if (!checkout) return
    const [{ type } = { type: '' }] = performance.getEntriesByType(
      'navigation',
    ) as PerformanceNavigationTiming[]
    const placed = stored('cart') === ORDERED && stored('order')
    if (placed && (persisted || type === 'back_forward')) location.replace(placed)
    else stored('cart', checkout.dataset.cart)
  })

  // The order's page empties the cart when it is first seen, and follows an open order.
  const order = one('[data-order]')
  if (order && location.hash === '#new') {
    stored('cart', ORDERED)
    stored('order', location.pathname)
    history.replaceState(null, '', location.pathname)
  }
  // The page loads anew only when the back end answers, so that the pickup code stays in sight on a poor line.
  const follow = () =>
    fetch(location.href, { method: 'HEAD' }).then(
      ({ ok }) => ok && location.reload(),
      () => {},
    )
  if (order?.dataset.order === 'open') setInterval(() => document.hidden || follow(), 30_000)

  const bar = one('footer')
  if (!bar) return
  /** Quantity and price by product id. */
  let cart: Record<string, [qty: number, price: number]> = {}
  const draw = () => {
    for (const item of document.querySelectorAll<HTMLElement>('[data-id]')) {
      const qty = cart[item.dataset.id!]?.[0] ?? 0
      one('output', item)!.textContent = qty ? String(qty) : ''
      one('.less', item)!.hidden = !qty
    }
    const lines = Object.entries(cart)
    const cents = lines.reduce((total, [, [qty, price]]) => total + Math.round(qty * price * 100), 0)
    bar.hidden = !lines.length
    one('span', bar)!.textContent = `已选 ${lines.reduce((count, [, [qty]]) => count + qty, 0)} 件`
    one('b', bar)!.textContent =
      `¥${(cents / 100).toLocaleString('en', { minimumFractionDigits: cents % 100 ? 2 : 0 })}`
    one('a', bar)!.setAttribute(
      'href',
      `/shop/${shop}/checkout?cart=${lines.map(([id, [qty]]) => `${id}x${qty}`).join(',')}`,
    )
  }
  document.addEventListener('click', ({ target }) => {
    const item = (target as Element).closest('button')?.closest<HTMLElement>('[data-id]')
    if (!item) return
    const { id = '', price, most } = item.dataset
    const qty = Math.min(Number(most), (cart[id]?.[0] ?? 0) + ((target as Element).matches('.less') ? -1 : 1))
    if (qty > 0) cart[id] = [qty, Number(price)]
    else delete cart[id]
    stored('cart', JSON.stringify(cart))
    draw()
  })
  const begin = () => {
    cart = JSON.parse((stored('cart') ?? JSON.stringify(cart)) || '{}')
    const last = stored('order')
    one('#last')!.hidden = !last
    one('#last a')!.setAttribute('href', last ?? '')
    draw()
  }
  begin()
  addEventListener('pageshow', begin)
}
