/*
 * Files expense claims through the app's endpoints and checks who holds an invoice afterwards,
 * both by the refusal texts and by asking the register. The tests share one app, so each takes
 * invoice numbers of its own and doesn't depend on what another left there. Within the last test
 * the order of steps matters, as each one builds on the document that holds the invoice by then.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()

function claim(token: string, no: string, date = dayText()) {
  const vals = {
    报销类型: '差旅费',
    费用发生日期: date,
    费用明细: '打车 ¥80',
    报销金额: '80',
    收款方式: '现金',
  }
  const invoice = { no, amt: 80, date, imgs: ['data:image/png;base64,AAAA'] }
  return app.call('POST /approval/docs', { token, body: { template: 'claim', vals, invoice } })
}
/**
 * A null means unused, or held by a rejected or withdrawn document of the asker's own, so the
 * token can change the answer.
 */
const usedBy = async (no: string, token = app.admin) =>
  (await app.call(`GET /approval/invoice?no=${encodeURIComponent(no)}`, { token })).data!.used

test('of several people who claim one invoice at once, one gets it', async () => {
  // The three spellings come down to one number, so the table's key lets a single insert through.
  const replies = await Promise.all([
    claim(app.staff, '11112222'),
    claim(app.manager, '1111 2222'),
    claim(app.admin, '11112222\n'),
  ])
  // Any of the three may win, so the accepted reply is sorted to the front.
  const [winner, ...others] = replies.toSorted((a, b) => Number(b.ok) - Number(a.ok))
  const msg = `发票已被使用\n该发票号已用于 ${winner!.data!.no}，不能重复报销。`
  expect(others).toMatchObject([{ msg }, { msg }])
  expect(await usedBy('1111 2222')).toBe(winner!.data!.no)
  // The key includes the company, so another company's register doesn't know the number.
  expect(await usedBy('11112222', await app.signIn('admin', OTHER_COMPANY))).toBeNull()
})

test('the back end checks an invoice itself, and a refused claim leaves it free', async () => {
  expect((await claim(app.staff, '3333')).msg).toMatch(/^发票号码格式错误/)
  expect((await claim(app.staff, '33334444', dayText(1))).msg).toMatch(/^开票日期异常/)
  expect(await usedBy('33334444')).toBeNull()
})

test('an invoice stays used after a withdrawal and a rejection, but for its filer, and for one document at a time', async () => {
  const { no } = (await claim(app.staff, '55556666')).data!
  const act = (action: string, no: string) =>
    app.call(`POST /approval/${action}`, { token: app.staff, body: { no } })
  const reject = ({ no, step }: { no: string; step: number }) =>
    app.call('POST /approval/decide', { token: app.manager, body: { no, step, ok: false, op: '金额不符' } })
  // While the document is pending, even its own filer can't claim the invoice again.
  expect((await claim(app.staff, '55556666')).msg).toContain(no)
  expect(await act('withdraw', no)).toMatchObject({ ok: true })
  expect([await usedBy('55556666'), await usedBy('55556666', app.staff)]).toEqual([no, null])
  expect(await reject((await act('resubmit', no)).data)).toMatchObject({ ok: true })
  expect((await claim(app.manager, '55556666')).msg).toContain(no)

  // The invoice's own faults are checked before its earlier use, so this refusal leaves the
  // register as it was.
  expect((await claim(app.staff, '55556666', dayText(1))).msg).toMatch(/^开票日期异常/)
  const corrected = (await claim(app.staff, '55556666')).data!
  expect(await usedBy('55556666')).toBe(corrected.no)
  // The register now names the corrected claim, so moving the invoice away from the old number
  // finds no row.
  expect((await act('resubmit', no)).msg).toContain(corrected.no)
  await act('withdraw', corrected.no)
  const third = (await claim(app.staff, '55556666')).data!
  expect((await act('resubmit', corrected.no)).msg).toContain(third.no)

  await reject(third)
  const again = (await act('resubmit', third.no)).data
  expect(await usedBy('55556666')).toBe(again.no)
  expect((await act('resubmit', third.no)).msg).toContain(again.no)
})
