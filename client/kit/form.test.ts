/*
 * Drives whole forms in a real browser: fields are described, drawn into one `place`, filled and
 * tapped as a user would, and then the draft, the submitted values or the edit is compared. Long
 * lists of choices, refusals, double taps and repeated saves each have a test. Replies come from
 * mocks, so no server is needed. Since drawing again waits for a timer, many expectations poll
 * instead of looking once.
 */
import './look.css'
import './kit.css'
import { html, render } from 'lit-html'
import { afterEach, beforeEach, expect, expectTypeOf, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Reply } from '../../api/contract'
import { request } from '../shell/requests/rest'
import { saved } from '../shell/requests/service'
import { field, form, type Values } from './form'

const place = document.createElement('div')
// Emptying the whole body also takes away toasts and dialogs that the previous test left outside
// `place`.
beforeEach(() => document.body.replaceChildren(place))
afterEach(() => render(null, place))

const fill = (label: string, text: string) => page.getByLabelText(label, { exact: true }).fill(text)
const tap = (name: string) => page.getByRole('button', { name }).click()

/**
 * `reason` is required but its `when` is false, so it must never hold up a submission, though its
 * empty value is still handed over.
 */
const newOrder = () =>
  form({
    customer: field.text('客户', { required: true }),
    kind: field.one('类型', ['画册', '标签'], { required: '请先选类型' }),
    stage: field.select('阶段', [
      [1, '接洽'],
      [2, '报价'],
    ]),
    people: field.many('跟单', ['王', '李', '赵']),
    urgent: field.toggle('加急'),
    reason: field.text('原因', { required: true, when: (): boolean => false }),
    due: field.date('交期', { min: '2026-12-01' }),
    goods: field.rows('明细', {
      name: field.text('品名', { required: true }),
      qty: field.number('数量', { required: true, above: 0, whole: true }),
    }),
  })

test('of thousands of suggestions, those that fit what is typed are drawn', async () => {
  const goods = Array.from({ length: 5000 }, (_, at) => `纸 ${at}`)
  const entry = form({ name: field.text('物料', { suggest: goods }) })
  render(entry.fields(), place)
  const offered = () => [...place.querySelectorAll('option')].map(({ value }) => value)
  // Nothing is typed yet, so just the first 100 of the 5000 are drawn.
  expect(offered()).toHaveLength(100)
  await fill('物料', '纸 499')
  // Eleven fit: 499 itself and 4990 to 4999.
  await expect.poll(offered).toEqual(['纸 499', ...goods.slice(4990)])
})

test('a form tells what is wrong one by one, keeps what was typed, and hands over typed values', async () => {
  const order = newOrder()
  const take = vi.fn((values: Values<{ qty: ReturnType<typeof field.text> }> | object) => values)
  const draw = () =>
    render(
      order.view(
        '提交',
        (values) => {
          // These three are settled by the type checker, not at run time: a required choice has no
          // `undefined` in its type, an optional one has.
          expectTypeOf(values.kind).toEqualTypeOf<'画册' | '标签'>()
          expectTypeOf(values.stage).toEqualTypeOf<1 | 2 | undefined>()
          expectTypeOf(values.goods).toEqualTypeOf<{ name: string; qty: number }[]>()
          take(values)
        },
        { live: ({ goods }) => html`<output>${goods.map(({ qty = 0 }) => qty).join('+')}</output>` },
      ),
      place,
    )
  draw()
  // Reads the message before closing it, since `complete` waits for the dialog and then moves the
  // focus to the faulty control.
  const refusal = async () => {
    await tap('提交')
    const text = document.querySelector('dialog .lines')?.textContent
    await tap('知道了')
    return text
  }

  // Fields are checked in the order in which they were described and only the first fault is told,
  // so each repair below brings up the next one.
  expect(await refusal()).toBe('请填写客户')
  expect(document.activeElement).toBe(page.getByLabelText('客户').element())
  await fill('客户', ' 晨光 "纸业" <北京> ')
  expect(await refusal()).toBe('请先选类型')
  await page.getByText('标签').click()
  await page.getByLabelText('阶段').selectOptions('报价')
  await page.getByText('赵').click()
  await page.getByText('王').click()
  await page.getByLabelText('加急').click()
  await fill('交期', '2026-11-30')
  expect(await refusal()).toBe('交期不能早于 2026-12-01')
  await fill('交期', '2026-12-30')
  await fill('品名', '封面')
  await fill('数量', '两百')
  expect(await refusal()).toBe('第 1 行：数量请填数字')
  // Full-width digits and a thousands separator still make 1200, as the total below shows.
  await fill('数量', '１,２００')
  await tap('添加一行')
  await page.getByLabelText('品名').nth(1).fill('内页')
  await page.getByLabelText('数量').nth(1).fill('0')
  // Drawing the whole view again must lose nothing: what was typed lives in the form, not in the
  // page.
  draw()
  expect(await refusal()).toBe('第 2 行：数量要大于 0')
  await page.getByLabelText('数量').nth(1).fill('30')
  expect(place.querySelector('output')?.textContent).toBe('1200+30')
  // Left in place, the empty third row would be refused for its required name.
  await tap('添加一行')
  await tap('删除第 3 行')
  await tap('提交')

  // The customer arrives without its outer spaces, and the people in the order of the list,
  // although 赵 was tapped before 王.
  expect(take).toHaveBeenCalledExactlyOnceWith({
    customer: '晨光 "纸业" <北京>',
    kind: '标签',
    stage: 2,
    people: ['王', '赵'],
    urgent: true,
    reason: '',
    due: '2026-12-30',
    goods: [
      { name: '封面', qty: 1200 },
      { name: '内页', qty: 30 },
    ],
  })
  order.reset()
  expect([order.draft.customer, order.draft.goods]).toEqual(['', [{ name: '', qty: undefined }]])
})

