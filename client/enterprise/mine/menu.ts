/** The entries of the "我的" page, for the factory and for the store edition. */
import { RUNS_COMPANY } from '../../../api/rights'
import { say } from '../../kit/dialogs'
import { html, type View } from '../../kit/page'
import { tinted } from '../../kit/records'
import { myRosterToday } from '../../hr/todays-shift'
import { myRecord } from '../../org/people/myself'
import { runsPlatform, may, state } from '../../shell/session/user'
import { industryName, rePickIndustry } from '../../shell/platform/industry-choice'
import { INDUSTRY } from '../../shell/words/industry'
import { openAdmin, openPage } from '../../shell/routing/pages'
import { type PlainScreen, show } from '../../shell/routing/routing'
import { signOut } from '../../shell/session/session'
import { running } from '../operator/operator'

/**
 * Plain data without any drawing, so both menus can share entries and whoever draws them decides
 * on the look.
 */
export interface Entry {
  icon: string
  label: string
  /** What a tap does, or the screen that it opens. */
  open: PlainScreen | (() => unknown)
  hint?: View
  look?: 'bad' | 'plain'
}

/**
 * The title comes first and the entries follow. An entry that the user may not see is left in as
 * false, which lets the menus write a condition in front of it. The drawing code has to skip
 * those, and a group may hold nothing else, as "管理" does for staff.
 */
export type Group = [title: string, ...entries: (Entry | false)[]]

/** The entries' figures that aren't at hand when the page opens. */
export interface MenuFigures {
  /** Accounts that wait for an administrator. */
  waiting?: number
  /** The points of the security centre. */
  score?: number
}

/**
 * Sets no look; the entries that need one spread the result and add it.
 */
const entry = (icon: string, label: string, open: Entry['open'], hint?: View): Entry => {
  return { icon, label, open, hint }
}

/**
 * These shared entries are built once, when the module loads. Nothing that depends on the user,
 * the rights or a figure may go in here; such entries are made inside the menu functions.
 */
const QR_CODE = entry('📱', '我的二维码', 'vMyQr', '加好友')
const PAYSLIPS = entry('💰', '工资条', () => show('vSalary'))
const FILES = entry('📁', '我的文件', 'vMyFiles')
const CHATS = entry('💾', '聊天记录', 'vChatRecords')
const BACKUP = entry('☁️', '云端备份', 'vCloudBackup')
/**
 * The function is declared further down, which works because function declarations are hoisted.
 */
const PASSWORD = entry('🔑', '修改密码', changePassword)
const DEVICES = entry('🖥', '登录设备', 'vMyDevices', '可远程下线')
const SIGN_OUT: Entry = { ...entry('🚪', '退出登录', signOut), look: 'bad' }

/**
 * Builds the list from the rights and state of the moment, so a change shows only after another
 * call. Both figures may still be missing, and their entries then simply have no hint.
 */
