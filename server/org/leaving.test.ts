/*
 * Follows what happens to a person's duties, account and invitations when they leave, move or hand
 * over the company. The tests mostly enrol the members, give one of them something to look after,
 * change that person's state and then read duties, to-dos and notices as the roles concerned.
 * `/hr/emp/duties` tells what hangs on somebody, and `/hr/emp/state` with `to` passes it on. Users
 * 1, 2 and 3 are the owner, the manager and the staff member throughout, while employee records
 * are addressed by their `no`.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { FLOWS } from '../approval/forms/lists'
import { shareTestApp } from '../testing/app'
import { addCustomer } from '../sales/customers/parties'
import { NODES } from '../sales/customers/records'
import { addDevice } from '../park/office/devices'
import { lineOf, tellLeader } from '../production/structure/lines'
import { openCompany } from '../testing/company'
import { newStore } from '../testing/materials'
import { WAREHOUSES } from '../warehouse/masters/warehouses'

/**
 * The app is shared by the tests, and the company number given to `openCompany` keeps their
 * records apart. Raw SQL further down has to repeat that number.
 */
const app = await shareTestApp()

test('who leaves names what depends on them, and is chosen for nothing more', async () => {
  const { post, get } = await openCompany(app, 41)
  await post('/hr/emp/enrol')
  const employee = async (name: string) => (await get('/hr/emps')).find((each: any) => each.name === name)
  const manager = await employee('陈国梁')
  const leave = { type: '事假', from: dayText(1), to: dayText(1), reason: '搬家' }
  const { no } = await post('/hr/leave/submit', leave, 'staff')
  // Once transferred, the request is a duty of the manager, who has to approve it, and also one of
  // its filer, who waits for it.
  await post('/approval/transfer', { no, name: '陈国梁' })

  expect(await get(`/hr/emp/duties?no=${manager.no}`)).toMatchObject({
    hasAccount: true,
    duties: [{ what: '待审批单据', names: [no], count: 1 }],
  })
  const { no: filer } = await employee('李小满')
  // `passes: false` marks a duty that isn't handed to a successor: somebody's own request stays
  // their own.
  expect((await get(`/hr/emp/duties?no=${filer}`)).duties).toMatchObject([
    { what: '本人待批的申请', names: [`请假申请 ${no}`], passes: false },
  ])
  // Nobody disables their own account, or the owner's, so none is offered with the record.
  const owner = await employee('岚峪')
  // The manager asks here, so the first record is their own and the second the owner's. The answer
  // leaves `hasAccount` out altogether instead of setting it to false.
  for (const { no } of [manager, owner])
    expect(await get(`/hr/emp/duties?no=${no}`, 'manager')).not.toHaveProperty('hasAccount')
  const editable = async (who: 'admin' | 'manager' | 'staff') =>
    (await get('/member/list', who)).filter(({ mayEdit }: any) => mayEdit).map(({ name }: any) => name)
  // The manager may edit themselves and the staff member but not the owner, and staff may edit
  // nobody.
  expect(await editable('manager')).toEqual(['陈国梁', '李小满'])
  expect(await editable('staff')).toEqual([])

  // This is refused even though the account would stay: the owner has to pass the company on
  // before their record can end.
  await expect(post('/hr/emp/state', { no: owner.no, st: '离职', account: false })).rejects.toThrow(
    '移交主管理员',
  )

  // Without the account, the person still reads what is theirs, and nobody chooses them any more.
  const offered = async () => (await get('/archive/people')).map(({ name }: { name: string }) => name)
  expect(await offered()).toContain('陈国梁')
  // Leaving and losing the account are two steps. After this one the manager is no longer offered
  // to others but can still sign in; the second call repeats the same state with `account: true`
  // and shuts the account.
  await post('/hr/emp/state', { no: manager.no, st: '离职', account: false })
  expect(await offered()).not.toContain('陈国梁')
  expect(await get('/me', 'manager')).toMatchObject({ user: { name: '陈国梁' } })
  await post('/hr/emp/state', { no: manager.no, st: '离职', account: true })
  // A GET that isn't answered for this user comes back as undefined here and doesn't throw.
  expect(await get('/me', 'manager')).toBeUndefined()
})

