/** A worker asks the store for a step's materials. */
import { shortTime } from '../../../../api/times'
import { form } from '../../../kit/form'
import { html, callout, card, wrapping } from '../../../kit/page'
import { row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage } from '../../../shell/routing/routing'
import { WAREHOUSES, whOf, WSTOCK } from '../../../warehouse/stock/records'
import { WEIGHTS } from '../../goods'
import { ROUTINGS } from '../../structure/records'
import { drawGone } from '../../structure/layout'
import { listed, pickTag, quantity, stockCell } from '../labels'
import { loadOrdersAt, orderChosen, orderField } from '../order-field'
import { loadWorkers } from '../people'
import { stepAt } from '../records'
import { backToStep, quantities, sentFrom, stockOf, workerField } from './station'
import { older } from '../../../shell/requests/reach'

/**
 * Everything is loaded together before the step is looked up, since `stepAt` needs the routings
 * and the table needs stock and warehouses.
 */
export async function vStepPick(code: string) {
  // Kept because older requests are fetched from the same path. It already holds a query, so
  // "&before=" can simply be appended.
  const path = `/floor/picks?code=${encodeURIComponent(code)}` as const
  const [requests, orders] = await ready(
    [ROUTINGS, WSTOCK, WEIGHTS, WAREHOUSES],
    apiGet(path),
    loadOrdersAt(code),
    loadWorkers(),
  )
  const station = stepAt(code)
  if (!station) return drawGone('工序')
  const { routing, step } = station
  const who = form({ worker: workerField('领料人'), wo: orderField(() => orders) })
  // One field for each input of the step, starting from its standard quantity. The table draws
  // these fields and `requestPick` reads them, so both must use the same `step.ins` objects.
  const asked = quantities(
    step.ins,
    ({ name }) => `${name} 本次领用`,
    ({ qty }) => qty,
  )

  function requestPick({ worker, wo }: { worker: string; wo: string }) {
    const inputs = asked.read()
    // Amounts that can't be read stop the request before anything is posted.
    if (!inputs) return undefined
    // The early return above guarantees a station; the "!" is needed because TypeScript doesn't
    // carry that check into a function declaration.
    return saved(
      apiPost('/floor/pick/request', { ...sentFrom(station!, inputs), worker, wo: orderChosen(orders, wo) }),
      { done: ({ no }) => `领料单已提交：${no}（已推给仓库管理员）` },
    )
  }

  // A function, not a ready table, so each drawing of the page looks up the stock and the
  // warehouse again.
  const materials = () =>
    table(step.ins, [
      ['物料', ({ name }) => wrapping(name)],
      ['标准用量', quantity, 'n'],
      ['本次领用', (input) => html`${asked.field(input)} ${input.unit}`, 'entry'],
      ['仓库', (input) => whOf(stockOf(input).wh).name],
      ['库存', (input) => stockCell(stockOf(input)), 'n'],
    ])
  // A step without materials shows a callout in place of the table, but the form and the earlier
  // requests stay on the page.
  drawPage(() => [
    { back: backToStep(code), title: '扫码领料', sub: `${routing.prod} · ${step.name}` },
    callout('· 上工、中途、下工都能领料\n· 提交后领料单直接推到仓库管理员，仓管确认发料后自动扣库存'),
    step.ins.length ? card('要领什么', materials()) : callout('本工序无耗材', 'gray'),
    who.panel('提交领料单（推给仓管）', requestPick),
    card(
      '我的领料单',
      rows(
        requests.list,
        (each) =>
          row({
            key: each.no,
            title: each.no,
            mark: pickTag(each),
            text: [`${shortTime(each.at)} · ${each.by}`, listed(each.items)],
          }),
        '暂无领料单',
      ),
    ),
    older(requests, (before) => apiGet(`${path}&before=${before}`)),
  ])
}
