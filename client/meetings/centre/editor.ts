/** The sheet in which a meeting is started or changed. */
import { nothing } from 'lit-html'
import type { Booking } from '../../../api/meetings/bookings'
import { agendaByIds, minuteText, MOST_FILE_BYTES } from '../../../api/meetings/rules'
import type { Material, Person, Session } from '../../../api/meetings/sessions'
import { actionBar, button } from '../../kit/buttons'
import { chips, search } from '../../kit/choices'
import { sheet } from '../../kit/dialogs'
import { Editor } from '../../kit/edits'
import { chooseFiles } from '../../kit/files'
import { field, form } from '../../kit/form'
import { note } from '../../kit/page'
import { toast } from '../../kit/toast'
import { apiGet, apiPost } from '../../shell/rest'
import { here } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { together } from '../../shell/service'
import { agendaEditor } from './agenda'
import { block, type Centre, line, sizeText, removeButton, ticks, upload, whereabouts } from './pieces'

const TYPES = ['生产例会', '部门例会', '项目评审会', '安全会议', '培训会议', '客户接待', '其他']
const FORMS = [
  ['offline', '线下会议'],
  ['online', '线上会议'],
  ['hybrid', '线上线下'],
] as const
const SEATING = [
  ['free', '🎲 自由选座'],
  ['seat', '🔒 固定座位'],
] as const

/** Without an id, for a new meeting. `after` runs when the meeting has been saved. */
export async function editSession(centre: Centre, id = 0, after: () => unknown = centre.reload) {
  const none = Promise.resolve({ ok: true as const, data: undefined })
  const reply = await here(
    together(apiGet('/meet/users'), apiGet('/meet/mybookings'), id ? apiGet(`/meet/session?id=${id}`) : none),
  )
  if (!reply.ok) return toast((!reply.offline && reply.msg) || '加载失败', false)
  const [{ users }, { list }, session] = reply.data
  // The linked booking may be the host's while a manager edits, or lie in the past.
  const linked = session?.booking
  const bookings = linked && !list.some(({ id }) => id === linked.id) ? [linked, ...list] : list
  openEditor(centre, users, bookings, session, after)
}

function openEditor(
  centre: Centre,
  people: Person[],
  bookings: Booking[],
  session: Session | undefined,
  after: () => unknown,
) {
  const attendees = new Set(session?.attendees.map(({ id }) => id))
  const materials = [...(session?.materials ?? [])]
  const items = structuredClone(session?.agenda_items ?? [])
  let seating = session?.seat_mode ?? 'free'
  let query = ''
  let booking = bookings.find(({ id }) => id === session?.booking_id)

  const editor = sessionForm(session, bookings, ({ booking_id }) => {
    if (booking_id !== (booking?.id ?? 0)) linkBooking(bookings.find(({ id }) => id === booking_id))
    box.redraw()
  })

  function linkBooking(chosen?: Booking) {
    booking = chosen
    if (!chosen) return
    const { date, start, end, room_loc, room_name } = chosen
    editor.set({
      start_at: `${date}T${start}`,
      end_at: `${date}T${end === '24:00' ? '23:59' : end}`,
      location: `${room_loc} ${room_name}`.trim(),
    })
  }

  const fields = () => {
    const { mtype = '', mform = 'offline', booking_id = 0, start_at, end_at, ...texts } = editor.draft
    return structuredClone({
      ...texts,
      mtype,
      mform,
      booking_id,
      start_at: start_at.replace('T', ' '),
      end_at: end_at.replace('T', ' '),
      attendees: [...attendees],
      agenda: session?.agenda ?? '',
      agenda_items: agendaByIds(items),
      seat_mode: seating,
      materials,
    })
  }
  const opened = fields()
  const edits = new Editor()
  const save = () =>
    editor.submit(() =>
      saved(
        apiPost(
          '/meet/session/save',
          session ? { id: session.id, ...edits.edit(opened, fields()) } : fields(),
        ),
        { done: session ? '已保存' : '会议已发起', failed: '保存失败', next: () => (box.close(), after()) },
      ),
    )

  const box = sheet(
    session ? '编辑会议' : '发起会议',
    ({ redraw }) => [
      editor.fields('title', 'mtype', 'mform', 'booking_id', 'location', 'online_url', 'start_at', 'end_at'),
      block(`参会人（${attendees.size} 人）`, [
        search(query, '搜索姓名', (text) => ((query = text), redraw())),
        ticks(
          people.filter(({ name }) => name.includes(query.trim())),
          attendees,
          whereabouts,
          redraw,
          note('没有可选人员'),
        ),
      ]),
      agendaEditor({
        items,
        people,
        start: editor.draft.start_at,
        end: editor.draft.end_at,
        layout: booking && (centre.rooms.find(({ id }) => id === booking?.room_id)?.seat_layout ?? []),
        redraw,
      }),
      booking
        ? block('座位安排', [
            chips(SEATING, seating, (mode) => ((seating = mode), redraw())),
            note(
              seating === 'seat'
                ? '固定座位：可以按议程给每个人安排座位，签到时提示坐哪'
                : '自由选座：不限座位，到了随便坐',
            ),
          ])
        : nothing,
      materialsEditor(materials, redraw),
      editor.fields('note'),
      actionBar(button(session ? '保存修改' : '发起会议', save, 'main')),
    ],
    { id: 'meetEditor' },
  )
}

