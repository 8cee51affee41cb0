/** Stock counts: what was found on the shelves, and a supervisor's decision. */
import { round, signed, sum, typedNumber } from '../../../api/money'
import { groupBy } from '../../../api/groups'
import type { NewCount, StockCount } from '../../../api/warehouse/counts'
import { COUNT_STATES, type CountState } from '../../../api/warehouse/states'
import { html, actionBar, button, decision, link, links, card, empty, note } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { search } from '../../kit/choices'
import { ask, askText, askWhich, say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { typed } from '../../kit/drawing'
import { tag, toned } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { table } from '../../kit/table'
import { shortDay } from '../../../api/times'
import { decidesOn, may } from '../../shell/session/user'
import { loadLists } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, here } from '../../shell/routing/routing'
import { handlerField, loadEmployees } from '../../org/people/choices'
import {
  compareAgain,
  COUNTED,
  enter,
  enterAgain,
  forget,
  forgetWaiting,
  shelf,
  type Shelved,
} from './counting'
import { amount, firstReceipt, named } from './goods-and-papers'
import { goodsStoreFor } from './wanted'
import { keyOf, rowsIn, STOCK_COUNTS, stockByKey, stockRowOf, WAREHOUSES, whOf, WSTOCK } from './records'
import { isFound } from '../../shell/words/demo-words'

/**
 * What is typed goes into the device's kept list at once, and the table, the differences and the
 * note are read from `shelf` again at each drawing. Leaving the page therefore loses no figure.
 */
export async function vWhCheck() {
  await ready([STOCK_COUNTS, WSTOCK, WAREHOUSES], loadEmployees())
  const places = WAREHOUSES.map(({ id, name }) => [id, `${name}（${id} · ${rowsIn(id).length} 项）`] as const)
  // Has to come after the counts are loaded and before `begun` is looked up. Otherwise figures
  // that already wait for approval would choose the warehouse and be offered for submission again.
  forgetWaiting()
  // Opens the page where somebody left off. Kept figures whose stock row is gone are passed over,
  // as no field could show them.
  const begun = COUNTED.find(({ place }) => stockByKey(place))
  const head = form({
    wh: field.select('盘点仓库', places, { value: begun?.wh ?? places[0]?.[0], required: true }),
    by: handlerField('盘点人'),
  })

  const entry = (held: Shelved) =>
    html`<input
      class="cell"
      inputmode="decimal"
      aria-label="${held.name} 实盘数量"
      placeholder=${held.qty}
      .value=${typed(held.real)}
      @input=${(event: Event) => enter(held, (event.target as HTMLInputElement).value)}
    />`
  // Submits all typed rows of the warehouse, including those that the search hides at the moment.
  const submit = () =>
    head.submit(async ({ wh, by }) => {
      // A blank field is left out and not taken for zero, while a typed "0" is text and stays in.
      const entered = shelf(wh).filter(({ real }) => real)
      const goods = await goodsAmong(entered)
      if (!goods) return
      // Makes one count for each store, one after the other. If a later one is refused, only the
      // figures of the accepted ones have been forgotten.
      for (const [place, own] of groupBy(entered, (held) => goods.get(held) ?? wh)) {
        const lines = own.map(({ sku, qty, real }) => {
          // What belongs into another store comes to what lies there.
          const sys = place === wh ? qty : (stockByKey(keyOf({ sku, wh: place }))?.qty ?? 0)
          // In the chosen warehouse this is just the typed number. If 50 are found of goods with
          // quantity 0, and their own store holds 200, then `sys` is 200 and `real` is 200 - 0 +
          // 50 = 250. Rounding keeps sums such as 0.1 + 0.2 from showing a false difference.
          return { sku, sys, real: round(sys - qty + typedNumber(real), 6) }
        })
        await submitCount(
          { wh: place, by, lines },
          {
            next: () => (forget(own), refresh()),
            // The stock may have moved while somebody counted. What was typed stays.
            async refused() {
              // The new quantities must be there first, because `compareAgain` reads them from the
              // loaded stock.
              await here(loadLists(WSTOCK))
              compareAgain(own)
            },
          },
        )
      }
    })
  let query = ''
  // The figures are put back before the form changes its warehouse, so that the rows appear
  // already filled. The timeout lets them be drawn before the first field is looked for.
  const again = (count: StockCount) => {
    enterAgain(count)
    head.set({ wh: count.wh })
    setTimeout(() => $('.cell')?.scrollIntoView({ block: 'center', behavior: 'smooth' }))
  }

  drawPage(() => [
    {
      back: backTo('返回多仓库', 'vWarehouses'),
      title: '📋 库存盘点',
      sub: '选择仓库 → 录入实盘 → 生成盘盈盘亏',
    },
    may('wms.edit') && [
      section('', head.fields()),
      card('盘点明细（录入实盘数，留空视为与系统一致）', [
        search(query, '搜索物料 / 编码 / 库位', (text) => (query = text)),
        table(
          shelf(head.draft.wh).filter(({ name, sku, loc }) => isFound(query, name, sku, loc)),
          [
            ['物料', ({ name, sku }) => named(name, sku)],
            ['库位', ({ loc }) => loc],
            ['系统数量', amount, 'n'],
            ['实盘数量', entry, 'entry'],
            ['差异', difference, 'n'],
          ],
          { none: query ? '没有找到' : empty('该仓库暂无库存', firstReceipt()) },
        ),
        keptNote(shelf(head.draft.wh)),
      ]),
      actionBar(button('提交盘点单', submit, 'main')),
    ],
    card('历史盘点单', history(again)),
  ])
}

