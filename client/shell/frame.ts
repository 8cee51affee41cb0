/** What stands around the content area: the side bar, the bottom bar, the clock, and the order of tiles. */
import { html, nothing } from 'lit-html'
import { nowHM, today } from '../kit/dates'
import { $ } from '../kit/dom'
import { pictureUrl } from '../kit/links'
import { render } from '../kit/render'
import { toast } from '../kit/toast'
import { myCompany, myUser } from './company'
import { device } from './device'
import { openAdmin } from './pages'
import { doNav } from './routing'
import { BRAND, ROLES, state, type Tab } from './state'

const TABS: readonly (readonly [Tab, string, string])[] = [
  ['msg', '💬', '消息'],
  ['todo', '📋', '待办'],
  ['wk', '🏠', '工作台'],
  ['addr', '👥', '通讯录'],
  ['mine', '👤', '我的'],
]

/** Unread messages and waiting to-dos, as the bars show them. */
const counts = { msg: 0, todo: 0 }

export function buildNav() {
  const name = companyName()
  const { logo } = myCompany()
  const user = state.user || BRAND
  const { avatar } = myUser()
  showMark('.top .logo', logo, '印')
  showMark('#ava', avatar, avatarLetter(user))
  const side = $('#side')!
  render(
    html`<button class="company" title=${name} @click=${() => doNav('mine')}>
        ${logo ? html`<img src=${pictureUrl(logo)} alt="" />` : html`<span class="lead">${[...name][0]}</span>`}
        <span class="label"><b>${name}</b><small>当前企业</small></span>
      </button>
      <button class="fold" id="sideFoldIc" title="折叠/展开侧栏" @click=${toggleSide}></button>
      <nav>
        ${TABS.map(
          ([tab, icon, label]) =>
            html`<button class=${state.tab === tab ? 'on' : ''} title=${label} @click=${() => doNav(tab)}>
              <span>${icon}</span><span class="label">${label}</span>
            </button>`,
        )}
      </nav>
      ${
        state.role === 'staff'
          ? nothing
          : html`<p class="group label">管理</p>
              <button title="管理后台" @click=${openAdmin}>
                <span>⚙️</span><span class="label">管理后台</span>
              </button>`
      }
      <footer>
        <span class="lead"
          >${avatar ? html`<img src=${pictureUrl(avatar)} alt="" />` : avatarLetter(user)}</span
        >
        <span class="label"><b>${user}</b><small>${(ROLES[state.role] ?? ROLES.admin).short}</small></span>
      </footer>`,
    side,
  )
  applySideFold()
  render(
    TABS.map(
      ([tab, icon, label]) =>
        html`<button class=${state.tab === tab ? 'on' : ''} @click=${() => doNav(tab)}>
          <span>${icon}</span
          >${label}${tab === 'todo' ? html`<i class="count" id="tododot" hidden></i>` : nothing}
        </button>`,
    ),
    $('#bottom')!,
  )
  paintCount('todo', counts.todo)
}

/** A picture where there is one, else the sign that stands for it. */
function showMark(place: string, picture: string | undefined, sign: string) {
  const mark = $(place)
  if (!mark) return
  const address = pictureUrl(picture)
  if (!address) mark.textContent = sign
  else if (mark.querySelector('img')?.getAttribute('src') !== address) {
    mark.replaceChildren(Object.assign(new Image(), { src: address, alt: '' }))
  }
}

/** Shows a count on the message button or on the to-do tab; nothing at 0. */
export function paintCount(which: 'msg' | 'todo', count: number) {
  counts[which] = count
  const dot = $(which === 'msg' ? '#msgdot' : '#tododot')
  if (!dot) return
  dot.textContent = which === 'todo' && count > 99 ? '99+' : String(count || '')
  dot.hidden = count <= 0
}

/** The short name, unless it is only the brand's. */
export function companyName() {
  const { shortName = '', name = '' } = myCompany()
  const short = shortName.trim()
  return (short !== BRAND && short) || name.trim() || short || '当前企业'
}

/** The last character but one: of three, the middle one. */
export function avatarLetter(name: string) {
  return [...name].at(-2) ?? BRAND[0]!
}

export function toggleSide() {
  const folded = $('#side')!.classList.toggle('folded')
  device.set('ly_side_col', folded ? '1' : '0')
  showFold(folded)
}

export function applySideFold() {
  const folded = device.get('ly_side_col') === '1'
  $('#side')!.classList.toggle('folded', folded)
  showFold(folded)
}

function showFold(folded: boolean) {
  $('#sideFoldIc')!.textContent = folded ? '»' : '«'
}

export function setClock() {
  $('#clock')!.textContent = `${today()} ${nowHM()}`
}

let _fcOrder = device.read<string[]>('ly_fc_order', [])

/** The user's own order belongs to the first grid whose tiles have keys. */
const firstGrid = () => $('#content .tiles:has([data-key])')
const tilesOf = (grid: Element) => [...grid.querySelectorAll<HTMLElement>('.tile')]

/** Tiles as `fcApplyOrder` shows them: those that the user has placed, then the others. */
export function inOwnOrder<Tile extends { key: string }>(tiles: readonly Tile[]): Tile[] {
  const place = ({ key }: Tile) => (_fcOrder.includes(key) ? _fcOrder.indexOf(key) : _fcOrder.length)
  return [...tiles].sort((a, b) => place(a) - place(b))
}

/** Puts that grid into the user's order. The order is one of style, so that a redraw finds its tiles. */
export function fcApplyOrder() {
  const grid = firstGrid()
  if (!grid || !_fcOrder.length) return
  for (const tile of tilesOf(grid)) {
    const at = _fcOrder.indexOf(tile.dataset.key ?? '')
    tile.style.order = String(at < 0 ? _fcOrder.length : at)
  }
}

const draggable = new WeakSet<Element>()

/** A long press on a tile of the first grid picks it up. */
export function fcInitDrag() {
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
    _fcOrder = shown().flatMap((each) => each.dataset.key ?? [])
    device.write('ly_fc_order', _fcOrder)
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
