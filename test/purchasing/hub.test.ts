/*
 * Walks one purchase from order to settled account, with the owner, a manager and a warehouse
 * employee each on a page of their own. What one person enters is looked for on another's page, so
 * the steps depend on their order: the receipt needs the order, the payment needs the receipt. The
 * figures carry through, as 190 accepted at ¥14.60 make the ¥2,774 that is paid later. At the end
 * an invoice number already used is refused, first for a second payment and then for an expense
 * claim.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { openHouse, sees, tap, tapInSheet } from '../browser'
import { newCompany } from '../company'
import { addPhotos, entrust } from './steps'

const house = await openHouse()
const INVOICE = '25330000000000000777'

/**
 * Leaves the sheet filled but unsent, so that two pages can hold the same receipt before either
 * confirms it.
 */
async function fillReceipt(page: Page, accepted: number) {
  await tap(page, '录入验收')
  await page.getByLabel('本次合格数').fill(String(accepted))
  await addPhotos(page)
  await page.getByPlaceholder('请输入送货人姓名').fill('老马')
  await page.getByPlaceholder('请输入复核人姓名').fill('顾明')
  for (const pad of await page.locator('dialog canvas').all()) await pad.click()
}

async function checkInvoice(page: Page) {
  await tap(page, '生成付款单')
  // addPhotos lists the photo strips with all(), which doesn't wait; without this line it could
  // find none and add nothing.
  await page.getByLabel('发票号码').waitFor()
  await addPhotos(page)
  expect(await page.getByLabel('发票号码').inputValue()).toBe('')
  await page.getByLabel('发票号码').fill(INVOICE)
  await tapInSheet(page, '发票验真')
}

