/** A new company gives its forms and its flows names of its own. Everything goes on as before. */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type ApprovalDocument, awaited } from '../../api/approval/documents/record'
import { BUILT_IN, type BuiltInTemplate } from '../../api/approval/templates'
import { dayText, thisMonth } from '../../api/times'
import { agree, openHouse, press, sees, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const owner = await newCompany(house)
const [cashier, worker] = [await owner.hire('顾采薇', '员工'), await owner.hire('罗小川', '员工')]
const PHOTO = readFileSync('client/public/icons/icon-192.png')

/**
 * Pressing pass decides an ordinary node at once. At the payout node it leads to the payment form,
 * which the caller then fills in.
 */
async function openDocument(page: Page, no: string) {
  await page.click(`.row:has-text("${no}") .opens`)
  await press(page, '✅ 通过')
}

test('a payout is asked for at a renamed node, and its filer hears of it', async () => {
  const desk = await owner.open('fn=vTplManage', { size: 'desktop' })
  await desk.locator('button:has-text("编辑字段")').first().click()
  await tap(desk, '返回模板列表')
  await desk.click('.card:has(h2:has-text("费用报销")) button:has-text("设计字段")')
  await tap(desk, '配置此单据的审批流程')
  await desk.click('.node-card:has-text("5. 财务打款") .link:has-text("编辑")')
  await desk.getByLabel('节点名称').fill('出纳付款')
  // A click toggles a person. The chain shown after filing ends with 顾采薇 alone, so this takes 沈海棠
  // off the node and puts 顾采薇 on.
  for (const name of ['沈海棠', '顾采薇']) await desk.getByLabel('节点人员').getByText(name).click()
  await tap(desk, '保存节点')
  await agree(desk, '节点已保存')
  await tap(desk, '保存流程')
  await agree(desk, '流程已保存')

  const phone = await worker.open('fn=vNewDoc')
  await phone.click('.tile:has-text("费用报销")')
  await phone.getByLabel('第 1 行费用项目').fill('高铁票')
  await phone.getByLabel('第 1 行金额').fill('80')
  await phone.getByLabel('费用科目').selectOption('差旅招待')
  // Going without an invoice is what brings 总经理特批 into the chain.
  await phone.click('text=本单无发票')
  await phone.getByLabel('无票金额').fill('80')
  await phone.getByLabel('情况说明').fill('遗失')
  await press(phone, '提交')
  await agree(phone, '审批链：沈海棠（总经理特批） → 顾采薇')

  await openDocument(await owner.open('fn=vApprovalCenter'), 'C-1001')
  const payer = await cashier.open('fn=vApprovalCenter', { theme: 'dark' })
  await openDocument(payer, 'C-1001')
  // A hundred times the 80 claimed, to provoke the warning. Cancelling it returns to the form with
  // the proof still attached, so only the amount is corrected.
  await payer.getByLabel('实付金额').fill('8000')
  const [chooser] = await Promise.all([
    payer.waitForEvent('filechooser'),
    payer.click('#payProof .photo.add'),
  ])
  await chooser.setFiles({ name: '回单.png', mimeType: 'image/png', buffer: PHOTO })
  // The thumbnail shows that the proof has been taken in, and payment is confirmed only after
  // that.
  await payer.waitForSelector('#payProof .photo img')
  await press(payer, '确认打款')
  await sees(payer, '实付金额 ¥8,000 高于应打款 ¥80')
  await press(payer, '取消')
  await payer.getByLabel('实付金额').fill('80')
  await press(payer, '确认打款')
  await agree(payer, '单据已通过')
  await sees(await worker.open(), '费用报销已通过，已打款 ¥80')
})

test('each renamed form is rejected, filed again, passed and told of, and HR, budget and books know it', async () => {
  // Department and item must match those of the claim filed below, or its 60 would not be counted
  // against this budget.
  await owner.send('POST /expense/budget/add', { dept: '总经办', item: '办公费用', amt: 1200 })
  const day = dayText(2)
  // The type demands an entry for each built-in template, so adding a template fails the type
  // check until it has values here. The order of the entries is the order of filing and thus
  // decides the order of the notices.
  const forms: Record<BuiltInTemplate, Record<string, string>> = {
    leave: { 请假类型: '事假', 开始日期: day, 结束日期: day, 请假天数: '1', 请假事由: '办事' },
    overtime: { 加班日期: day, 加班时长: '2', 加班事由: '赶货' },
    transfer: { 调岗员工: '罗小川', 原部门岗位: '总经办', 调入部门岗位: '销售部', 生效日期: day },
    claim: { 报销类型: '办公用品', 费用发生日期: day, 费用明细: '纸', 报销金额: '60', 收款方式: '现金' },
    quote: { 关联客户: '甲公司', 产品: '彩盒', 成本: '1', 实际报价: '2' },
    purchase: { 采购类别: '原料', 关联供应商: '乙公司', 采购明细: '纸', 采购总金额: '5', 采购事由: '补货' },
    circular: { 来文单位: '安监局', 文件标题: '检查', 收文日期: day, 紧急程度: '普通' },
  }
  const imgs = ['data:image/png;base64,AAAA']
  // The amount equals the claim's 报销金额, and the same 60 is expected later in the budget, the
  // summary and the voucher.
  const invoice = { no: '12345678', amt: 60, date: dayText(), imgs }
  /** Whoever is asked answers. */
  function decide(doc: ApprovalDocument, ok: boolean) {
    // Finds the session of the first person awaited. Only the owner and the cashier can answer, so
    // a flow that asked anyone else would make the test throw here.
    const asked = [owner, cashier].find(({ id }) => id === awaited(doc)[0]!.id)!
    // Sent with every decision, though only the claim ends in a payout that needs it.
    const proof = { amt: 60, date: dayText(), way: '现金', serial: '', imgs }
    return asked.send('POST /approval/decide', { no: doc.no, step: doc.step, ok, op: '已核对', proof })
  }

  const told: string[] = []
  for (const [id, vals] of Object.entries(forms)) {
    const name = `新${BUILT_IN[id as BuiltInTemplate]}`
    // Renaming comes before filing, so the notices must carry the new name.
    await owner.send('POST /approval/template/rename', { id, name })
    const claimed = id === 'claim' ? { item: '办公费用', invoice } : {}
    let doc = await worker.send('POST /approval/docs', { template: id, vals, ...claimed })
    // Nobody is asked where the form has no flow.
    if (doc.st === '已通过') continue
    // One rejection, then a new filing that is approved to the end. Rejected records therefore
    // exist beside passed ones when the books are checked.
    await decide(doc, false)
    doc = await worker.send('POST /approval/resubmit', { no: doc.no })
    while (doc.st === '待审批') doc = await decide(doc, true)
    // Adding at the front keeps the latest form first, as in the notice list. Within one form the
    // passing stands before the earlier rejection, whose number comes from `resubmitOf`.
    told.unshift(
      `✅ ${name}已通过${id === 'claim' ? '，已打款 ¥60' : ''}`,
      ...(id === 'transfer' ? ['🔄 调岗已批准'] : []),
      `沈海棠 驳回《${name}》${doc.resubmitOf}`,
    )
  }
  // Six forms with two notices each, plus one extra for the transfer, make 13. The seventh form is
  // approved on filing and skipped.
  expect(told).toHaveLength(13)
  const { list } = await worker.send('GET /notice/list')
  // Only the newest 13 are compared, since the worker may have other notices further down.
  expect(list.map(({ title }) => title).slice(0, 13)).toEqual(told)

  const [leave] = await worker.send('GET /hr/leave/mine')
  const [overtime] = await worker.send('GET /hr/ot/mine')
  // The first entry of each list must be the one that passed, although a rejected one was filed
  // before it.
  expect([leave, overtime]).toMatchObject([
    { st: '已通过', days: 1 },
    { st: '已通过', hours: 2 },
  ])
  const { budgets } = await owner.send('GET /expense/book')
  // Used is 60 and not 120: the rejected claim must leave no trace in the budget.
  expect(budgets).toMatchObject([{ item: '办公费用', used: 60 }])
  expect((await owner.send('GET /expense/summary')).byKind).toContainEqual(['办公用品', 60])
  // The typed client knows the route without its query, so the cast keeps the type of the reply.
  const vouchers = await owner.send(`GET /fin/voucher/list?period=${thisMonth()}` as 'GET /fin/voucher/list')
  expect(vouchers.list).toContainEqual(expect.objectContaining({ debit: 60, source: 'expense' }))
})
