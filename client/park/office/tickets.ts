/** The tab 工单 of the smart-office screen: reporting a fault, and handling the reports. */
import type { OfficeDevice, Ticket, TicketMove } from '../../../api/park/office'
import { TICKET_STATES, type TicketStatus } from '../../../api/park/office/catalogue'
import { button, dotted, minuteOf } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { askText } from '../../kit/dialogs'
import { kpi, kpisInLine, tag, row, countedRows, tinted } from '../../kit/records'
import { field, form } from '../../kit/form'
import { myUser, may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { dialog } from '../park-screens'

/**
 * Keyed by the ticket's own level words, so a row finds its colour without translating them.
 */
const LEVEL_COLOURS = { 高: 'red', 中: 'amber', 低: 'gray' } as const
/**
 * Names the step that leads to a state, not the state itself: moving to `处理中` reads `接单处理`.
 */
const MOVE_LABELS = { 处理中: '接单处理', 已解决: '标记已解决', 已关闭: '关闭' }

/**
 * The counts come from the back end and aren't taken from the listed tickets. Closed tickets have
 * no figure of their own. The devices are needed only for the choice in the report form.
 */
export function ticketsView(
  tickets: Ticket[],
  counts: Record<TicketStatus, number>,
  devices: OfficeDevice[],
) {
  return [
    kpisInLine(
      kpi('待处理', counts.待处理, '', '待响应', 'dn'),
      kpi('处理中', counts.处理中, '', '进行中', 'wn'),
      kpi('已解决', counts.已解决, '', '已完成', 'ok'),
    ),
    button('＋ 我要报修', () => openTicketForm(devices), 'main'),
    countedRows('工单列表', tickets, ticketRow, '暂无工单，设备出问题点「＋ 我要报修」'),
  ]
}

function ticketRow(ticket: Ticket) {
  const {
    id,
    title,
    content,
    level,
    status,
    device_name,
    room,
    reporter_id,
    reporter_name,
    created_at,
    handle_note,
    handler,
  } = ticket
  // The table of states gives the colour and the moves allowed from the present state. The
  // annotation widens each state's own list to a common type, so that one filter fits them all.
  const { colour, next }: { colour: Colour; next: readonly TicketMove['status'][] } = TICKET_STATES[status]
  // Whoever reported a fault may withdraw it; the rest is for those who keep the devices.
  const moves = next.filter(
    (each) => may('office.edit') || (each === '已关闭' && reporter_id === myUser().id),
  )
  // The first move is drawn as the main button unless it is the closing one, so withdrawing a
  // report never stands out as the suggested step. With no moves left there are no buttons. The
  // line on handling appears only if there is a note, and names the handler only if there is one.
  return row({
    key: id,
    edge: colour,
    title,
    text: [
      dotted(device_name, room, reporter_name, minuteOf(created_at)),
      content,
      handle_note && tinted(`处理：${handle_note}${handler && ` — ${handler}`}`, 'green'),
    ],
    end: [tag(status, colour), tag(`${level}级`, LEVEL_COLOURS[level])],
    buttons:
      moves.length > 0 &&
      moves.map((next, at) =>
        button(
          MOVE_LABELS[next],
          () => moveTicket(ticket, next),
          !at && next !== '已关闭' ? 'small main' : 'small',
        ),
      ),
  })
}

function openTicketForm(devices: OfficeDevice[]) {
  // The return type keeps each entry a pair of number and text; without it TypeScript would infer
  // an array of mixed values. The room is added because devices in different rooms may share a
  // name.
  const choices = devices.map(({ id, name, room }): [number, string] => [id, `${name}（${room}）`])
  const levels = [
    ['低', '低 — 不影响使用'],
    ['中', '中 — 影响正常使用'],
    ['高', '高 — 完全无法使用'],
  ] as const
  // Created outside the dialog's drawing function, so one form serves the whole time the dialog is
  // open. Id 0 stands for no particular device, which lets the field be required and still leave
  // the fault unassigned.
  const report = form({
    device_id: field.select<number>('故障设备', [[0, '不指定设备'], ...choices], {
      required: true,
      value: 0,
    }),
    title: field.text('故障描述', { required: true, hint: '如：面板第二个键按了没反应' }),
    content: field.text('详细说明（可选）', { lines: 3, hint: '什么现象、什么时候开始、试过什么' }),
    level: field.select('紧急程度', levels, { required: true, value: '中' }),
  })
  dialog('🔧 设备报修', () =>
    report.view('提交报修', (values) =>
      saved(apiPost('/home/ticket/create', values), { done: '已提交，等待处理' }),
    ),
  )
}

/**
 * Asks for a note before the move, starting from the one already stored, so an earlier remark can
 * be kept or extended. The prompt asks for the solution when the ticket is being resolved and is
 * optional otherwise.
 */
async function moveTicket({ id, handle_note }: Ticket, status: TicketMove['status']) {
  const note = await askText(
    status === '已解决' ? '处理说明（如：更换面板模块，已恢复正常）' : '备注（可选）',
    handle_note,
  )
  // Null means the question was abandoned, and the ticket stays as it is. An empty note is an
  // answer and goes through, so a test for truth would wrongly block a move without a remark.
  if (note !== null)
    await saved(apiPost('/home/ticket/handle', { id, status, note }), { done: `已更新为「${status}」` })
}
