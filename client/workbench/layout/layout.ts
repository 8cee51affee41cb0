/** Which tiles the workbench shows, and in which order. */
import type { Layout } from '../../../api/workbench/workbench'
import type { PlainScreen } from '../../shell/routing/routing'

export interface Tile {
  key: string
  icon: string
  label: string
  screen: PlainScreen
  /** The module whose right it needs. */
  module?: string
}

export interface Placed extends Tile {
  shown: boolean
}

/**
 * Every tile once, in the company's order. The first entry that names a tile decides; tiles that none names follow,
 * shown; entries without a tile are dropped.
 */
export function placed(tiles: readonly Tile[], layout: Layout | null): Placed[] {
  const unplaced = new Map(tiles.map((tile) => [tile.key, tile]))
  const named = (layout ?? []).flatMap(({ k, s }) => {
    const tile = unplaced.get(k)
    unplaced.delete(k)
    return tile ? { ...tile, shown: Number(s) !== 0 } : []
  })
  return [...named, ...[...unplaced.values()].map((tile) => ({ ...tile, shown: true }))]
}
