/*
 * Drives the production screens in a browser, with prepared answers in place of the server. Each
 * test first lays down the replies with answer(), because a screen asks for its data as soon as
 * show() opens it. It then taps and types as a user would. Where something is to be saved, the
 * test looks in the list that answer() returned, which holds the requests as pairs of key and
 * body.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { monthBefore, monthText, thisMonth } from '../../../api/times'
import { show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { answer, enter, openPage, refusal } from '../../testing/page'
import { screens } from './screens'

const tap = (name: string) => page.getByRole('button', { name }).click()

// Each test starts from a newly opened page. The role of admin is set after entering, so that the
// buttons bound to duties are there to be tapped.
beforeEach(() => {
  openPage(screens)
  enter()
  state.role = 'admin'
})

test('a price of electricity is a number, and can be corrected for earlier months', async () => {
  const sent = answer({ 'GET /fac/tree': { factories: [], energy_price: 1.2 }, 'POST /fac/energy': null })
  await show('vFactories')
  await tap('设电价')
  await page.getByLabelText('电价').fill('1.3吨')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('电价（元/kWh）请填数字')).toBeVisible()
  // The refused text must not reach the server: the opening request is still the only one.
  expect(sent.map(([key]) => key)).toEqual(['GET /fac/tree'])
  // The message has to be closed before the same field can be filled in again.
  await tap('知道了')
  await page.getByLabelText('电价').fill('1.3')
  const from = monthBefore(thisMonth())
  await page.getByLabelText('从哪月起').selectOptions(monthText(from))
  await tap('保存')
  // Sending takes a moment, so the list is polled. The select shows the month as text, but the
  // request carries the value of `from`.
  await expect.poll(() => sent[1]).toEqual(['POST /fac/energy', { price: 1.3, from }])
})

test('setting the wages together sends those that were changed', async () => {
  const operation = { unit: '件', wage_type: 'piece' as const }
  // Makes two operations from their wages: id 1 at 0.5 and id 2 at 30.
  const list = [0.5, 30].map((wage, at) => ({
    ...operation,
    id: at + 1,
    seq: at + 1,
    name: `工序${at + 1}`,
    wage,
  }))
  const sent = answer({
    'GET /routing/list': { list, industry: '', industryName: '' },
    'POST /routing/wage/batch': null,
  })
  await show('vIndRouting')
  await tap('批量设工价')
  await page.getByRole('textbox', { name: '工序2' }).fill('32')
  await tap('保存')
  // Only the second wage was changed, so the first operation must not be sent. The old wage goes
  // along with the new one.
  const items = [{ id: 2, was: { wage: 30 }, now: { wage: 32 } }]
  await expect.poll(() => sent).toContainEqual(['POST /routing/wage/batch', { items }])
})

test('a line whose people were emptied opens without names', async () => {
  // How a line without people comes from the server: the id is empty and the name is a dash. The
  // form must turn this into an empty field and not offer the dash as somebody's name.
  const nobody = { id: '', name: '—' }
  const line = { id: 'L-01', name: '一号线', leader: nobody, members: [nobody] }
  // The shape of a synchronised list: rows are pairs of a number and the record, and `afresh`
  // comes with the full list.
  const lines = { cursor: '1', afresh: true, rows: [[1, line] as [number, object]], more: false }
  answer({ 'GET /lists': { lines }, 'GET /floor/workers': [] })
  await show('vLnEdit', 'L-01')
  await expect.element(page.getByRole('textbox', { name: '产线名称' })).toHaveValue('一号线')
  await expect.element(page.getByRole('textbox', { name: '人员（逗号分隔）' })).toHaveValue('')
})

test('a line without people asks for them at its dispatch, and for the one who is meant by an unknown name', async () => {
  const line = { id: 'L-01', name: '一号线', type: '', leader: { id: '', name: '—' }, members: [], steps: [] }
  const step = { id: 1, seq: 1, name: '裁切', outKind: 'none', mode: '计件', rate: 0.5, yield: 100 }
  const routing = { code: 'RT-1', prod: '货架', unit: '件', base: 1, steps: [step] }
  const listOf = (row: object) => ({
    cursor: '1',
    afresh: true,
    rows: [[1, row] as [number, object]],
    more: false,
  })
  // The dispatch itself is answered with a refusal. The test is about what was sent, so it need
  // not prepare what would follow a success.
  const sent = answer({
    'GET /lists': { lines: listOf(line), routings: listOf(routing) },
    'GET /lists/newest': { newest: 0 },
    'GET /floor/workers': [
      { id: 'u3', name: '冯娟', label: '冯娟' },
      { id: 'u4', name: '李四', label: '李四' },
    ],
    'GET /floor/step-orders': [],
    'POST /line/dispatch': refusal('已收到'),
  })
  await show('vDispatchNew', 'L-01')
  await page.getByRole('textbox', { name: '派工数量' }).fill('10')
  // One character off the name of a known worker, so the screen has to ask who is meant before it
  // sends anything.
  await page.getByRole('textbox', { name: '参与人员（逗号分隔）' }).fill('冯绢')
  await tap('确认派工')
  await tap('冯娟')
  // The request must carry the id of the worker who was picked, not the misspelt text.
  await expect
    .poll(() => sent.find(([key]) => key === 'POST /line/dispatch')?.[1])
    .toMatchObject({ members: [{ id: 'u3', name: '冯娟' }] })
})
