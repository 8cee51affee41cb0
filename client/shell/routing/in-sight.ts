/** Leading to one record of a screen that lists many. */
import { drawSought } from '../../kit/long-list'
import { bears } from '../../kit/record-key'
import { toast } from '../../kit/page'
import { PATIENCE } from './place'
import { screenNow } from './routing'
import './in-sight.css'

/** A page that has loaded, and doesn't show the record for so long, lacks it. */
const RESTS = 2000
const LOADING = '#content:is([aria-busy=true], :has(.spinner))'

/**
 * Brings the record with this key into sight and marks it, once the screen that is just being opened has drawn it. Where
 * it isn't listed, the screen stays at its top, and the user hears why.
 */
export async function bringIntoSight(opened: unknown, key?: string | number) {
  await opened
  // Whoever opened the screen needn't wait for its list.
  if (key) void seek(String(key))
}

async function seek(key: string) {
  const stillShown = screenNow()
  const tried = new WeakSet()
  let rests = Date.now()
  for (const until = Date.now() + PATIENCE; stillShown() && Date.now() < until;) {
    // Its part of a long list may not be drawn.
    const found =
      recordWith(key) ?? (drawSought((part) => !!recordWith(key, part), tried) ? recordWith(key) : undefined)
    if (found) {
      found.scrollIntoView({ block: 'center' })
      found.classList.add('sought')
      return
    }
    if (document.querySelector(LOADING)) rests = Date.now()
    else if (Date.now() - rests > RESTS)
      return toast('这里没有找到它：可能已处理或删除，或在更早的记录里', false)
    await new Promise((go) => setTimeout(go, 100))
  }
}

const recordWith = (key: string, page: ParentNode = document.querySelector('#content')!) =>
  [...page.querySelectorAll<HTMLElement>('[data-record]')].find((record) => bears(record, key))
