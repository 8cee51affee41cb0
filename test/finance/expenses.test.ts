/*
 * Sends two claims through a new company's expense pages. The owner sets a budget and files a
 * claim, which two managers hold open at once: the first approval counts and the second is turned
 * away. A worker then has to have an invoice checked before a claim is accepted, and that invoice
 * appears in the owner's register.
 */
import { expect, test } from 'vitest'
import { agree, openHouse, press, sees, tap } from '../browser'
import { newCompany } from '../company'
import { addPhotos } from '../purchasing/steps'

const house = await openHouse()

test('a new company sets a budget, two managers pass one claim, and a worker hands in an invoice', async () => {
  const owner = await newCompany(house)
  const managers = [await owner.hire('顾明', '中层'), await owner.hire('林芳', '中层')]
  const worker = await owner.hire('何小川', '员工')

  const desk = await owner.open('go=cost', { size: 'desktop' })
  await sees(desk, '全部受控')
  await tap(desk, '新增预算项')
  await desk.getByLabel('费用科目').selectOption({ label: '差旅招待' })
  await desk.getByLabel('预算金额').fill('48000')
  await press(desk, '保存')
  await sees(desk, '剩余 ¥48,000')
  await tap(desk, '新增费用报销')
  await desk.getByLabel('费用科目').selectOption({ label: '差旅招待' })
  await desk.getByLabel('金额（元）').fill('39120')
  await press(desk, '提交')
  await sees(desk, '费用明细（1）')

  // The managers get to the claim by different ways, one through the expense page and one through
  // the to-do list. Both have it open before either decides, so the second decides on an outdated
  // page.
  const phones = [await managers[0]!.open('go=cost'), await managers[1]!.open('fn=vTodo')]
  await tap(phones[0]!, '待审报销')
  await sees(phones[1]!, '差旅招待 · ¥39,120')
  await tap(phones[1]!, '处理')
  await sees(phones[1]!, '费用明细（1）')
  // The index picks the phone: the first is told that a voucher was made, the second that a claim
  // can't be approved twice.
  for (const [at, told] of ['已生成会计凭证', '不能重复审批'].entries()) {
    await phones[at]!.getByRole('button', { name: '通过', exact: true }).click()
    await sees(phones[at]!, told)
    // 39,120 ÷ 48,000 is 81.5%, shown as 82%. Both phones must show it, so the refused approval
    // has not been charged to the budget again.
    await sees(phones[at]!, '82%（¥39,120/48,000）')
    await phones[at]!.close()
  }

  const hand = await worker.open('go=cost')
  await tap(hand, '填写报销单')
  await hand.getByLabel('报销金额').fill('100')
  await hand.getByLabel('报销事由').fill('市内交通')
  await addPhotos(hand)
  await press(hand, '提交报销单')
  await sees(hand, '请先完成发票验真')
  // The photo must not have filled in an invoice number by itself.
  expect(await hand.getByLabel('发票号码').inputValue()).toBe('')
  // The space is dropped: the number is 12345678 when the claim is handed in.
  await hand.getByLabel('发票号码').fill('1234 5678')
  // Two fen below the claimed ¥100. This brings a warning but does not stop the submission.
  await hand.getByLabel('发票金额').fill('99.98')
  await press(hand, '发票验真')
  await sees(hand, '未连接税务查验平台')
  await sees(hand, '发票金额低于报销金额 ¥100')
  await press(hand, '提交报销单')
  await agree(hand, '发票 12345678 已查重，未经税局查验')
  await sees(hand, '我的报销记录（1）')

  await tap(desk, '发票台账')
  await sees(desk, '费用发票 ｜ 何小川')
  // One expense invoice, the worker's; the owner's claim had none.
  await sees(desk, '采购 0 ｜ 费用 1')
})
