/*
 * Drives the recipe editor in a real page against canned replies. `answer` sets what each request
 * gets and returns the list of those sent, which the second test compares with the save it
 * expects. The page is opened and entered afresh before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { Product } from '../../../../api/commerce/shop/catalogue'
import { answer, enter, openPage, refusal } from '../../../testing/page'
import { editRecipe } from './recipes'

const product = { id: 1, name: '奶茶' } as Product
const list = ['茶叶', '牛奶'].map((name, at) => ({ item_id: at + 1, name, unit: 'kg', stock: 9, qty: 1 }))
const save = page.getByRole('button', { name: '保存配方' })

beforeEach(() => {
  openPage()
  enter()
})

test('a recipe that could not be loaded can’t be saved over', async () => {
  answer({ 'GET /shop/bom': refusal('请稍后再试') })
  await editRecipe(product)
  await expect.element(page.getByText('配方加载失败：请稍后再试')).toBeVisible()
  await expect.element(save).not.toBeInTheDocument()
})

test('a quantity that is no number is refused, and an empty one takes its line out', async () => {
  const sent = answer({ 'GET /shop/bom': { list }, 'POST /shop/bom/save': null })
  await editRecipe(product)
  await page.getByLabelText('牛奶用量').fill('0.2升')
  await save.click()
  await expect.element(page.getByText('「牛奶」的用量请填数字')).toBeVisible()
  await page.getByLabelText('牛奶用量').clear()
  await save.click()
  await expect.element(page.getByText('配方已保存')).toBeVisible()
  // Entry 0 is the load, so it is cut off. That one save remains proves the refused `0.2升` sent
  // nothing. `was` still holds both loaded lines, while the cleared milk is gone from `now`.
  expect(sent.slice(1)).toEqual([
    [
      'POST /shop/bom/save',
      {
        product_id: 1,
        was: { items: list.map(({ item_id, qty }) => ({ item_id, qty })) },
        now: { items: [{ item_id: 1, qty: 1 }] },
      },
    ],
  ])
})
