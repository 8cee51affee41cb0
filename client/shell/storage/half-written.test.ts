/*
 * Types into real forms, sheets and questions in a browser, and checks what of it lands on the
 * device, when it is filled in again and when it is dropped. Before each test the storage is
 * emptied, two screens are registered and a user enters. A test then types, polls until the text
 * is stored, leaves, and opens the same form or a similar one. Storing and filling in happen with
 * a delay: what should appear is polled for, while a fixed wait comes before a check that a field
 * stayed as it was.
 */
import { html } from 'lit-html'
import { beforeEach, expect, test } from 'vitest'
import { page as browser, userEvent } from 'vitest/browser'
import { button, page } from '../../kit/page'
import { ask, askText, say, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { typing } from '../../kit/half-written'
import { row, rows } from '../../kit/records'
import { answer, enter, openPage } from '../../testing/page'
import { apiPost } from '../requests/rest'
import { saved } from '../requests/service'
import { drawScreen, type ScreenName, show } from '../routing/routing'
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
      vClaim: (no: string) =>
        drawScreen(
          page(
            { title: `报销 ${no}` },
            fields().view('提交', () => saved(Promise.resolve({ ok: true, data: null }))),
          ),
        ),
    }),
    vOrders: async () => ({ vOrders: () => drawScreen('订单') }),
  })
  enter()
})

/**
 * The casts let a test name screens that are known through `openPage` alone, and pass them any
 * values.
 */
const open = (name: string, ...values: unknown[]) => show(name as ScreenName, ...(values as []))
const typed = (label: string) => (browser.getByLabelText(label).element() as HTMLInputElement).value
/**
 * Matches by prefix, because the full key goes on with the company's and the user's id. What any
 * user has left is therefore counted.
 */
const stored = () => Object.entries(localStorage).filter(([key]) => key.startsWith('ly_half_written'))

/** Leaves the form when its text is stored. */
async function leave() {
  await expect.poll(stored).not.toEqual([])
  await open('vOrders')
}

test('a form is filled in as it was left, for its user and its record alone', async () => {
  await open('vClaim', 'A')
  await browser.getByLabelText('事由').fill('去苏州看纸')
  await browser.getByLabelText('名称').fill('车票')
  await browser.getByLabelText('密码').fill('geheim')
  await leave()
  expect(JSON.stringify(stored())).not.toContain('geheim')
  await open('vClaim', 'B')
  // Polling would prove nothing here: the field is empty at first, so the check would pass before
  // a wrong text could arrive.
  await new Promise((go) => setTimeout(go, 50))
  expect(typed('事由')).toBe('')

  // The user's id is part of the storage key, so the second user looks under another key, although
  // screen and record are the same.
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
  await expect.element(browser.getByText('已恢复上次没有提交的内容')).toBeVisible()

  // What was sent is never filled in again.
  await browser.getByRole('button', { name: '提交' }).click()
  // Nothing at all is left, not even an empty object: when the last copy goes, `keep` removes the
  // entry instead of writing `{}`.
  await expect.poll(stored).toEqual([])
})

test('a picture that is too large to keep takes nothing else with it', async () => {
  const claim = () => {
    const out = form({ reason: field.text('事由'), photos: field.photos('照片') })
    sheet('报销', () => out.view('提交', Boolean))
    return out
  }
  await open('vOrders')
  // As JSON the picture takes just over 60,000 characters, more than the 50,000 that `LONGEST`
  // allows a field. `keep` leaves this field out, stores the reason, and marks the copy as cut.
  claim().set({ photos: [`data:image/jpeg;base64,${'A'.repeat(60_000)}`] })
  await browser.getByLabelText('事由').fill('去苏州看纸')
  await expect.poll(stored).not.toEqual([])
  // Takes the dialog out of the page without `close` or `leave`, so neither of them can have a
  // part in what is found afterwards.
  document.querySelector('dialog')!.remove()
  claim()
  await expect.poll(() => typed('事由')).toBe('去苏州看纸')
  await expect.element(browser.getByText('照片请重新添加')).toBeVisible()
})

