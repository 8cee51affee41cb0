/** The "我的" page: who is signed in, and the way to every setting, personal or the company's. */
import { html, actions, button, card, panel, type View } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { face, faceHead } from '../../kit/face'
import { tag, tapped } from '../../kit/records'
import { loadAdmins, securityScore } from '../../org/protection/security-score'
import { loadTodaysShift } from '../../hr/todays-shift'
import { myCompany, myIndustry, myUser, BRAND, state, roleName } from '../../shell/session/user'
import { drawScreen, here, show } from '../../shell/routing/routing'
import { loadProfile } from '../../shell/session/session'
import { vSwitchCompany } from '../../shell/session/company-switch'
import { phoneToConfirm } from '../../shell/ways-in/new-phone'
import { copyright, OPERATOR, running } from '../operator/operator'
import { type Entry, factoryMenu, type Group, storeMenu, type MenuFigures } from './menu'
import '../enterprise.css'

/**
 * Kept at module level because page() is drawn before the requests are answered. It starts empty,
 * and on a later visit the first draw still shows the figures of the previous one.
 */
let figures: MenuFigures = {}

export async function vMine() {
  // Drawing comes before the await, so the page appears at once from stored data, even when no
  // answer ever arrives. The function itself is passed, so each run of it reads figures, user and
  // company afresh.
  drawScreen(page)
  // Of the three answers just the first is read here. The score is worked out after all three have
  // settled, not while they are under way.
  const [counts] = await here(Promise.all([loadAdmins(), loadProfile(), loadTodaysShift()]))
  figures = { waiting: counts?.waiting, score: securityScore().score }
}

function page() {
  const isShop = myIndustry() === 'shop'
  const [product, maker] = isShop
    ? ['中小微商家门店版', OPERATOR.name || BRAND]
    : [`${BRAND} ${running.version}`, copyright()]
  return html`<main class="page mine">
    <div id="meHead">${aboutMe()}</div>
    ${phoneToConfirm(vMine)}
    <div class="groups">${(isShop ? storeMenu(figures) : factoryMenu(figures)).map(group)}</div>
    <footer class="notes">${product}<br />${maker}</footer>
  </main>`
}

/** The real-name states; no state is 0. */
const REAL_NAME: [text: string, colour: Colour][] = [
  ['未实名', 'gray'],
  ['审核中', 'amber'],
  ['已实名', 'green'],
]

export function aboutMe(): View {
  const { id, name = '', avatar, phone, role, dept, realname, realnameName } = myUser()
  // The company of the loaded profile wins as soon as it has an id. Before that, or offline, the
  // stored company is shown.
  const company = state.me?.company.id ? state.me.company : myCompany()
  // The state may be stored as text: '2' becomes 2 and gives 已实名. A missing state counts as 0, and
  // a number outside the table, such as 5, falls back to 未实名.
  const [text, colour] = REAL_NAME[Number(realname ?? 0)] ?? REAL_NAME[0]!
  return panel(
    html`${faceHead(
      face(avatar, name || BRAND),
      ['更换头像', () => show('vEditProfile')],
      html`${name || '用户'} ${tag(text, colour)}`,
      `ID ${id} · ${phone || '未绑定手机'}${realnameName ? ` · 实名：${realnameName}` : ''}`,
      html`<b>${company.name || '未加入企业'}</b>
        ${company.name && ` · ${roleName(role || 'admin')}${dept ? ` · ${dept}` : ''}`}`,
    )}
    ${actions(
      button('🔄 切换企业', vSwitchCompany),
      button('✏️ 编辑资料', () => show('vEditProfile')),
      button('🪪 实名认证', () => show('vRealname')),
    )}`,
  )
}

/**
 * An entry may be false where the menu leaves a row out. Those are dropped first, so a group with
 * nothing left yields false instead of a card with a bare title.
 */
function group([title, ...entries]: Group) {
  const shown = entries.filter((each) => each !== false)
  return shown.length > 0 && card(title, html`<div class="rows">${shown.map(menuRow)}</div>`)
}

function menuRow({ icon, label, open, hint, look }: Entry) {
  // An entry opens either by its own function or by the name of a screen, which is handed to show.
  const act = typeof open === 'function' ? open : () => show(open)
  return html`<button class="row ${look ?? ''}" @click=${tapped(act)}>
    <span class="lead">${icon}</span><span class="main"><b>${label}</b></span>
    <span class="end">${hint}${look !== 'plain' && ' ›'}</span>
  </button>`
}
