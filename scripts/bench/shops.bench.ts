/** A web shop with 2,000 products: their import, and the customer's page on a slow phone. */
import { openShop, PRODUCTS } from './fillers/shops'
import { slowDown } from './figures.mjs'
import { bench, row } from './harness'

await bench(openShop, async ({ page, ask, visit, rate }) => {
  // The import runs once, and its time includes turning the 2,000 rows into JSON.
  const { time } = await ask('POST /shop/import/products', { body: { site_id: 0, rows: PRODUCTS } })
  row('2,000 products imported', time, 'within 1 s')

  await visit('go=shop')
  // The port is known here only from the page's own address, so the visit must come first; the
  // leading slash replaces the path and drops the query.
  const address = new URL('/shop/laowang', page.url()).href
  // Leaves the application, so that only the shop's page loads once the connection is slowed.
  await page.goto('about:blank')
  await slowDown(await page.context().newCDPSession(page))
  await page.goto(address)
  const { bytes, shown } = await page.evaluate(async () => {
    // A timeout set within an animation frame runs after that frame, so the time read below
    // includes the drawing. It counts from the start of the navigation.
    await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)))
    const loads = [
      ...performance.getEntriesByType('navigation'),
      ...performance.getEntriesByType('resource'),
    ] as PerformanceResourceTiming[]
    return {
      bytes: loads.reduce((all, { transferSize }) => all + transferSize, 0),
      shown: performance.now(),
    }
  })
  row('shop page, all that it loads', `${(bytes / 1000).toFixed(1)} kB`, 'within 30 kB')
  row('shop page shown on the slow phone', shown, 'within 1 s')
  row('polls for new orders', `${await rate('GET /shop/stats')}/s`)
})