const refresh = () => here(loadLists(STOCK_COUNTS, WSTOCK))

/**
 * Of goods that nobody knew to be there, some may be finished ones, which are sold from their own stores. Answers where these are
 * counted, and nothing for who goes back to the page.
 */
async function goodsAmong(entered: readonly Shelved[]) {
  const stores = new Map<Shelved, string>()
  for (const held of entered) {
    // Only goods with no quantity in the system that were found after all can belong to another
    // store. The rest cost no request.
    const store = !held.qty && typedNumber(held.real) > 0 ? await goodsStoreFor(held) : undefined
    if (store) stores.set(held, store)
  }
  // An empty map still lets the submission go on, with everything staying in the chosen warehouse.
  if (!stores.size) return stores
  const names = [...stores.keys()].map(({ name }) => name).join('、')
  // The check of the size above makes this cast hold: there is at least one pair.
  const [[held, store]] = [...stores] as [[Shelved, string]]
  const isGoods = await askWhich(`${names} 是要卖给客户的成品，只能从成品仓发货。盘到哪个仓库？`, [
    [true, `盘到「${whOf(store).name}」`],
    [false, `仍盘到「${whOf(held.wh).name}」`],
  ])
  // Three outcomes: `false` keeps all goods where they were counted, `true` sends each to its own
  // store, and leaving the dialog gives undefined, at which `submit` stops.
  return isGoods === false ? new Map<Shelved, string>() : isGoods && stores
}

function keptNote(rows: Shelved[]) {
  const entered = rows.filter(({ real }) => real)
  if (!entered.length) return false
  const clear = async () => (await ask(`清空已录入的 ${entered.length} 项实盘数？`)) && forget(entered)
  return note(html`已录入 ${entered.length} 项，提交前保存在本机 ${link('清空', clear)}`)
}

/**
 * With 100 in the system and 97.5 typed, this shows -2.5 in red. Blank fields and text that is no
 * number get a dash.
 */
function difference({ qty, real }: Shelved) {
  const difference = round(typedNumber(real) - qty, 6)
  if (!real || !Number.isFinite(difference)) return '—'
  return toned(signed(difference), difference > 0 ? 'green' : difference < 0 ? 'red' : 'gray')
}

const COLOURS: Record<CountState, Colour> = { 待审批: 'amber', 已完成: 'green', 已驳回: 'red' }

