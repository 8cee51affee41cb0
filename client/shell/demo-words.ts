/**
 * The demonstration's records speak of a printing plant. On a device of another industry, they are put into its words
 * where the page shows them, so that no record or reply has to say what may be reworded. Fields keep what is stored.
 */
import { INDUSTRY, rewordText } from './industry-words'
import { isDemoCompany } from './storage/lists'

const watch = new MutationObserver((changes) => {
  for (const { target, addedNodes } of changes) {
    if (target instanceof Text) rewordText(target)
    else addedNodes.forEach(rewordWithin)
  }
  // Its own changes need no second look.
  watch.takeRecords()
})

/** Call it when a session starts. Whoever works in a real company needs no second look at what is drawn. */
export function speakDemo() {
  watch.disconnect()
  if (INDUSTRY === 'print' || !isDemoCompany()) return
  watch.observe(document.body, { childList: true, characterData: true, subtree: true })
  rewordWithin(document.body)
}

function rewordWithin(node: Node) {
  if (node instanceof Text) return rewordText(node)
  const texts = document.createTreeWalker(node, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) rewordText(texts.currentNode as Text)
}
