/** The stock ledger, with prices for who may see them. The administrators choose here who that is. */
import { round, unitYuan, yuan } from '../../../api/money'
import { RUNS_COMPANY } from '../../../api/rights'
import type { LedgerLine, StockSummary } from '../../../api/warehouse/ledger'
import type { PriceRight } from '../../../api/warehouse/price-rights'
import { html, button, panel, empty, failed, loading, note, stack, type View, toast } from '../../kit/page'
import { search } from '../../kit/choices'
import { myConfirm } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { fmt, kpi, kpis } from '../../kit/records'
import { table } from '../../kit/table'
import { may, roleName } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { chosenHere, drawPage, here, leaving, newest } from '../../shell/routing/routing'
import { firstReceipt, named } from './goods-and-papers'

/**
 * Draws the stock ledger with its figures, search line and table, and the dialog in which the
 * right to see prices is given. The page keeps its state in the query, the figures and the lines:
 * the two loading functions fill the last two, and the drawing callback reads them all. Submitting
 * the search loads both anew, while the button under the table fetches further rows. In the dialog
 * a tick is posted as soon as it changes.
 */
export function vStock() {
  const title = $('#ptitle')!
  title.textContent = '库存台账'
  leaving(() => (title.textContent = ''))
  const view = chosenHere({ query: '' })
  // Undefined until the figures have come. Until then the page shows neither them nor the button
  // for the price rights.
  let summary: StockSummary | undefined
  let lines: View = loading()

  // Without an argument it starts over from row 0; with the rows already shown it asks for up to
  // 200 more and appends them. Of 450 rows, full replies are asked from 0, 200 and 400, and then
  // the button goes. If a later request fails, the shown rows stay and a toast tells of it; a
  // failed first one puts an error in their place.
  async function loadLines(shown: LedgerLine[] = []) {
    // Kept from before the request, since typing may change the query while the reply is on its
    // way. If nothing is found, the table's text depends on it, and there spaces alone count as no
    // search.
    const asked = view.query.trim()
    const path = `/stock/list?limit=200&from=${shown.length}&kw=${encodeURIComponent(view.query)}` as const
    const reply = await newest('ledger', apiGet(path))
    if (reply.ok) {
      const [all, { total }] = [[...shown, ...reply.data.list], reply.data]
      const more = `继续显示（已显示 ${fmt(all.length)} / ${fmt(total)} 行）`
      lines = [ledgerTable(all, asked), all.length < total && button(more, () => loadLines(all))]
    } else if (shown.length) toast(reply.msg || '加载失败', false)
    else lines = failed('加载失败', load)
  }
  async function loadSummary() {
    summary = (await newest('ledger figures', apiGet('/stock/summary'))).data
  }
  const load = () => Promise.all([loadLines(), loadSummary()])
  drawPage(() => [
    { title: '库存台账', sub: '数量 · 单价 · 库位，金额按权限显示' },
    summary && figures(summary),
    html`<form
      role="search"
      class="search-line"
      @submit=${(event: Event) => (event.preventDefault(), load())}
    >
      ${search(view.query, '搜索名称 / 编码', (text) => (view.query = text))}
      <button class="btn">搜索</button>
      ${summary && may(RUNS_COMPANY) && button('🔐 金额权限', choosePriceRights)}
    </form>`,
    panel(lines),
  ])
  return load()
}

function figures({ cnt, value = 0, seePrice, low }: StockSummary) {
  return kpis(
    kpi('品类数', fmt(cnt), '项'),
    seePrice ? kpi('库存估值', yuan(value), '', '单价×数量') : kpi('库存估值', '🔒 隐藏', '', '需授权查看'),
    kpi('低库存', fmt(low), '项', '需补货', low ? 'wn' : ''),
  )
}

/** A search that finds nothing says so; a store without any stock leads to its first receipt. */
const nothingThere = (searched: string) =>
  searched ? '没有匹配的物料' : empty('还没有库存，入库后显示在这里', firstReceipt())

/**
 * An undefined price shows as a lock and its amount as asterisks, while a price of 0 shows as a
 * dash. 40 pieces at 2.5 come to 100.
 */
const ledgerTable = (lines: LedgerLine[], searched: string) =>
  table(
    lines,
    [
      ['物料', ({ name }) => name, 'name'],
      [
        '数量',
        ({ qty, low, unit }) =>
          html`<b class=${low ? 'toned red' : ''}>${fmt(qty)}</b> <small>${unit}</small>`,
        'sum',
      ],
      ['编码', ({ sku }) => sku],
      ['库位', ({ wh, loc }) => `${wh} ${loc}`],
      ['单价', ({ price }) => (price === undefined ? '🔒' : price ? unitYuan(price) : '—'), 'n'],
      ['金额', ({ price, qty }) => (price === undefined ? '***' : yuan(round(price * qty))), 'n'],
    ],
    { none: nothingThere(searched) },
  )

async function choosePriceRights() {
  const reply = await here(apiGet('/stock/perm'))
  if (!reply.ok) return toast('加载失败', false)
  return myConfirm(
    '🔐 谁可以看库存金额',
    stack(
      reply.data.list.length ? reply.data.list.map(rightRow) : '没有人员',
      note('管理员/总经理默认可见，不可取消。勾选的人能看到单价、库存金额和出入库单金额（仓管一般不开）。'),
    ),
  )
}

/**
 * An administrator's box is ticked whatever `see_price` says, and can't be changed.
 */
function rightRow({ user_id, name, dept, role, see_price }: PriceRight) {
  return html`<label class="tick-line">
    <input
      type="checkbox"
      .checked=${role === 'admin' || see_price === 1}
      ?disabled=${role === 'admin'}
      @change=${(event: Event) => setPriceRight(user_id, (event.target as HTMLInputElement).checked)}
    />
    <span>${named(name, `${dept ? `${dept} · ` : ''}${roleName(role)}`)}</span>
  </label>`
}

function setPriceRight(user_id: number, on: boolean) {
  const request = apiPost('/stock/perm/set', { user_id, see_price: on ? 1 : 0 })
  return saved(request, { done: `已${on ? '开放' : '关闭'}金额查看`, stays: true })
}