function history(again: (count: StockCount) => unknown) {
  function decisions(count: StockCount) {
    // The newest count stands last in the list. A rejected one can be filed anew only while no
    // later count of the same warehouse has followed it.
    const newest = STOCK_COUNTS.findLast(({ wh }) => wh === count.wh)
    if (count === newest && COUNT_STATES[count.st].rejected && may('wms.edit'))
      return link('修改重报', () => again(count))
    if (!COUNT_STATES[count.st].undecided || !may({ role: 'manager', module: 'wms', edit: true }))
      return undefined
    const no = ['驳回', () => reject(count)] as const
    // Who may not decide on this count, given who counted and who filed it, can still reject it
    // but gets no way to approve it.
    return links(
      decidesOn(count.byId, count.filedBy)
        ? decision(no, ['通过', () => approve(count)], 'link')
        : link(...no),
    )
  }
  // `toReversed` makes a copy, so the shared list keeps the order that `findLast` relies on. The
  // last column is there only if some row has something to do.
  return table(
    STOCK_COUNTS.toReversed(),
    [
      ['单号', ({ no }) => no],
      ['仓库', ({ wh }) => whOf(wh).name],
      ['盘点人', ({ by }) => by],
      ['日期', ({ at }) => shortDay(at)],
      ['项数', ({ items }) => items, 'n'],
      ['差异', ({ diff }) => toned(diff, diff.startsWith('+') ? 'green' : 'red'), 'n'],
      ['状态', ({ st }) => tag(st, COLOURS[st])],
      STOCK_COUNTS.some(decisions) && ['操作', decisions, 'acts'],
    ],
    { key: ({ no }) => no },
  )
}

async function submitCount(
  { wh, by, lines: entered }: NewCount,
  after: { next(): unknown; refused(): unknown },
) {
  // Zero is a valid result, as a shelf can be empty. One wrong line holds back the whole count.
  const wrong = entered.find(({ real }) => !(Number.isFinite(real) && real >= 0))
  if (wrong) return say(`${nameOf(wrong.sku)} 的实盘数量请填不小于 0 的数字`)
  const lines = entered.filter(({ sys, real }) => sys !== real)
  // With no difference there is nothing to approve, yet `next` runs as after a success and clears
  // the typed figures.
  if (!lines.length) {
    await say('未发现差异\n所有物料实盘数与系统一致，无需生成盘点单')
    return after.next()
  }
  if (!(await ask(`发现 ${lines.length} 项差异：\n${listed(lines)}\n\n提交后需主管审批，通过才调整库存`)))
    return undefined
  return saved(apiPost('/wms/count/submit', { wh, by, lines }), {
    alert: true,
    // The reply may hold further counts beside the first, so numbers, items and net are taken over
    // all of them. `diff` is text with a sign: "+3" and "-5" make -2.
    done: ({ count, others = [], approver }) => {
      const all = [count, ...others]
      const numbers = all.map(({ no }) => no).join('、')
      const net = signed(sum(all, ({ diff }) => Number(diff)))
      const found = `${sum(all, ({ items }) => items)} 项差异，净${net}`
      return `盘点单已提交：${numbers}\n${whOf(wh).name}\n${found}\n\n已通知${approver}审批，通过后调整库存`
    },
    ...after,
  })
}

/**
 * Reloads after a refusal too, so that the row shows the state that the server has by now.
 */
async function approve({ no, diffs }: StockCount) {
  if (!(await ask(`通过盘点单 ${no}？\n${listed(diffs)}\n\n通过后将按实盘数调整库存`))) return
  const done = `已通过，库存已调整\n${no}`
  await saved(apiPost('/wms/count/approve', { no }), { alert: true, done, next: refresh, refused: refresh })
}

async function reject({ no }: StockCount) {
  const reason = await askText('驳回原因（必填）')
  if (reason === null) return
  const done = `已驳回，库存未调整\n${no}`
  const request = apiPost('/wms/count/reject', { no, reason })
  await saved(request, { alert: true, done, next: refresh, refused: refresh })
}

const nameOf = (sku: string) => stockRowOf(sku)?.name ?? sku

const MOST_NAMED = 20

/**
 * Of 23 lines the first 20 are named, and the ending gives the full 23, not the 3 left out.
 */
function listed(lines: NewCount['lines']) {
  const named = lines
    .slice(0, MOST_NAMED)
    .map(({ sku, sys, real }) => `${nameOf(sku)} ${signed(round(real - sys, 6))}`)
  return named.join('、') + (lines.length > MOST_NAMED ? ` 等 ${lines.length} 项` : '')
}
