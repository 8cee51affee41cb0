import { html } from 'lit-html'
import { beforeEach, expect, test } from 'vitest'
import { page as browser } from 'vitest/browser'
import { sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { page } from '../../kit/page'
import { enter, openPage } from '../../testing/page'
import { c, type ScreenName, show } from '../routing'
import './half-written'

const fields = () =>
  form({
    reason: field.text('事由'),
    day: field.date('日期', { value: new Date().toISOString().slice(0, 10) }),
    lines: field.rows('明细', { what: field.text('名称') }),
    secret: field.text('密码', { as: 'password' }),
  })

beforeEach(() => {
  localStorage.clear()
  openPage({
    vClaim: async () => ({
      vClaim: (no: string) => c(page({ title: `报销 ${no}` }, fields().view('提交', Boolean))),
    }),
    vOrders: async () => ({ vOrders: () => c('订单') }),
  })
  enter()
})

const open = (name: string, ...values: unknown[]) => show(name as ScreenName, ...(values as []))
const typed = (label: string) => (browser.getByLabelText(label).element() as HTMLInputElement).value
const stored = () => Object.entries(localStorage).filter(([key]) => key.startsWith('ly_half_written'))

/** The page ends while the form is open, and another one begins. */
async function cutPower() {
  await expect.poll(stored).not.toEqual([])
  const left = stored()
  await open('vOrders')
  await expect.poll(stored).toEqual([])
  for (const [key, text] of left) localStorage.setItem(key, text as string)
}

test('a form is filled in as it was before the power went, for its user and its record alone', async () => {
  await open('vClaim', 'A')
  await browser.getByLabelText('事由').fill('去苏州看纸')
  await browser.getByLabelText('名称').fill('车票')
  await browser.getByLabelText('密码').fill('geheim')
  await cutPower()
  expect(JSON.stringify(stored())).not.toContain('geheim')
  await open('vClaim', 'B')
  await new Promise((go) => setTimeout(go, 50))
  expect(typed('事由')).toBe('')

  enter({ user: 2 })
  await open('vClaim', 'A')
  await new Promise((go) => setTimeout(go, 50))
  expect(typed('事由')).toBe('')
  await open('vOrders')
  // Another user begins with a page of their own.
  await new Promise((go) => setTimeout(go, 1100))
  enter()
  await open('vClaim', 'A')
  await expect.poll(() => [typed('事由'), typed('名称')]).toEqual(['去苏州看纸', '车票'])
  expect(document.querySelector('.toast')!.textContent).toContain('已恢复')

  // What was sent is never filled in again.
  await browser.getByRole('button', { name: '提交' }).click()
  await expect.poll(stored).toEqual([])
})

test('a picture that is too large to keep takes nothing else with it', async () => {
  const claim = () => {
    const out = form({ reason: field.text('事由'), photos: field.photos('照片') })
    sheet('报销', () => out.view('提交', Boolean))
    return out
  }
  await open('vOrders')
  claim().set({ photos: [`data:image/jpeg;base64,${'A'.repeat(60_000)}`] })
  await browser.getByLabelText('事由').fill('去苏州看纸')
  await expect.poll(stored).not.toEqual([])
  const left = stored()
  document.querySelector('dialog')!.remove()
  await expect.poll(stored).toEqual([])
  for (const [key, text] of left) localStorage.setItem(key, text as string)
  claim()
  await expect.poll(() => typed('事由')).toBe('去苏州看纸')
  expect(document.querySelector('.toast')!.textContent).toContain('照片请重新添加')
})

test('of two sheets with the same fields, each gets its own text back', async () => {
  const report = (no: string) =>
    sheet(`报工 ${no}`, () => html`${form({ qty: field.number('数量') }).view('确认', Boolean)}`)
  await open('vOrders')
  const box = report('WO-1')
  await browser.getByLabelText('数量').fill('40')
  await expect.poll(stored).not.toEqual([])
  const left = stored()
  box.close()
  await expect.poll(stored).toEqual([])
  for (const [key, text] of left) localStorage.setItem(key, text as string)
  const other = report('WO-2')
  await new Promise((go) => setTimeout(go, 50))
  expect(typed('数量')).toBe('')
  other.close()
  report('WO-1')
  await expect.poll(() => typed('数量')).toBe('40')
})

test('of two forms on one page that begin alike, the second is none that was left half-written', async () => {
  const step = () => form({ name: field.text('工序名') })
  const steps = [step()]
  const draw = () => c(page({ title: '工艺路线' }, ...steps.map((each) => each.fields())))
  await open('vOrders')
  draw()
  await browser.getByLabelText('工序名').fill('开料')
  await expect.poll(stored).not.toEqual([])
  steps.push(step())
  draw()
  await new Promise((go) => setTimeout(go, 50))
  expect(steps.map(({ draft }) => draft.name)).toEqual(['开料', ''])
})

test('what was typed over a proposal comes back, too', async () => {
  const order = () => {
    let before = { goods: '', store: '' }
    const fields = { goods: field.text('物料'), store: field.text('仓库'), price: field.number('单价') }
    const out = form(fields, ({ goods = '', store = '' }) => {
      const { goods: known, store: from } = before
      before = { goods, store }
      if (goods !== known) out.set({ store: '一号仓' })
      else if (store !== from) out.set({ price: 180 })
    })
    return sheet('采购', () => out.view('提交', Boolean))
  }
  await open('vOrders')
  const box = order()
  await browser.getByLabelText('物料').fill('板')
  await browser.getByLabelText('仓库').fill('二号仓')
  await browser.getByLabelText('单价').fill('175')
  await expect.poll(() => JSON.stringify(stored())).toContain('175')
  const left = stored()
  box.close()
  await expect.poll(stored).toEqual([])
  for (const [key, text] of left) localStorage.setItem(key, text as string)
  order()
  await expect.poll(() => ['物料', '仓库', '单价'].map(typed)).toEqual(['板', '二号仓', '175'])
})
