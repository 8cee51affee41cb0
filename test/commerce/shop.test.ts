/*
 * Plays three newly registered companies against one server: a merchant from opening a shop to a
 * customer's review, a second merchant who edits a product while orders arrive, and a factory with
 * inquiries, toll work and store orders. Pages do what a user would do, while requests sent
 * straight to the back end prepare data and check what was really stored. Where a page asks for
 * news at intervals, the test moves that device's clock instead of waiting. Each test registers
 * its own company, so none depends on the rows of another.
 */
import { randomBytes } from 'node:crypto'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, sees, signIn } from '../browser'
import { newCompany } from '../company'

/**
 * Settings reach the server's environment when it starts, so they can't be changed by a later
 * test. The house also registers its own hooks, which fail a test on page faults and close
 * everything at the end.
 */
const house = await openHouse({ settings: { PLATFORM_COMPANY: '8' } })

/**
 * The last visible match is taken, so that a button in an open sheet wins over one with the same
 * words earlier in the page. The text need only be part of the label.
 */
const tap = (page: Page, text: string) => page.locator(`button:has-text("${text}"):visible`).last().click()

async function answer(page: Page, question: string, text: string) {
  const field = page.getByLabel(question)
  await field.fill(text)
  await field.press('Enter')
}

test('a new merchant opens a shop, hears of a stranger’s order and hands it over', async () => {
  const merchant = await newCompany(house, '王小卤', 'shop')
  // Five kg of the ingredient at 20 each; the recipe below draws on this stock, and its remainder
  // is checked after the sale.
  await merchant.send('POST /store/stock/in', {
    name: '卤料',
    unit: 'kg',
    qty: 5,
    price: 20,
    note: '',
    seen: { qty: 0 },
  })
  const page = await merchant.open('', { ownClock: true })
  // The wizard's module is slow to come, as on a poor line.
  await page.route('**/wizard-*.js', (route) =>
    // While a tap waits for the page, another wait for an element would wait for that tap.
    page
      .waitForFunction(() => document.querySelector('#content [role="status"]'))
      .then(() => route.continue()),
  )
  await tap(page, '立即开通')
  await tap(page, '卤味熟食')
  await tap(page, '下一步')
  await page.getByLabel('店名').fill('老王卤')
  await tap(page, '创建店铺')
  await sees(page, '上第一批商品')
  // Going back and creating again has to change the shop that already exists. The list of shops
  // below shows whether a second one came about.
  await tap(page, '上一步')
  await page.getByLabel('店名').fill('老王卤味')
  await page.getByLabel('店铺网址').fill('laowang')
  await tap(page, '创建店铺')
  await tap(page, '批量导入（推荐）')
  await tap(page, '继续')
  // The second product has an empty stock cell, which must not keep the row from being imported.
  await page.fill(
    '#shImport textarea',
    '商品名称\t售价\t库存\t分类名称\n秘制鸡爪\t13.5\t100\t卤味\n酸梅汤\t6\t\t饮品',
  )
  await tap(page, '预览')
  await sees(page, '识别到 2 条商品')
  await page.click('#shImport .btn.main')
  await sees(page, '新增商品：2 条')
  await tap(page, '好的')
  // Matching an array also compares its length, so this fails if the first name had left a shop of
  // its own behind.
  expect((await merchant.send('GET /shop/sites')).list).toMatchObject([{ name: '老王卤味', pcount: 2 }])

  await page.click('.row:has-text("秘制鸡爪") button:has-text("配方")')
  await tap(page, '加原料')
  await tap(page, '卤料')
  await page.getByLabel('卤料用量').fill('0.035')
  await tap(page, '保存配方')
  await sees(page, '配方已保存')

  // This coupon is typed in but dismissed with Escape. The empty coupon list further down proves
  // that nothing was saved.
  await page.click('.tab:has-text("营销")')
  await tap(page, '+ 新建')
  await page.getByLabel('券名称').fill('不发的券')
  await page.keyboard.press('Escape')
  await page.click('.tab:has-text("订单")')
  await sees(page, '还没有订单')

  const phone = await house.open({ ownClock: true })
  const loaded: string[] = []
  phone.on('request', (request) => loaded.push(request.url()))
  await phone.goto(new URL('/shop/laowang', house.address).href)
  // Opening the device loaded the application itself, which doesn't count. The array is emptied in
  // place because the listener keeps pushing to it.
  loaded.length = 0
  for (let i = 0; i < 4; i++) await phone.getByLabel('添加秘制鸡爪').click()
  await phone.click('text=去结算')
  await phone.getByLabel('称呼').fill('周姐')
  await phone.getByLabel('手机号').fill('139 0000 0001')
  // Delivery is chosen first so that the address field appears, then pickup again: the order must
  // go through without an address.
  await phone.getByLabel('取货方式').selectOption('外卖配送')
  await phone.getByLabel('收货地址').waitFor()
  await phone.waitForLoadState()
  await phone.getByLabel('取货方式').selectOption('到店自取')
  await sees(phone, '到店付款')
  // Four pieces at 13.5 make 54, with nothing added for the delivery that was chosen for a moment.
  await tap(phone, '提交订单 · ¥54')
  const code = (await phone.textContent('.code'))!
  // A customer's pages must get by without loading anything of the merchants' application.
  expect(loaded.filter((address) => address.includes('/factory/'))).toEqual([])
  // Back from the order leads to the goods, and not to a checkout that would order them again.
  await phone.goBack()
  await sees(phone, '我的上一单')
  expect(await phone.isVisible('footer')).toBe(false)
  await phone.goForward()
  await sees(phone, code)

  // The order's page follows the order, but keeps the code while the back end doesn't answer.
  await phone.reload()
  // Just one request is answered with 502, so the next one 30 seconds later on the page's clock
  // reaches the server again.
  await phone.route('**/order/*', (route) => route.fulfill({ status: 502 }), { times: 1 })
  await Promise.all([phone.waitForEvent('response'), phone.clock.fastForward(30_000)])
  await sees(phone, code)
  // The browser logs the 502 as an error outside the API's addresses, so it counts as a fault.
  // Reading the faults also clears them; otherwise the check after the test would fail. Polling
  // allows for the log entry coming late.
  await expect.poll(() => house.faults()).toEqual([expect.stringContaining('502')])

  await page.clock.fastForward(20_000)
  await sees(page, '有 1 个新订单！')
  await sees(page, '秘制鸡爪×4')
  await tap(page, '去看')
  await page.click('.tab:has-text("营销")')
  await page.getByLabel('核销码').fill(code)
  await tap(page, '核销')
  await sees(page, '金额 ¥54')
  await phone.clock.fastForward(30_000)
  await sees(phone, '订单已完成')
  expect(await merchant.send('GET /shop/admin/coupons')).toEqual([])
  await page.click('.tab:has-text("订单")')
  // The only order is cancelled and then completed again, so that the stock check below also
  // covers the way back.
  for (const status of ['已取消', '已完成']) {
    await tap(page, status)
    await page.waitForSelector(`.tag:text-is("${status}")`)
  }
  // Four pieces at 0.035 kg use 0.14, and 5 − 0.14 = 4.86. Drawing twice because of the detour
  // through the cancelled status would give 4.72.
  expect((await merchant.send('GET /store/stock/list')).list).toMatchObject([{ qty: 4.86 }])

  await phone.getByLabel('说点什么').fill('很入味')
  await tap(phone, '提交评价')
  await sees(phone, '感谢您的评价')
  await page.click('.tab:has-text("评价")')
  await sees(page, '很入味')

  await page.click('.tab:has-text("店铺")')
  await tap(page, '新建网店')
  await answer(page, '请输入店名', '二店')
  await sees(page, '我的网店（2）')
  await tap(page, '一键同步')
  await tap(page, '开始同步')
  // The second shop starts empty, so both categories and both products of the first one are new to
  // it.
  await sees(page, '二店：分类+2 · 新增2')
  await tap(page, '好的')

  await tap(page, '返回工作台')
  await sees(page, '¥54')
  await page.click('.tile:has-text("成本")')
  await sees(page, '¥54')
  await tap(page, '返回工作台')
  await page.click('.tile:has-text("平台账号")')
  await tap(page, '申请指引')
  await tap(page, '去填写')
  // The quote and the angle brackets must come back as plain text, while the secret is only
  // reported as set.
  await page.getByLabel('AppKey').fill('key"<1>')
  await page.getByLabel('AppSecret').fill('secret')
  await page.click('#shPlatForm .btn.main')
  await sees(page, 'Key key"<1> · Secret 已设置')
})

