/** A long press on one of the workbench's tiles picks it up, and its user puts it elsewhere. */
import { toast } from '../../kit/page'
import { firstGrid, keepOwnOrder, tilesOf } from './tile-order'

/**
 * Grids that already have their listeners; a second set would handle each touch twice. Held
 * weakly, so a grid that has left the page can be freed.
 */
const draggable = new WeakSet<Element>()

export function letTilesMove() {
  const grid = firstGrid()
  if (!grid || draggable.has(grid)) return
  draggable.add(grid)
  let hold: ReturnType<typeof setTimeout> | undefined
  let start = { x: 0, y: 0 }
  // Set only once the press has lasted 480 ms; until then, touches scroll and tap as usual.
  let held: HTMLElement | undefined
  let moved = false

  // Dragging changes only the CSS order, never the elements' places in the document, so the
  // visible sequence has to be sorted out. Tiles without an order count as 0 and keep their
  // sequence.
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
      // Moving more than 8 px before the time is up means scrolling, so the tile isn't picked up.
      if (Math.abs(x - start.x) > 8 || Math.abs(y - start.y) > 8) clearTimeout(hold)
      if (!held) return
      // Keeps the page from scrolling under the held tile, which works only because this listener
      // isn't passive.
      event.preventDefault()
      const order = shown().filter((tile) => tile !== held)
      const under = order.findIndex((tile) => {
        const { left, right, top, bottom } = tile.getBoundingClientRect()
        return x >= left && x <= right && y >= top && y <= bottom
      })
      if (under < 0) return
      const { left, width } = order[under]!.getBoundingClientRect()
      // The index counts without the held tile. With A held in A B C and the finger on the right
      // half of B, under is 0 and A goes in at 1: B A C. On the left half it goes in at 0.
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
    keepOwnOrder(shown().flatMap((each) => each.dataset.key ?? []))
    if (!moved) return
    toast('✅ 顺序已保存')
    // Ending the drag doesn't open the tile's screen.
    const swallow = (event: Event) => (event.stopPropagation(), event.preventDefault())
    // Capturing lets this run ahead of handlers that wait for the click to bubble. It is taken off
    // after 350 ms, so that the next tap opens the tile again.
    tile.addEventListener('click', swallow, { capture: true })
    setTimeout(() => tile.removeEventListener('click', swallow, { capture: true }), 350)
  }
  grid.addEventListener('touchend', drop)
  grid.addEventListener('touchcancel', drop)
}