test('an approval flow that names who leaves names their successor', async () => {
  const { inside, post, get } = await openCompany(app, 4301)
  await post('/hr/emp/enrol')
  const { no } = (await get('/hr/emps')).find(({ name }: { name: string }) => name === '李小满')
  const type = await inside(async (change) => {
    const [flow] = await FLOWS.all(change)
    const [first, ...nodes] = flow!.nodes
    const users = [{ id: 3, name: '李小满' }]
    await FLOWS.put(change, { ...flow!, nodes: [{ ...first!, users, standIns: undefined }, ...nodes] })
    return flow!.type
  })
  const { duties } = await get(`/hr/emp/duties?no=${no}`)
  expect(duties).toMatchObject([{ what: '审批流程', names: [type], passes: true }])
  // User 2 takes over, and the node must then name them by id and by name, with nobody left beside
  // them.
  await post('/hr/emp/state', { no, st: '离职', account: true, to: 2 })
  const [flow] = await inside((change) => FLOWS.all(change))
  expect(flow!.nodes[0]!.users).toEqual([{ id: 2, name: '陈国梁' }])
})

test('deleting an account also ends the work of its holder, where that is asked', async () => {
  const { post, get } = await openCompany(app, 42)
  await post('/hr/emp/enrol')
  // A record without `st` counts as employed, so the default makes it comparable with one that
  // states it.
  const states = async () => (await get('/hr/emps')).map(({ name, st = '在职' }: any) => `${name} ${st}`)
  // `leaves: true` ends the employment along with the account. The next call goes without it, and
  // that person's record stays as it was.
  await post('/account/delete', { id: 3, leaves: true })
  await post('/account/delete', { id: 2 })
  expect(await states()).toEqual(['岚峪 在职', '陈国梁 在职', '李小满 离职'])
})

test('where nobody was chosen to approve, requests go to whoever owns the company today', async () => {
  const { post, get } = await openCompany(app, 44)
  await post('/hr/emp/enrol')
  // The company changes hands before the request is filed. It has to reach user 2, the owner at
  // that moment, and not the one who opened the company.
  await post('/perm/transfer', { uid: 2 })
  const day = dayText(1)
  await post('/hr/leave/submit', { type: '事假', from: day, to: day, reason: '搬家', days: 1 }, 'staff')
  const waiting = async (role: 'admin' | 'manager') =>
    (await get('/todo/board', role)).groups.map(({ type }: any) => type)
  expect([await waiting('admin'), await waiting('manager')]).toEqual([[], ['appr']])
})

test('a department passes to somebody who has only just joined', async () => {
  const { post, get } = await openCompany(app, 45)
  await post('/hr/emp/enrol')
  const { no } = (await get('/hr/emps')).find(({ userId }: any) => userId === 2)
  const [dept] = await post('/dept/save', { name: '仓储部' })
  // Heads are saved by employee number, while `to` is a user id. For somebody whose account was
  // only made after the enrolment, the handover has to get from the one to the other.
  await post('/dept/save', { id: dept.id, was: { heads: [] }, now: { heads: [no] } })
  const account = {
    u: 'xinren45',
    n: '新人',
    r: '员工',
    st: '启用',
    ph: '13700000045',
    dept: '',
    password: '',
  }
  await post('/account/save', account)
  const to = (await get('/member/list')).find(({ name }: any) => name === '新人').id
  await post('/hr/emp/state', { no, st: '离职', account: true, to })
  expect((await get('/dept/list'))[0].heads).toMatchObject([{ name: '新人' }])
})

const LAMP = { name: '台灯', type: 'light', room: '办公室', protocol: 'demo', dev_id: '' } as const

