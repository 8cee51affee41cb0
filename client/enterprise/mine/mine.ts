/** The "我的" page: who is signed in, and the way to every setting, personal or the company's. */
import { RUNS_COMPANY } from '../../../api/rights'
import { html, nothing } from 'lit-html'
import { actions, button } from '../../kit/buttons'
import type { Colour } from '../../kit/colours'
import { say } from '../../kit/dialogs'
import { face } from '../../kit/face'
import { tag } from '../../kit/figures'
import { card, type View } from '../../kit/page'
import { tapped } from '../../kit/rows'
import { shownName } from '../../org/departments/departments'
import { loadTodaysShift, myRosterToday } from '../../hr/todays-shift'
import { openEmployee } from '../../org/people/employees'
import { myRecord } from '../../org/people/myself'
import { runsPlatform, myCompany, myIndustry, myUser } from '../../shell/company'
import { buildNav } from '../../shell/frame/frame'
import { industryName, rePickIndustry } from '../../shell/platform/industry-choice'
import { INDUSTRY } from '../../shell/industry-words'
import { toldInIndustryWords } from '../../shell/mirrors'
import { openAdmin, openPage } from '../../shell/pages'
import { may } from '../../shell/may'
import { c, here, nav, type PlainScreen, show } from '../../shell/routing'
import { signOut, loadProfile } from '../../shell/session'
import { vSwitchCompany } from '../../shell/company-switch'
import { phoneToConfirm } from '../../shell/ways-in/new-phone'
import { BRAND, state, roleName } from '../../shell/state'
import { copyright, OPERATOR, running } from '../operator/operator'
import '../enterprise.css'

/** What the rows tell that isn't at hand when the page opens. */
let told: { waiting?: number; score?: number } = {}

export async function vMine() {
  state.v = 'mine'
  state.tab = 'mine'
  buildNav()
  draw()
  const security = await here(import('../../org/protection/security-score').catch(() => undefined))
  const [counts] = await here(Promise.all([security?.loadAdmins(), loadProfile(), loadTodaysShift()]))
  told = { waiting: counts?.waiting, score: security?.securityScore().score }
  draw()
}

function draw() {
  const isShop = myIndustry() === 'shop'
  const [product, maker] = isShop
    ? ['中小微商家门店版', OPERATOR.name || BRAND]
    : [`${BRAND} ${running.version}`, copyright()]
  c(
    html`<main class="page mine">
      <div id="meHead">${aboutMe()}</div>
      ${phoneToConfirm(vMine)}
      <div class="groups">
        ${(isShop ? shopGroups() : groups()).map(([title, ...rows]) => group(title, rows))}
      </div>
      <footer class="notes">${product}<br />${maker}</footer>
    </main>`,
  )
}

/** The real-name states; no state is 0. */
const REAL_NAME: [text: string, colour: Colour][] = [
  ['未实名', 'gray'],
  ['审核中', 'amber'],
  ['已实名', 'green'],
]

export function aboutMe(): View {
  const { id, name = '', avatar, phone, role, dept, realname, realnameName } = myUser()
  const company = state.me?.company.id ? state.me.company : myCompany()
  const [text, colour] = REAL_NAME[Number(realname ?? 0)] ?? REAL_NAME[0]!
  return card(
    '',
    html`<div class="me">
        <button class="face" aria-label="更换头像" @click=${() => show('vEditProfile')}>
          ${face(avatar, name || BRAND)}
        </button>
        <div>
          <h1>${name || '用户'} ${tag(text, colour)}</h1>
          <p>ID ${id} · ${phone || '未绑定手机'}${realnameName ? ` · 实名：${realnameName}` : ''}</p>
          <p>
            <b>${toldInIndustryWords(company.name) || '未加入企业'}</b>
            ${company.name ? ` · ${roleName(role || 'admin')}${dept ? ` · ${shownName(dept)}` : ''}` : nothing}
          </p>
        </div>
      </div>
      ${actions(
        button('🔄 切换企业', vSwitchCompany),
        button('✏️ 编辑资料', () => show('vEditProfile')),
        button('🪪 实名认证', () => show('vRealname')),
      )}`,
  )
}

interface Entry {
  icon: string
  label: string
  /** What a tap does, or the screen that it opens. */
  open: PlainScreen | (() => unknown)
  hint?: View
  look?: 'bad' | 'plain'
}

const entry = (
  icon: string,
  label: string,
  open: Entry['open'],
  hint?: View,
  look?: Entry['look'],
): Entry => ({ icon, label, open, hint, look })

type Group = [title: string, ...rows: (Entry | false)[]]

