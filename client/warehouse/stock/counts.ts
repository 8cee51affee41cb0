/** Stock counts: what was found on the shelves, and a supervisor's decision. */
import { html } from 'lit-html'
import { groupBy } from '../../../api/groups'
import { round } from '../../../api/money'
import type { NewCount, StockCount } from '../../../api/warehouse/counts'
import { signed } from '../../../api/warehouse/rules'
import { COUNT_STATES, type CountState } from '../../../api/warehouse/states'
import type { StockRow } from '../../../api/warehouse/stock'
import { button, decision, links } from '../../kit/buttons'
import type { Colour } from '../../kit/colours'
import { ask, askText, say } from '../../kit/dialogs'
import { typed } from '../../kit/drawing'
import { tag, toned } from '../../kit/figures'
import { field, form } from '../../kit/form'
import { card, page } from '../../kit/page'
import { table } from '../../kit/table'
import { typedNumber } from '../../../api/numbers'
import { shortDay } from '../../../api/times'
import { ifMay, may } from '../../shell/may'
import { loadLists } from '../../shell/mirrors'
import { ready } from '../../shell/ready'
import { apiPost } from '../../shell/rest'
import { backTo, c, here, redraw } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { state } from '../../shell/state'
import { handlerField, loadEmployees } from '../../org/people/choices'
import { amount, named } from './pieces'
import { keyOf, WAREHOUSES, STOCK_COUNTS, whOf, rowsIn, stockRowOf, WSTOCK } from './records'

export async function vWhCheck() {
  state.v = 'whs'
  await ready([STOCK_COUNTS, WSTOCK, WAREHOUSES], loadEmployees())
  const places = WAREHOUSES.map(({ id, name }) => [id, `${name}（${id} · ${rowsIn(id).length} 项）`] as const)
  /** What was typed for each row. */
  const found = new Map<string, string>()
  const typedFor = (held: StockRow) => found.get(keyOf(held)) ?? ''
  /** The rows as the counter saw them: goods that move meanwhile don't change these. */
  let stock = groupBy(WSTOCK, ({ wh }) => wh)
  const head = form(
    {
      wh: field.select('盘点仓库', places, { value: places[0]?.[0], required: true }),
      by: handlerField('盘点人'),
    },
    () => draw(),
  )
  const counted = () => stock.get(head.draft.wh ?? '') ?? []

  const entry = (held: StockRow) =>
    html`<input
      class="wms-count"
      inputmode="decimal"
      aria-label="${held.name} 实盘数量"
      placeholder=${held.qty}
      .value=${typed(typedFor(held))}
      @input=${(event: Event) => (found.set(keyOf(held), (event.target as HTMLInputElement).value), draw())}
    />`
  const submit = () =>
    head.submit(async ({ wh, by }) => {
      const entered = counted().filter((held) => typedFor(held).trim())
      const lines = entered.map((held) => ({
        sku: held.sku,
        sys: held.qty,
        real: typedNumber(typedFor(held)),
      }))
      if ((await submitCount({ wh, by, lines })) !== false) return
      // The stock may have moved while somebody counted. What was typed stays.
      await here(loadLists(WSTOCK))
      stock = groupBy(WSTOCK, ({ wh }) => wh)
      draw()
    })
  // A decision draws the history anew and leaves a count that is being typed alone.
  const decided = () => here(loadLists(STOCK_COUNTS)).then(() => (found.size ? draw() : redraw()))

  const draw = (): void =>
    c(
      page(
        {
          back: backTo('返回多仓库', 'vWarehouses'),
          title: '📋 库存盘点',
          sub: '选择仓库 → 录入实盘 → 生成盘盈盘亏',
        },
        ifMay('wms.edit', [
          card('', html`<div class="form">${head.fields()}</div>`),
          card(
            '盘点明细（录入实盘数，留空视为与系统一致）',
            table(
              counted(),
              [
                ['物料', ({ name, sku }) => named(name, sku)],
                ['库位', ({ loc }) => loc],
                ['系统数量', amount, 'n'],
                ['实盘数量', entry, 'entry'],
                ['差异', (held) => difference(held, typedFor(held)), 'n'],
              ],
              { none: '该仓库暂无库存' },
            ),
          ),
          button('提交盘点单', submit, 'main'),
        ]),
        card('历史盘点单', history(decided)),
      ),
    )
  draw()
}

function difference({ qty }: StockRow, text = '') {
  const difference = round(typedNumber(text) - qty, 6)
  if (!text.trim() || !Number.isFinite(typedNumber(text))) return '—'
  return toned(signed(difference), difference > 0 ? 'green' : difference < 0 ? 'red' : 'gray')
}

const COLOURS: Record<CountState, Colour> = { 待审批: 'amber', 已完成: 'green', 已驳回: 'red' }

function history(decided: () => unknown) {
  const decisions = (count: StockCount) =>
    COUNT_STATES[count.st].undecided && may({ role: 'manager', module: 'wms', edit: true })
      ? links(
          decision(['驳回', () => reject(count, decided)], ['通过', () => approve(count, decided)], 'link'),
        )
      : undefined
  return table(STOCK_COUNTS.toReversed(), [
    ['单号', ({ no }) => no],
    ['仓库', ({ wh }) => whOf(wh).name],
    ['盘点人', ({ by }) => by],
    ['日期', ({ at }) => shortDay(at)],
    ['项数', ({ items }) => items, 'n'],
    ['差异', ({ diff }) => toned(diff, diff.startsWith('+') ? 'green' : 'red'), 'n'],
    ['状态', ({ st }) => tag(st, COLOURS[st])],
    STOCK_COUNTS.some(decisions) && ['操作', decisions, 'acts'],
  ])
}

/** False after a refusal. */
async function submitCount({ wh, by, lines: entered }: NewCount) {
  const wrong = entered.find(({ real }) => !(Number.isFinite(real) && real >= 0))
  if (wrong) return say(`${nameOf(wrong.sku)} 的实盘数量请填不小于 0 的数字`)
  const lines = entered.filter(({ sys, real }) => sys !== real)
  if (!lines.length) return say('未发现差异\n所有物料实盘数与系统一致，无需生成盘点单')
  if (!(await ask(`发现 ${lines.length} 项差异：\n${listed(lines)}\n\n提交后需主管审批，通过才调整库存`)))
    return undefined
  return saved(apiPost('/wms/count/submit', { wh, by, lines }), {
    alert: true,
    done: ({ count, approver }) =>
      `盘点单已提交：${count.no}\n${whOf(wh).name}\n${count.items} 项差异，净${count.diff}\n\n已通知${approver}审批，通过后调整库存`,
    next: redraw,
  })
}

async function approve({ no, diffs }: StockCount, decided: () => unknown) {
  if (!(await ask(`通过盘点单 ${no}？\n${listed(diffs)}\n\n通过后将按实盘数调整库存`))) return
  await here(saved(apiPost('/wms/count/approve', { no }), { alert: true, done: `已通过，库存已调整\n${no}` }))
  await decided()
}

async function reject({ no }: StockCount, decided: () => unknown) {
  const reason = await askText('驳回原因（必填）')
  if (reason === null) return
  await here(
    saved(apiPost('/wms/count/reject', { no, reason }), { alert: true, done: `已驳回，库存未调整\n${no}` }),
  )
  await decided()
}

const nameOf = (sku: string) => stockRowOf(sku)?.name ?? sku

function listed(lines: NewCount['lines']) {
  return lines.map(({ sku, sys, real }) => `${nameOf(sku)} ${signed(round(real - sys, 6))}`).join('、')
}