/** The manager's coming meeting, and a room for another one. */
async function holdMeeting(post: Awaited<ReturnType<typeof openCompany>>['post']) {
  // The booking and the meeting are separate records: `booking_id: 0` ties the meeting to no
  // booking. They therefore count as two duties, one named 早会 and the other 季度会, and only the id
  // of the meeting is returned.
  const blank = { location: '', note: '' }
  const room = {
    ...blank,
    name: '会议室',
    capacity: 9,
    open_h: 0,
    close_h: 24,
    device_ids: [],
    admin_ids: [],
  }
  const asked = { need_approve: 0, remind_min: 0, seat_layout: [], photos: [] }
  const { id: room_id } = await post('/meet/room/save', { ...room, ...asked })
  const hours = { date: dayText(1), start: '09:00', end: '10:00' }
  const booking = { room_id, title: '早会', ...hours, attendees: 2, dept: '', note: '', remind_min: 0 }
  await post('/meet/book', booking, 'manager')
  const form = { mtype: '', mform: 'offline', online_url: '', seat_mode: 'free', agenda: '' }
  const time = { start_at: `${dayText(1)} 09:00`, end_at: '', booking_id: 0 }
  const people = { attendees: [1], agenda_items: [], materials: [] }
  const meeting = { title: '季度会', ...blank, ...form, ...time, ...people }
  return (await post('/meet/session/save', meeting, 'manager')).id
}

test('who lets a colleague go reads when their meetings are, not what about, and nothing of other departments’ people', async () => {
  const { post, get } = await openCompany(app, 50)
  await post('/hr/emp/enrol')
  // The wrapper turns the role of a call into `staff` where one is given and leaves the others
  // without. So the room is set up as usual, and user 3 holds the booking and the meeting in place
  // of the manager.
  await holdMeeting((path, body, role) => post(path, body, role && 'staff'))
  const { no, deptId } = (await get('/hr/emps')).find(({ userId }: any) => userId === 3)
  const meetings = async (role: 'admin' | 'manager') =>
    (await get(`/hr/emp/duties?no=${no}`, role))?.duties.find(({ what }: any) => what === '会议').names
  // User 1 is among the attendees and reads the title. The manager isn't, and gets the starting
  // time in its place.
  expect([await meetings('admin'), await meetings('manager')]).toEqual([['季度会'], [`${dayText(1)} 09:00`]])
  const [dept] = await post('/dept/save', { name: '生产部' })
  await post('/hr/emp/save', { no, was: { deptId }, now: { deptId: dept.id } })
  // After the move the person is outside the manager's department, so the request is refused and
  // `get` gives undefined, which the `?.` in `meetings` lets through.
  expect(await meetings('manager')).toBeUndefined()
})

