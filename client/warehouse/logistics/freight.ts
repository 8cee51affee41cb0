/** What a shipment would cost by each way of transport. It needs no back end. */
import { round, yuan } from '../../../api/money'
import { type Estimate, estimate, FREIGHT_LINES, type Range } from '../../../api/warehouse/logistics/freight'
import { html, button, callout, empty, heading, note, type View, sideBySide } from '../../kit/page'
import { fmt, tag, row, rows } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { worded } from '../../shell/words/industry-words'
import { backTo, drawPage } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { priceLine, sayTel, whole } from './carrier-lines'

/**
 * A key joins two cities with a hyphen, so each key yields two suggestions. The Set keeps a city
 * that lies on several lines from being offered more than once.
 */
const CITIES = [...new Set(Object.keys(FREIGHT_LINES).flatMap((key) => key.split('-')))]

export function vFreightHome() {
  const asked = form({
    from: field.text('出发地', { value: isDemoCompany() ? '重庆' : '', hint: '出发地', suggest: CITIES }),
    to: field.text('到达地', { value: '成都', hint: '到达地', suggest: CITIES }),
    kg: field.number('重量（kg）', { value: 1000 }),
    vol: field.number('体积（m³）', { value: 2 }),
  })
  // Filled from the start, so a comparison is attempted before the button is pressed. Outside the
  // demo company the place of departure is empty at first, and the page opens with the request to
  // fill it in.
  let compared = asked.draft
  // Given as a function, so that the page can be built again with the new `compared` after the
  // button has set it.
  drawPage(() => [
    {
      back: backTo('返回仓储管理', 'vWms'),
      title: '🚚 物流查询比对',
      sub: '专线 · 快运 · 多家报价横向对比',
    },
    section(
      '',
      sideBySide(asked.fields()),
      button('🔍 比价', () => (compared = asked.draft), 'main'),
      note('输入出发地、到达地与重量，自动生成各承运商报价；区间估算，实际以询价为准'),
    ),
    comparison(compared),
  ])
}

/**
 * The checks run in order and the first that fails is the only message. An empty weight counts as
 * 0 and is refused, so `estimate` gets two different places and a weight above 0.
 */
function comparison({
  from,
  to,
  kg = 0,
  vol = 0,
}: {
  from: string
  to: string
  kg?: number
  vol?: number
}): View {
  if (!from || !to) return callout('请填写出发地和到达地', 'amber')
  if (from === to) return callout('出发地与到达地相同', 'amber')
  if (kg <= 0) return callout('请填写货物重量（kg）', 'amber')
  // The volume takes no part in the estimate. It is only repeated in the text, where a negative
  // one is shown as 0.
  const found = estimate(from, to, kg)
  const { route, lines } = found
  return [
    rows([
      row({
        title: `线路：${from} → ${to} · ${route ? `约 ${route.km} km · 时效 ${route.days}` : '时效待确认'}`,
        text: `按 ${kg} kg / ${Math.max(vol, 0)} m³ 估算`,
      }),
    ]),
    modeBlock(found),
    bestOffer(found),
    heading(lines.length ? '专线报价（大货划算）' : '专线报价'),
    lineBlock(found, kg, `${from} → ${to}`),
    expressBlock(found),
  ]
}

/**
 * The cheapest way is green, one that applies is blue, and one that doesn't is gray and tagged. A
 * range is written only if its upper end is more than 2% above the lower: 100 to 101 shows one
 * price, 100 to 110 shows both. A lower end of 0 gives a dash.
 */
function modeBlock({ modes }: Estimate) {
  return [
    heading('运输渠道对比'),
    rows(modes, (mode) =>
      row({
        title: mode.name,
        mark: mode.cheapest ? tag('最便宜', 'green') : !mode.applies && tag('不适用'),
        edge: mode.cheapest ? 'green' : undefined,
        text: [
          priceLine(
            mode.low ? price(mode, mode.high > 1.02 * mode.low) : '—',
            mode.speed,
            mode.cheapest ? 'green' : mode.applies ? 'blue' : 'gray',
          ),
          whole(`${mode.unit} · ${worded(mode.fit)}`),
        ],
      }),
    ),
    note(RAIL_AND_AIR),
  ]
}

const RAIL_AND_AIR =
  '铁路运价按地方铁路基准 0.20 元/吨·公里估算，实际需按整箱（20尺 5 元/箱·公里、40尺 6.8 元/箱·公里）报批；空运为 2026 年普货参考价 6-9 元/kg'

/**
 * The saving is mentioned only if the dearest offer really costs more; when both start at the same
 * price there is nothing to compare, and the remark stays empty.
 */
function bestOffer({ best, dearest, saving }: Estimate) {
  return rows([
    row({
      title: '🏆 最省方案',
      edge: 'green',
      text: [
        `${best.c} · ${best.kind}`,
        priceLine(
          price(best),
          dearest.low > best.low ? `比最贵的 ${dearest.c} 省约 ${saving}%` : '',
          'green',
        ),
      ],
      buttons: telButton(best.tel),
    }),
  ])
}

/**
 * Doesn't sort: the first line is tagged as the lowest, so the estimate must list them by rising
 * price. For 2000 kg at 61 to 151 the remark reads 61-151 元/吨 × 2.00 吨; equal ends are written
 * once.
 */
function lineBlock({ lines }: Estimate, kg: number, way: string) {
  const tonnes = round(kg / 1000).toFixed(2)
  return rows(
    lines,
    (line, at) =>
      row({
        title: line.c,
        mark: at ? tag('专线', 'blue') : tag('专线最低', 'green'),
        text: [
          priceLine(
            price(line),
            `${line.lo}${line.hi > line.lo ? `-${line.hi}` : ''} 元/吨 × ${tonnes} 吨`,
            at ? 'blue' : 'green',
          ),
          line.note,
          `来源 ${line.src}`,
        ],
      }),
    empty(html`${way} 专线报价暂未采集`, html`<p>下方快运报价可直接参考，或告诉我加入该线路采集</p>`),
  )
}

/**
 * Here too the first entry is taken as the lowest. `price` is told to write a range even when both
 * ends are equal, to match the range per kilogram beside it.
 */
function expressBlock({ express }: Estimate) {
  return [
    heading('快运报价（小件灵活 · 全国通用区间）'),
    rows(express, (each, at) =>
      row({
        title: each.c,
        mark: [
          !at && tag('最低价', 'green'),
          each.tag && tag(each.tag, each.tag === '最快' ? 'amber' : 'blue'),
        ],
        text: [priceLine(price(each, true), `${each.lo}-${each.hi} 元/kg`, at ? 'blue' : 'green'), each.note],
        buttons: telButton(each.tel),
      }),
    ),
    callout(
      '💡 大货（≥500kg）走专线通常比快运便宜 5-10 倍；小件、急件走快运更灵活。快运价格未含提送货、装卸、加固等附加费',
    ),
  ]
}

/**
 * Rounds to whole yuan, and only the lower end carries the currency format. By default a range is
 * written when the ends differ; a caller can decide otherwise with `asRange`, as the 2% rule of
 * `modeBlock` does.
 */
function price({ low, high }: Range, asRange = high > low) {
  return `${yuan(round(low, 0))}${asRange ? `~${fmt(round(high, 0))}` : ''}`
}

/**
 * An empty number gives an empty string instead of a button.
 */
const telButton = (tel: string) => tel && button(`📞 ${tel}`, () => sayTel(tel), 'small')
