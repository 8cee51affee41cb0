/**
 * The demonstration's records speak of a printing plant. On a device of another industry, they are put into its words
 * where the page shows them, so that no record or reply has to say what may be reworded. Fields keep what is stored.
 */
import { soughtText } from '../../kit/page'
import { INDUSTRY } from './industry'
import { rewordText, worded } from './industry-words'
import { isDemoCompany, showsDemo } from '../storage/lists'

/** What a field shows while it is empty, and the names that are only read aloud. */
const ATTRIBUTES = ['placeholder', 'aria-label']

const watch = new MutationObserver((changes) => {
  for (const { target, addedNodes, attributeName } of changes) {
    if (target instanceof Text) rewordText(target)
    else if (attributeName) rewordAttribute(target as Element, attributeName)
    else addedNodes.forEach(rewordWithin)
  }
  // Its own changes need no second look.
  watch.takeRecords()
})

/** Call it when a session starts. Whoever works in a real company needs no second look at what is drawn. */
export function speakDemo() {
  watch.disconnect()
  if (INDUSTRY === 'print' || !showsDemo()) return
  watch.observe(document.body, {
    childList: true,
    characterData: true,
    attributeFilter: ATTRIBUTES,
    subtree: true,
  })
  rewordWithin(document.body)
}

/** What the page shows for a stored text. */
function asDrawn(text: string) {
  const words = worded(text)
  return words !== text && showsDemo() ? words : text
}

/** Whether a search finds a record by the texts that the page shows of it: "m8 x 30" finds "M8×30". */
export const isFound = (query: string, ...texts: (string | undefined)[]) =>
  soughtText(asDrawn(texts.join('\n'))).includes(soughtText(query))

/** A word of the system's own that gets stored: the demonstration keeps that of a printing plant. */
export const asStored = (word: string) => (isDemoCompany() ? word : worded(word))

function rewordWithin(node: Node) {
  if (node instanceof Text) return rewordText(node)
  const texts = document.createTreeWalker(node, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) rewordText(texts.currentNode as Text)
  if (!(node instanceof Element)) return
  for (const name of ATTRIBUTES)
    for (const each of [node, ...node.querySelectorAll(`[${name}]`)]) rewordAttribute(each, name)
}

function rewordAttribute(element: Element, name: string) {
  const text = element.getAttribute(name)
  const words = worded(text)
  if (words && words !== text) element.setAttribute(name, words)
}