test('lines, patrols, customers, departments, visitors, devices, meetings and warehouses pass to the colleague who takes over', async () => {
  const { post, get, inside } = await openCompany(app, 43)
  await post('/hr/emp/enrol')
  const people: any[] = await get('/hr/emps')
  // The employees are looked up by user id, so the order in which the list arrives doesn't matter.
  const [owner, leaver, next] = [1, 2, 3].map((user) => people.find(({ userId }) => userId === user))
  const worker = { id: 'u2', name: leaver.name }
  await post('/line/save', { name: '甲线', wsId: '', type: '', leader: worker, members: [] })
  const form = { typeId: 1, area: '', freq: '每日 1 次' }
  // The successor already shares this patrol point, while the next one has the leaver alone. Both
  // have to end up with user 3, whether or not they were on it before.
  await post('/patrol/point/save', { ...form, point: '配电房', ownerId: 2, users: [2, 3] })
  await post('/patrol/point/save', { ...form, point: '锅炉房', ownerId: 2, users: [2] })
  const [dept] = await post('/dept/save', { name: '生产部' })
  // The owner heads the department too, so that the handover can be seen to replace one head and
  // keep the other.
  await post('/dept/save', { id: dept.id, was: { heads: [] }, now: { heads: [owner.no, leaver.no] } })
  await inside((change) => addCustomer(change, { name: '远帆贸易', owner: leaver.name, ownerId: 2 }))
  const node = { id: 1, contract: 1, kind: 'pay', name: '首付款', dueDate: dayText(9), amount: 1 } as const
  await inside((change) => NODES.put(change, { ...node, owner: leaver.name, ownerId: 2, status: '待完成' }))
  const visitor = { name: '王强', phone: '', org: '', reason: '', plate_no: '', idcard: '', host_id: 2 }
  await post('/park/access/visitor/save', visitor)
  await inside(({ sql }) => addDevice(sql, 43, { ...LAMP, owner_id: 2 }))
  const meetingId = await holdMeeting(post)
  // This store names its manager by name alone, without a user id, and still has to be found among
  // the duties.
  await post('/wms/warehouse/save', { ...newStore('备件仓'), mgr: leaver.name })
  // Several names are joined with commas when the array becomes text, as in `巡检点 配电房,锅炉房`. The
  // lists are compared as sets because their order isn't promised.
  const duties = async (no: string) =>
    (await get(`/hr/emp/duties?no=${no}`)).duties.map(({ what, names }: any) => `${what} ${names}`)
  const all = [
    '客户 远帆贸易',
    '合同履约节点 首付款',
    '产线 甲线',
    '巡检点 配电房,锅炉房',
    '部门主管 生产部',
    '待接待访客 王强',
    '办公设备 台灯',
    '仓库 备件仓',
    '会议 季度会',
    '会议室预约 早会',
  ]
  expect(new Set(await duties(leaver.no))).toEqual(new Set(all))

  const leave = { no: leaver.no, st: '离职', account: true }
  // The leaver can't be their own successor. The refusal must leave everything in place, since the
  // next call still hands over the full list.
  await expect(post('/hr/emp/state', { ...leave, to: 2 })).rejects.toThrow('接手的同事')
  await post('/hr/emp/state', { ...leave, to: 3 })
  expect(await duties(leaver.no)).toEqual([])
  expect(new Set(await duties(next.no))).toEqual(new Set(all))
  const told: { title: string; content: string; record: string }[] = (await get('/notice/list', 'staff')).list
  // The kind of duty is cut out of the title, between `的` and `由你接手`, and the names are the
  // content. Together they give the same text as `duties`, for example `客户 远帆贸易`.
  const about = told.flatMap(({ title, content }) =>
    title.startsWith('🤝') ? `${/的(.+)由你接手/.exec(title)![1]} ${content}` : [],
  )
  // The others are to-dos, or are asked about again.
  const isToDo = (duty: string) => /^(巡检点|待接待访客) /.test(duty)
  expect(new Set(about)).toEqual(new Set(all.filter((duty) => !isToDo(duty))))
  expect(told.find(({ content }) => content === '远帆贸易')?.record).toBe('C-001')
  // The successor takes the place of the leaver in the list of heads, and the owner stays.
  expect((await get('/dept/list'))[0].heads.map(({ id }: any) => id)).toEqual([1, 3])
  // Opening the check-in as `staff` shows that the new holder can also run the meeting and isn't
  // merely named in it.
  await post('/meet/session/checkin/open', { session_id: meetingId, on: 1 }, 'staff')

  // Where nobody takes over, the patrols wait for the owner.
  const waiting = async (role: 'admin' | 'staff') =>
    (await get('/dashboard/cfg', role)).reminders.some(({ title }: any) => title === '待我巡检')
  expect([await waiting('admin'), await waiting('staff')]).toEqual([false, true])
  // No `to` is given this time, so the patrols can't go to a colleague and turn up with the owner,
  // who had none waiting before.
  await post('/hr/emp/state', { no: next.no, st: '离职', account: false })
  expect(await waiting('admin')).toBe(true)
})

test('who moves to another department heads it only where it names them, and the mover hears what they still head', async () => {
  const { post, get } = await openCompany(app, 46)
  await post('/hr/emp/enrol')
  const record = async () => (await get('/hr/emps')).find(({ userId }: any) => userId === 2)
  const { no } = await record()
  const depts = new Map<string, number>()
  // Each save answers with a list of departments. Collecting them by name does no harm if one
  // comes back more than once.
  for (const name of ['生产部', '财务部', '仓储部'])
    for (const dept of await post('/dept/save', { name })) depts.set(dept.name, dept.id)
  const move = async (name: string) => {
    // `was` is read anew for each move, because the department changes in between and the save is
    // told what it is changing from.
    const was = { deptId: (await record()).deptId }
    await post('/hr/emp/save', { no, was, now: { deptId: depts.get(name) } })
  }
  const lead = (name: string) =>
    post('/dept/save', { id: depts.get(name), was: { heads: [] }, now: { heads: [no] } })
  await move('生产部')
  await lead('生产部')
  await lead('仓储部')
  expect(await record()).toMatchObject({ dept: '生产部', isHead: true })
  await move('财务部')
  // They still head 生产部 and 仓储部, but `isHead` speaks only of the department they are in now. The
  // notice names the two that remain.
  expect(await record()).toMatchObject({ dept: '财务部', isHead: false })
  expect((await get('/notice/list')).list[0].content).toContain('「生产部」、「仓储部」的主管仍是 TA')
  await move('仓储部')
  // Nothing was saved for 仓储部 since the move away: its list of heads still names them, so arriving
  // there is enough.
  expect(await record()).toMatchObject({ dept: '仓储部', isHead: true })
})