test('a preset stands in its field, 0 is 0, and an amount has no more than its cents', async () => {
  // The preset 5.004 is rounded to 5, and `edit` later gives that 5 as what stood there. The
  // untouched note stays out of both halves.
  const fee = form({ fee: field.amount('配送费', { value: 5.004, min: 0 }), note: field.text('说明') })
  expect(fee.draft.fee).toBe(5)
  fee.set({ fee: 0 })
  expect(fee.edit()).toEqual({ was: { fee: 5 }, now: { fee: 0 } })
  fee.set({ fee: undefined })
  expect(fee.edit()).toEqual({ was: { fee: 5 }, now: { fee: undefined } })
  render(fee.view('保存', vi.fn()), place)
  // Unlike the preset, a typed amount with three decimals is refused rather than rounded.
  await fill('配送费', '3.125')
  await tap('保存')
  await expect.element(page.getByText('配送费最多 2 位小数')).toBeVisible()
  await tap('知道了')
})

test('a double tap sends once; a refusal keeps the form, success goes on', async () => {
  // Three sendings in turn: the first is refused, the second fails on the way, and from the third
  // on the mock's own success answers.
  const visitor = form({ name: field.text('姓名', { value: '王厂长' }) })
  const send = vi
    .fn(async () => ({ ok: true as const, data: { id: 7 } }))
    .mockResolvedValueOnce({ ok: false, msg: '访客已登记' } as never)
    .mockRejectedValueOnce(new Error('offline'))
  const next = vi.fn()
  const submit = () => saved(send(), { done: ({ id }) => `已登记 ${id} 号`, next })
  render(visitor.view('登记', submit), place)
  const button = place.querySelector<HTMLButtonElement>('.btn.main')!
  const lastToast = () => [...document.querySelectorAll('.toast')].at(-1)?.textContent

  // Nothing is awaited between the clicks, so the second falls into the first one's sending and
  // must not call `send` again.
  button.click()
  button.click()
  expect(button.ariaDisabled).toBe('true')
  await expect.poll(() => button.ariaDisabled).toBeNull()
  expect([lastToast(), send.mock.calls.length]).toEqual(['访客已登记', 1])
  expect([visitor.draft.name, next.mock.calls.length]).toEqual(['王厂长', 0])

  // Enter in a field has to submit like the button does; this is the sending that fails.
  await userEvent.click(place.querySelector('input')!)
  await userEvent.keyboard('{Enter}')
  await expect.poll(lastToast).toBe('网络错误')
  await expect.poll(() => button.ariaDisabled).toBeNull()
  button.click()
  await expect.poll(() => next).toHaveBeenCalledExactlyOnceWith({ id: 7 })
  expect(lastToast()).toBe('已登记 7 号')
})

test('a missing value is asked for without saying the label’s verb twice', () => {
  // Asks the field itself, without a form; a label that already starts with 选择 gets only 请 before
  // it.
  const asked = (label: string) =>
    field.select(label, ['甲'], { required: true }).problem(undefined, '')?.text
  expect(['员工', '选择员工'].map(asked)).toEqual(['请选择员工', '请选择员工'])
})

