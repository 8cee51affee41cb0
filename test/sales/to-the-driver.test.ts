/**
 * An order is made and leaves in three parts. On their phones, the foreman and the salesperson press what is highlighted, from
 * the order to the paper in the driver's hand, on either way: by 业务全链路, and by the order in the ERP.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Permission } from '../../api/modules'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { fill, openHouse, openTab, press, sees } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const owner = await newCompany(house)

async function hire(name: string, role: string, perms: Permission[], leads = false) {
  const colleague = await owner.hire(name, leads ? '中层' : '员工')
  await owner.send('POST /perm/role/save', { id: 0, name: role, note: '', perms })
  const roleId = (await owner.send('GET /perm/roles')).find((each) => each.name === role)!.id
  await owner.send('POST /perm/assign', { uid: colleague.id, roleId })
  return colleague
}
const { p: ofForemen } = ROLE_TEMPLATES.find(({ n }) => n === '车间主任')!
const foreman = await hire('罗小川', '车间主任', ofForemen, true)
const seller = await hire('顾采薇', '业务员', [
  'chat.edit',
  'appr.edit',
  'crm.edit',
  'chain.edit',
  'erp.edit',
])

/** Presses the highlighted button, which has to be this one: that of the topmost sheet, of the order's row, or of the page. */
async function goOn(page: Page, text: string | RegExp, order = '—') {
  const highlighted = async () => {
    const sheet = page.locator('dialog[open]').last()
    const row = page.locator(`#content .row[data-record*="${order}"]`)
    const place = (await sheet.count()) ? sheet : (await row.count()) ? row : page.locator('#content')
    return place.locator('.btn.main:visible')
  }
  await expect.poll(async () => (await highlighted()).allInnerTexts()).toEqual([expect.stringMatching(text)])
  await (await highlighted()).click()
}

async function takeUp(page: Page, named: string) {
  await openTab(page, '待办')
  await page.locator('.todos .row', { hasText: named }).getByRole('button', { name: '处理' }).click()
}

test.each(['业务全链路', 'ERP 的订单'])('the order is led by %s', async (way) => {
  const { id } = await seller.send('POST /archive/add', {
    kind: 'customer',
    name: `${way}客户`,
    contact: '',
    tel: '13700000001',
    tag: '',
    addr: '宁波市海曙区 8 号',
  })
  const { order_no } = await seller.send('POST /so/save', {
    customer_id: Number(id.slice(2)),
    customer_name: '',
    order_date: '',
    deliver_date: '',
    items: [{ product_code: '', product_name: `${way}铰链`, unit: '件', qty: 200, price: 5 }],
    seen: { newest: 0 },
  })
  const [desk, workshop] = [await seller.open(), await foreman.open()]
  const toOrder = async () => {
    await openTab(desk, '工作台')
    await press(desk, way === '业务全链路' ? '业务全链路' : 'ERP 业务')
    if (way !== '业务全链路') await desk.locator('#content').getByText(order_no).first().click()
  }
  await toOrder()
  if (way !== '业务全链路') await goOn(desk, '去转生产')
  // The button that leads there has a similar name.
  await goOn(desk, /^转生产/, order_no)
  await goOn(desk, '确定')
  await sees(desk, '已生成 1 个工单')

  let sent = 0
  for (const part of [70, 70, 60]) {
    await takeUp(workshop, `${way}铰链`)
    await goOn(workshop, '完工', order_no)
    await fill(workshop, { '完工数量（合格品）': String(part) })
    await goOn(workshop, '确定')
    await sees(workshop, `完工入库 ${part}`)

    await (way === '业务全链路' ? takeUp(desk, order_no) : toOrder())
    if (sent) await sees(desk, `已发 ${sent}/200 件`)
    await goOn(desk, '发货', order_no)
    await goOn(desk, '确认发货')
    await goOn(desk, '叫车送货，打印发货单')
    // The first carrier is the company's own van; later it is there.
    await goOn(desk, /录入物流商|查询比价/)
    if (await desk.getByLabel(/物流商名称/).isVisible()) {
      await desk.getByLabel(/物流商名称/).fill('自家货车')
      await goOn(desk, '确定')
    } else await goOn(desk, '选它下单')
    await goOn(desk, '确认下单')
    await sees(desk, '宁波市海曙区 8 号')
    await sees(desk, order_no)
    await sees(desk, `件数：${part} 件`)
    const print = desk.locator('#content .btn.main')
    expect(await print.allInnerTexts()).toEqual([expect.stringContaining('打印发货单')])
    sent += part
  }
  await toOrder()
  await sees(desk, '已发 200/200 件')
})
