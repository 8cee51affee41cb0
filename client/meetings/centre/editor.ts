/** The sheet in which a meeting is started or changed. */
import type { Booking } from '../../../api/meetings/bookings'
import { MOST_FILE_BYTES } from '../../../api/meetings/limits'
import { agendaByIds, minuteText } from '../../../api/meetings/rules'
import type { Material, Person, Session } from '../../../api/meetings/sessions'
import { actionBar, button, note, toast, spread } from '../../kit/page'
import { chips, search } from '../../kit/choices'
import { sheet } from '../../kit/dialogs'
import { Editor } from '../../kit/edits'
import { chooseFiles } from '../../kit/files'
import { field, form, section } from '../../kit/form'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { here, redraw } from '../../shell/routing/routing'
import { saved, together } from '../../shell/requests/service'
import { agendaEditor } from './agenda'
import { type Centre, sizeText, removeButton, ticks, upload, whereabouts } from './meeting-sheets'
import { isFound } from '../../shell/words/demo-words'

/**
 * The first entry is what a new meeting starts with.
 */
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
export async function editSession(centre: Centre, id = 0, after: () => unknown = redraw) {
  // Shaped like a successful reply, so that `together` gets three entries for a new meeting too,
  // and `session` comes out undefined.
  const none = Promise.resolve({ ok: true as const, data: undefined })
  const reply = await here(
    together(apiGet('/meet/users'), apiGet('/meet/mybookings'), id ? apiGet(`/meet/session?id=${id}`) : none),
  )
  // When offline, the reply's own message is passed over for the general one.
  if (!reply.ok) return toast((!reply.offline && reply.msg) || '加载失败', false)
  const [{ users }, { list }, session] = reply.data
  // The linked booking may be the host's while a manager edits, or lie in the past.
  const linked = session?.booking
  // Added only if it isn't in the list yet, so it is never offered twice. Without it the form
  // would hold a `booking_id` that none of its choices has, and `newEditing` would find no
  // booking.
  const bookings = linked && !list.some(({ id }) => id === linked.id) ? [linked, ...list] : list
  openEditor(centre, users, bookings, session, after)
}

/**
 * What the parts of the sheet share. The entered values are in `form.draft`; `query` and `booking`
 * are changed in place, and the parts read them anew whenever they are drawn.
 */
interface Editing {
  centre: Centre
  people: Person[]
  /** Missing for a new meeting. */
  session?: Session
  query: string
  /**
   * Kept beside the draft's `booking_id` because the agenda needs the id of its room, and the
   * seating part depends on there being one.
   */
  booking?: Booking
  form: ReturnType<typeof sessionForm>
}

/**
 * The callback handed to `sessionForm` refers to `editing` itself, so it must not run before the
 * object is complete.
 */
function newEditing(
  centre: Centre,
  people: Person[],
  bookings: Booking[],
  session: Session | undefined,
): Editing {
  const editing: Editing = {
    centre,
    people,
    session,
    query: '',
    booking: bookings.find(({ id }) => id === session?.booking_id),
    form: sessionForm(session, bookings, ({ booking_id = 0 }) => {
      // The callback hears of changes to other fields too. Only a different booking may overwrite
      // the times and the place; otherwise a place corrected by hand would be lost at the next
      // change. A missing id and no booking both count as 0.
      if (booking_id !== (editing.booking?.id ?? 0))
        linkBooking(
          editing,
          bookings.find(({ id }) => id === booking_id),
        )
    }),
  }
  return editing
}

/** The meeting takes over when and where its room was booked. */
function linkBooking(editing: Editing, chosen?: Booking) {
  // Set before the form is filled: should `set` report a change, the ids already match and the
  // booking isn't linked a second time.
  editing.booking = chosen
  // Taking the link away leaves the times and the place as they are.
  if (!chosen) return
  const { date, start, end, room_loc, room_name } = chosen
  // A booking can end at 24:00, which a date and time field can't hold, so the meeting ends at
  // 23:59 of the same day. The trim removes the space that is left when the room has no location.
  editing.form.set({
    start_at: `${date}T${start}`,
    end_at: `${date}T${end === '24:00' ? '23:59' : end}`,
    location: `${room_loc} ${room_name}`.trim(),
  })
}

/**
 * Turns the draft into what the back end takes: the T between date and time becomes a space,
 * `items` goes out as `agenda_items`, and the fallbacks stand in for fields the draft lacks.
 */
function meetingOf({ form, session }: Editing) {
  const { mtype = '', mform = 'offline', booking_id = 0, start_at, end_at, items, ...others } = form.draft
  // The copy makes the result a snapshot. `opened` would otherwise share its lists with the draft
  // and change along with them.
  return structuredClone({
    ...others,
    mtype,
    mform,
    booking_id,
    start_at: start_at.replace('T', ' '),
    end_at: end_at.replace('T', ' '),
    agenda: session?.agenda ?? '',
    agenda_items: agendaByIds(items),
  })
}

function openEditor(
  centre: Centre,
  people: Person[],
  bookings: Booking[],
  session: Session | undefined,
  after: () => unknown,
) {
  const editing = newEditing(centre, people, bookings, session)
  const { form } = editing
  // Taken before anything can be entered. For an existing meeting, `body` hands it to `edits`
  // together with the present state and sends the outcome with the id; a new meeting is sent
  // whole.
  const opened = meetingOf(editing)
  const edits = new Editor()
  const body = () =>
    session ? { id: session.id, ...edits.edit(opened, meetingOf(editing)) } : meetingOf(editing)
  const save = () =>
    form.submit(() =>
      saved(apiPost('/meet/session/save', body()), {
        done: session ? '已保存' : '会议已发起',
        next: () => (box.close(), after()),
      }),
    )

  // The seating part is there only while a booking is linked, since without one there is no room
  // whose seats could be given out.
  const box = sheet(
    session ? '编辑会议' : '发起会议',
    () => [
      form.fields('title', 'mtype', 'mform', 'booking_id', 'location', 'online_url', 'start_at', 'end_at'),
      attendeesEditor(editing),
      agendaOf(editing),
      editing.booking && seatingEditor(editing),
      materialsEditor(editing),
      form.fields('note'),
      actionBar(button(session ? '保存修改' : '发起会议', save, 'main')),
    ],
    { id: 'meetEditor' },
  )
}

