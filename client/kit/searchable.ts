/** A choice among thousands, such as of all employees or materials, is searched rather than shown whole. */
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive } from 'lit-html/directive.js'
import { isTemplateResult } from 'lit-html/directive-helpers.js'
import { search } from './choices'
import { fmt } from './records'
import { html, type View, soughtText } from './page'

/** Nobody scrolls through more choices than this, and a browser takes seconds to lay out thousands. */
const MOST = 200

/** More than the provinces aren't found at a glance, least of all by a code that doesn't begin their names. */
const AT_A_GLANCE = 31

type Choices<Key> = readonly (readonly [key: Key, text: View])[]

/**
 * Puts a search box above a long list of choices. `draw` gets the first ones that fit, and those that are chosen. Where
 * more would fit, `rest` is the text that says so.
 */
export function searchable<Key>(
  choices: Choices<Key>,
  isChosen: (key: Key) => boolean,
  draw: (shown: Choices<Key>, rest: string) => View,
): View {
  return searching((query, find) => {
    const isLong = choices.length > AT_A_GLANCE
    const wanted = isLong ? soughtText(query) : ''
    // A material's key is its code, by which many know it.
    const fits = (key: Key, text: View) =>
      !wanted || soughtText(`${textOf(text)}\n${typeof key === 'string' ? key : ''}`).includes(wanted)
    let fitting = 0
    const shown = choices.filter(([key, text]) => (fits(key, text) && ++fitting <= MOST) || isChosen(key))
    const hint = `在 ${fmt(choices.length)} 项中搜索`
    return html`${isLong && html`<div class="select-search">${search(query, hint, find)}</div>`}
    ${draw(shown, fitting > MOST ? `还有 ${fmt(fitting - MOST)} 项，请输入关键字搜索` : '')}`
  })
}

/** A choice that is a template is found by what was put into it, such as a name and a department. */
const textOf = (text: View): string =>
  isTemplateResult(text) ? text.values.map(textOf).join(' ') : String(text)

type Searched = (query: string, find: (query: string) => void) => View

/** Keeps what was typed into the search box for as long as the box stands. */
const searching = directive(
  class extends AsyncDirective {
    private query = ''

    render(view: Searched): View {
      return view(this.query, (query) => {
        this.query = query
        this.setValue(this.render(view))
      })
    }
  },
)
