/** Walks through the application, and times each screen, tab and sheet at its first opening and on a new page. */
import { findings } from '../../../test/whole/findings'
import type { Look } from '../../../test/whole/inspector'
import { walk, walkingOn, type Way } from '../../../test/whole/walk'
import type { Bench } from '../harness'
import { median } from '../figures.mjs'

/** Exports and prints open no screen, and their work would be counted for the next one. */
const SPARED = /导出(?!与备份|工序二维码)|打印/

interface Timed {
  place: string
  way: Way
  time: number
}

/** Each place with its longest time, the slowest first; the screens among them; and what went wrong on the way. */
export async function timeScreens({ page, visit }: Bench) {
  const places = new Map<string, Timed>()
  function keep(place: string, { time }: Look, way: Way) {
    if (time > (places.get(place)?.time ?? 0)) places.set(place, { place, way, time })
  }
  const found = findings()
  await visit('')
  await walk(page, found, { atPlace: keep, atColdPlace: keep, spared: SPARED })
  const { screens, faults } = found
  return { places: [...places.values()].toSorted((a, b) => b.time - a.time), screens, faults: [...faults] }
}

/**
 * Goes to these places on a new page of each company, in turns, so that whatever else the machine does weighs on all.
 * Answers the median times of the last steps, in the companies' order; NaN where the way leads elsewhere.
 */
export async function timeInTurns(companies: Bench[], places: Timed[]) {
  const pages: Awaited<ReturnType<typeof walkingOn>>[] = []
  for (const { page, visit } of companies) {
    await visit('')
    pages.push(await walkingOn(page))
  }
  const timed = []
  for (const { place, way } of places) {
    const times = pages.map((): number[] => [])
    for (let round = 0; round < 5; round++) {
      for (const [at, { openCold, take }] of pages.entries()) {
        let last = await openCold('')
        for (const steps of way.keys()) last = await take(way.slice(0, steps + 1))
        times[at]!.push(last.place.name === place ? last.seen.time : NaN)
      }
    }
    timed.push({ place, way, times: times.map(median) })
  }
  return timed
}
