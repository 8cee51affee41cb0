/** Market prices: the reference commodities, one commodity's comparison, and news about anything else. */
import { yuan } from '../../../api/money'
import { shortDay } from '../../../api/times'
import { html, button, link, callout, card, empty, stack, spread } from '../../kit/page'
import { chips } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { say } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, tinted, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { loadLists } from '../../shell/requests/mirrors'
import { backTo, drawPage, here, show } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { WSTOCK } from '../../warehouse/stock/records'
import { hint, named } from '../texts'
import { miniChart, trendChart } from './charts'
import { newsBox, outsideLink } from './news'
import { byPeriod, entriesOf, marketBase, marketEntryOf, type Period, rangeOf, trendOf } from './prices'
import { FUTURES, type Maker, MARKET_HISTORY, MARKET_SRC, MARKET_VENDORS, type Reference } from './tables'

const back = () => backTo('返回市场行情', 'vMarketHome')
/**
 * The date is part of the text and equals the one that the built-in references carry, so the two
 * have to change together.
 */
const referenceOnly = () =>
  callout('以下价格为系统内置的参考数据（截至 2026-12-05），不是实时行情，下单前请向供应商询价', 'amber')

/**
 * Opens the search page, with `presel` already typed in if it is given. A preselected text that is
 * no stock name still fills the text field, while the quick choice falls back to the first name.
 */
export async function vMarketHome(presel?: string) {
  // The stock list has to be there first, because the suggestions and the quick choice are built
  // from its names.
  await here(loadLists(WSTOCK))
  // A material can have several stock rows, so the set leaves each name once.
  const names = [...new Set(WSTOCK.map(({ name }) => name))]
  let picked: string | undefined = presel && names.includes(presel) ? presel : names[0]
  const note = `可输入任意商品名查询${isDemoCompany() ? '；行情每日 08:00 自动更新' : ''}`
  const entry = form(
    {
      text: field.text('商品名称', {
        hint: '输入商品名查询',
        value: presel ?? names[0],
        suggest: names,
        max: 100,
        note,
      }),
      quick: field.select('快选', names, { value: picked, none: false, when: () => names.length > 0 }),
    },
    ({ quick }) => {
      // The form reports changes of the typed text too. Without this comparison, each of them
      // would put the quick choice back over what was typed.
      if (quick === picked) return
      picked = quick
      entry.set({ text: quick })
    },
  )
  drawPage(
    { back: backTo('返回采购比价', 'vRfqHome'), title: '📈 市场行情', sub: '全网参考价 · 走势 · 来源对比' },
    entry.panel('🔍 查询', ({ text }) => searchMarket(text)),
    referenceOnly(),
    card('市场参考价', rows(marketBase(), referenceRow)),
  )
}

/**
 * Chooses the page by whether a reference matches: "铜版纸 157g" contains "铜版纸" and opens that
 * commodity's comparison, while "双胶纸" contains no built-in keyword and gets the page with news
 * alone.
 */
function searchMarket(text: string) {
  if (!text) return say('请输入商品名称')
  const entry = marketEntryOf(text)
  return entry ? show('vMarketDetail', entry.kw) : show('vMarketCustom', text)
}

/**
 * An entry without `hist` is drawn with two bars, its low and its high. The default can use them
 * because they are unpacked earlier in the same pattern.
 */
function referenceRow({ kw, trend, lo, hi, unit, date, src, hist = [lo, hi] }: Reference) {
  return row({
    title: kw,
    mark: trendTag(trend),
    text: [
      html`${toned(`${yuan(lo)} ~ ${yuan(hi)}`, 'blue')} 元/${unit}`,
      spread(`${shortDay(date)} · ${src}`, miniChart(hist)),
    ],
    open: () => show('vMarketDetail', kw),
  })
}

/**
 * The sign follows from the wording, through `trendOf`: "弱势维稳" counts as falling because of 弱, and
 * "平稳" as level.
 */
function trendTag(text: string) {
  const [sign, colour] = ({ rising: ['▲', 'green'], falling: ['▼', 'red'], level: ['—', 'gray'] } as const)[
    trendOf(text)
  ]
  return tag(`${sign} ${text}`, colour)
}

export function vMarketCustom(kw: string) {
  // The box stays outside the drawing function, since creating it sends a request. Inside, each
  // drawing would fetch the news again.
  const news = newsBox(kw)
  drawPage(() => [
    { back: back(), title: html`🔍 ${kw}`, sub: '自定义商品查询 · 联网行情资讯' },
    callout(
      isDemoCompany()
        ? '该商品暂无内置基准价，以下为联网抓取的最新行情资讯；如需长期跟踪，可告诉我加入行情基准库'
        : '该商品暂无内置基准价，只能查询行情资讯',
      'amber',
    ),
    card('联网资讯', news.view),
    button('🔍 刷新资讯', news.ask),
  ])
}

/**
 * Takes a commodity's keyword or a longer material name; the tables are searched through the same
 * keyword match either way.
 */
