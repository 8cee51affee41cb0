/** Leading to one record of a screen that lists many. */
import { asDrawn } from './demo-words'
import { drawSought } from '../kit/long-list'
import { PATIENCE } from './place'
import { screenNow } from './routing'
import './in-sight.css'

/**
 * Brings the record that bears all these words, or whose row has this key, into sight and marks it, once the screen that
 * is just being opened has drawn it. Where it isn't listed, the screen stays at its top.
 */
export async function bringIntoSight(opened: unknown, ...words: string[]) {
  await opened
  // Whoever opened the screen needn't wait for its list.
  void seek(words.filter(Boolean))
}

async function seek(wanted: string[]) {
  const stillShown = screenNow()
  const tried = new WeakSet()
  for (const until = Date.now() + PATIENCE; wanted.length && stillShown() && Date.now() < until;) {
    // Its part of a long list may not be drawn.
    const found =
      recordWith(wanted) ??
      (drawSought((part) => !!recordWith(wanted, part), tried) ? recordWith(wanted) : undefined)
    if (found) {
      found.scrollIntoView({ block: 'center' })
      found.classList.add('sought')
      return
    }
    await new Promise((go) => setTimeout(go, 100))
  }
}

/** The smallest piece of the page that bears them: a row within a card rather than the card. */
function recordWith(words: string[], page: ParentNode = document.querySelector('#content')!) {
  const named = page.querySelector<HTMLElement>(`[data-record="${CSS.escape(words[0]!)}"]`)
  const keyed = named?.closest('tr') ?? named
  // A mere number would also be found among the amounts.
  if (keyed || words.every((word) => /^\d+$/.test(word))) return keyed ?? undefined
  const records = [...page.querySelectorAll<HTMLElement>(':is(.row, tr, .card)')]
  const drawn = words.map(asDrawn)
  const found = records.filter(({ textContent }) => drawn.every((word) => holds(textContent, word)))
  return found.sort((a, b) => a.textContent!.length - b.textContent!.length)[0]
}

/** "WO-220" isn't meant by "WO-2201". A name may have its code right behind it. */
function holds(text: string, word: string) {
  const at = text.indexOf(word)
  return at >= 0 && !/^[\w-]{2}/.test(text.slice(at + word.length - 1))
}
