/** Who has read each announcement, and urging the others. */
import { readRate } from '../../../api/messaging/announcement-rules'
import type { ReadFigures } from '../../../api/messaging/announcements'
import { shortTime } from '../../../api/times'
import { html, button, empty } from '../../kit/page'
import { todayShort } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { progress, tag, tinted, row, rows } from '../../kit/records'
import { saveCsv } from '../../kit/files'
import { logAudit } from '../../shell/session/audit'
import { reach } from '../../shell/requests/reach'
import { loaded, ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, to } from '../../shell/routing/routing'
import { byline, titleOf, TO_LIST } from './words'

/**
 * Draws one row of reading figures per announcement and offers two actions: urging those who
 * haven't read one, and exporting a table. The page fetches only as many announcements as
 * `statisticsReach` allows, while the export asks for its own list with `whole=1`, so it doesn't
 * depend on what is on the screen.
 */
const statisticsReach = reach(50)

export async function vAnnStats() {
  // `count` covers more than `list` may hold: with 50 of 120 announcements here, the button for
  // older ones is offered.
  const [{ list, count, people }] = await ready([], apiGet(`/ann/stats?newest=${statisticsReach.newest}`))
  drawPage(
    {
      back: TO_LIST,
      title: '📊 公告阅读统计',
      sub: `${count} 条公告 · 应读 ${people} 人`,
      tools: button('📤 导出', exportStatistics, 'small'),
    },
    rows(list, figuresRow, empty('还没有公告', button('+ 发布公告', to('vAnnEdit'), 'small main'))),
    statisticsReach.more('查看更早的公告', list.length < count),
  )
}

function figuresRow(figures: ReadFigures) {
  const { id, needRead, scope, targets, read, unread } = figures
  // Taken from the totals, since `unread` may name fewer people. With 120 targets, 90 read and 20
  // names, the row says 30 are left and ends the names with 等.
  const open = targets - read
  const rate = readRate(read, targets)
  // The limits belong to the better colour: 80 is green, 79 and 50 are amber, 49 is red.
  const colour = rate >= 80 ? 'green' : rate >= 50 ? 'amber' : 'red'
  const names = unread.map(({ name, dept }) => `${name}（${dept}）`).join('、')
  return row({
    title: titleOf(figures),
    mark: needRead ? tag('需确认', 'amber') : tag('仅告知'),
    text: [
      byline(figures),
      html`已读 ${read}/${targets}（范围：${scope}） ${tag(`${rate}%`, colour)}`,
      progress(rate, 100, colour),
      open ? tinted(`未读 ${open} 人：${names}${open > unread.length ? ' 等' : ''}`, 'red') : '✅ 全员已读',
    ],
    buttons: open > 0 && button(`⏰ 催读未读 ${open} 人`, () => urge(id), 'small main'),
  })
}

function urge(id: number) {
  // The message counts the names in the back end's answer, not those the row was drawn with.
  return saved(apiPost('/ann/urge', { id }), {
    alert: true,
    done: (names) => `已催读 ${names.length} 人：${names.join('、')}`,
  })
}

async function exportStatistics() {
  const data = await loaded(apiGet('/ann/stats?whole=1'))
  // Without data there is neither a file nor an audit entry.
  if (!data) return
  const { list } = data
  const name = `公告阅读统计-${todayShort()}.csv`
  // The same order as the values of each line below: a column added here needs its value at the
  // same place there.
  const head = [
    '公告标题',
    '类型',
    '发布人',
    '发布时间',
    '范围',
    '应读',
    '已读',
    '未读',
    '阅读率',
    '未读人员',
  ]
  const lines = list.map(({ title, type, by, at, scope, targets, read, unread }) => {
    const names = unread.map((each) => `${each.name}(${each.dept})`).join('、') || '—'
    return [
      title,
      type,
      by,
      shortTime(at),
      scope,
      targets,
      read,
      unread.length,
      `${readRate(read, targets)}%`,
      names,
    ]
  })
  saveCsv(name, [head, ...lines], { lineEnd: '\n' })
  logAudit('导出公告统计', `${list.length} 条公告`)
  return say(`已导出：${name}\n共 ${list.length} 条公告\n可用 Excel 打开查看`)
}
