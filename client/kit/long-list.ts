/** A long list is cut into stretches. Only those near the screen are drawn; the others just keep their room. */
import { html, nothing, render } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive } from 'lit-html/directive.js'
import { ref } from 'lit-html/directives/ref.js'
import type { View } from './page'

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

/** For the stretches on the page that aren't drawn: each draws itself if its lines are what is sought. */
const undrawn = new Set<(isSought: (lines: ParentNode) => boolean) => boolean>()

/** Draws the first stretch with such a line, for whoever leads to it or returns there. Answers whether there is one. */
export const drawSought = (isSought: (lines: ParentNode) => boolean) =>
  [...undrawn].some((drawIf) => drawIf(isSought))

const stretch = directive(
  class extends AsyncDirective {
    private view: () => View = () => nothing
    private isNear?: boolean
    private lineHeight?: number
    private kind?: Kind
    private count = 0
    private element?: Element
    private lines: () => View = () => nothing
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
      if (!this.isNear) undrawn.add(this.drawIf)
      return this.view()
    }

    private hold = (element?: Element) => {
      this.element = element
      this.observer.disconnect()
      if (!element) {
        undrawn.delete(this.drawIf)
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
      undrawn.add(this.drawIf)
      this.setValue(this.view())
    }

    private drawIf = (isSought: (lines: ParentNode) => boolean) => {
      const apart = this.element!.cloneNode() as HTMLElement
      render(this.lines(), apart)
      const holds = isSought(apart)
      render(nothing, apart)
      if (holds) this.drawNow()
      return holds
    }

    private drawNow = () => {
      if (this.isNear) return
      this.isNear = true
      undrawn.delete(this.drawIf)
      this.setValue(this.view())
    }
  },
)
