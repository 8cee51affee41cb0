/** A clock that runs as usual, but ahead of the machine's or behind it. */
import { readFileSync } from 'node:fs'

/**
 * A page gets this function as text, so it uses nothing from outside.
 * @param {() => number} lead in milliseconds
 */
export function shiftClock(lead) {
  const machineNow = Date.now
  const now = () => machineNow() + lead()
  Date.now = now
  globalThis.Date = new Proxy(Date, {
    construct: (Plain, given, made) => Reflect.construct(Plain, given.length ? given : [now()], made),
  })
}

// A back end that is started with `--import` of this file follows the lead that the road writes down.
const file = process.env.CLOCK_LEAD_FILE
if (file) shiftClock(() => Number(readFileSync(file, 'utf8')))
