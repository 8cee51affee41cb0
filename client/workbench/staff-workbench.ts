/** The first screen of an employee on the shop floor. */
import { stateOf } from '../../api/approval/documents/record'
import { loadTodaysShift, shiftColour, shiftToday } from '../hr/todays-shift'
import { today } from '../kit/dates'
import { card, note } from '../kit/page'
import { row, rows, tiles, tintedIcon } from '../kit/records'
import { myIndustry, may, state } from '../shell/session/user'
import { isDemoCompany } from '../shell/storage/lists'
import { apiGet, settled } from '../shell/requests/rest'
import { drawPage, type PlainScreen, show } from '../shell/routing/routing'
import { reminders } from './briefing'
import { ownFunctions } from './functions'
import { DASHBOARD, drawUpToDate, waitingAnnouncements } from './dashboard'
import { demoTasks, demoTodos } from './demo'
import { loadTasks, taskList, toReport } from './tasks'
import './workbench.css'

type Way = [icon: string, label: string, screen: PlainScreen]

const SELF_SERVICE: Way[] = [
  ['⏰', '考勤打卡', 'vAtt'],
  ['📝', '请假申请', 'vLeave'],
  ['🌙', '加班申请', 'vOvertime'],
  ['💰', '工资条', 'vSalary'],
]

/**
 * `further` leaves out whatever opens one of these screens, so a screen added here disappears from
 * the role's own functions.
 */
const FUNCTIONS: Way[] = [
  ['📷', '扫一扫', 'vScan'],
  ['📢', '通知公告', 'vAnnList'],
  ['💬', '员工社区', 'vCommunity'],
  ['✅', '审批', 'vApprovalCenter'],
  ['📄', '我的申请', 'vMyDocs'],
  ['📝', '工作日志', 'vWorklog'],
  ['💰', '费控中心', 'vCost'],
  ['📋', '待办中心', 'vTodo'],
]

export function vMytask(): Promise<void> {
  // Who runs a store begins where its owner does.
  if (myIndustry() === 'shop' && may('store.edit')) return show('vStoreDash')
  // Shared by the two callbacks: `loadMore` sets it and the drawing reads it when it runs. A
  // drawing before the answer therefore shows 0, a later one the real number.
  let claims = 0
  async function loadMore() {
    // The three run side by side. Only the claims come back as a value; `loadTasks` keeps its
    // result in its own module, where `taskList` and `toReport` read it.
    const [myClaims] = await Promise.all([settled(apiGet('/expense/mine')), loadTasks(), loadTodaysShift()])
    // A failed reply leaves the earlier count as it was.
    if (myClaims.ok) claims = myClaims.data.filter(({ st }) => stateOf(st).waits).length
  }
  return drawUpToDate(() => draw(claims), loadMore)
}

function draw(claims: number) {
  // A demo company sees sample to-dos in place of the reporting card, and sample tasks after the
  // list of real ones.
  const isDemo = isDemoCompany()
  // Keyed by screen, the same name by which `grid` looks up each tile; a tile whose screen has no
  // entry gets no count.
  const counts = { vApprovalCenter: DASHBOARD.waiting.appr, vCost: claims, vAnnList: waitingAnnouncements() }
  drawPage(
    { title: '工作台', sub: `${today()} · ${state.user}` },
    reminders(DASHBOARD.reminders),
    shiftCard(),
    card('常用自助', grid(SELF_SERVICE)),
    card('功能中心', grid([...functions(), ...further()], counts)),
    isDemo ? demoTodos() : toReport(),
    isDemo ? [taskList('派给我的任务'), demoTasks()] : taskList('生产任务列表'),
  )
}

function shiftCard() {
  // The name of the shift is both the title and what the icon's colour is chosen by.
  const [cls, crew] = shiftToday()
  return rows([
    row({
      icon: tintedIcon('📅', shiftColour(cls)),
      title: cls,
      mark: note(crew),
      text: `今日排班 · ${today()}`,
      end: '查看我的排班',
      open: () => show('vMyRoster'),
    }),
  ])
}

/** The community belongs to the chats, which a company's role may close. */
const functions = () => FUNCTIONS.filter(([, , screen]) => screen !== 'vCommunity' || may('chat.view'))

/** What the user's own role adds to the functions that every worker has. */
function further() {
  // Taken from FUNCTIONS and not from `functions()`: a community that the role closes would
  // otherwise pass this filter and could come back as one of the role's own functions.
  const everybodys = FUNCTIONS.map(([, , screen]) => screen)
  return ownFunctions()
    .filter(({ screen }) => !everybodys.includes(screen))
    .map(({ icon, label, screen }): Way => [icon, label, screen])
}

/** `counts` tells what waits behind a tile, by the screen that it opens. */
function grid(list: Way[], counts: Partial<Record<PlainScreen, number>> = {}) {
  return tiles(
    list.map(([icon, label, screen]) => ({ icon, label, count: counts[screen], open: () => show(screen) })),
  )
}
