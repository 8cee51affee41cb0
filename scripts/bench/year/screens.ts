/** Walks through the application, and times each screen, tab and sheet at its first opening and on a new page. */
import { findings } from '../../../test/whole/findings'
import type { Look } from '../../../test/whole/inspector'
import { walk } from '../../../test/whole/walk'
import type { Bench } from '../harness'

/** Exports and prints open no screen, and their work would be counted for the next one. */
const SPARED = /导出(?!与备份|工序二维码)|打印/

/** Each place with its longest time, the slowest first; the screens among them; and what went wrong on the way. */
export async function timeScreens({ page, visit }: Bench) {
  const places = new Map<string, { place: string; way: string; time: number }>()
  function keep(place: string, { time }: Look, way: string) {
    if (time > (places.get(place)?.time ?? 0)) places.set(place, { place, way, time })
  }
  const found = findings()
  await visit('')
  await walk(page, found, { atPlace: keep, atColdPlace: keep, spared: SPARED })
  const { screens, faults } = found
  return { places: [...places.values()].toSorted((a, b) => b.time - a.time), screens, faults: [...faults] }
}