test.each([
  ['a sheet', true],
  ['a question', false],
])(
  'of two records, each gets back what was typed in %s about it, whatever it begins with by now',
  async (_, isSheet) => {
    // The proposed day moves with the quantity that is left: 9 gives 2026-12-21, and 7 gives
    // 2026-12-23. With the row's title and the sheet's, it differs between the two drawings, while
    // the keys WO-1 and WO-2 stay.
    const day = (left: number) => `2026-12-${30 - left}`
    const report = (left: number) => {
      if (!isSheet) return void askText('数量', String(left))
      const done = form({ day: field.date('日期', { value: day(left) }), qty: field.number('数量') })
      return done.sheet(`报工 ¥${left}`, '确认', Boolean)
    }
    const draw = (left: number) => {
      const order = (key: string) =>
        row({ key, title: `剩 ${left}`, buttons: button('报工', () => report(left)) })
      drawScreen(page({ title: '工单' }, rows(['WO-1', 'WO-2'].map(order))))
    }
    const begin = (at: number) => browser.getByRole('button', { name: '报工' }).nth(at).click()
    await open('vOrders')
    draw(9)
    await begin(0)
    await browser.getByLabelText('数量').fill('40')
    await expect.poll(stored).not.toEqual([])
    await back()
    draw(7)
    await begin(1)
    await new Promise((go) => setTimeout(go, 50))
    // The second record must not show the 40 of the first. Its sheet proposes no quantity and
    // stays empty; its question shows its own proposal, 7.
    expect(typed('数量')).toBe(isSheet ? '' : '7')
    await browser.getByRole('button', { name: isSheet ? '关闭' : '取消' }).click()
    await begin(0)
    await expect.poll(() => typed('数量')).toBe('40')
    // The day was never touched, so the form shows the new proposal, 2026-12-23, and not the
    // 2026-12-21 it began with when the 40 was typed.
    if (isSheet) expect(typed('日期')).toBe(day(7))
  },
)

const JUNE = { customer: '甲', step: '裁切', bill: 'XS-1', day: '2026-06-01', left: 4000 }
// Each row changes some of the values the form begins with, and names the amount that should then
// be found. Customer, step and bill say what a form is about, so another one begins empty. The day
// and the proposed balance don't: with these changed, the 4800 comes back.
test.each([
  ['another customer', { customer: '乙' }, ''],
  ['another step', { step: '折弯' }, ''],
  ['another bill', { bill: 'XS-2' }, ''],
  ['no record yet', { customer: '', step: undefined, bill: '' }, ''],
  ['the same, with a new day and proposal', { day: '2026-07-01', left: 1000 }, '4800'],
])(
  'an amount is typed, and the next form that nothing else tells apart is for %s',
  async (_, other, found) => {
    // Hides the imported `enter` within this test. An `undefined` in `about` replaces the value
    // from `JUNE` too, which is how the row without a record gets no step.
    const enter = (about: Partial<typeof JUNE>) => {
      const { customer, step, bill, day, left } = { ...JUNE, ...about }
      const entry = form({
        customer: field.text('客户', { value: customer }),
        step: field.select<string>('工序', ['裁切', '折弯'], { value: step }),
        bill: field.text('单据号', { value: bill }),
        day: field.date('日期', { value: day }),
        left: field.amount('余额', { value: left }),
        amount: field.amount('金额'),
      })
      return sheet('新增应收', () => entry.view('保存', Boolean))
    }
    const reopened = async (about: Partial<typeof JUNE>) => {
      const box = enter(about)
      await new Promise((go) => setTimeout(go, 60))
      const amount = typed('金额')
      return { box, amount }
    }
    await open('vOrders')
    // The sheets below are opened from code. After this click the last thing pressed is plain text
    // and no button, so the values they begin with have to tell them apart.
    await browser.getByText('订单').click()
    const first = enter({})
    await browser.getByLabelText('金额').fill('4800')
    await expect.poll(() => JSON.stringify(stored())).toContain('4800')
    // `leave` keeps what was typed for the next time, whereas `close`, used further down, ends it.
    first.leave()
    const second = await reopened(other)
    expect(second.amount).toBe(found)
    // What is typed there takes nothing from the first one.
    await browser.getByLabelText('金额').fill('70')
    // Waiting for a store that isn't empty would pass at once, since the 4800 is already in it.
    await expect.poll(() => JSON.stringify(stored())).toContain('70')
    second.box.leave()
    const third = await reopened({})
    // Where the second form was a different one, its 70 lies beside the 4800. Where it was the
    // same one, the 70 has replaced it.
    expect(third.amount).toBe(found ? '70' : '4800')
    // The one is done, and the other waits on.
    third.box.close()
    if (!found) expect((await reopened(other)).amount).toBe('70')
  },
)