export function vMarketDetail(text: string) {
  // A text that matches no reference still gets a page: it serves as its own title, with 吨 as the
  // unit and dashes for the rest.
  const { kw = text, unit = '吨', trend = '—', date = '—', src = '—' } = marketEntryOf(text) ?? {}
  const name = kw
  const quotes = entriesOf(MARKET_SRC, text)
  // An empty list also removes the makers' card further down.
  const makers = isDemoCompany() ? entriesOf(MARKET_VENDORS, text) : []
  // For 铜版纸 the quotes "4,200-4,600", "4,350-4,550" and "4,722" give 4200 to 4722, with 行业资讯 as
  // the lowest. Without quotes `lowest` is undefined, hence the dash in its tile.
  const { low, high, lowest } = rangeOf(quotes)
  // Kept outside the drawing function, so the chosen period survives a redraw.
  let period: Period = 'd'
  const news = newsBox(name)

  // The content is a function because `period` and `news.view` change after the first drawing and
  // have to be read anew. The futures card depends on 纸 in the text, so paper and board show it
  // and 胶印油墨 does not.
  drawPage(() => [
    { back: back(), title: html`📈 ${name} 行情对比`, sub: '各平台报价 · 期货 · 实时资讯' },
    referenceOnly(),
    kpis(
      kpi('市场区间', `${yuan(low)}~${fmt(high)}`, `元/${unit}`, `综合 ${quotes.length} 个来源`),
      kpi('最低报价', lowest?.p ?? '—'),
      kpi('价格走势', trend, '', `${shortDay(date)} · ${src}`),
      kpi('来源数量', quotes.length, '个', '含批发平台'),
    ),
    card(
      '价格走势（历史）',
      history(kw, unit, period, (chosen) => (period = chosen)),
    ),
    card(
      '各来源报价对比',
      table(
        quotes,
        [
          ['平台/来源', ({ p, url }) => html`${p} ${outsideLink('原文', url)}`, 'name'],
          ['报价', ({ price, unit }) => `¥${price} ${unit}`, 'n'],
          ['规格', ({ spec }) => named(spec)],
          ['日期', ({ date }) => shortDay(date)],
        ],
        { none: '暂无来源报价' },
      ),
    ),
    makers.length > 0 && card('推荐厂家（价格区间内 · 可直接联系）', rows(makers, makerRow)),
    text.includes('纸') && card('上游期货参考', futures()),
    card('实时资讯', news.view),
    button('🔍 刷新最新资讯', news.ask),
  ])
}

/**
 * The first of each pair is the key under which `byPeriod` finds its grouping rule; the order is
 * that of the chips.
 */
const PERIOD_NAMES = [
  ['d', '按日'],
  ['w', '按周'],
  ['m', '按月'],
  ['y', '按年'],
] as const

/**
 * The period affects the table alone: the chart above it draws the ungrouped points. With no
 * points, both the chart and the table give way to a notice.
 */
function history(kw: string, unit: string, period: Period, choose: (period: Period) => unknown) {
  const points = entriesOf(MARKET_HISTORY, kw)
  // Only the demonstration speaks of a daily collection: none takes place.
  const isDemo = isDemoCompany()
  // Reads the direction from the first character of the finished text: "+2.50%" is red and
  // "-2.50%" green. "持平" and the long dash of the oldest period are gray, as that dash is not a
  // minus sign.
  const changed = (change: string) =>
    tinted(change, change.startsWith('+') ? 'red' : change.startsWith('-') ? 'green' : 'gray')
  return stack(
    trendChart(points, unit, isDemo),
    chips<Period>(PERIOD_NAMES, period, choose),
    points.length
      ? table(byPeriod(points, period), [
          ['周期', ({ label }) => label],
          ['价格区间', ({ low, high }) => `${yuan(low)}~${fmt(high)}`, 'n'],
          ['均价', ({ average }) => html`<b>${yuan(average)}</b>`, 'sum'],
          ['涨跌', ({ change }) => changed(change), 'n'],
          ['来源', ({ sources }) => sources],
        ])
      : empty('该周期暂无历史数据', hint(isDemo && '行情每日 08:00 自动采集，数据按日积累')),
    hint(
      `单位：元/${unit}；涨跌对比上一周期均价。${isDemo ? '行情每日 08:00 自动采集，趋势数据按日积累' : ''}`,
    ),
  )
}

/**
 * The keys have to match the tags in the makers' table exactly; a tag that is absent here gets no
 * colour from it.
 */
const TAGS: Record<string, Colour> = {
  已合作: 'green',
  低价: 'amber',
  推荐: 'amber',
  本地: 'blue',
  高端: 'pur',
  特种: 'pur',
}

/**
 * The tag is renamed to `mark` because `tag` is already the function that draws it.
 */
function makerRow({ name, area, price, unit, contact, tag: mark, src }: Maker) {
  return row({
    title: name,
    mark: mark && tag(mark, TAGS[mark]),
    text: [
      `${area} · 来源 ${src}`,
      spread(
        toned(`¥${price} ${unit}`, mark === '已合作' ? 'blue' : 'green'),
        link(`📞 ${contact}`, () => say(`联系方式：${contact}`)),
      ),
    ],
  })
}

function futures() {
  const { name, src, date, price, unit, chg } = FUTURES
  return stack(
    spread(html`<b>${name}</b>`, html`<b>${yuan(price)} ${unit}</b>`),
    spread(tinted(`${src} · ${shortDay(date)}`, 'gray'), tinted(chg, 'green')),
    hint('纸浆期货是纸张的原料成本先行指标，期货上涨通常 1-2 个月后传导至成品纸价'),
  )
}
