/** The three synchronisations that the back end runs against DingTalk, and the pages that show what they have copied. */
import type { Reply } from '../../../api/contract'
import { say } from '../../kit/dialogs'
import { apiPost, settled } from '../../shell/requests/rest'
import { button, page, type View } from '../../kit/page'
import { RUNS_COMPANY } from '../../../api/rights'
import { may } from '../../shell/session/user'
import { here, redraw, show } from '../../shell/routing/routing'

/** Hears how far the synchronisation is, for a page with a line to show it in. */
type Tip = (text: string) => unknown

export const syncPeople = (tip?: Tip) =>
  synced('通讯录', apiPost('/ding/sync'), tip, ({ depts, added, updated }) => [
    `部门：${depts} 个`,
    `新增成员：${added} 人`,
    `更新：${updated} 人`,
  ])

export const syncApprovals = (tip?: Tip) =>
  synced('审批', apiPost('/ding/approval/sync', { days: 365 }), tip, ({ templates, saved }) => [
    `模板：${templates} 个`,
    `审批单：${saved} 条`,
  ])

export const syncAttendance = (tip?: Tip) =>
  synced('考勤', apiPost('/ding/attendance/sync', { days: 7 }), tip, ({ users, saved }) => [
    `人员：${users} 人`,
    `打卡记录：${saved} 条`,
  ])

async function synced<Data>(
  what: string,
  request: Promise<Reply<Data>>,
  tip: Tip | undefined,
  lines: (data: Data) => string[],
) {
  tip?.(`正在同步${what}，请稍候…`)
  const reply = await settled(request)
  tip?.(reply.ok ? '同步完成' : '')
  if (reply.ok) return say([`✅ ${what}同步完成`, ...lines(reply.data)].join('\n'))
  return say(reply.offline ? '网络错误：没有收到同步结果，请稍后再看' : `同步失败：${reply.msg}`)
}

/** The frame of such a page, with the button that copies anew. */
export const copiedPage =
  (title: string, sub: string, [label, sync, running]: [string, () => Promise<unknown>, string]) =>
  (content: View) => {
    const copyAnew = () => here(sync()).then(redraw)
    const head = { back: ['返回', () => show('vMine')], title, sub } as const
    return page(head, may(RUNS_COMPANY) && button(label, copyAnew, 'main', running), content)
  }