test('what was typed for a customer that the user chose themselves isn’t laid over one that is given', async () => {
  const enter = (customer: string) => {
    const fields = { customer: field.text('客户', { value: customer }), amount: field.amount('金额') }
    return form(fields).sheet('新增应收', '保存', Boolean)
  }
  await open('vOrders')
  await browser.getByText('订单').click()
  const box = enter('')
  await browser.getByLabelText('客户').fill('甲')
  await browser.getByLabelText('金额').fill('4800')
  await expect.poll(() => JSON.stringify(stored())).toContain('4800')
  box.leave()
  enter('乙')
  await new Promise((go) => setTimeout(go, 60))
  // The first form began without a customer, and 甲 was typed. The second is given 乙, so neither 甲
  // nor the amount meant for 甲 may appear in it.
  expect(['客户', '金额'].map(typed)).toEqual(['乙', ''])
})

test('an edit that is taken up again knows what its user has seen', async () => {
  const edit = (phone: string) => {
    const entry = form({ phone: field.text('电话', { value: phone }) })
    sheet('编辑客户', () => entry.view('保存', refuse))
    return entry
  }
  // The value passed to the screen is part of the place under which a copy is kept, though
  // `vOrders` itself makes no use of it.
  await open('vOrders', 'K-1')
  edit('110')
  await browser.getByLabelText('电话').fill('120')
  await expect.poll(stored).not.toEqual([])
  await back()
  // A colleague has changed it meanwhile.
  const entry = edit('119')
  await expect.poll(() => typed('电话')).toBe('120')
  // `was` is the 110 that the user saw when typing, not the 119 that stands there now. With 119 in
  // its place, the edit would look as if it had been made in knowledge of the colleague's change.
  expect(entry.edit()).toEqual({ was: { phone: '110' }, now: { phone: '120' } })
  entry.reset()
})

test('the answers to several questions stay until their request is carried out', async () => {
  // Read when the last question has been answered, so the test can have the same action refused
  // first and accepted later.
  let ok = false
  const tell = async () => {
    if ((await askText('沟通内容')) && (await askText('下一步计划')))
      await saved(Promise.resolve(ok ? { ok, data: null } : { ok, msg: '没有权限' }), { stays: true })
  }
  // Without a text it confirms what the question already proposes. In this test it hides the
  // imported `answer`.
  const answer = async (label: string, text?: string) => {
    await expect.element(browser.getByLabelText(label)).toBeVisible()
    if (text) await browser.getByLabelText(label).fill(text)
    await new Promise((go) => setTimeout(go, 30))
    await browser.getByRole('button', { name: '确定' }).click()
  }
  await open('vOrders')
  drawScreen(page({ title: '线索' }, button('写跟进', tell)))
  const begin = () => browser.getByRole('button', { name: '写跟进' }).click()
  await begin()
  await answer('沟通内容', '要两千张')
  await expect.element(browser.getByLabelText('下一步计划')).toBeVisible()
  // Leaving the second question ends the action before its request. The answer to the first,
  // though confirmed, must still be proposed next time.
  await back()
  await begin()
  await expect.poll(() => typed('沟通内容')).toBe('要两千张')
  await answer('沟通内容')
  await answer('下一步计划', '寄样')
  // The request was refused, so both answers have to be there for another attempt.
  await begin()
  await expect.poll(() => typed('沟通内容')).toBe('要两千张')
  ok = true
  await answer('沟通内容')
  await expect.poll(() => typed('下一步计划')).toBe('寄样')
  await answer('下一步计划')
  await expect.poll(stored).toEqual([])
})

test('what was typed after one answer isn’t proposed after another', async () => {
  const take = async () => {
    if (await askText('客户名称')) await askText('来料名称')
  }
  await open('vOrders')
  drawScreen(page({ title: '来料加工' }, button('登记', take)))
  const beginFor = async (customer: string) => {
    await browser.getByRole('button', { name: '登记' }).click()
    await browser.getByLabelText('客户名称').fill(customer)
    await browser.getByRole('button', { name: '确定' }).click()
    await expect.element(browser.getByLabelText('来料名称')).toBeVisible()
    await new Promise((go) => setTimeout(go, 60))
    return typed('来料名称')
  }
  await beginFor('甲')
  await browser.getByLabelText('来料名称').fill('白卡纸')
  await expect.poll(() => JSON.stringify(stored())).toContain('白卡纸')
  await back()
  // The second question is worded the same for both customers. What tells its copies apart is the
  // answer before it: 白卡纸 belongs to 甲, and 乙 gets an empty field.
  expect(await beginFor('乙')).toBe('')
  await back()
  expect(await beginFor('甲')).toBe('白卡纸')
})

