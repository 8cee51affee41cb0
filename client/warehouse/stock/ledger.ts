/** The stock ledger with prices for who may see them, and the administrators' choice of who may. */
import { html, nothing } from 'lit-html'
import { round, yuan } from '../../../api/money'
import type { LedgerLine, PriceRight, StockSummary } from '../../../api/warehouse/ledger'
import { button } from '../../kit/buttons'
import { search } from '../../kit/choices'
import { myConfirm } from '../../kit/dialogs'
import { fmt, kpi, kpis } from '../../kit/figures'
import { card, failed, loading, page } from '../../kit/page'
import { row, rows } from '../../kit/rows'
import { toast } from '../../kit/toast'
import { may } from '../../shell/may'
import { inIndustryWords } from '../../shell/mirrors'
import { apiGet, apiPost } from '../../shell/rest'
import { c, here, newest } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { state, roleName } from '../../shell/state'
import { $ } from '../../kit/dom'
import type { View } from '../../kit/page'
import { named } from './pieces'

export function vStock() {
  state.v = 'stock'
  $('#ptitle')!.textContent = '库存台账'
  let query = ''
  let summary: StockSummary | undefined
  let lines: View = loading()

  async function loadLines() {
    const reply = await newest('ledger', apiGet(`/stock/list?limit=200&kw=${encodeURIComponent(query)}`))
    lines = reply.ok
      ? rows(reply.data.list.map(inIndustryWords), ledgerRow, '没有匹配的物料')
      : failed('加载失败', load)
    draw()
  }
  async function loadSummary() {
    summary = (await newest('ledger figures', apiGet('/stock/summary'))).data
    draw()
  }
  const load = () => Promise.all([loadLines(), loadSummary()])

  const draw = (): void =>
    c(
      page(
        { title: '库存台账', sub: '数量 · 单价 · 库位，金额按权限显示' },
        summary ? figures(summary) : nothing,
        html`<form class="wms-search" @submit=${(event: Event) => (event.preventDefault(), load())}>
          ${search(query, '搜索名称 / 编码', (text) => (query = text))}
          <button class="btn main">搜索</button>
          ${summary && may({ role: 'admin' }) ? button('🔐 金额权限', priceRights) : nothing}
        </form>`,
        card('', lines),
      ),
    )
  draw()
  return load()
}

function figures({ cnt, value = 0, seePrice, low }: StockSummary) {
  return kpis(
    kpi('品类数', fmt(cnt), '项'),
    seePrice ? kpi('库存估值', yuan(value), '', '单价×数量') : kpi('库存估值', '🔒 隐藏', '', '需授权查看'),
    kpi('低库存', fmt(low), '项', '需补货', low ? 'wn' : ''),
  )
}

function ledgerRow({ name, sku, wh, loc, qty, unit, min_qty, price }: LedgerLine) {
  const held = html`<b class=${qty < min_qty ? 'toned red' : ''}>${fmt(qty)}</b> ${unit}`
  return row({
    title: name,
    text: `${sku} · ${wh} ${loc} · 单价 ${price === undefined ? '🔒' : price ? `¥${round(price).toFixed(2)}` : '—'}`,
    end: html`<span class="wms-rate"
      >${named(held, price === undefined ? '***' : yuan(round(price * qty)))}</span
    >`,
  })
}

async function priceRights() {
  const reply = await here(apiGet('/stock/perm'))
  if (!reply.ok) return toast('加载失败', false)
  return myConfirm(
    '🔐 谁可以看库存金额',
    html`<div class="wms-rights">${reply.data.list.length ? reply.data.list.map(rightRow) : '没有人员'}</div>
      <p class="note">
        管理员/总经理默认可见，不可取消。勾选的人能看到单价、库存金额和出入库单金额（仓管一般不开）。
      </p>`,
  )
}

function rightRow({ user_id, name, dept, role, see_price }: PriceRight) {
  return html`<label>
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
  return saved(request, { done: `已${on ? '开放' : '关闭'}金额查看`, failed: '保存失败' })
}
