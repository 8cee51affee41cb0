/*
 * Lets a new company take an order, report output, receive a payment and grant a leave through
 * requests, then reads the resulting figures on the pages. The same numbers must come back in the
 * cockpit, in the assistant's answer, in the exported files and on the printed page. It is one
 * long test in which each part rests on the records made before it, so a change to a quantity or
 * price at the top alters the expectations further down.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { daysFrom, dayText, isWorkDay, thisMonth } from '../../api/times'
import { openHouse } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('what a new company does shows in the cockpit, the reports and their files with the same figures', async () => {
  const owner = await newCompany(house)
  const worker = await owner.hire('钱小满', '员工')

  // The quotation marks in the name are there for the export, where they have to be doubled.
  const customer = await owner.send('POST /crm/customer/save', {
    id: 0,
    name: '远帆"贸易"',
    credit_limit: '50000',
  })
  const { order_no } = await owner.send('POST /so/save', {
    customer_id: customer.id,
    customer_name: '',
    order_date: '',
    deliver_date: dayText(9),
    items: [{ product_code: 'G1', product_name: '画册', unit: '本', qty: 2000, price: 9 }],
    seen: { newest: 0 },
  })
  const plan = { order: order_no, qty: 2000, unit: '本', machine: '', team: '', plan: '', due: '' }
  const { no: wo_no } = await owner.send('POST /prod/wo/save', { ...plan, seen: { newest: 0 } })
  const output = { wo_no, op_seq: 0, op_name: '', good_qty: 640, bad_qty: 3, remark: '' }
  await worker.send('POST /prodreport/save', output)
  const [report] = (await worker.send('GET /prodreport/list')).list
  await owner.send('POST /prodreport/confirm', { id: report!.id, action: 'pass' })

  // The payment names the customer by a padded number: id 7 becomes `C-007`.
  const party = `C-${String(customer.id).padStart(3, '0')}`
  await owner.send('POST /sales/payment/save', {
    party,
    amount: 5000,
    way: '现金',
    at: '',
    note: '',
    confirmed: true,
    seen: { back: 0 },
  })

  // The first working day of this month, wherever a weekend or holiday falls, so that the leave
  // counts as one day of the current month.
  const day = daysFrom(`${thisMonth()}-01`, 14).find(isWorkDay)!
  await owner.send('POST /hr/emp/enrol')
  const { no } = (await owner.send('GET /hr/emps')).find(({ userId }) => userId === worker.id)!
  await owner.send('POST /hr/emp/save', { no, was: {}, now: { join: '2020-01-01' } })
  const leave = await worker.send('POST /hr/leave/submit', {
    type: '事假',
    from: day,
    to: day,
    reason: '家事',
  })
  // The worker looks before the owner decides, as the leave is pending only until then.
  const phone = await worker.open()
  await phone.getByText('请假审批中 1 单').waitFor()
  await owner.send('POST /hr/leave/decide', { no: leave.no, ok: true })
  await (await worker.open('go=execdash')).getByText('管理层驾驶舱仅管理层可见').waitFor()

  const page = await owner.open()
  const figure = (label: string) => page.locator('.kpi', { hasText: label }).locator('strong').innerText()
  expect(await figure('今日订单')).toBe('1单')
  await page.getByText('📊 管理层驾驶舱').click()
  const labels = ['在手订单额', '今日产量', '本月请假', '累计回款']
  // The order is 2000 × 9 = 18,000. The output counts the 640 good pieces without the 3 bad ones.
  expect(await Promise.all(labels.map(figure))).toEqual(['¥18,000', '640件', '1天', '¥5,000'])

  await page.click('#aiFab')
  await page.fill('#aiText', '今天产量')
  await page.press('#aiText', 'Enter')
  await page.getByText('报工 1 笔，完成 640 件').waitFor()
  await page.getByRole('button', { name: '关闭', exact: true }).click()
  const board = await owner.open('go=execdash')
  for (const way of ['生产明细', '生产工单管理', '全厂生产看板']) await board.getByText(way).click()
  expect(await board.locator('.kpi', { hasText: '今日产量' }).locator('strong').innerText()).toBe('640件')

  // Makes three people with the owner and the first worker, which the staff list below must show
  // as three rows.
  await owner.hire('孙新来', '员工')
  await page.getByText('‹ 返回工作台').click()
  await page.getByRole('button', { name: '报表中心' }).last().click()
  const reportRow = (name: string) => page.locator('.row', { hasText: name })
  async function exported(name: string) {
    // The wait begins before the click, or a quick download could be over before anybody listens.
    const saving = page.waitForEvent('download')
    await reportRow(name).getByText('导出 CSV').click()
    await page.getByText(`已导出：${name}-`).waitFor()
    await page.getByRole('button', { name: '知道了' }).click()
    return readFile(await (await saving).path(), 'utf8')
  }
  await expect.poll(() => reportRow('生产订单进度表').innerText()).toContain('1 行')
  await expect.poll(() => reportRow('在职人员花名册').innerText()).toContain('3 行')
  // The comparison is exact: a byte order mark first, each field in quotation marks, and no line
  // break after the last row.
  expect(await exported('生产订单进度表')).toBe(
    '\uFEFF"订单号","客户","产品","数量","交期","状态","金额"\n' +
      `"${order_no}","远帆""贸易""","画册","2000 本","${dayText(9)}","生产中","18000"`,
  )
  expect(await exported('考勤出勤统计')).toContain('"钱小满","总经办","0","0","1","0","0"')

  // Replaces the browser's print with nothing, so that the prepared page can be read from the
  // document.
  await page.evaluate(() => void (window.print = () => {}))
  await reportRow('生产订单进度表').getByText('打印').click()
  expect(await page.locator('.print-page').textContent()).toMatch(/导出时间 \d{4}\/.*远帆"贸易".*18000/s)
  const logged = async () =>
    (await owner.send('GET /audit/list')).filter(({ action }) => action === '导出报表')
  // Two exports and one print were made, and only the exports may stand under this action.
  await expect.poll(logged).toHaveLength(2)
})