function groups(): Group[] {
  const isAdmin = may(RUNS_COMPANY)
  const isStaff = state.role === 'staff'
  const { waiting, score } = told
  return [
    [
      '我的功能',
      entry('📇', '我的档案', openOwnRecord),
      entry('📱', '更换手机号', changePhone, '绑定新号'),
      entry('🪪', '实名认证', 'vRealname', '查看状态'),
      entry('📱', '我的二维码', 'vMyQr', '加好友'),
      entry('💰', '工资条', () => nav('salary')),
      isAdmin && entry('⚙️', '管理员后台', openAdmin, '组织 · 权限 · 应用'),
      isAdmin && entry('🛡️', '操作日志（安全审计）', () => openPage('audit'), '查看', 'plain'),
      isAdmin &&
        !runsPlatform() &&
        (state.isAgent
          ? entry('🤝', '服务商中心', 'vAgent', '客户/佣金')
          : entry('🤝', '申请成为合作伙伴', 'vAgent', '服务商招商')),
      entry('📊', '我的考核', 'vMyAssess'),
    ],
    [
      '排班',
      entry('📅', '我的排班', 'vMyRoster', myRosterToday()),
      entry('🗓', isStaff ? '本部门排班表' : '车间排班表', 'vRosterHome'),
    ],
    ['管理', !isStaff && entry('⚙️', '管理后台', openAdmin, isAdmin ? '组织·权限·应用·配置' : '组织架构')],
    [
      '数据与文件',
      entry('📁', '我的文件', 'vMyFiles'),
      entry('📂', '文件中心', 'vFileCenter'),
      entry('💾', '聊天记录', 'vChatRecords'),
      entry('☁️', '云端备份', 'vCloudBackup'),
    ],
    [
      '账号与设置',
      entry('🔐', '账号与权限', 'vPermMatrix', state.auth?.u || '未绑定'),
      entry('🔐', '权限管理', 'vPermissions', '摄像头/麦克风/位置'),
      entry('🛡', '安全中心', 'vSecurity', score === undefined ? '' : points(score)),
      entry('🔑', '修改密码', changePassword),
      entry('🖥', '登录设备', 'vMyDevices', '可远程下线'),
      entry('📲', '安装到设备', 'vInstall'),
      isAdmin && entry('👥', '账号管理', 'vAccount', waiting ? `${waiting} 待审核` : ''),
      entry('📜', '操作日志', 'vAuditLog'),
      entry('🏭', '重新选择行业', rePickIndustry, html`<span id="indTag">${industryName(INDUSTRY)}</span>`),
      entry('ℹ️', '关于我们', 'vAbout', running.version),
      entry('🚪', '退出登录', signOut, '', 'bad'),
    ],
  ]
}

/** The store edition's shorter page. */
function shopGroups(): Group[] {
  const isAdmin = may(RUNS_COMPANY)
  const leads = state.role !== 'staff'
  const { waiting, score } = told
  return [
    [
      '我的功能',
      entry('📇', '我的档案', openRecordOrPhone, '可编辑'),
      entry('📱', '更换手机号', changePhone),
      entry('📱', '我的二维码', 'vMyQr', '加好友'),
      entry('💰', '工资条', () => nav('salary')),
      may('shop.view') && entry('🏪', '我的网店', 'vShop', '管理'),
    ],
    ['企业资质', entry('🛡', '企业认证', 'vCompanyVerify', html`<span class="amber">营业执照</span>`)],
    [
      '店铺管理',
      leads && may('shop.view') && entry('🧾', '订单与商品', 'vShop'),
      leads && may('shop.view') && entry('🔌', '平台账号', 'vShopPlat', '淘宝/拼多多/抖店'),
      leads && may('hr.view') && entry('👥', '智能人事', () => nav('hr'), isAdmin ? '可编辑' : '仅查看'),
      leads && entry('🧭', '巡检管理', 'vInspect'),
      isAdmin && entry('🏢', '组织架构', 'vOrg'),
      isAdmin && entry('🔑', '人员账户', 'vAccount', waiting ? `${waiting} 待审核` : ''),
      isAdmin && entry('🏢', '企业设置', 'vCompanySet'),
      isAdmin && entry('🛡️', '操作日志', () => openPage('audit'), '审计', 'plain'),
    ],
    [
      '数据与文件',
      entry('📁', '我的文件', 'vMyFiles'),
      entry('💾', '聊天记录', 'vChatRecords'),
      entry('☁️', '云端备份', 'vCloudBackup'),
    ],
    [
      '账号与设置',
      entry('🛡', '安全中心', 'vSecurity', score === undefined ? '' : points(score)),
      entry('🔑', '修改密码', changePassword),
      entry('🖥', '登录设备', 'vMyDevices', '可远程下线'),
      entry('ℹ️', '关于我们', 'vAbout'),
      entry('🚪', '退出登录', signOut, '', 'bad'),
    ],
  ]
}

function group(title: string, entries: (Entry | false)[]) {
  const shown = entries.filter((each) => each !== false)
  return shown.length ? card(title, html`<div class="rows">${shown.map(menuRow)}</div>`) : nothing
}

function menuRow({ icon, label, open, hint, look }: Entry) {
  const act = typeof open === 'function' ? open : () => show(open)
  return html`<button class="row ${look ?? ''}" @click=${tapped(act)}>
    <span class="lead">${icon}</span><span class="main"><b>${label}</b></span>
    <span class="end">${hint}${look === 'plain' ? nothing : ' ›'}</span>
  </button>`
}

const points = (score: number) => html`<span class=${score >= 80 ? 'green' : 'amber'}>${score} 分</span>`

/** Matched by name; without a record, nobody else's opens. */
function openOwnRecord() {
  const { no } = myRecord()
  return no ? openEmployee(no) : say('还没有你的员工档案，请联系人事建档')
}

function openRecordOrPhone() {
  const { no } = myRecord()
  return no ? openEmployee(no) : changePhone()
}

const changePhone = async () => (await import('../../shell/ways-in/phone-change')).vChangePhone()
const changePassword = async () => (await import('../../org/accounts/passwords')).changeOwnPassword()