test('a very long list is searched, and keeps what was chosen', async () => {
  const entry = form({
    sku: field.select(
      '物料',
      Array.from({ length: 5000 }, (_, at) => [at, `纸 ${at}`] as const),
    ),
  })
  render(entry.fields(), place)
  await fill('在 5,000 项中搜索', '4321')
  await page.getByLabelText('物料').selectOptions('纸 4321')
  await fill('在 5,000 项中搜索', '17')
  // 4321 doesn't contain 17, yet its option must stay in the list, or the select would lose the
  // choice. The draft holds the numeric key, not an option's text.
  expect(entry.draft.sku).toBe(4321)
  expect(place.querySelector('select')!.selectedOptions[0]!.text).toBe('纸 4321')
})

test('choices that are templates are found by their words', async () => {
  // The name is a value inside the template and the label is no plain string, so the search has to
  // gather the words from the template.
  const people = Array.from(
    { length: 300 },
    (_, id) => [id, html`${`员工${id}`} <small>${'车间'}</small>`] as const,
  )
  render(form({ next: field.many('审批人', people) }).fields(), place)
  await fill('在 300 项中搜索', '员工299')
  expect([...place.querySelectorAll('.chip')].map((chip) => chip.textContent.trim())).toEqual([
    '员工299 车间',
  ])
})

test('thousands of chips are searched too, and the chosen ones stay in sight', async () => {
  const names = Array.from({ length: 2000 }, (_, at) => `员工${at}`)
  const entry = form({ crew: field.many('派给谁', names, { value: ['员工1999'] }) })
  render(entry.fields(), place)
  const chips = () => [...place.querySelectorAll('.chip')].map((chip) => chip.textContent.trim())
  // The first 200 are drawn, and after them the chosen one, which lies far beyond.
  expect(chips()).toEqual([...names.slice(0, 200), '员工1999'])
  await fill('在 2,000 项中搜索', '1234')
  await page.getByText('员工1234').click()
  expect(chips()).toEqual(['员工1234', '员工1999'])
  // A tap under a search adds to the earlier choice instead of replacing it.
  expect(entry.draft.crew).toEqual(['员工1234', '员工1999'])
})

test('an edit holds only what its user changed, and learns what stands there from each answer', async () => {
  const sent: unknown[] = []
  const replies: Reply[] = [
    { ok: false, msg: '「月薪」刚被其他人改为「9000」，请核对后再保存', stands: { pay: 9000 } },
    { ok: true, data: null },
    { ok: true, data: null },
  ]
  // Only `fetch` is replaced, so `request` itself runs and the form can learn from each reply.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init) => {
    sent.push(JSON.parse(init!.body as string))
    return Response.json(replies.shift())
  })
  const employee = form({
    name: field.text('姓名', { value: '王伟' }),
    pay: field.number('月薪', { value: 8000 }),
    days: field.rows('班次', { day: field.text('日期') }, { value: [{ day: '周一' }] }),
  })
  // `edit` is called anew for each save, so its `was` reflects the replies so far.
  const save = () => request('POST', '/anything', { id: 7, ...employee.edit() })

  employee.set({ pay: 8500 })
  await save()
  // The user has read of the 9000, so saving once more is meant.
  await save()
  employee.set({ pay: 8000, days: [{ day: '周二' }] })
  await save()
  // `was` for the pay goes from 8000 to the 9000 that the refusal reported, then to the 8500 that
  // was saved. The rows are sent as a whole list once one of them differs, and the unchanged name
  // never is.
  expect(sent).toEqual([
    { id: 7, was: { pay: 8000 }, now: { pay: 8500 } },
    { id: 7, was: { pay: 9000 }, now: { pay: 8500 } },
    { id: 7, was: { pay: 8500, days: [{ day: '周一' }] }, now: { pay: 8000, days: [{ day: '周二' }] } },
  ])
})

test('a part of a form is checked by itself, and a figure is taken with its unit', async () => {
  const room = form({
    name: field.text('名称', { required: true }),
    rows: field.number('排数', { unit: '排' }),
  })
  render(room.fields(), place)
  await fill('排数', '3排')
  // The required name is still empty, but only `rows` is checked here. The unit after the figure
  // is dropped.
  expect((await room.complete('rows'))?.rows).toBe(3)
  await fill('排数', '三四')
  // Not awaited yet: the promise settles only after the message is closed, so waiting here would
  // never end.
  const told = room.complete('rows')
  await expect.element(page.getByText('排数请填数字')).toBeVisible()
  await tap('知道了')
  expect(await told).toBeUndefined()
})
