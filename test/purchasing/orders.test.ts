/*
 * Takes a purchase from a new supplier to stock on the shelf, by way of an inquiry, a quotation,
 * an approval and an inspection. An employee does the buying on a phone; the owner approves and
 * inspects on a desktop. The supplier and the material made first are what the later screens
 * offer, so no step can be moved ahead of them.
 */
import { expect, test } from 'vitest'
import { agree, openHouse, sees, tap, tapInSheet } from '../browser'
import { newCompany } from '../company'
import { entrust } from './steps'
import { material } from '../../server/testing/materials'

const house = await openHouse()

test('a new company finds a supplier, orders above the limit, and inspects what arrives', async () => {
  const owner = await newCompany(house)
  const buyer = await owner.hire('何小川', '员工')
  await entrust(owner, buyer, '采购', ['erp.edit', 'wms.view'])
  await owner.send(
    'POST /mat/save',
    material({ name: '铜版纸 157g', cat: '纸张', unit: '卷', price: 400, min: 10 }),
  )

  const phone = await buyer.open('go=wms')
  await tap(phone, '供应商档案')
  await tap(phone, '新增供应商')
  await phone.getByLabel('供应商名称').fill('远山纸业 · 杭州')
  await phone.getByText('铜版纸 157g').click()
  await tap(phone, '保存供应商')
  await agree(phone, '已新增供应商：远山纸业 · 杭州')
  await tap(phone, '返回仓储管理')

  await tap(phone, '采购比价')
  await tap(phone, '新建询价单')
  await tap(phone, '创建询价单')
  await tap(phone, '录入供应商报价')
  await phone.getByLabel('单价').fill('400')
  await tapInSheet(phone, '保存报价')
  await tap(phone, '选定')
  // The quantity isn't typed anywhere: 100 is what the inquiry form starts with.
  await agree(phone, '单价 ¥400 × 100 卷 = ¥40,000')
  await tap(phone, '查看市场行情')
  await tap(phone, '🔍 查询')
  await sees(phone, '不是实时行情')
  await sees(phone, '资讯获取失败：未配置')
  // count() doesn't wait, so it comes after the failure message has shown.
  expect(await phone.getByText('推荐厂家').count()).toBe(0)
  for (const way of ['返回市场行情', '返回采购比价', '返回仓储管理']) await tap(phone, way)
  await sees(phone, '1 单询价')

  await tap(phone, '采购订单')
  await tap(phone, '供应商报价单')
  await tap(phone, '录入报价单')
  await phone.getByLabel('报出单价').fill('408')
  await tap(phone, '保存报价单')
  // 408 × 1.13 = 461.04, the price with 13% tax.
  await agree(phone, '含税 ¥461.04')
  await tap(phone, '返回采购订单')
  await tap(phone, '供应商比价')
  await phone.getByRole('row', { name: /远山纸业.*¥408/ }).waitFor()
  await tap(phone, '返回采购订单')

  await tap(phone, '新建采购单')
  // 126 × 400 = 50,400, just over the limit of 50,000. The quotation of 408 isn't the price used
  // here.
  await phone.getByLabel('数量').fill('126')
  await tap(phone, '提交采购单')
  await agree(phone, '⚠ 超过 ¥50,000 限额')
  await sees(phone, '等待审批')

  const desk = await owner.open('go=wms', { size: 'desktop' })
  await tap(desk, '采购订单')
  await tap(desk, '审批')
  await agree(desk, '金额 ¥50,400')
  await agree(desk, '已通过，采购单已下达')
  await tap(desk, '到货质检')
  await desk.getByLabel('合格数量').fill('100')
  // 126 − 100 leaves 26 rejected, and without a reason for them the inspection isn't taken.
  await tap(desk, '提交质检')
  await agree(desk, '存在不合格品，请选择不合格原因')
  await desk.getByLabel('不合格原因').selectOption({ label: '规格不符' })
  await tap(desk, '提交质检')
  await agree(desk, '不合格 26 → 退货单 RT-1100')
  await tap(desk, '处理')
  await desk.getByLabel('处理方式').selectOption({ label: '让步接收（降价入库）' })
  await tap(desk, '确认处理')
  await agree(desk, '将按降价入库')
  await agree(desk, '库存已增加 26 卷')
  await tap(desk, '供应商档案')
  await tap(desk, '远山纸业')
  // The 100 that passed and the 26 taken at a lower price add up to 126.
  await sees(desk, '库存 126卷')
})