export function factoryMenu({ waiting, score }: MenuFigures): Group[] {
  // The right and the role are separate questions. Someone who is neither administrator nor staff
  // still gets the "管理" entry, with the hint "组织架构" alone.
  const isAdmin = may(RUNS_COMPANY)
  const isStaff = state.role === 'staff'
  // The partner entry needs an administrator who doesn't run the platform; isAgent then changes
  // its words but not its screen. A count of 3 waiting accounts reads "3 待审核", while 0 and a
  // missing count both leave the hint empty.
  return [
    [
      '我的功能',
      entry('📇', '我的档案', () => openOwnRecord(() => say('还没有你的员工档案，请联系人事建档'))),
      entry('📱', '更换手机号', changePhone, '绑定新号'),
      entry('🪪', '实名认证', 'vRealname', '查看状态'),
      QR_CODE,
      PAYSLIPS,
      isAdmin && entry('⚙️', '管理员后台', openAdmin, '组织 · 权限 · 应用'),
      isAdmin && auditLog('操作日志（安全审计）', '查看'),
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
    ['数据与文件', FILES, entry('📂', '文件中心', 'vFileCenter'), CHATS, BACKUP],
    [
      '账号与设置',
      entry('🔐', '账号与权限', 'vPermMatrix', state.auth?.u || '未绑定'),
      entry('🔐', '权限管理', 'vPermissions', '摄像头/麦克风/位置'),
      securityCentre(score),
      PASSWORD,
      DEVICES,
      entry('📲', '安装到设备', 'vInstall'),
      isAdmin && entry('👥', '账号管理', 'vAccount', waiting ? `${waiting} 待审核` : ''),
      entry('📜', '操作日志', 'vAuditLog'),
      entry('🏭', '重新选择行业', rePickIndustry, html`<span id="indTag">${industryName(INDUSTRY)}</span>`),
      entry('ℹ️', '关于我们', 'vAbout', running.version),
      SIGN_OUT,
    ],
  ]
}

/** The store edition's is shorter. */
export function storeMenu({ waiting, score }: MenuFigures): Group[] {
  const isAdmin = may(RUNS_COMPANY)
  // True for each role except staff. Most shop and personnel entries ask for this as well as for
  // the right, so the right alone doesn't bring them up.
  const leads = state.role !== 'staff'
  // A user without a staff record is led to the change of phone number here, where the factory
  // menu only shows a message.
  return [
    [
      '我的功能',
      entry('📇', '我的档案', () => openOwnRecord(changePhone), '可编辑'),
      entry('📱', '更换手机号', changePhone),
      QR_CODE,
      PAYSLIPS,
      may('shop.view') && entry('🏪', '我的网店', 'vShop', '管理'),
    ],
    ['企业资质', entry('🛡', '企业认证', 'vCompanyVerify', tinted('营业执照', 'amber'))],
    [
      '店铺管理',
      leads && may('shop.view') && entry('🧾', '订单与商品', 'vShop'),
      leads && may('shop.view') && entry('🔌', '平台账号', 'vShopPlat', '淘宝/拼多多/抖店'),
      leads && may('hr.view') && entry('👥', '智能人事', () => show('vHr'), isAdmin ? '可编辑' : '仅查看'),
      leads && entry('🧭', '巡检管理', 'vInspect'),
      isAdmin && entry('🏢', '组织架构', 'vOrg'),
      isAdmin && entry('🔑', '人员账户', 'vAccount', waiting ? `${waiting} 待审核` : ''),
      isAdmin && entry('🏢', '企业设置', 'vCompanySet'),
      isAdmin && auditLog('操作日志', '审计'),
    ],
    ['数据与文件', FILES, CHATS, BACKUP],
    ['账号与设置', securityCentre(score), PASSWORD, DEVICES, entry('ℹ️', '关于我们', 'vAbout'), SIGN_OUT],
  ]
}

/**
 * Both editions use this entry under their own wording, and each puts the administrator's right in
 * front of it.
 */
const auditLog = (label: string, hint: string): Entry => {
  return { ...entry('🛡️', label, () => openPage('audit'), hint), look: 'plain' }
}

function securityCentre(score?: number) {
  // Computed even when the score is missing, but then discarded by the next line. From 80 points
  // the tag is green; 79 is amber.
  const points = tinted(`${score} 分`, score! >= 80 ? 'green' : 'amber')
  // Compared with undefined on purpose of the zero: a score of 0 is a real result and appears as
  // "0 分", and only a missing one leaves the hint empty.
  return entry('🛡', '安全中心', 'vSecurity', score === undefined ? '' : points)
}

/** Matched by name; without a record, nobody else's opens. */
function openOwnRecord(orElse: () => unknown) {
  // The number comes from the user's own record. If it is missing, the caller's alternative runs
  // and no employee page is opened.
  const { no } = myRecord()
  return no ? show('openEmp', no) : orElse()
}

/**
 * The module is loaded on the tap, so the menu can be built without it.
 */
async function changePhone() {
  return (await import('../../shell/ways-in/phone-change')).vChangePhone()
}

/**
 * Loaded on demand like the change of phone number; a failed load rejects the promise that the tap
 * receives.
 */
async function changePassword() {
  return (await import('../../org/accounts/passwords')).changeOwnPassword()
}
