/** The user's own order of the workbench's tiles: a long press on one picks it up. */
import { $ } from '../../kit/dom'
import { toast } from '../../kit/toast'
import { device } from '../../shell/storage/device'

let ownOrder = device.read<string[]>('ly_fc_order', [])

/** The user's own order belongs to the first grid whose tiles have keys. */
const firstGrid = () => $('#content .tiles:has([data-key])')
const tilesOf = (grid: Element) => [...grid.querySelectorAll<HTMLElement>('.tile')]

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

const draggable = new WeakSet<Element>()

export function letTilesMove() {
  const grid = firstGrid()
  if (!grid || draggable.has(grid)) return
  draggable.add(grid)
  let hold: ReturnType<typeof setTimeout> | undefined
  let start = { x: 0, y: 0 }
  let held: HTMLElement | undefined
  let moved = false

  const shown = () => tilesOf(grid).sort((a, b) => Number(a.style.order) - Number(b.style.order))

  grid.addEventListener(
    'touchstart',
    (event) => {
      const tile = (event.target as Element).closest<HTMLElement>('.tile')
      const finger = event.touches[0]
      if (!tile || !finger || event.touches.length > 1) return
      start = { x: finger.clientX, y: finger.clientY }
      hold = setTimeout(() => {
        held = tile
        moved = false
        tile.classList.add('held')
        navigator.vibrate?.(18)
      }, 480)
    },
    { passive: true },
  )
  grid.addEventListener(
    'touchmove',
    (event) => {
      const { clientX: x, clientY: y } = event.touches[0]!
      if (Math.abs(x - start.x) > 8 || Math.abs(y - start.y) > 8) clearTimeout(hold)
      if (!held) return
      event.preventDefault()
      const order = shown().filter((tile) => tile !== held)
      const under = order.findIndex((tile) => {
        const { left, right, top, bottom } = tile.getBoundingClientRect()
        return x >= left && x <= right && y >= top && y <= bottom
      })
      if (under < 0) return
      const { left, width } = order[under]!.getBoundingClientRect()
      order.splice(x < left + width / 2 ? under : under + 1, 0, held)
      order.forEach((tile, at) => (tile.style.order = String(at)))
      moved = true
    },
    { passive: false },
  )
  const drop = () => {
    clearTimeout(hold)
    const tile = held
    held = undefined
    if (!tile) return
    tile.classList.remove('held')
    ownOrder = shown().flatMap((each) => each.dataset.key ?? [])
    device.write('ly_fc_order', ownOrder)
    if (!moved) return
    toast('✅ 顺序已保存')
    // Ending the drag doesn't open the tile's screen.
    const swallow = (event: Event) => (event.stopPropagation(), event.preventDefault())
    tile.addEventListener('click', swallow, { capture: true })
    setTimeout(() => tile.removeEventListener('click', swallow, { capture: true }), 350)
  }
  grid.addEventListener('touchend', drop)
  grid.addEventListener('touchcancel', drop)
}
