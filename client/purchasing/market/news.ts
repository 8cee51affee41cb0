/** News about a commodity, from the market service. */
import type { NewsItem } from '../../../api/purchasing/market/news'
import { html, button, link, empty, loading, type View, stack, spread } from '../../kit/page'
import { tag, tinted, toned, row, rows } from '../../kit/records'
import { apiPost } from '../../shell/requests/rest'
import { newest } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { hint } from '../texts'
import { splitPrices } from './prices'

/** A part of a screen that holds the news. `ask` fetches them anew. */
export function newsBox(kw: string) {
  // Screens keep this object and read `view` whenever they draw, so `ask` replaces the property
  // and never the object.
  const box: { view?: View; ask: typeof ask } = { ask }

  async function ask() {
    // Set before the wait, so a refresh replaces the old news or the failure at once.
    box.view = loading(`正在获取「${kw}」最新行情…`)
    const reply = await newest('market news', apiPost('/market', { kw, samples: isDemoCompany() }, false))
    const { list = [], updated } = reply
    // An offline reply passes on no message, and `failure` then names the network as the cause.
    if (!reply.ok) box.view = failure(reply.offline ? '' : reply.msg)
    else if (!list.length) box.view = empty('未找到相关资讯')
    else {
      const head = `共 ${list.length} 条 · ${updated ? `更新于 ${updated}` : '实时获取'}`
      box.view = stack(spread(tinted(head, 'gray'), link('↻ 刷新', ask)), rows(list, newsRow))
    }
  }

  const failure = (msg = '') =>
    stack(
      tinted(`资讯获取失败：${msg || '网络不可用'}`, 'red'),
      hint('可换个关键词重试，或参考其他商品行情'),
      html`<div>${button('↻ 重试', ask, 'small')}</div>`,
    )
  // Runs up to its first wait before the box is returned, so a screen's first drawing already
  // finds the loading notice.
  void ask()
  return box
}

function newsRow({ title, src, url, content }: NewsItem) {
  return row({
    title: html`${/\d\s*元/.test(content) && tag('含报价', 'red')} ${title}`,
    text: [spread(src, outsideLink('查看原文 →', url)), withPricesMarked(content)],
  })
}

/**
 * Splitting by a pattern with one group puts the matches at odd positions: "报 4,200 ~ 4,600
 * 元/吨，略降" becomes "报 ", the price and "，略降", and the middle piece turns red.
 */
const withPricesMarked = (text: string) =>
  html`${splitPrices(text).map((piece, at) => (at % 2 ? toned(piece, 'red') : piece))}`

export function outsideLink(text: string, address: string) {
  // Gives false instead of a link unless the address starts with http or https, in upper or lower
  // case.
  if (!/^https?:\/\//i.test(address)) return false
  return html`<a class="link" href=${address} target="_blank" rel="noopener noreferrer">${text}</a>`
}
