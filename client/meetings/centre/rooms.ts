/** The tab "会议室管理", and the editor of a room with its seats, photos, devices and administrators. */
import type { Room, RoomFields, Seat } from '../../../api/meetings/rooms'
import { gridOfSeats, seatLabel, usableSeats } from '../../../api/meetings/rules'
import { firstLetters } from '../../../api/texts'
import {
  html,
  actionBar,
  adding,
  button,
  card,
  link,
  links,
  panel,
  empty,
  note,
  dotted,
  toast,
  sideBySide,
  stack,
} from '../../kit/page'
import { ask, askText, sheet } from '../../kit/dialogs'
import { field, form, section } from '../../kit/form'
import { leading } from '../../shell/words/hints'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { here, redraw } from '../../shell/routing/routing'
import { saved, savedAfterAsking } from '../../shell/requests/service'
import { addPhotos, photosOfRoom } from './photos'
import { type Centre, names, seatGrid, ticks, whereabouts } from './meeting-sheets'
import { tinted } from '../../kit/records'

/**
 * Lists the meeting rooms as cards and lets a user with the right to edit add, change or delete
 * them. New and existing rooms share one editor, which first loads the devices and people to
 * choose from and then keeps a draft of the whole room. Seats, photos and ticked ids change by
 * entering a new value into that draft, from which the sheet's view is built. The room is posted
 * when the save button submits the form; the sheet then closes and the page is redrawn. Seat
 * buttons hold no state of their own: they report an edit, and the editor finds the seat by row
 * and column.
 */
export function roomsToManage(centre: Centre) {
  return [
    may('office.edit') && [
      adding('＋ 新增会议室', () => editRoom()),
      !centre.rooms.length && button('演示数据', () => addSampleRooms()),
    ],
    centre.rooms.length
      ? html`<div class="two">${centre.rooms.map((room) => roomCard(room))}</div>`
      : panel(empty('还没有会议室', '', '🏛')),
  ]
}

function roomCard(room: Room) {
  const { name, location, capacity, open_h, close_h, devices, admins, remind_min, seat_layout } = room
  const tools =
    may('office.edit') &&
    links(
      link('编辑', () => editRoom(room)),
      link('删除', () => deleteRoom(room.id)),
    )
  // Lines that do not apply are `false` or 0 and fall out in `filter(Boolean)` below, as the seat
  // line does for an empty layout. A reminder of 0 minutes counts as none.
  const about = [
    dotted(location, `${capacity} 人`, `${open_h}:00-${close_h}:00`),
    devices.length
      ? `绑定设备：${names(devices)}`
      : tinted('未绑定设备（预约后无法控制空调/灯/投影）', 'amber'),
    admins.length ? `管理员：${names(admins)}` : tinted('未设管理员（预约/取消不会通知任何人）', 'amber'),
    room.need_approve ? tinted('✓ 预约需管理员审批', 'amber') : '预约直接生效，无需审批',
    remind_min ? `⏰ 默认会前 ${remind_min} 分钟提醒` : '⏰ 默认不提醒',
    seat_layout.length &&
      `🪑 座位：${usableSeats(seat_layout).length} 个可用（共 ${seat_layout.length} 个位）`,
  ]
  // With 9 photos the card shows 6 and a "+3". Enlarging still gets the whole list, so the third
  // one reads "3 / 9". No `remove` is passed, so photos cannot be taken away here.
  const photos = photosOfRoom(room.photos, { most: 6 })
  return card(name, stack(html`<div>${about.filter(Boolean).map(note)}</div>`, photos), tools, room.id)
}

export function addSampleRooms() {
  return saved(apiPost('/meet/demo'), { done: '已生成演示会议室' })
}

async function deleteRoom(id: number) {
  // A refusal ends here, before any request. After that a function is handed over, not a finished
  // request, because the body needs the `confirmed` value that `savedAfterAsking` supplies.
  if (!(await ask('删除这个会议室？相关预约不会删除'))) return
  await savedAfterAsking((confirmed) => apiPost('/meet/room/del', { id, confirmed }), { done: '已删除' })
}

