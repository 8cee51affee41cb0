/** Which button started a request, to tell a second try from another event. */

export interface Press {
  readonly button: Element
  /** How often it was pressed, with nothing else touched on its sheet or page in between. */
  times: number
}

const lastOn = new WeakMap<Element, Press>()
let last: Press | undefined
let pressedAt = 0

export const lastPress = () => last

/** What a screen is called until it has drawn itself: the tile, row or button that has just opened it. */
export function nameOfOpener() {
  if (!last || performance.now() - pressedAt > 2000) return ''
  const text = (last.button.querySelector('b') ?? last.button).textContent!
  const name = text
    .replace(/^[^\p{L}\d]+/u, '')
    .replace(/\s+/g, ' ')
    .trim()
  return name.length <= 16 ? name : ''
}

const CONTROLS = 'button, a, input, select, textarea, summary, label'
/** A question in between belongs to the press that led to it. */
const ANSWERS = '.box-body > .actions'

function note({ type, target }: Event) {
  const button = target instanceof Element && target.closest(CONTROLS)
  if (!button || button.closest(ANSWERS)) return
  const layer = layerOf(button)
  const before = lastOn.get(layer)
  last = before?.button === button && type === 'click' ? before : { button, times: 0 }
  last.times++
  pressedAt = performance.now()
  lastOn.set(layer, last)
}
addEventListener('click', note, true)
addEventListener('input', note, true)

const layerOf = (element: Element) => element.closest('dialog') ?? document.body

/** What its user would call it: "新增出库 · 确认出库". */
export function nameOf({ button }: Press) {
  const title = layerOf(button).querySelector('h2, #content h1')
  const texts = [title, button].map((each) => each?.textContent!.replace(/\s+/g, ' ').trim())
  return texts.filter(Boolean).join(' · ').slice(0, 60)
}
