/** The punch screen. */
import type { Hours, MyAttendance } from '../../../api/hr/attendance'
import { FIELD_PUNCH_STATES } from '../../../api/hr/states'
import type { FieldPunch } from '../../../api/hr/punch-requests'
import { shortDay } from '../../../api/times'
import { html, actions, button, link, callout, card, panel, facts, note, stack } from '../../kit/page'
import { today } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { kpi, kpis, tag, row, rows } from '../../kit/records'
import { table } from '../../kit/table'
import { locate } from '../../kit/position'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, here, show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { figure, stateTag } from '../employees-in-sight'
import { onMap } from '../position'

/**
 * Shows the user's group rules, today's punches and the month's figures, and sends the punch
 * itself. The page loads ordinary attendance and field punches together; the group's hours and
 * coordinate then flow into the two upper cards, and from the button into punch, which decides
 * whether a position is needed. The constant is the number of late arrivals in a month from which
 * the warning appears.
 */
const LATE_WARNING = 3

export async function vAtt() {
  const [mine, inField] = await ready([], apiGet('/att/mine'), apiGet('/att/field/mine'))
  const { group, month, log } = mine
  // The limit itself counts: 3 late arrivals warn, 2 do not. The warning text states the 3 in
  // words of its own and must be changed along with the constant.
  const isWarned = month.late >= LATE_WARNING
  drawPage(
    { title: '考勤打卡', sub: `${today()} · ${state.user}` },
    html`<div class="two">${groupCard(group)}${punchCard(mine)}</div>`,
    card(
      '本月统计',
      stack(
        isWarned &&
          callout(
            html`⚠️ 迟到预警 ${tag(`本月 ${month.late} 次`, 'red')}<br />已达预警线（≥3
              次），请留意考勤，将影响月度绩效`,
            'red',
          ),
        kpis(
          kpi('出勤', month.days, '天', `应出勤 ${month.expected} 天`),
          kpi(
            '迟到',
            month.late,
            '次',
            `本月 ${month.late} 次${isWarned ? ' · 已达预警' : ''}`,
            month.late ? 'wn' : '',
          ),
          kpi('加班', month.otH, 'h', '已通过审批'),
          kpi('请假', month.leave, '天', '已通过审批'),
          kpi('外勤', inField.filter(({ st }) => FIELD_PUNCH_STATES[st].passed).length, '次', '已通过确认'),
        ),
      ),
    ),
    actions(
      button('🛵 外勤打卡', () => show('vFieldPunch')),
      button('🩹 补卡申请', () => show('vFixCard')),
    ),
    callout(
      `⚠️ 需在打卡点 ${group.range} 米范围内才能打卡；不在范围内请用「外勤打卡」，需上传位置与现场照片，主管确认后才计入考勤`,
      'amber',
    ),
    inField.length > 0 && fieldCard(inField),
    card(
      '打卡记录',
      table(
        log,
        [
          ['日期', ({ day }) => shortDay(day)],
          ['上班', (line) => line.in],
          ['下班', ({ out }) => out],
          ['状态', ({ st }) => tag(st, st === '正常' ? 'green' : st === '迟到' ? 'amber' : 'blue')],
        ],
        { none: '暂无打卡记录' },
      ),
    ),
  )
}

/**
 * Start and end stay together in the rest object because in is a reserved word and cannot serve as
 * a variable name.
 */
function groupCard({ name, flex, place, range, coord, late, absent, ...hours }: Hours) {
  return card(
    html`我的考勤组：${name}`,
    stack(
      html`<p>🕐 ${hours.in}-${hours.out}（弹性 ${flex} 分钟）　📍 ${place} · ${range} 米</p>`,
      html`<p>🗺 ${coord ? html`打卡点：${coord}${onMap(coord)}` : '该考勤组未标注打卡点'}</p>`,
      html`<p>⚠️ 超 ${late} 分钟算迟到 · 超 ${absent} 分钟未打卡算旷工</p>`,
    ),
  )
}

function punchCard({ group, in: came, out: went }: MyAttendance) {
  // True only between the two punches, and it decides both the label and the direction sent. No
  // punch yet gives 上班打卡, an arrival alone gives 下班打卡, and once a departure exists the button
  // reads 上班打卡 again.
  const isAtWork = came !== '' && !went
  const { coord, place, range } = group
  return panel([
    figure(
      '当前状态',
      went ? '已下班' : came ? '已上班' : '未打卡',
      button(
        isAtWork ? '下班打卡' : '上班打卡',
        () => punch(group, isAtWork),
        'main',
        coord && '定位校验中…',
      ),
      note(coord ? `📍 打卡范围：${place}（${range} 米内）` : `打卡地点：${place}（未标注坐标，不校验位置）`),
    ),
    facts(['上班打卡', came], ['下班打卡', went]),
  ])
}

/**
 * Three outcomes rest on the type of coord. A group with an empty coordinate skips locating, and
 * the empty text is sent on; a group with one sends the device's position; a failed reading gives
 * undefined.
 */
async function punch(group: Hours, out: boolean) {
  const coord = group.coord && (await here(locate(6000, true)))?.coord
  // Must compare with undefined: a plain truth test would also stop groups that have no coordinate
  // and need no position.
  if (coord === undefined)
    return say(
      '❌ 无法获取当前位置，不能打卡\n请开启手机定位权限后重试\n或使用下方「🛵 外勤打卡」（需上传位置与现场照片）',
    )
  await saved(apiPost('/att/punch', { out, coord }), { alert: true, done: (lines) => lines.join('\n') })
}

/**
 * Lists the first three punches but counts the waiting ones among all of them, so the note may
 * speak of punches that are not in the rows. The double negation turns a count of 0 into false, so
 * that no bare zero is handed to the card.
 */
function fieldCard(punches: FieldPunch[]) {
  const waiting = punches.filter(({ st }) => FIELD_PUNCH_STATES[st].waiting).length
  return card(
    '我的外勤打卡',
    [
      rows(punches.slice(0, 3), ({ date, hm, type, st }) =>
        row({ title: `${shortDay(date)} ${hm} · ${type}`, end: stateTag(st) }),
      ),
      !!waiting && note(`⏳ ${waiting} 条待主管确认，确认后才计入考勤`),
    ],
    link('统计 ›', () => show('vFieldStats')),
  )
}