test('a shop is kept up: a product is edited, given a picture and exported while orders come and go', async () => {
  const merchant = await newCompany(house, '林小果', 'shop')
  const page = await merchant.open('go=shop', { ownClock: true })
  for (const step of ['一键开通向导', '生鲜果蔬', '下一步']) await tap(page, step)
  await page.getByLabel('店名').fill('小果')
  for (const step of ['创建店铺', '手动加一个']) await tap(page, step)
  await page.getByLabel('商品名').fill('脆梨')
  await page.getByLabel('价格').fill('5')
  await tap(page, '保存这个商品并继续')
  await sees(page, '店铺开好了')
  await tap(page, '进入我的网店')
  await tap(page, '绑定独立域名')
  await page.getByLabel('域名').fill('xiaoguo.example')
  for (const step of ['保存域名', '知道了', '检查解析']) await tap(page, step)
  await sees(page, '平台尚未设置服务器地址，请联系')
  await page.click('.tab:has-text("店铺")')
  await tap(page, '微信收款')
  await sees(page, '平台尚未开通微信支付服务商')

  const { slug } = (await merchant.send('GET /shop/my'))!
  // Reads the product anew on each call, so that later checks see what orders have done to its
  // stock.
  const product = async () => (await merchant.send('GET /shop/products')).products[0]!
  const pears = await product()
  await merchant.send('POST /shop/product/save', {
    id: pears.id,
    was: { stock: pears.stock },
    now: { stock: 10 },
  })
  // Orders go straight to the checkout as a customer's form would, one piece each. The receipt is
  // random for every call, so the second order isn't taken for a repeat of the first.
  const order = async () => {
    const form = {
      receipt: randomBytes(32).toString('base64url'),
      cart: `${(await product()).id}x1`,
      total: '5',
      customer: '周姐',
      phone: '13900000001',
    }
    await fetch(new URL(`/shop/${slug}/checkout`, house.address), {
      method: 'POST',
      body: new URLSearchParams(form),
    })
  }
  await page.click('.tab:has-text("商品")')
  await tap(page, '编辑')
  // Leaving the tab and coming back must not throw away the product form that is open.
  await page.click('.tab:has-text("评价")')
  await page.click('.tab:has-text("商品")')
  expect(await page.getByLabel('商品名').inputValue()).toBe('脆梨')

  // The second alert comes although as many orders wait as before.
  for (const accepted of [0, 1]) {
    // The number is both the round and the id of the order to accept: 0 skips this, 1 accepts
    // order 1. The waiting orders thus go from 1 to 0 and back to 1, and a page that only compared
    // counts would stay silent.
    if (accepted)
      await merchant.send('POST /shop/order/update', {
        id: accepted,
        was: { status: '待接单' },
        now: { status: '已接单' },
      })
    await order()
    await page.clock.fastForward(20_000)
    await sees(page, '有 1 个新订单！')
    await page.clock.fastForward(12_000)
    await page.waitForSelector('.alert-bar', { state: 'detached' })
  }

  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), tap(page, '上传')])
  await chooser.setFiles('client/public/icons/icon-192.png')
  await expect.poll(() => page.inputValue('input[aria-label="图片地址"]')).toMatch('/api/files/')
  await tap(page, '保存修改')
  await page.waitForSelector('.row .lead img')
  // Ten minus two orders leaves 8. The form was opened before those orders, so saving it must not
  // write its older stock back.
  expect(await product()).toMatchObject({ stock: 8 })
  await tap(page, '导到平台')
  const [download] = await Promise.all([page.waitForEvent('download'), tap(page, '京东')])
  expect(download.suggestedFilename()).toBe('小果-jd.csv')

  const operator = await house.open()
  await signIn(operator, 'admin')
  await operator.click('.tile:has-text("支付服务商")')
  await sees(operator, `网址标识：${slug} · 域名：xiaoguo.example`)
})

