/**
 * Runs in the customer's browser. Its source text is put into each public page, so it must use nothing from outside
 * itself. It keeps the cart while the customer turns pages; what the cart costs is decided at the checkout.
 */
export function inBrowser() {
  const one = (selector: string, within: ParentNode = document) => within.querySelector<HTMLElement>(selector)
  const shop = one('[data-shop]')?.dataset.shop
  if (!shop) return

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
  for (const choice of document.querySelectorAll('select[data-requote]'))
    choice.addEventListener('change', () => one('#requote')!.click())
  const checkout = one('[data-cart]')
  if (checkout) stored('cart', checkout.dataset.cart)

  // The order's page empties the cart when it is first seen, and follows an open order.
  const order = one('[data-order]')
  if (order && location.hash === '#new') {
    stored('cart', '{}')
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
    one('b', bar)!.textContent = `¥${cents / 100}`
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
    cart = JSON.parse(stored('cart') ?? JSON.stringify(cart))
    const last = stored('order')
    one('#last')!.hidden = !last
    one('#last a')!.setAttribute('href', last ?? '')
    draw()
  }
  begin()
  addEventListener('pageshow', begin)
}
