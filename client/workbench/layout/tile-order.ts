/** The user's own order of the workbench's tiles. */
import { $ } from '../../kit/dom'
import { device } from '../../shell/storage/device'

let ownOrder = device.read<string[]>('ly_fc_order', [])

/** The user's own order belongs to the first grid whose tiles have keys. */
export const firstGrid = () => $('#content .tiles:has([data-key])')
export const tilesOf = (grid: Element) => [...grid.querySelectorAll<HTMLElement>('.tile')]

/** Tiles as `applyOwnOrder` shows them: those that the user has placed, then the others. */
export function inOwnOrder<Tile extends { key: string }>(tiles: readonly Tile[]): Tile[] {
  const place = ({ key }: Tile) => (ownOrder.includes(key) ? ownOrder.indexOf(key) : ownOrder.length)
  return [...tiles].sort((a, b) => place(a) - place(b))
}

/** Puts that grid into the user's order. The order is one of style, so that a redraw finds its tiles. */
export function applyOwnOrder() {
  const grid = firstGrid()
  if (!grid || !ownOrder.length) return
  for (const tile of tilesOf(grid)) {
    const at = ownOrder.indexOf(tile.dataset.key ?? '')
    tile.style.order = String(at < 0 ? ownOrder.length : at)
  }
}

export function keepOwnOrder(keys: string[]) {
  ownOrder = keys
  device.write('ly_fc_order', ownOrder)
}