test('a factory quotes an inquiry, tracks toll work and takes an order at a store', async () => {
  const owner = await newCompany(house)
  const { company } = await owner.send('GET /me')
  const phone = await house.open({ theme: 'dark' })
  await phone.goto(`${house.address}portal.html?cid=${company.id}`)
  await phone.getByLabel('称呼').fill('何先生')
  await phone.getByLabel('联系电话').fill('13900000001')
  await phone.getByLabel('需要什么').fill('画册')
  await tap(phone, '提交询价')
  await sees(phone, '已收到您的询价')
  // Going back keeps the text, and sending the same inquiry again is confirmed once more, yet the
  // owner's list must hold a single entry.
  await phone.goBack()
  expect(await phone.getByLabel('需要什么').inputValue()).toBe('画册')
  await tap(phone, '提交询价')
  await sees(phone, '已收到您的询价')
  expect(await owner.send('GET /portal/orders')).toHaveLength(1)

  const page = await owner.open('go=portal', { size: 'desktop', theme: 'dark' })
  await tap(page, '报价')
  await answer(page, '报价金额', '880')
  await sees(page, '已报 ¥880')

  await tap(page, '返回工作台')
  await page.click('.tile:has-text("OEM来料")')
  await tap(page, '新来料登记')
  const fill = async (values: Record<string, string>) => {
    for (const [label, text] of Object.entries(values)) await page.getByLabel(label).fill(text)
  }
  await fill({ 客户名称: '鸿运', 来料名称: '铜版纸', 来料数量: '100', 来料单位: '张', 加工单价: '2' })
  // An unknown customer only brings up a notice; the registration still goes through.
  await sees(page, '客户档案里没有「鸿运」')
  await tap(page, '登记')
  await tap(page, '知道了')
  await tap(page, '登记加工')
  // The 50 sheets drawn split into 48 good ones and 2 lost. The fee follows the output, 48 × 2 =
  // 96, and not the 50 drawn. With 100 delivered, the work stays in progress.
  await fill({ 累计领料: '50', 累计产出: '48', 累计损耗: '2' })
  await tap(page, '保存')
  await sees(page, '加工费 ¥96')
  expect(await owner.send('GET /oem/orders')).toMatchObject([{ out_qty: 48, status: '加工中' }])

  await tap(page, '返回工作台')
  await page.click('.tile:has-text("门店版")')
  await tap(page, '+ 新接单')
  for (const [label, text] of Object.entries({ 客户名称: '周姐', 产品: '名片', 数量: '3', 单价: '500' }))
    await page.getByLabel(label).fill(text)
  // Tapping a filter while the form is half done must not lose the entries, as the saved order
  // shows.
  await page.click('.chip:has-text("全部")')
  await tap(page, '保存订单')
  await sees(page, '3 × ¥500 = ¥1,500')
  await page.click('.tab:has-text("业绩")')
  // The 1,500 appears rounded to whole thousands.
  await sees(page, '2k')
})
