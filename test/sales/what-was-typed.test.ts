/** What a form showed when it was saved is what the next person finds: presets, zeros and emptied texts. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { fill, openHouse, press, sees } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house)

const typed = (page: Page, label: string) => page.getByLabel(label, { exact: true }).first().inputValue()
const save = async (page: Page, button: string) => {
  await press(page, button)
  await press(page, '知道了')
}

test('a customer’s credit limit of 0 and emptied texts stay', async () => {
  const page = await boss.open('go=erp', { size: 'desktop' })
  await press(page, '客户档案')
  await press(page, '＋ 新增客户')
  expect([await typed(page, '信用额度'), await typed(page, '账期')]).toEqual(['100000', '月结 30 天'])
  await fill(page, { 客户名称: '北岸茶业', 信用额度: '0', 地址: '江边 1 号' })
  await save(page, '保存客户')
  await page.getByText('北岸茶业').first().click()
  await sees(page, '信用额度不限')
  await press(page, '编辑')
  await fill(page, { 地址: '', 账期: '' })
  await press(page, '保存修改')
  await sees(page, '请填写账期')
  await press(page, '知道了')
  await fill(page, { 账期: '现款' })
  await save(page, '保存修改')
  await press(page, '编辑')
  const labels = ['信用额度', '地址', '账期']
  expect(await Promise.all(labels.map((label) => typed(page, label)))).toEqual(['0', '', '现款'])
})

test('a material’s safety stock of 0 stays', async () => {
  const page = await boss.open('go=wms')
  await press(page, '原料档案')
  await press(page, '＋ 新增原料')
  await fill(page, { 物料名称: '牛皮纸', 安全库存: '30' })
  await save(page, '保存原料档案')
  await press(page, '编辑')
  await fill(page, { 安全库存: '0', 默认库位: '' })
  await save(page, '保存修改')
  const fact = (label: string) => page.locator('.facts div', { hasText: label }).locator('dd').innerText()
  await sees(page, '低于则预警')
  expect(await Promise.all(['安全库存', '默认库位'].map(fact))).toEqual([expect.stringMatching(/^0 /), '—'])
})