test('of two forms on one page that begin alike, the second is none that was left half-written', async () => {
  const step = () => form({ name: field.text('工序名') })
  const steps = [step()]
  const draw = () => drawScreen(page({ title: '工艺路线' }, ...steps.map((each) => each.fields())))
  await open('vOrders')
  draw()
  await browser.getByLabelText('工序名').fill('开料')
  await expect.poll(stored).not.toEqual([])
  steps.push(step())
  draw()
  await new Promise((go) => setTimeout(go, 50))
  // Read from the drafts, because both inputs now have the same label. The text belongs to the
  // first form, which is still in use, so the new one must not take it for something left behind.
  expect(steps.map(({ draft }) => draft.name)).toEqual(['开料', ''])
})

test('what was typed over a proposal comes back, too', async () => {
  const order = () => {
    let before = { goods: '', store: '' }
    const fields = { goods: field.text('物料'), store: field.text('仓库'), price: field.number('单价') }
    // Goods propose a store, and a store proposes a price. Filling a copy in changes these fields
    // as well, so the proposals could overwrite what the user had typed over them: 二号仓 would
    // become 一号仓, and 175 would become 180.
    const out = form(fields, ({ goods = '', store = '' }) => {
      const { goods: known, store: from } = before
      // Noted before `out.set`, so that a call set off by that change finds the goods already
      // known and doesn't propose the store again.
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
  box.leave()
  order()
  await expect.poll(() => ['物料', '仓库', '单价'].map(typed)).toEqual(['板', '二号仓', '175'])
})

const customer = () => form({ name: field.text('名称'), phone: field.text('电话') })
const refuse = () => saved(Promise.resolve({ ok: false, msg: '名称已存在' }))
/**
 * Tests further up use these helpers as well, which works because their bodies run after the
 * module has loaded. The table below reads `back` and `outside` while it loads, so both must stay
 * above it.
 */
const back = () => userEvent.keyboard('{Escape}')
/**
 * The position counts from the dialog's top left corner, so -20 lies above its edge. `force` skips
 * the check that the dialog itself would receive the click there.
 */
const outside = () =>
  userEvent.click(document.querySelector('dialog')!, { position: { x: 5, y: -20 }, force: true })

// Three of the ways may be a slip or an interruption and keep the text. "取消" calls `box.close` and
// gives it up.
test.each([
  ['the escape key or Back', back, '晨光纸业'],
  ['a tap beside it', outside, '晨光纸业'],
  ['"×"', () => browser.getByRole('button', { name: '关闭' }).click(), '晨光纸业'],
  ['"取消"', () => browser.getByRole('button', { name: '取消' }).click(), ''],
])('what was typed in a sheet that is left by %s', async (_, leaveIt, left) => {
  await open('vOrders')
  const add = () => {
    const entry = customer()
    sheet('新增客户', (box) => entry.view('保存', refuse, { beside: button('取消', box.close) }))
  }
  add()
  await new Promise((go) => setTimeout(go, 30))
  await browser.getByLabelText('名称').fill('晨光纸业')
  await leaveIt()
  expect(document.querySelector('dialog')).toBeNull()
  add()
  await new Promise((go) => setTimeout(go, 60))
  expect(typed('名称')).toBe(left)
  if (!left) return
  // A refusal changes nothing of that, and whoever wants an empty form gets one.
  await browser.getByRole('button', { name: '保存' }).click()
  await new Promise((go) => setTimeout(go, 60))
  await back()
  add()
  await expect.poll(() => typed('名称')).toBe(left)
  await browser.getByRole('button', { name: '清空重填' }).click()
  expect(typed('名称')).toBe('')
})

// In both cases the value awaited before the request stops the callback, so nothing is sent.
// Pressing the submit button alone must not end the copy.
test.each([
  ['the question before it', () => ask('客户已存在，仍要新增？'), '取消'],
  ['a check of the screen', () => say('请至少选一位联系人'), '知道了'],
])('what was typed stays where %s keeps it from being sent', async (_, keepBack, answer) => {
  await open('vOrders')
  const add = () =>
    customer().sheet(
      '新增客户',
      '保存',
      async (_, box) =>
        (await keepBack()) && saved(Promise.resolve({ ok: true, data: null }), { next: box.close }),
    )
  const box = add()
  await browser.getByLabelText('名称').fill('晨光纸业')
  await expect.poll(stored).not.toEqual([])
  await browser.getByRole('button', { name: '保存' }).click()
  await browser.getByRole('button', { name: answer }).click()
  await new Promise((go) => setTimeout(go, 30))
  box.leave()
  const again = add()
  await expect.poll(() => typed('名称')).toBe('晨光纸业')
  again.close()
})

// The screen draws the fields and a button of its own, so the form has no submit button. The copy
// has to end through the request that the pressed button sends.
test.each([
  ['tells of by itself', () => apiPost('/wms/count/approve', { no: 'PD-1' }).then(() => true)],
  ['hands to `saved`', () => saved(Promise.resolve({ ok: true, data: null }))],
])('a form whose values a screen reads, and whose request it %s, ends with the answer', async (_, post) => {
  answer({ 'POST /wms/count/approve': null })
  await open('vOrders')
  const add = () => {
    const entry = customer()
    // `box` is declared one line later; that is fine, as `send` runs when the button is pressed.
    const send = async () => (await post()) && box.leave()
    const box = sheet('新增客户', () => [entry.fields(), button('提交', send)])
  }
  add()
  await browser.getByLabelText('名称').fill('晨光纸业')
  await expect.poll(stored).not.toEqual([])
  await browser.getByRole('button', { name: '提交' }).click()
  await expect.poll(stored).toEqual([])
  add()
  await new Promise((go) => setTimeout(go, 60))
  expect(typed('名称')).toBe('')
})

// A successful request ends the copy of the form it was sent from, and of a form above a button
// that stands free on the page. A row's button and another form's leave it alone.
test.each([
  ['a row of a list', '撤回', '晨光纸业'],
  ['another form', '查找', '晨光纸业'],
  ['the form itself', '保存', ''],
  ['a button below the preview of the form', '确认导入', ''],
])('what stands half-written on a page when %s sends a request', async (_, pressed, left) => {
  const send = () => saved(Promise.resolve({ ok: true, data: null }))
  const draw = () =>
    drawScreen(
      page(
        { title: '客户' },
        customer().view('保存', send),
        form({ word: field.text('关键字') }).view('查找', send),
        rows([row({ title: '青禾', buttons: button('撤回', send) })]),
        button('确认导入', send),
      ),
    )
  await open('vOrders')
  draw()
  await browser.getByLabelText('名称').fill('晨光纸业')
  await expect.poll(stored).not.toEqual([])
  await browser.getByRole('button', { name: pressed }).click()
  await new Promise((go) => setTimeout(go, 60))
  // Builds new forms, so a name that shows up now has come from the device.
  draw()
  await new Promise((go) => setTimeout(go, 60))
  expect(typed('名称')).toBe(left)
})

// The screen begins with `>` and 3, and the user sets 5. By the next visit a colleague has set
// `<`. The result is `<` and 5: what the user changed is laid over the newer record, and the rest
// of the copy is not.
test('where a screen keeps its own controls, a colleague’s later change to another of them stays', async () => {
  let record = { op: '>', limit: '3' }
  let shown = record
  openPage({
    vRule: async () => ({
      vRule() {
        // A copy, so that what the user changes in `shown` doesn't alter the record itself.
        shown = { ...record }
        const entry = typing(
          () => shown,
          (before) => void Object.assign(shown, before),
        )
        // No form watches this control, so the handler itself reports the change with `touch`.
        drawScreen(
          html`<button id="${entry.id}-up" @click=${() => ((shown.limit = '5'), entry.touch())}>
            更多
          </button>`,
        )
      },
    }),
    vOrders: async () => ({ vOrders: () => drawScreen('订单') }),
  })
  enter()
  await open('vRule')
  await browser.getByText('更多').click()
  await leave()
  record = { op: '<', limit: '3' }
  await open('vRule')
  await expect.poll(() => shown).toEqual({ op: '<', limit: '5' })
})