test('what waited for the owner, and the stores that came with the company, pass to the next one', async () => {
  const { post, get, inside } = await openCompany(app, 47)
  await post('/hr/emp/enrol')
  const day = dayText(1)
  await post('/hr/leave/submit', { type: '事假', from: day, to: day, reason: '搬家', days: 1 }, 'staff')
  await inside(async (change) => {
    const [store] = await WAREHOUSES.all(change)
    // The store that came with the company is put under the owner by name and by id, and the
    // transfer has to change both.
    await WAREHOUSES.put(change, { ...store!, mgr: '岚峪', mgrId: 1 })
  })
  const waiting = async (role: 'admin' | 'manager') =>
    (await get('/todo/board', role)).groups.flatMap(({ type, items }: any) => (type === 'appr' ? items : []))
  // The number of the waiting request is kept, to show that the very same one moves to the new
  // owner and isn't filed again.
  const [{ no }] = await waiting('admin')
  await post('/perm/transfer', { uid: 2 })
  expect([await waiting('admin'), await waiting('manager')]).toMatchObject([[], [{ no }]])
  expect((await get('/notice/list', 'manager')).list[0]).toMatchObject({ title: '🔑 你已成为主管理员' })
  const decision = { no, step: 1, ok: true, op: '同意', mentions: [], next: [] }
  // The former owner loses the decision together with the company, even for a request that was
  // already waiting for them.
  await expect(post('/approval/decide', decision)).rejects.toThrow('当前不是由您审批')
  expect((await inside((change) => WAREHOUSES.all(change)))[0]).toMatchObject({ mgr: '陈国梁', mgrId: 2 })
})

test('a line’s leader who may no longer work with production hears nothing of it, and the owner does', async () => {
  const { post, get, inside } = await openCompany(app, 49)
  const leader = { id: 'u2', name: '陈国梁' }
  const { id } = await post('/line/save', { name: '甲线', wsId: '', type: '', leader, members: [] })
  const notices = async (title: string) => {
    // Every check uses a title of its own, so the notice of the first can't be taken for that of
    // the second.
    await inside(async (change) => tellLeader(change, await lineOf(change, id), title, '', '派工', id))
    const reads = async (who: 'admin' | 'manager') =>
      (await get('/notice/list', who)).list.some((notice: any) => notice.title === title)
    return [await reads('admin'), await reads('manager')]
  }
  expect(await notices('一')).toEqual([false, true])
  // The role that replaces the manager's rights carries only `fin.edit`. They remain the leader of
  // the line, yet the notice goes to the owner instead.
  await inside(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms) values (49, 1, '会计', '', '["fin.edit"]')`
    await sql`update members set role_id = 1 where company = 49 and user_id = 2`
  })
  expect(await notices('二')).toEqual([true, false])
})

test('an invitation ends with the membership of its guest, with an account made by hand, and when it is withdrawn', async () => {
  const { post, get } = await openCompany(app, 48)
  const guest = { name: '新人', phone: '13700000048', deptName: '', pos: '', role: 'manager' }
  const sent = async () => (await get('/company/invite/sent')).map(({ name }: any) => name)
  await post('/company/invite/direct', guest)
  expect(await sent()).toEqual(['新人'])
  await post('/company/invite/withdraw', { phone: guest.phone })
  expect(await sent()).toEqual([])
  // Withdrawing works once: with no open invitation left for that phone number, the call is
  // refused.
  await expect(post('/company/invite/withdraw', { phone: guest.phone })).rejects.toThrow('撤回')

  await post('/company/invite/direct', guest)
  // The account has the phone number of the invited guest, and that makes the open invitation go
  // away without being withdrawn.
  const account = { u: 'xinren48', n: '新人', r: '员工', st: '启用', ph: guest.phone, dept: '', password: '' }
  await post('/account/save', account)
  expect(await sent()).toEqual([])
})
