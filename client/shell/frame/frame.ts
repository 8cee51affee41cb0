/** What stands around the content area: the side bar, the bottom bar and the clock. */
import { html } from '../../kit/page'
import { todayHM } from '../../kit/dates'
import { $ } from '../../kit/dom'
import { pictureUrl } from '../../kit/links'
import { render } from '../../kit/render'
import { companyName, myCompany, myUser, BRAND, ROLES, state, type Tab } from '../session/user'
import { MARK } from '../words/industry'
import { device } from '../storage/device'
import { openAdmin } from '../routing/pages'
import { opened } from '../routing/openings'
import { show, showTab } from '../routing/routing'
import { WITHOUT_TAB } from '../routing/views'

const TABS: readonly (readonly [Tab, string, string])[] = [
  ['msg', '💬', '消息'],
  ['todo', '📋', '待办'],
  ['wk', '🏠', '工作台'],
  ['addr', '👥', '通讯录'],
  ['mine', '👤', '我的'],
]

/** Unread messages and waiting to-dos, as the bars show them. */
const counts = { msg: 0, todo: 0 }

const tabNow = () => (WITHOUT_TAB.has(opened().step.name) ? undefined : state.tab)
/** The tab that the bars highlight. */
let lit: Tab | undefined

/** Moves or clears the highlight after a screen was drawn. */
export function followTab() {
  if (lit !== tabNow()) buildNav()
}

export function buildNav() {
  lit = tabNow()
  const name = companyName()
  const { logo } = myCompany()
  const user = state.user || BRAND
  const { avatar } = myUser()
  showMark('.top .logo', logo, MARK)
  showMark('#ava', avatar, avatarLetter(user))
  const side = $('#side')!
  render(
    html`<button class="company" title=${name} @click=${() => show('vMine')}>
        ${logo ? html`<img src=${pictureUrl(logo)} alt="" />` : html`<span class="lead">${[...name][0]}</span>`}
        <span class="label"><b class="one-line">${name}</b><small>当前企业</small></span>
      </button>
      <button class="fold" id="sideFoldIc" title="折叠/展开侧栏" @click=${toggleSide}></button>
      <nav aria-label="主导航">
        ${TABS.map(
          ([tab, icon, label]) =>
            html`<button class=${lit === tab ? 'on' : ''} title=${label} @click=${() => showTab(tab)}>
              <span>${icon}</span><span class="label">${label}</span>
              ${tab === 'todo' && html`<i class="count" id="sideTodo" hidden></i>`}
            </button>`,
        )}
      </nav>
      ${
        state.role !== 'staff' &&
        html`<p class="group label">管理</p>
          <button title="管理后台" @click=${openAdmin}>
            <span>⚙️</span><span class="label">管理后台</span>
          </button>`
      }
      <footer>
        <span class="lead"
          >${avatar ? html`<img src=${pictureUrl(avatar)} alt="" />` : avatarLetter(user)}</span
        >
        <span class="label"
          ><b class="one-line">${user}</b><small>${(ROLES[state.role] ?? ROLES.admin).short}</small></span
        >
      </footer>`,
    side,
  )
  applySideFold()
  render(
    TABS.map(
      ([tab, icon, label]) =>
        html`<button class=${lit === tab ? 'on' : ''} @click=${() => showTab(tab)}>
          <span>${icon}</span>${label}${tab === 'todo' && html`<i class="count" id="tododot" hidden></i>`}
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
  for (const dot of document.querySelectorAll<HTMLElement>(
    which === 'msg' ? '#msgdot' : '#tododot, #sideTodo',
  )) {
    dot.textContent = which === 'todo' && count > 99 ? '99+' : String(count || '')
    dot.hidden = count <= 0
  }
}

/** The last character but one: of three, the middle one. */
export function avatarLetter(name: string) {
  return [...name].at(-2) ?? BRAND[0]!
}

function toggleSide() {
  const folded = $('#side')!.classList.toggle('folded')
  device.set('ly_side_col', folded ? '1' : '0')
  showFold(folded)
}

function applySideFold() {
  // On a tablet, the page needs the room more than the names beside the signs.
  const folded = (device.get('ly_side_col') ?? (innerWidth < 1100 ? '1' : '0')) === '1'
  $('#side')!.classList.toggle('folded', folded)
  showFold(folded)
}

function showFold(folded: boolean) {
  $('#sideFoldIc')!.textContent = folded ? '»' : '«'
}

export function setClock() {
  $('#clock')!.textContent = todayHM()
}
