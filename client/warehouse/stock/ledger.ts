/** The stock ledger, with prices for who may see them. */
import { RUNS_COMPANY } from '../../../api/rights'
import { html, nothing } from 'lit-html'
import { round, unitYuan, yuan } from '../../../api/money'
import type { LedgerLine, StockSummary } from '../../../api/warehouse/ledger'
import { button } from '../../kit/buttons'
import { search } from '../../kit/choices'
import { fmt, kpi, kpis } from '../../kit/figures'
import { toast } from '../../kit/toast'
import { card, failed, loading, page } from '../../kit/page'
import { row, rows } from '../../kit/rows'
import { may } from '../../shell/may'
import { inIndustryWords } from '../../shell/mirrors'
import { apiGet } from '../../shell/rest'
import { c, newest } from '../../shell/routing'
import { state } from '../../shell/state'
import { $ } from '../../kit/dom'
import type { View } from '../../kit/page'
import { named } from './pieces'
import { choosePriceRights } from './price-rights'

export function vStock() {
  state.v = 'stock'
  $('#ptitle')!.textContent = '库存台账'
  let query = ''
  let summary: StockSummary | undefined
  let lines: View = loading()

  async function loadLines(shown: LedgerLine[] = []) {
    const path = `/stock/list?limit=200&from=${shown.length}&kw=${encodeURIComponent(query)}` as const
    const reply = await newest('ledger', apiGet(path))
    if (reply.ok) {
      const [all, { total }] = [[...shown, ...reply.data.list.map(inIndustryWords)], reply.data]
      const more = `继续显示（已显示 ${fmt(all.length)} / ${fmt(total)} 行）`
      lines = [
        rows(all, ledgerRow, '没有匹配的物料'),
        all.length < total ? button(more, () => loadLines(all)) : nothing,
      ]
    } else if (shown.length) toast(reply.msg || '加载失败', false)
    else lines = failed('加载失败', load)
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
          ${summary && may(RUNS_COMPANY) ? button('🔐 金额权限', choosePriceRights) : nothing}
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
    text: `${sku} · ${wh} ${loc} · 单价 ${price === undefined ? '🔒' : price ? unitYuan(price) : '—'}`,
    end: html`<span class="wms-rate"
      >${named(held, price === undefined ? '***' : yuan(round(price * qty)))}</span
    >`,
  })
}
