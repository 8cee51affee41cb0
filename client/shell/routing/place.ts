/** Where the user is on a page, and the way back there. */
import { groupBy } from '../../../api/groups'
import { screenNow } from './openings'
import type { Place } from './trail'

/** A list that comes from the back end may take this long. */
export const PATIENCE = 8000
/** So long the page may still move under the place that was found: a list is measured only as it is drawn. */
const RESTS = 400

const recordsOn = (page: ParentNode) => [
  ...page.querySelectorAll<HTMLElement>(':is(.row, tbody tr, .card, .tile):not(:empty)'),
]

export function notePlace(): Place {
  const content = document.querySelector('#content')
  if (!scrollY || !content) return { scrolled: 0, records: [] }
  const places = recordsOn(content).map((record) => ({ record, top: record.getBoundingClientRect().top }))
  const inSight = places.filter(({ top }) => top >= 0 && top < innerHeight)
  return { scrolled: scrollY, records: inSight.map(({ record, top }) => ({ text: textOf(record), top })) }
}

const textOf = (record: Element) => record.textContent!.replace(/\s+/g, ' ').trim()

/** Scrolls there as the page comes up, until it rests, or the user does something. */
export function findPlace({ scrolled, records }: Place) {
  if (!scrolled) return
  const stillShown = screenNow()
  const began = Date.now()
  let foundAt = 0
  let hasSought = false
  const acting = new AbortController()
  for (const type of ['pointerdown', 'touchstart', 'wheel', 'keydown'])
    addEventListener(type, () => acting.abort(), { signal: acting.signal, capture: true, passive: true })

  function step() {
    if (acting.signal.aborted) return
    const time = Date.now()
    if (!stillShown() || time - began > PATIENCE || (foundAt && time - foundAt > RESTS)) return acting.abort()
    // Of records that read alike, the nearest one counts, so this begins near the place.
    if (!foundAt) scrollTo(0, scrolled)
    const distance = distanceTo(records)
    if (distance === undefined) {
      // Its part of a long list may not be drawn.
      if (!hasSought && time - began > RESTS && !document.querySelector('#content [data-rest]')) {
        hasSought = true
        void drawFirstOf(records).then((isThere) => (foundAt ||= isThere ? 0 : time))
      }
    } else {
      foundAt ||= time
      if (Math.abs(distance) >= 1) scrollBy(0, distance)
    }
    requestAnimationFrame(step)
  }
  step()
}

async function drawFirstOf(records: Place['records']) {
  // Loaded with the first long list, of which the sign-in card has none.
  const { drawSought } = await import('../../kit/long-list')
  const texts = new Set(records.map(({ text }) => text))
  return drawSought((part) => recordsOn(part).some((record) => texts.has(textOf(record))))
}

/** How far the first of the records that is still there stands from its place. Of several alike, the nearest one counts. */
function distanceTo(records: Place['records']) {
  const present = groupBy(recordsOn(document.querySelector('#content')!), textOf)
  const known = records.find(({ text }) => present.has(text))
  const distances =
    known && present.get(known.text)!.map((each) => each.getBoundingClientRect().top - known.top)
  return distances?.toSorted((a, b) => Math.abs(a) - Math.abs(b))[0]
}
