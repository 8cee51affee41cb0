/** The archive, the CRM and the contracts with 10,000 customers, 2,000 contracts and 2,000 opportunities. */
import { fillCustomers } from './fillers/customers'
import { bench, row } from './harness'

const AIM = 'within 300 ms'

await bench(fillCustomers, async ({ page, visit, tap, time }) => {
  for (const path of [
    '/crm/customer/list?most=300',
    '/crm/customer/list?kw=9876',
    '/crm/dashboard',
    '/archive/directory?kind=customer',
    '/contract/list',
    '/dashboard/cfg',
  ])
    row(`customers: GET ${path}`, await time(`GET ${path}`), AIM)

  /** Milliseconds from a typed search until the first row is the one that it finds. */
  const search = (text: string) =>
    page.locator('#content .search').evaluate(async (box: HTMLInputElement, text) => {
      const since = performance.now()
      box.value = text
      box.dispatchEvent(new InputEvent('input'))
      box.form?.requestSubmit()
      const isFound = () => document.querySelector('#content .row')?.textContent?.includes(text)
      do await new Promise(requestAnimationFrame)
      while (!isFound())
      return performance.now() - since
    }, text)

  await visit('')
  row('customers: the CRM opens', await tap('客户管理', '.row'), AIM)
  row('customers: a search in the CRM', await search('贸易 9876'), AIM)

  // The page notes when the first row was painted, and when all records had arrived and were drawn.
  await page.addInitScript(() => {
    const mark = (name: string) => requestAnimationFrame(() => setTimeout(() => performance.mark(name)))
    new MutationObserver((_, watching) => {
      if (!document.querySelector('#content .row')) return
      mark('first')
      if (document.querySelector('#content .spinner')) return
      mark('whole')
      watching.disconnect()
    }).observe(document, { childList: true, subtree: true })
  })
  await visit('fn=vEntityAdmin')
  const times = await page.waitForFunction(() => {
    // Where the device has kept a copy of the list, the screen asks only for what has changed. The browser lists a
    // request once it has ended, which may be after the rows were drawn.
    const asked = performance
      .getEntriesByType('resource')
      .find(({ name }) => /archive\/totals|[?&]customers=/.test(name))
    const [first, whole] = ['first', 'whole'].map((name) => performance.getEntriesByName(name)[0])
    return asked && first && whole && [first, whole].map(({ startTime }) => startTime - asked.startTime)
  })
  const [first, whole] = (await times.jsonValue()) as number[]
  row('customers: the archive opens on a new page', first!, AIM)
  row('customers: … and has all its records', whole!)
  await tap('供应商 ›', '.empty')
  row('customers: the archive opens again', await tap('客户 ›', '.row'), AIM)
  row('customers: a search in the archive', await search('贸易 9876'), AIM)
  row('customers: a record opens', await tap('贸易 9876', '.face-head'), AIM)

  await visit('fn=vContracts')
  await tap('XS-', '.facts')
  row('customers: the ledger opens', await tap('返回合同台账', '.chips'), AIM)

  await visit('fn=vContractsHub')
  await tap('年度供货合同', '.facts')
  row('customers: the hub opens', await tap('返回合同管理', '.strip'), AIM)
})
