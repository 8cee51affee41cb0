/** A long list is cut into stretches. Only those near the screen are drawn; the others just keep their room. */
import { nothing, render } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive } from 'lit-html/directive.js'
import { ref } from 'lit-html/directives/ref.js'
import { html, type View } from './page'

/** A list up to this length is drawn whole. */
const SHORT = 100
const STRETCH = 40

interface Kind {
  /** The guessed height of a line, in pixels, for a stretch that hasn't been drawn yet. */
  line: number
  /** How many lines a stretch has, where the usual number would take too long to draw. */
  most?: number
  /** A stretch with its lines, or without them at the given height. */
  wrap(hold: View, lines: View, height: string): View
}

export const ROWS: Kind = {
  line: 66,
  wrap: (hold, lines, height) => html`<div class="stretch" ${hold} .style=${height}>${lines}</div>`,
}

export const TABLE_ROWS: Kind = {
  line: 39,
  wrap: (hold, lines, height) =>
    html`<tbody role="rowgroup" ${hold}>
      ${height ? html`<tr .style=${height}></tr>` : lines}
    </tbody>`,
}

/** As in `styles/records.css`. */
const isNarrow = matchMedia('(max-width: 1023px)')

/** The lines of a wide table, which stand as rows on a phone or a tablet. */
export const STACKED_ROWS: Kind = {
  get line() {
    return isNarrow.matches ? 82 : TABLE_ROWS.line
  },
  get most() {
    return isNarrow.matches ? 16 : STRETCH
  },
  wrap: TABLE_ROWS.wrap,
}

export const isLong = (records: readonly unknown[]) => records.length > SHORT

export function stretches<Record>(
  kind: Kind,
  records: readonly Record[],
  draw: (record: Record, at: number) => View,
): View {
  const { most = STRETCH } = kind
  return Array.from({ length: Math.ceil(records.length / most) }, (_, number) => {
    const from = number * most
    const own = records.slice(from, from + most)
    return stretch(kind, own.length, !number, () => own.map((record, at) => draw(record, from + at)))
  })
}

/** Any number of cards, each some `line` pixels high. `look` is the class that lays them out. */
export function manyCards<Record>(
  records: readonly Record[],
  draw: (record: Record) => View,
  { line, look = 'stacked' }: { line: number; look?: string },
): View {
  if (!isLong(records)) return html`<div class=${look}>${records.map(draw)}</div>`
  const wrap: Kind['wrap'] = (hold, cards, height) =>
    html`<div class=${look} ${hold} .style=${height}>${cards}</div>`
  return html`<div class="stacked">${stretches({ line, most: 12, wrap }, records, draw)}</div>`
}

/** How high a line was last, by its guessed height: a list that is drawn anew leaves its user near the same place. */
const measured = new Map<number, number>()

/** `scrollMargin` does for a list in a sheet what `rootMargin` does for one on the page. */
const AHEAD = { rootMargin: '600px', scrollMargin: '600px' }

interface Stretch {
  element?: Element
  /** Made anew whenever the list is drawn anew. */
  lines: () => View
  drawNow: () => void
}

/** The stretches on the page that only keep their room. */
const undrawn = new Set<Stretch>()

/**
 * Draws the stretch nearest to the screen that has such a line, for whoever leads to it or returns there. Answers whether
 * there is one. Who asks again while the page still loads hands over the same `tried`, so that no line is looked at twice.
 */
export function drawSought(isSought: (lines: ParentNode) => boolean, tried = new WeakSet<() => View>()) {
  // All stretches of a list are tried in one place: there, the next lines only change the texts of the former ones.
  const places = new Map<Element | null, HTMLElement>()
  const holds = ({ element, lines }: Stretch) => {
    tried.add(lines)
    const list = element!.parentElement
    const place = places.get(list) ?? (element!.cloneNode() as HTMLElement)
    places.set(list, place)
    render(lines(), place)
    return isSought(place)
  }
  const found = nearestFirst([...undrawn].filter(({ lines }) => !tried.has(lines))).find(holds)
  for (const place of places.values()) render(nothing, place)
  found?.drawNow()
  return found !== undefined
}

function nearestFirst(stretches: Stretch[]) {
  const distances = new Map(stretches.map((each) => [each, distanceTo(each.element!)]))
  return stretches.sort((one, other) => distances.get(one)! - distances.get(other)!)
}

function distanceTo(element: Element) {
  const { top, bottom } = element.getBoundingClientRect()
  return Math.max(top - innerHeight, -bottom)
}

const stretch = directive(
  class extends AsyncDirective {
    private view: () => View = () => nothing
    private isNear?: boolean
    private lineHeight?: number
    private kind?: Kind
    private count = 0
    element?: Element
    lines: () => View = () => nothing
    private observer = new IntersectionObserver((seen) => this.follow(seen.at(-1)!), AHEAD)

    render(kind: Kind, count: number, isFirst: boolean, lines: () => View) {
      this.isNear ??= isFirst
      this.count = count
      this.kind = kind
      this.lines = lines
      const line = () => this.lineHeight ?? measured.get(kind.line) ?? kind.line
      this.view = () =>
        this.isNear
          ? kind.wrap(ref(this.hold), lines(), '')
          : kind.wrap(ref(this.hold), nothing, `height: ${count * line()}px`)
      if (!this.isNear) undrawn.add(this)
      return this.view()
    }

    private hold = (element?: Element) => {
      this.element = element
      this.observer.disconnect()
      if (!element) {
        undrawn.delete(this)
        return removeEventListener('beforeprint', this.drawNow)
      }
      this.observer.observe(element)
      addEventListener('beforeprint', this.drawNow)
    }

    private follow({ isIntersecting, boundingClientRect: { height } }: IntersectionObserverEntry) {
      if (isIntersecting) return this.drawNow()
      // A hidden list has no height to keep, and the row in which the user works must stay.
      if (!this.isNear || !height || this.element?.contains(document.activeElement)) return
      this.isNear = false
      this.lineHeight = height / this.count
      measured.set(this.kind!.line, this.lineHeight)
      undrawn.add(this)
      this.setValue(this.view())
    }

    drawNow = () => {
      if (this.isNear) return
      this.isNear = true
      undrawn.delete(this)
      this.setValue(this.view())
    }
  },
)
