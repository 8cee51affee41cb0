/** What a shipment would cost by road, rail, air and express, from built-in reference prices. */
import { exact, round } from '../../money'
import { PROVINCES } from '../../provinces'

/** A carrier's name and its price range. */
interface Quote {
  c: string
  lo: number
  hi: number
  note: string
  tel: string
}

export interface Route {
  km: number
  days: string
  /** The quotes of dedicated lines, in yuan for a tonne. */
  items: (Quote & { src: string })[]
}

const line = (c: string, lo: number, hi: number, note: string) => ({
  c,
  lo,
  hi,
  note,
  src: '内置参考价',
  tel: '',
})

/** By departure and destination. A route is found only in that direction. */
export const FREIGHT_LINES: Record<string, Route> = {
  '重庆-成都': {
    km: 329,
    days: '1-2 天',
    items: [
      line('渝蓉专线甲', 61, 151, '重货按吨计价，轻货按方另议'),
      line('渝蓉专线乙', 179, 179, '整车 1477 元起'),
      line('渝蓉专线丙', 200, 277, '时效 1-2 天'),
    ],
  },
  '重庆-贵阳': { km: 520, days: '2 天', items: [] },
  '重庆-昆明': { km: 880, days: '2-3 天', items: [] },
  '重庆-西安': { km: 700, days: '2 天', items: [] },
  '重庆-武汉': { km: 900, days: '2-3 天', items: [] },
  '重庆-上海': { km: 1700, days: '3-4 天', items: [] },
  '重庆-广州': { km: 1450, days: '3 天', items: [] },
  '重庆-北京': { km: 1800, days: '3-4 天', items: [] },
}

export const routeOf = (from: string, to: string): Route | undefined => FREIGHT_LINES[`${from}-${to}`]

const MUNICIPALITIES = PROVINCES.slice(0, 4).join('|')
const CITY = new RegExp(
  `^(${MUNICIPALITIES})|^(?:(?:${PROVINCES.join('|')})(?:省|.*?自治区)?)?(.{2,6}?)(?:市|自治州)`,
)

/** The city of an address such as 浙江省杭州市余杭区…; empty where it names none. */
export function cityOf(address: string) {
  const [, municipality, city] = CITY.exec(address.trim()) ?? []
  return municipality ?? city ?? ''
}

/** In yuan for a kilogram. A deployment enters its own carriers' names and service numbers here. */
const FREIGHT_EXPRESS: (Quote & { tag: string })[] = [
  { c: '快运甲', tel: '', lo: 1.4, hi: 1.9, note: '跨省零担 1.4-1.9 元/kg', tag: '性价比' },
  { c: '快运乙', tel: '', lo: 1.5, hi: 2, note: '跨省 1.5-2.0 元/kg · 装载灵活', tag: '' },
  { c: '快运丙', tel: '', lo: 1.5, hi: 2, note: '跨省 1.5-2.0 元/kg', tag: '' },
  { c: '快运丁', tel: '', lo: 2, hi: 3.5, note: '大件 2.0-3.5 元/kg · 时效稳', tag: '时效稳' },
  { c: '快运戊', tel: '', lo: 2.5, hi: 4, note: '2.5-4.0 元/kg · 最快', tag: '最快' },
]

/** The two ends of an estimate, in yuan. */
export interface Range {
  low: number
  high: number
}

const times = (amount: number, lo: number, hi: number): Range => ({
  low: exact(amount * lo),
  high: exact(amount * hi),
})
const byLow = (a: Range, b: Range) => a.low - b.low

export type Estimate = ReturnType<typeof estimate>

export function estimate(from: string, to: string, kg: number) {
  const route = routeOf(from, to)
  const lines = (route?.items ?? [])
    .map((each) => ({ ...each, kind: '专线', ...times(kg / 1000, each.lo, each.hi) }))
    .sort(byLow)
  const express = FREIGHT_EXPRESS.map((each) => ({
    ...each,
    kind: '快运',
    ...times(kg, each.lo, each.hi),
  })).sort(byLow)
  const all = [...lines, ...express].sort(byLow)
  const [best, dearest] = [all[0]!, all.at(-1)!]
  const saving = round((1 - best.low / dearest.low) * 100, 0)
  return { route, lines, express, best, dearest, saving, modes: modesOf(route?.km ?? 0, kg, lines) }
}

function modesOf(km: number, kg: number, lines: Range[]) {
  const tonneKm = (kg / 1000) * km
  const road = lines.length
    ? { low: Math.min(...lines.map(({ low }) => low)), high: Math.max(...lines.map(({ high }) => high)) }
    : times(tonneKm, 0.3, 0.45)
  const fitsRail = km >= 300 && kg >= 10_000
  const modes = [
    {
      name: '🚛 陆运 · 公路专线',
      ...road,
      unit: '吨·公里 0.30-0.45 元',
      speed: '1-4 天',
      fit: '印刷品、纸张重货首选',
      applies: true,
    },
    {
      name: '🚂 铁路 · 集装箱',
      ...times(tonneKm, 0.2, 0.22),
      unit: '吨·公里 0.20-0.22 元',
      speed: '3-7 天',
      fit: fitsRail ? '大批量长途更省' : '起运量/整箱限制，短途小批量不适用',
      applies: fitsRail,
    },
    {
      name: '✈️ 空运 · 航空货运',
      low: Math.max(300, exact(kg * 6)),
      high: Math.max(300, exact(kg * 9)),
      unit: '6-9 元/kg（一票最低 300 元）',
      speed: '当日-次日',
      fit: '急件、小批量高价值',
      applies: true,
    },
  ]
  const lowest = Math.min(...modes.filter(({ applies, low }) => applies && low > 0).map(({ low }) => low))
  return modes.map((mode) => ({ ...mode, cheapest: mode.applies && mode.low === lowest }))
}
