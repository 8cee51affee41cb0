/** Look-ups in the reference figures, and what follows from a commodity's history. */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { DAY, monthDay, shortDay } from '../../../api/times'
import { device } from '../../shell/storage/device'
import { type Point, type Reference, REFERENCES, type SourceQuote } from './tables'

/** A list that is stored on the device takes the place of the built-in one. */
export function marketBase(): Reference[] {
  const stored = device.read<unknown>('ly_mkt_v1', undefined)
  const isUsable =
    Array.isArray(stored) && stored.length && stored.every((entry) => typeof entry?.kw === 'string')
  return isUsable ? stored : REFERENCES
}

export const marketEntryOf = (name = '') => marketBase().find(({ kw }) => name.includes(kw))

/** What a table holds for a commodity or a material. */
export function entriesOf<Entry>(table: Record<string, Entry[]>, text: string): Entry[] {
  const kw = marketEntryOf(text)?.kw ?? text
  return Object.hasOwn(table, kw) ? table[kw]! : []
}

export function trendOf(text: string) {
  return /涨|上行/.test(text) ? 'rising' : /跌|下行|弱/.test(text) ? 'falling' : 'level'
}

/** The span of all sources' prices, and the source that names the lowest. */
export function rangeOf(quotes: readonly SourceQuote[]) {
  const figures = quotes.map(({ price }) => price.replaceAll(',', '').split('-').map(Number))
  const all = figures.length ? figures.flat() : [0]
  const low = Math.min(...all)
  return { low, high: Math.max(...all), lowest: quotes.find((_, at) => figures[at]![0] === low) }
}

const FIGURE = String.raw`\d[\d,]*(?:\.\d+)?`
const PRICE = new RegExp(
  String.raw`(?<![\d,])((?!\d\s*元)${FIGURE}(?:\s*[-~—－]\s*${FIGURE})?\s*元(?:/[^\s，。；、]+)?)`,
)

/** Cuts a text so that every second piece is a price. */
export const splitPrices = (text: string) => text.split(PRICE)

/** The week from Monday to Sunday in which a date lies. */
function weekOf(date: string) {
  const day = new Date(date)
  const monday = day.getTime() - ((day.getUTCDay() + 6) % 7) * DAY
  const [first = '', last = ''] = [monday, monday + 6 * DAY].map((at) =>
    new Date(at).toISOString().slice(0, 10),
  )
  return { k: first, l: `${shortDay(first)}~${monthDay(last)}`.replaceAll('-', '/') }
}

const PERIODS = {
  d: (date: string) => ({ k: date, l: date }),
  w: (date: string) => ({ k: weekOf(date).k, l: `周 ${weekOf(date).l}` }),
  m: (date: string) => ({ k: date.slice(0, 7), l: date.slice(0, 7) }),
  y: (date: string) => ({ k: date.slice(0, 4), l: `${date.slice(0, 4)} 年` }),
}
export type Period = keyof typeof PERIODS

export const byDate = (points: readonly Point[]) => points.toSorted((a, b) => a.d.localeCompare(b.d))
export const midOf = ({ lo, hi }: Point) => (lo + hi) / 2
export const percentFrom = (before: number, now: number) =>
  before ? round(((now - before) / before) * 100) : 0

/** The history by periods, oldest first. `change` compares a period's average with the one before it. */
export function byPeriod(points: readonly Point[], period: Period) {
  const groups = [...groupBy(byDate(points), ({ d }) => PERIODS[period](d).k).values()]
  const averages = groups.map((group) => round(sum(group, midOf) / group.length, 0))
  return groups.map((group, at) => ({
    label: PERIODS[period](group[0]!.d).l,
    low: Math.min(...group.map(({ lo }) => lo)),
    high: Math.max(...group.map(({ hi }) => hi)),
    average: averages[at]!,
    change: changeText(averages[at - 1], averages[at]!),
    sources: [...new Set(group.map(({ src }) => src))].join('/'),
  }))
}

function changeText(before: number | undefined, now: number) {
  if (before === undefined) return '—'
  return now === before ? '持平' : `${now > before ? '+' : ''}${percentFrom(before, now).toFixed(2)}%`
}