function attendeesEditor(editing: Editing) {
  const { people, query, form } = editing
  // A set of its own, because `ticks` adds and removes ids in place; the draft gets them through
  // `form.enter`. It holds all the chosen ids and not just the listed ones, so people hidden by
  // the search stay chosen.
  const attendees = new Set(form.draft.attendees)
  return section(`参会人（${attendees.size} 人）`, [
    search(query, '搜索姓名', (text) => (editing.query = text)),
    ticks(
      people.filter(({ name }) => isFound(query, name)),
      attendees,
      whereabouts,
      note('没有可选人员'),
      () => form.enter({ attendees: [...attendees] }),
    ),
  ])
}

function agendaOf({ people, form, booking, centre }: Editing) {
  const { items, start_at: start, end_at: end } = form.draft
  // Enters the same array that the agenda's editor was given, so changes to the items have to be
  // made in that array.
  const changed = () => form.enter({ items })
  // Undefined means that no booking is linked. An empty list means that one is, but its room isn't
  // among the loaded ones.
  const layout = booking && (centre.rooms.find(({ id }) => id === booking.room_id)?.seat_layout ?? [])
  return agendaEditor({ items, people, start, end, layout, changed })
}

function seatingEditor({ form }: Editing) {
  const { seat_mode } = form.draft
  return section('座位安排', [
    chips(SEATING, seat_mode, (chosen) => form.enter({ seat_mode: chosen })),
    note(
      seat_mode === 'seat'
        ? '固定座位：可以按议程给每个人安排座位，签到时提示坐哪'
        : '自由选座：不限座位，到了随便坐',
    ),
  ])
}

function sessionForm(
  session: Session | undefined,
  bookings: Booking[],
  changed: (draft: { booking_id?: number }) => void,
) {
  // An existing meeting without a type gets one that isn't in `TYPES`. Such a type, like any other
  // unlisted one, is put in front of the choices below, so that the field can show it.
  const type = session ? session.mtype || '例会' : TYPES[0]!
  // An hour from now, cut back to the full hour: at 14:20 that is 15:20, of which the first 14
  // characters keep the date and "15:", and the result is 15:00. Late in the evening the date
  // moves on as well.
  const nextHour = `${minuteText(Date.now() + 3_600_000).slice(0, 14)}00`
  // Gives back a function because `editor` has no value until `form` has returned; the form can
  // ask only afterwards. The fields for the place are hidden for an online meeting, and the link
  // for an offline one.
  const isNot = (mform: Session['mform']) => (): boolean => editor.draft.mform !== mform
  const offered = bookings.map(
    ({ id, date, start, end, title, room_name }) =>
      [id, `${date} ${start}-${end} ${title}（${room_name}）`] as const,
  )
  // Times are stored with a space and shown with a T, so they are converted here and turned back
  // in `meetingOf`. The agenda items are copied because they are edited in place, which would
  // otherwise alter the loaded `session`.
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
        none: false,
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
        // Both are texts of the same form, so this compares the times. An end equal to the start
        // passes.
        check: (end): string | false => end < editor.draft.start_at && '结束时间不能早于开始时间',
      }),
      note: field.text('备注', { value: session?.note, hint: '选填', max: 1000 }),
      // The sheet has a part of its own for each of these.
      attendees: field.custom('参会人', session?.attendees.map(({ id }) => id) ?? []),
      items: field.custom('会议议程', structuredClone(session?.agenda_items ?? [])),
      seat_mode: field.custom<Session['seat_mode']>('座位安排', session?.seat_mode ?? 'free'),
      materials: field.custom<Material[]>('会议材料', session?.materials ?? []),
    },
    changed,
  )
  return editor
}

/**
 * Files are stored as soon as they are chosen, but they belong to the meeting only once it is
 * saved: until then they are just entries in the draft.
 */
function materialsEditor({ form }: Editing) {
  const { materials } = form.draft
  const addMaterial = async () => {
    const [file] = await chooseFiles()
    if (!file) return
    // Checked before `upload` reads the whole file into memory and sends it.
    if (file.size > MOST_FILE_BYTES) return toast('文件不能超过 20MB', false)
    toast('上传中…')
    const stored = await upload(file)
    // `upload` has already told what went wrong.
    if (!stored) return
    // Reads the draft anew instead of using `materials` from above, which dates from before the
    // upload. Something added or removed in the meantime would be undone otherwise.
    form.enter({ materials: [...form.draft.materials, stored] })
    toast('已上传')
  }
  // Removal goes by position, so of two files with the same name only the chosen one goes.
  // `toSpliced` gives a new list and leaves the one in the draft alone.
  return section('会议材料', [
    materials.map(({ name, size }, at) =>
      spread(
        `📎 ${name} · ${sizeText(size)}`,
        removeButton(name, () => form.enter({ materials: materials.toSpliced(at, 1) })),
      ),
    ),
    button('＋ 上传材料（PDF/Word/Excel/PPT/图片，≤20MB）', addMaterial),
  ])
}
