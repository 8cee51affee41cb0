/*
 * Runs templateForm in a real browser page and checks the texts that it reads back. Most tests
 * render a form with `open`, type or click as a user would, and compare `values()` or the result
 * of `upload()`. The draft test needs no page and moves entries between two forms, and the last
 * one calls attachmentsFault directly. The rendered forms share one document body, so each test's
 * elements are removed before the next looks anything up by label.
 */
import { render } from 'lit-html'
import { afterEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { attachmentsFault } from '../../../../api/approval/documents/faults'
import type { Field } from '../../../../api/approval/model'
import { templateForm } from './template-form'

/**
 * The label equals the type unless `more` overrides it, which is why the tests can look up values
 * under names such as 金额.
 */
const field = (t: Field['t'], more: Partial<Field> = {}): Field => ({ l: t, t, req: false, ...more })

function open(...fields: Field[]) {
  const form = templateForm(fields)
  render(form.view(), document.body.appendChild(document.createElement('main')))
  return form
}
// Dialogs are removed too, since a refused submit opens one and the next test would find it on the
// page.
afterEach(() => document.querySelectorAll('main, dialog').forEach((each) => each.remove()))

test('a detail table reads back its filled rows and keeps the amount fields at its total', async () => {
  const form = open(field('明细'), field('金额'))
  expect(form.values()).toEqual({ 明细: '', 金额: '' })
  await page.getByLabelText('第 1 行日期').fill('11-26')
  await page.getByLabelText('第 1 行费用项目').fill(' 打车 ')
  // Full-width digits count as ordinary ones, and the spaces around 打车 are trimmed in the row's
  // text.
  await page.getByLabelText('第 1 行金额').fill('３５')
  expect(form.values()).toEqual({ 明细: '11-26 打车 ¥35 ｜ 合计 ¥35.00', 金额: '35.00' })

  // The amount field can be typed over, and its comma is dropped. The typed 1000 lasts only until
  // the table changes again.
  await page.getByPlaceholder('请输入金额').fill('1,000')
  expect(form.values()['金额']).toBe('1000')
  await page.getByLabelText('第 2 行金额').fill('0.1')
  // Only 0.1 remains, so the total becomes 0.10, and the former second row is now found as the
  // first.
  await page.getByLabelText('删除第 1 行').click()
  expect(form.values()['金额']).toBe('0.10')
  await expect.element(page.getByLabelText('第 1 行金额')).toHaveValue('0.1')
})

test('a quantity and a price give a row its amount, which can be typed over', async () => {
  const form = open(field('明细', { cols: ['物料', '数量', '单价', '金额'] }), field('金额'))
  await page.getByLabelText('第 1 行物料').fill('纸')
  await page.getByLabelText('第 1 行数量').fill('4,000')
  // 4,000 × 1.66 = 6640, so the comma in the quantity must not end the number at 4.
  await page.getByLabelText('第 1 行单价').fill('1.66')
  expect(form.values()['金额']).toBe('6640.00')
  await page.getByLabelText('第 1 行金额').fill('6600')
  expect(form.values()).toEqual({ 明细: '纸 4,000 1.66 ¥6600 ｜ 合计 ¥6600.00', 金额: '6600.00' })
})

test('an amount with its unit counts, and one that cannot be read is refused', async () => {
  const form = open(field('明细', { cols: ['物料', '数量', '单价', '金额'] }), field('金额'))
  await page.getByLabelText('第 1 行金额').fill('35')
  await page.getByLabelText('第 2 行金额').fill('20元')
  // The first three cells are empty, and their separators stay as the spaces before each amount.
  // 20元 counts as 20, which makes 35 + 20 = 55.
  expect(form.values()).toEqual({ 明细: '   ¥35 ;    ¥20 ｜ 合计 ¥55.00', 金额: '55.00' })
  await page.getByLabelText('第 1 行单价').fill('3')
  // The row's amount is worked out again as 20 × 3 = 60 and replaces the typed 35. With the 20 of
  // the second row the total is 80.
  await page.getByLabelText('第 1 行数量').fill('20张')
  expect(form.values()['金额']).toBe('80.00')
  // A quantity may carry 张, but an amount may not.
  await page.getByLabelText('第 2 行金额').fill('20张')
  // The promise isn't awaited, because the test itself must first close the dialog that the
  // refusal opens.
  void form.submit(() => {})
  await expect.element(page.getByText('第 2 行的金额请填数字')).toBeVisible()
  await page.getByRole('button', { name: '知道了' }).click()
  await page.getByLabelText('第 2 行金额').fill('')
  // A price that can't be read spoils the amount of its row, so the total falls to 0.00 and
  // submitting names row 1.
  await page.getByLabelText('第 1 行单价').fill('二十')
  expect(form.values()['金额']).toBe('0.00')
  void form.submit(() => {})
  await expect.element(page.getByText('第 1 行的金额请填数字')).toBeVisible()
})

test('choices, ranges and places read back as texts', async () => {
  const form = open(
    field('下拉', { opt: '/甲/乙' }),
    field('单选'),
    field('多选', { opt: '红/黄/蓝' }),
    field('日期区间'),
    field('位置'),
    field('说明文字', { req: true }),
  )
  // 蓝 is clicked before 红, yet they read back as 红、蓝, in the template's order. The field without
  // `opt` offers default choices such as 选项2.
  for (const chip of ['选项2', '蓝', '红']) await page.getByText(chip).click()
  // With the start left empty, the range reads back as the end date alone.
  await page.getByLabelText('结束日期').fill('2026-03-05')
  await page.getByText('✎ 设定').click()
  await userEvent.keyboard('106.5 , 29.6{Enter}')
  await expect.poll(() => form.values()['位置']).toBeTruthy()
  let isComplete = false
  // 说明文字 is marked as required and stays empty, but it must not hold up the submit.
  await form.submit(() => (isComplete = true))
  expect(isComplete).toBe(true)
  expect((await form.upload()).data).toEqual({
    vals: {
      下拉: '甲',
      单选: '选项2',
      多选: '红、蓝',
      日期区间: '2026-03-05',
      位置: '106.5 , 29.6',
      说明文字: '',
    },
    means: {},
    coords: { 位置: '106.5,29.6' },
    files: [],
  })
})

test('a draft gives back only what still fits the template', () => {
  const before = templateForm([
    field('下拉', { opt: '甲/乙' }),
    field('数字', { l: '数量' }),
    field('多行文本'),
  ])
  for (const [at, text] of ['乙', '3', '事由'].entries()) before.set(at, { text })
  const after = templateForm([
    field('多行文本'),
    field('下拉', { opt: '甲/丙' }),
    field('人员', { l: '数量' }),
  ])
  // The trip through JSON does what storing on the device does, and drops the keys that are
  // undefined.
  after.restore(JSON.parse(JSON.stringify(before.draft())))
  // 多行文本 has moved but is found by its label. 乙 is no longer a choice, so 下拉 falls back to 甲, and
  // 数量 stays empty because its type changed.
  expect(after.values()).toEqual({ 多行文本: '事由', 下拉: '甲', 数量: '' })
})

test.each<[string, number, string | undefined]>([
  ['a.PDF b.jpg', 1, undefined],
  ['a.pdf b.pdf c.pdf', 1, '附件数量超出上限\n最多 2 个文件，当前选择 3 个'],
  ['说明 b.pdf', 1.25, '附件不符合要求\n格式不支持：说明\n超出大小上限（1MB）：b.pdf（1.3MB）'],
])('the attachments %s of %d MB', (names, megabytes, fault) => {
  // Sizes are in bytes: 1.25 MB is 1,310,720, above the limit of 1 MB and reported as 1.3MB.
  const files = names.split(' ').map((name) => ({ name, size: megabytes * 2 ** 20 }))
  expect(attachmentsFault(field('附件', { acc: 'jpg, pdf', size: 1, max: 2 }), files)).toBe(fault)
})
