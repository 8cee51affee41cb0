/** The demonstration company's announcements, posts and work logs. */
import { DEMO_COMPANY, DEMO_PEOPLE, DEMO_STAFF } from '../../api/demo'
import type { Announcement } from '../../api/messaging/announcements'
import type { PostContent } from '../../api/messaging/community'
import { dayText } from '../../api/times'
import type { Change } from '../base/database'
import { departmentId } from '../org/department-ids'
import { markRead, storeAnnouncement } from './announcements/records'
import { FIRST_TEMPLATES } from './announcements/templates'
import { keepLog } from './work-logs/work-logs'

type Person = (typeof DEMO_PEOPLE)[0]
/**
 * The parts are given out by position, so the order of DEMO_PEOPLE decides who writes what. The
 * cast vouches that there are at least three.
 */
const [boss, foreman, worker] = DEMO_PEOPLE as [Person, Person, Person]
/** Those who have no account go by ids below 0. */
const everybody = [...DEMO_PEOPLE, ...Object.values(DEMO_STAFF).map((name, at) => ({ id: -1 - at, name }))]
/**
 * There is no signed-in user here. The company is all that the helpers below get as a session, and
 * authors and readers are passed to them separately.
 */
const session = { company: DEMO_COMPANY }

export async function demoAnnouncements({ sql }: Change) {
  // The keys are the names that stand in braces in the templates.
  const words: Record<string, string> = {
    节日: '元旦',
    起止日期: '1 月 1 日至 1 月 3 日',
    上班日期: '1 月 4 日',
    设备: '对开四色印刷机',
    日期: dayText(3),
    起止时间: '08:00 至 12:00',
    工序: '印刷',
    恢复时间: '当天 13:00',
    主题: '冬季用电与防火',
    情况描述: '天气干燥，车间用电负荷增大',
  }
  // Each name in braces is replaced by its entry, so `{工序}` becomes 印刷. A template used below must
  // have no name without an entry, because `replace` would then write "undefined" into the text.
  const filled = (text: string) => text.replace(/\{(.+?)\}/g, (_, word) => words[word]!)
  const deptId = await departmentId(sql, DEMO_COMPANY, foreman.dept)
  const rows: [
    template: number,
    readers: number,
    Pick<Announcement, 'scope' | 'deptId' | 'needRead' | 'top'>,
  ][] = [
    [3, 8, { scope: '全员', needRead: false, top: false }],
    [1, 2, { scope: foreman.dept, deptId, needRead: true, top: false }],
    [0, 3, { scope: '全员', needRead: true, top: true }],
  ]
  // The rows are in order of time: ids 1, 2 and 3 get `dayText(-3)`, `dayText(-2)` and
  // `dayText(-1)`, so a higher id is also a later announcement.
  for (const [before, [template, readers, own]] of rows.entries()) {
    const { type, title, body } = FIRST_TEMPLATES[template]!
    const id = before + 1
    const author = { by: boss.name, byId: boss.id, at: `${dayText(id - 4)} 09:30:00` }
    const texts = { type, title: filled(title), body: filled(body) }
    await storeAnnouncement({ sql, session }, { id, ...own, ...author, ...texts, files: [], st: 'published' })
    // Readers are taken from the front of the list, those with accounts first. If there are fewer
    // people than the number asks for, all of them have read it.
    for (const reader of everybody.slice(0, readers))
      await markRead({ sql, session }, id, { user: reader.id, name: reader.name })
  }
}

export async function demoPosts({ sql }: Change) {
  const rows: [Person, text: string, likes: number, comment: string, PostContent['media']?][] = [
    [
      worker,
      '录了一段装订机换线的操作，新来的同事可以看看。',
      2,
      '',
      { type: 'video', name: '换线操作.mp4' },
    ],
    [
      boss,
      '画册首批成品下线，客户很满意，大家辛苦了！',
      4,
      '继续保持！',
      { type: 'image', name: '首批成品.jpg' },
    ],
    [foreman, '天冷油墨偏稠，开机前先匀墨十分钟，色差会小很多。', 2, '学到了，谢谢！'],
  ]
  for (const [before, [author, text, likes, comment, media]] of rows.entries()) {
    const id = before + 1
    // The id is also the second digit of the hour: post 1 is at 11:20 on `dayText(-2)`, posts 2
    // and 3 at 12:20 and 13:20 on `dayText(-1)`. This works for ids of one digit only.
    const at = `${dayText(before ? -1 : -2)} 1${id}:20:00`
    const content: PostContent = { name: author.name, at, text, media, files: [] }
    // The section is empty, so these posts appear in the feed only while no section is chosen
    // there.
    await sql`insert into posts (company, id, user_id, sec, dept, top, data)
      values (${DEMO_COMPANY}, ${id}, ${author.id}, '', ${author.dept}, 0, ${JSON.stringify(content)})`
    // Likes come from the end of the list, so 2 means the last two people. The number must be at
    // least 1, since `slice(-0)` would return everybody.
    for (const fan of everybody.slice(-likes))
      await sql`insert into post_likes (company, post, user_id) values (${DEMO_COMPANY}, ${id}, ${fan.id})`
    // An empty comment leaves the post without one. The fixed id 1 can repeat from post to post,
    // because the key of `post_comments` includes the post.
    if (comment) {
      await sql`insert into post_comments (company, post, id, user_id, name, content, at)
        values (${DEMO_COMPANY}, ${id}, 1, ${worker.id}, ${worker.name}, ${comment}, ${at})`
    }
  }
}

export async function demoWorkLogs({ sql }: Change) {
  const rows: [Person, Record<string, string>][] = [
    [
      worker,
      {
        done: '完成画册装订 3,000 册',
        plan: '继续装订并打包',
        issue: '胶锅温度不稳，需要机修配合',
        hours: '8',
      },
    ],
    [
      foreman,
      {
        done: '排定本周生产计划，跟进两张加急单',
        plan: '检查各机台保养',
        issue: '铜版纸库存偏低',
        hours: '9',
      },
    ],
    [boss, { done: '拜访两家客户，确认明年框架订单', plan: '审核下月预算', issue: '无', hours: '8' }],
  ]
  for (const [before, [{ id, name, dept }, values]] of rows.entries()) {
    const log = { id: before + 1, name, dept, date: dayText(-1), values }
    // The log itself carries the department's name, so its id is looked up and handed over beside
    // it.
    await keepLog({ sql, session }, id, await departmentId(sql, DEMO_COMPANY, dept), log)
  }
}