/**
 * A new room starts with 10 people, open from 8 to 20, and a reminder of 15 minutes. `??` keeps a
 * stored 0, so a room without reminder stays that way. Rows and columns are read from the last
 * seat: one at row 5, place 8 fills in 5 and 8, and an empty layout gives 4 and 6. The layout is
 * cloned, so the draft shares no seat with the room in the list.
 */
const roomFields = (room?: Room) => ({
  name: field.text('名称', { value: room?.name, required: '请填名称', hint: '如：一号会议室', max: 50 }),
  location: field.text('位置', { value: room?.location, hint: '办公楼 3F', max: 100 }),
  capacity: field.number('容纳人数', { value: room?.capacity ?? 10, whole: true, min: 1, required: true }),
  open_h: field.number('开放起', { value: room?.open_h ?? 8, whole: true, min: 0, max: 23, required: true }),
  close_h: field.number('开放止', {
    value: room?.close_h ?? 20,
    whole: true,
    min: 1,
    max: 24,
    required: true,
  }),
  remind_min: field.number('默认提醒（分钟）', {
    value: room?.remind_min ?? 15,
    whole: true,
    min: 0,
    max: 120,
    required: true,
    note: '0 = 不提醒，预约时可改',
  }),
  rows: field.number('排数', { value: room?.seat_layout.at(-1)?.r ?? 4, hint: '排数', unit: '排' }),
  columns: field.number('每排座位', {
    value: room?.seat_layout.at(-1)?.c ?? 6,
    hint: '每排座位',
    unit: '座',
  }),
  note: field.text('备注', { value: room?.note, hint: '选填', max: 500 }),
  need_approve: field.toggle('预约需要管理员审批', {
    value: room?.need_approve === 1,
    note: '开启后，预约先进入待审批，管理员同意才能使用',
  }),
  // The sheet has a part of its own for each of these.
  device_ids: field.custom('绑定设备', room?.device_ids ?? []),
  admin_ids: field.custom('会议室管理员', room?.admin_ids ?? []),
  seat_layout: field.custom('座位布局', structuredClone(room?.seat_layout ?? [])),
  photos: field.custom('会议室照片', room?.photos ?? []),
})