function sessionForm(
  session: Session | undefined,
  bookings: Booking[],
  changed: (draft: { booking_id?: number }) => void,
) {
  const type = session ? session.mtype || '例会' : TYPES[0]!
  const nextHour = `${minuteText(Date.now() + 3_600_000).slice(0, 14)}00`
  const isNot = (mform: Session['mform']) => (): boolean => editor.draft.mform !== mform
  const offered = bookings.map(
    ({ id, date, start, end, title, room_name }) =>
      [id, `${date} ${start}-${end} ${title}（${room_name}）`] as const,
  )
  const editor = form(
    {
      title: field.text('会议主题', {
        value: session?.title,
        required: '请填会议主题',
        hint: '如：12月生产调度会',
        max: 100,
      }),
      mtype: field.select('会议类型', TYPES.includes(type) ? TYPES : [type, ...TYPES], {
        value: type,
        required: true,
      }),
      mform: field.select('会议形式', FORMS, { value: session?.mform ?? 'offline', required: true }),
      booking_id: field.select<number>('关联会议室预约（可选）', [[0, '不关联（手动填地点）'], ...offered], {
        value: session?.booking_id ?? 0,
        required: true,
        when: isNot('online'),
      }),
      location: field.text('参会地点', {
        value: session?.location,
        hint: '如：办公楼 3F 一号会议室',
        max: 200,
        when: isNot('online'),
      }),
      online_url: field.text('线上会议链接', {
        value: session?.online_url,
        hint: '腾讯会议 / 钉钉 / 飞书链接',
        when: isNot('offline'),
      }),
      start_at: field.moment('开始时间', {
        value: (session?.start_at ?? nextHour).replace(' ', 'T'),
        required: '请选开始时间',
      }),
      end_at: field.moment('结束时间', {
        value: session?.end_at.replace(' ', 'T'),
        check: (end): string | false => end < editor.draft.start_at && '结束时间不能早于开始时间',
      }),
      note: field.text('备注', { value: session?.note, hint: '选填', max: 1000 }),
    },
    changed,
  )
  return editor
}

function materialsEditor(materials: Material[], redraw: () => void) {
  const addMaterial = async () => {
    const [file] = await chooseFiles()
    if (!file) return
    if (file.size > MOST_FILE_BYTES) return toast('文件不能超过 20MB', false)
    toast('上传中…')
    const stored = await upload(file)
    if (!stored) return
    materials.push(stored)
    redraw()
    toast('已上传')
  }
  return block('会议材料', [
    materials.map(({ name, size }, at) =>
      line(
        `📎 ${name} · ${sizeText(size)}`,
        removeButton(name, () => (materials.splice(at, 1), redraw())),
      ),
    ),
    button('＋ 上传材料（PDF/Word/Excel/PPT/图片，≤20MB）', addMaterial, 'small'),
  ])
}
