/** The archive, the CRM and the contracts with 10,000 customers, 2,000 contracts and 2,000 opportunities. */
import { dayText } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { addCustomer } from '../../server/sales/customers/parties'
import { addRow, CONTRACTS, OPPORTUNITIES } from '../../server/sales/customers/records'
import { bench, milliseconds, row } from './harness'

async function fill(change: Acting) {
  for (let i = 0; i < 10_000; i++) {
    const { id, rid, n } = await addCustomer(change, {
      n: `远帆贸易 ${i} 号店`,
      type: ['批发商', '商超', '经销商'][i % 3],
      contact: `联系人${i}`,
      ph: String(13_900_000_000 + i),
      addr: `杭州市余杭区文一西路 ${i} 号`,
      credit: 20_000,
      owner: '岚峪',
      ownerId: 1,
    })
    if (i % 5) continue
    const [from, to] = [dayText(-300), dayText((i % 400) - 30)]
    const contract = { party: id, no: `XS-${i}`, name: '年度供货合同', amount: 90_000, from, to, sign: from }
    await addRow(change, CONTRACTS, { ...contract, st: '履行中' })
    const opp = {
      title: `画册 ${i}`,
      customer_id: rid,
      customer_name: n,
      amount: 8000,
      expect_date: to,
      remark: '',
    }
    await addRow(change, OPPORTUNITIES, {
      ...opp,
      stage: 'need',
      win_rate: 30,
      owner: '岚峪',
      owner_id: 1,
      won_on: '',
    })
  }
}

const AIM = 'within 300 ms'

await bench(fill, async ({ page, visit, tap, ask }) => {
  for (const path of [
    '/crm/customer/list?most=300',
    '/crm/customer/list?kw=9876',
    '/crm/dashboard',
    '/archive/directory?kind=customer',
    '/contract/list',
    '/dashboard/cfg',
  ]) {
    const times = []
    for (let round = 0; round < 5; round++) times.push((await ask(`GET ${path}`)).time)
    row(`customers: GET ${path}`, milliseconds(times.sort((a, b) => a - b)[2]!), AIM)
  }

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
  row('customers: the CRM opens', milliseconds(await tap('客户管理', '.row')), AIM)
  row('customers: a search in the CRM', milliseconds(await search('贸易 9876')), AIM)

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
  await page.waitForFunction(() => performance.getEntriesByName('whole').length)
  const [first, whole] = await page.evaluate(() => {
    const asked = performance
      .getEntriesByType('resource')
      .find(({ name }) => name.includes('/archive/totals'))!
    return ['first', 'whole'].map(
      (name) => performance.getEntriesByName(name)[0]!.startTime - asked.startTime,
    )
  })
  row('customers: the archive opens on a new page', milliseconds(first!), AIM)
  row('customers: … and has all its records', milliseconds(whole!))
  await tap('供应商 ›', '.empty')
  row('customers: the archive opens again', milliseconds(await tap('客户 ›', '.row')), AIM)
  row('customers: a search in the archive', milliseconds(await search('贸易 9876')), AIM)
  row('customers: a record opens', milliseconds(await tap('贸易 9876', '.party-head')), AIM)

  await visit('fn=vContracts')
  await tap('XS-', '.facts')
  row('customers: the ledger opens', milliseconds(await tap('返回合同台账', '.chips')), AIM)

  await visit('fn=vContractsHub')
  await tap('年度供货合同', '.facts')
  row('customers: the hub opens', milliseconds(await tap('返回合同管理', '.strip')), AIM)
})
