/** Ways into other screens. Whoever would only be refused there isn't shown one. */
import type { View } from '../kit/page'
import { entrances, tiles } from '../kit/rows'
import { type PlainScreen, show } from './routing'
import { mayOpen } from './screen-rights'

type Entrance = readonly [icon: View, title: View, text: View, screen: PlainScreen]

/**
 * Rights are looked up at each call, before the entry is built. The screen's name then becomes a
 * function, so show runs only when the entry is used.
 */
export const entrancesTo = (...all: readonly Entrance[]) =>
  entrances(
    ...all
      .filter(([, , , screen]) => mayOpen(screen))
      .map(([icon, title, text, screen]) => [icon, title, text, () => show(screen)] as const),
  )

/**
 * Takes one array, where entrancesTo takes separate arguments.
 */
export const tilesTo = (...all: readonly (readonly [icon: View, label: View, screen: PlainScreen])[]) =>
  tiles(
    all
      .filter(([, , screen]) => mayOpen(screen))
      .map(([icon, label, screen]) => ({ icon, label, open: () => show(screen) })),
  )
