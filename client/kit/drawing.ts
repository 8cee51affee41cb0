/** For fields and parts that are drawn by themselves, apart from their screen. The kit's pieces stand on it. */
import { noChange } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { Directive, directive, type PropertyPart } from 'lit-html/directive.js'
import { following } from './following'
import { html, type View } from './page'

/** The field in which a Chinese word is being composed; writing to it would break the word off. */
let composing: EventTarget | null = null
document.addEventListener('compositionstart', (event) => (composing = event.target), true)
document.addEventListener('compositionend', () => (composing = null), true)

/** For `.value` of a field: keeps it in step with what the screen holds, and never disturbs who is typing. */
export const typed = directive(
  class extends Directive {
    render(_text: string): unknown {
      return noChange
    }
    override update({ element }: PropertyPart, [text]: [string]) {
      const field = element as HTMLInputElement
      if (field !== composing && field.value !== text) field.value = text
      return noChange
    }
  },
)

/** A part that follows what it is drawn from, on a page that doesn't. */
export const part = directive(
  class extends AsyncDirective {
    private view: () => View = () => noChange
    private draw = () => this.setValue(this.drawn())
    /** One template for each drawing, so that what is typed in it stays. */
    private drawn = () => html`${this.view()}`

    render(view: () => View) {
      this.view = view
      following.add(this.draw)
      return this.drawn()
    }
    override disconnected() {
      following.delete(this.draw)
    }
    override reconnected() {
      following.add(this.draw)
    }
  },
)
