import { html } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive } from 'lit-html/directive.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { View } from '../../kit/page'

/** A line of the list: how many pixels high it is, as the style sheet has it, and what it shows. */
export interface Line {
  high: number
  draw: () => View
}

/** Each person on a row of its own; `.people` in the style sheet gives it its height. */
export function personLines<Person>(people: readonly Person[], row: (person: Person) => View): Line[] {
  return people.map((person) => ({ high: 68, draw: () => row(person) }))
}

/** A list of thousands of lines, of which only those near the screen are drawn, however far it scrolls. */
export const longList = directive(
  class extends AsyncDirective {
    private lines: Line[] = []
    private list?: Element
    /** The stretch of the list that is drawn, in pixels from its top. */
    private from = 0
    private to = 0

    render(lines: Line[]): View {
      this.lines = lines
      return this.view()
    }

    private view() {
      const seen = this.seen()
      this.from = seen - innerHeight
      this.to = seen + 2 * innerHeight
      const near: [at: number, line: Line][] = []
      let above = 0
      let y = 0
      this.lines.forEach((line, at) => {
        if (y + line.high < this.from) above = y + line.high
        else if (y < this.to) near.push([at, line])
        y += line.high
      })
      const below = y - above - near.reduce((sum, [, line]) => sum + line.high, 0)
      return html`<div class="rows people" ${ref(this.hold)} .style=${`padding: ${above}px 0 ${below}px`}>
        ${repeat(
          near,
          ([at]) => at,
          ([, line]) => line.draw(),
        )}
      </div>`
    }

    /** Where the screen begins, in pixels from the list's top. */
    private seen() {
      const whole = this.lines.reduce((sum, line) => sum + line.high, 0)
      const scrolled = -(this.list?.getBoundingClientRect().top ?? 0)
      return Math.max(0, Math.min(scrolled, whole - innerHeight))
    }

    private hold = (list?: Element) => {
      this.list = list
      if (list) addEventListener('scroll', this.follow, { passive: true })
      else removeEventListener('scroll', this.follow)
    }

    /** Draws on before the edge of what is drawn comes into sight. */
    private follow = () => {
      const seen = this.seen()
      const spare = innerHeight / 4
      if (seen - spare < Math.max(0, this.from) || seen + innerHeight + spare > this.to)
        this.setValue(this.view())
    }

    override disconnected() {
      removeEventListener('scroll', this.follow)
    }
    override reconnected() {
      addEventListener('scroll', this.follow, { passive: true })
    }
  },
)