test('a new company orders, receives and pays, each step on another device', async () => {
  const owner = await newCompany(house)
  const [buyer, keeper] = [await owner.hire('顾明', '中层'), await owner.hire('何小川', '员工')]
  await owner.send('POST /archive/add', {
    kind: 'supplier',
    name: '远山纸业',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  const hub = (person: typeof buyer) => person.open('fn=vPurchase')

  const locked = await hub(keeper)
  await sees(locked, '付款数据仅管理层可见')
  await locked.close()
  await owner.send('POST /stock/perm/set', { user_id: buyer.id, see_price: 1 })
  await entrust(owner, keeper, '仓管', ['wms.edit', 'appr.edit'])

  const desk = await owner.open('fn=vPurchase', { size: 'desktop' })
  await tap(desk, '新建采购单')
  await tapInSheet(desk, '提交采购')
  await sees(desk, '请填写物料名称')
  await desk.getByLabel('物料名称').fill('牛皮纸 <120g>')
  await desk.getByLabel('数量').fill('350')
  await desk.getByLabel('单价').fill('146')
  await tapInSheet(desk, '提交采购')
  await tap(desk, 'PO-')
  await tap(desk, '¥146/令')
  // The price went in ten times too high. Corrected, 350 × 14.6 gives the ¥5,110 seen below.
  await desk.getByRole('dialog').getByRole('textbox').fill('14.6')
  await tapInSheet(desk, '确定')
  await sees(desk, '¥14.60/令')
  await tap(desk, '返回采购付款')
  await sees(desk, '采购 ¥5,110')

  const phone = await hub(buyer)
  await tap(phone, '登记发货')
  await phone.getByLabel('本次发货数量').fill('220')
  await tapInSheet(phone, '确认发货')
  await sees(phone, '在途 220 令')

  // Two people enter the same delivery. The first one's answer is lost, and they send again.
  const dock = await hub(keeper)
  for (const page of [dock, phone]) await fillReceipt(page, 190)
  // fetch() lets the request reach the server, and abort() then withholds its answer, so the
  // receipt is booked though the page reports a network error. With times: 1 the second try goes
  // through, and there must still be one receipt.
  await dock.route('**/pur/po/receive', (route) => route.fetch().then(() => route.abort()), { times: 1 })
  await tapInSheet(dock, '确认验收')
  await sees(dock, '网络错误')
  await tapInSheet(dock, '确认验收')
  await sees(dock, '验收单（1）')
  // This sheet was filled before the dock's was booked. It learns that 350 − 190 = 160 are left,
  // and adds nothing.
  await tapInSheet(phone, '确认验收')
  await sees(phone, '已验收 190 ｜ 待收 160')
  await tapInSheet(phone, '取消')
  // Who keeps the warehouse takes goods in, and asks for no payment.
  expect(await dock.getByRole('button', { name: '生成付款单' }).count()).toBe(0)
  await tap(dock, 'INB-')
  await sees(dock, '¥2,774')
  await tap(dock, '查看库存')
  await dock.getByRole('row', { name: /牛皮纸 <120g> ?P-.*190/ }).waitFor()
  await dock.close()

  await tap(desk, '预付款')
  await tap(desk, '登记预付款')
  await desk.getByLabel('预付金额').fill('900')
  await addPhotos(desk)
  await tapInSheet(desk, '确认预付')
  await sees(desk, '未冲抵')
  // The supplier pays back some of it, or so it was entered.
  await tap(desk, '供应商退款')
  await desk.getByLabel('退款金额').fill('400')
  await tapInSheet(desk, '确认')
  await sees(desk, '部分冲抵')
  // Undoing the refund frees the whole ¥900 again, which the offset further down relies on.
  await tap(desk, '撤回')
  await tapInSheet(desk, '确定')
  await sees(desk, '未冲抵')

  await checkInvoice(phone)
  await sees(phone, '未连接税务查验平台')
  await tapInSheet(phone, '下一步')
  await tapInSheet(phone, '确认生成')
  await sees(phone, '待付款')

  await tap(desk, '付款单')
  await tap(desk, '预付款冲抵（可用 ¥900）')
  await tapInSheet(desk, '确认冲抵')
  // 2,774 − 900 = 1,874, the amount the payment sheet then fills in by itself.
  await sees(desk, '预付款冲抵 ¥900 ｜ 实付 ¥1,874')

  await tap(phone, '上传打款凭证')
  expect(await phone.getByLabel('实付金额').inputValue()).toBe('1874')
  await addPhotos(phone)
  await tapInSheet(phone, '确认已付款')
  await sees(phone, '打款凭证 1 张')
  // It was another order's money.
  await tap(phone, '撤回付款')
  await tapInSheet(phone, '确定')
  await tap(phone, '上传打款凭证')
  // Withdrawing the payment keeps the offset, so the sheet offers 1874 again and not 2774.
  expect(await phone.getByLabel('实付金额').inputValue()).toBe('1874')
  await addPhotos(phone)
  await tapInSheet(phone, '确认已付款')
  await sees(phone, '打款凭证 1 张')

  await tap(desk, '上传打款凭证')
  await tapInSheet(desk, '知道了')
  await tap(desk, '供应商对账')
  await sees(desk, '已付 ¥2,774 ｜ 未付 ¥0')

  await tap(phone, /^采购单$/)
  // The other 160 are accepted although 220 were entered as sent: what is still to come counts
  // from the 350 ordered.
  await fillReceipt(phone, 160)
  await tapInSheet(phone, '确认验收')
  await sees(phone, '验收单（2）')
  await checkInvoice(phone)
  await sees(phone, '发票已被使用')

  const vals = {
    报销类型: '差旅费',
    费用发生日期: dayText(),
    费用明细: '打车',
    报销金额: '80',
    收款方式: '现金',
  }
  const invoice = { no: INVOICE, amt: 80, date: dayText(), imgs: ['data:image/png;base64,AAAA'] }
  await expect(keeper.send('POST /approval/docs', { template: 'claim', vals, invoice })).rejects.toThrow(
    '发票已被使用',
  )
})