async function editRoom(room?: Room) {
  const [office, members] = await Promise.all([here(apiGet('/home/devices')), here(apiGet('/meet/users'))])
  // One failed reply is enough to keep the editor shut. When offline, or without a message from
  // the back end, the general text is shown.
  const refusal = [office, members].find((reply) => !reply.ok)
  if (refusal) return toast((!refusal.offline && refusal.msg) || '设备加载失败', false)
  // Only devices without an `owner_id` are offered; null, 0 and a missing one count alike.
  const devices = (office.data ?? []).filter(({ owner_id }) => !owner_id)
  const people = members.data?.users ?? []

  const editor = form(roomFields(room))
  const save = () => {
    // The id goes along for an existing room only. `rows` and `columns` merely serve to generate
    // seats, so they are taken out, and the toggle's boolean becomes the 1 or 0 that a room
    // stores.
    const body = editor.body(room && { id: room.id }, (typed): RoomFields => {
      const { rows: _, columns: _c, need_approve, ...others } = typed
      return { ...others, need_approve: need_approve ? 1 : 0 }
    })
    // `box` is assigned further down, which works because this runs on a click, after the sheet
    // has been opened.
    return saved(apiPost('/meet/room/save', body), { done: '已保存', next: () => (box.close(), redraw()) })
  }
  const build = async () => {
    // When `complete` gives nothing, the layout stays as it is.
    const size = await editor.complete('rows', 'columns')
    if (size) editor.enter({ seat_layout: gridOfSeats(size.seat_layout, size.rows, size.columns) })
  }
  // Matches by row and column, since every edit replaces the seat object and a button may still
  // hold an older one. `edit` receives the draft's seat, and only the fields it returns are
  // overwritten.
  const change: Change = (seat, edit) => {
    const next = editor.draft.seat_layout.map((each) =>
      each.r === seat.r && each.c === seat.c ? { ...each, ...edit(each) } : each,
    )
    editor.enter({ seat_layout: next })
  }
  const addPhoto = () => {
    // A copy, because `addPhotos` pushes into the array it is given; the draft takes the list
    // through `enter` as each file is dealt with.
    const photos = [...editor.draft.photos]
    return addPhotos(photos, () => editor.enter({ photos }))
  }
  const chosen = (name: 'device_ids' | 'admin_ids') => {
    // The set is made anew from the draft at each call. The function beside it reads the set when
    // it runs, so a tick has to change the set first.
    const ids = new Set(editor.draft[name])
    return [ids, () => editor.enter({ [name]: [...ids] })] as const
  }

  const box = sheet(
    `${room ? '编辑' : '新增'}会议室`,
    () => {
      const { seat_layout: seats, photos } = editor.draft
      const [deviceIds, devicesChosen] = chosen('device_ids')
      const [adminIds, adminsChosen] = chosen('admin_ids')
      return [
        editor.fields('name', 'location'),
        sideBySide(editor.fields('capacity', 'open_h', 'close_h')),
        editor.fields('remind_min'),
        section('座位布局（排×列，点座位可禁用/启用，双击改标注）', [
          sideBySide(editor.fields('rows', 'columns')),
          button('生成', build),
          seats.length
            ? seatGrid(seats, (seat) => seatButton(seat, change))
            : note('未设置座位，填排数/列数后点「生成」'),
          note('蓝色=可用，灰色=过道/不可用；双击可改坐位标注（如“主席台”）'),
        ]),
        editor.fields('note'),
        section('会议室照片（可多张，最多 12 张）', [
          photos.length
            ? photosOfRoom(photos, { remove: (at) => editor.enter({ photos: photos.toSpliced(at, 1) }) })
            : note('还没有照片，点下方「上传照片」'),
          button('📷 上传照片', addPhoto),
        ]),
        section(
          '绑定设备（预约后可临时控制）',
          ticks(
            devices,
            deviceIds,
            ({ room, type }) => dotted(room, type),
            note(tinted(leading('还没有智能设备，先去「智能办公」添加', 'vHome'), 'amber')),
            devicesChosen,
          ),
        ),
        editor.fields('need_approve'),
        section(
          '会议室管理员（预约/取消会通知他们）',
          ticks(people, adminIds, whereabouts, note('没有可选人员'), adminsChosen),
        ),
        actionBar(button('保存', () => editor.submit(save), 'main')),
      ]
    },
    { id: 'meetRoom' },
  )
}

/** `edit` is given the seat as it stands now. */
type Change = (seat: Seat, edit: (now: Seat) => Partial<Seat>) => void

/** A double tap is two taps as well, so it leaves the seat switched as it was. */
function seatButton(seat: Seat, change: Change) {
  // Goes by the seat as it stands in the draft, not as drawn, so two quick clicks lead from 0 to 1
  // and back to 0.
  const toggle = () => change(seat, ({ off }) => ({ off: off ? 0 : 1 }))
  const rename = async () => {
    const answer = await askText('修改座位标注（如：主席台）', seat.label)
    // `null` means the question was dismissed and changes nothing. An empty answer, or one of
    // spaces, falls back to the text of `seatLabel`.
    const label = answer && firstLetters(answer.trim(), 24)
    if (answer !== null) change(seat, () => ({ label: label || seatLabel(seat) }))
  }
  return html`<button
    type="button"
    class=${seat.off ? 'gray' : 'blue'}
    aria-pressed=${!seat.off}
    data-record=${seatLabel(seat)}
    @click=${toggle}
    @dblclick=${rename}
  >
    ${seat.label}
  </button>`
}
