/**
 * What people are told of beside the month's hand-overs, in the same company. Each scene causes its notices and its to-dos
 * by what somebody does.
 */
import { stateOf } from '../../api/approval/documents/record'
import { nodeOf } from '../../api/approval/flows'
import { gridOfSeats } from '../../api/meetings/rules'
import { dayText, thisMonth } from '../../api/times'
import { FAN } from './devices'
import { FIELD_PUNCH } from './employees'
import { OWNER } from './factory'
import { orderOf, PHOTO } from './hand-overs'
import { material } from './materials'
import { DOOR, GATEWAY_KEY } from './park'
import { templateSettings } from './template-settings'

/**
 * The caller supplies these functions, so a scene holds no tokens itself and names people by role,
 * in the way `openFactory` enters them. Use `step` for a request that should bring news and `by`
 * for preparing and looking things up, since only `step` has everybody read afterwards.
 */
interface Scene {
  /** Somebody does this, and everybody reads what is new to them. */
  step(who: string, key: string, body: object): Promise<any>
  /** Sends what nobody needs to hear of. */
  by(who: string, key: string, body?: object): Promise<any>
  /** Sends a form or a report from outside the company, and whoever hears of it reads it. */
  outside(path: string, body: object, headers?: Record<string, string>): Promise<void>
  /**
   * The user number, for forms that name a person as host, attendee, keeper or owner.
   */
  idOf(who: string): number
}

/**
 * One sentence of 26 characters three times over, which makes a text of 78.
 */
const CONTRACT = '采购合同，甲方与乙方约定货物的数量、金额和付款方式。'.repeat(3)

/**
 * Finds the number of the sheet steel by its name, as the scenes can't know it beforehand. The
 * company must already have a material of exactly this name, otherwise reading `sku` of nothing
 * throws.
 */
async function steel(by: Scene['by']): Promise<string> {
  const { rows }: { rows: { name: string; sku: string }[] } = await by(
    OWNER,
    'GET /lists/window?list=materials',
  )
  return rows.find(({ name }) => name === '钢板')!.sku
}

/**
 * Calling this runs nothing yet: it answers the scenes by title, and the caller runs them one by
 * one. They share a company, and several take the first row of a list, so their order matters. The
 * penalty that one scene adds, for example, is there for the next one to void.
 */
export const furtherNews = ({ step, by, outside, idOf }: Scene): Record<string, () => Promise<unknown>> => ({
  async 'punches and sensitive messages'() {
    const fix = { date: dayText(), period: '上班卡', reason: '手机没电' }
    // The request is answered with an `id`, which the decision then takes as `no`. This one is
    // refused; the scene about pay has one approved, so both outcomes occur.
    const { id: no } = await step('操作工', 'POST /att/fix/submit', fix)
    await step('人事专员', 'POST /att/fix/decide', { no, ok: false })
    await step('操作工', 'POST /att/field/submit', FIELD_PUNCH)
    const message = { content: '底价', ckey: 'all', kind: 'chat', toId: 0 }
    const { auditId: id } = await step('操作工', 'POST /msg/force/request', message)
    await step(OWNER, 'POST /msg/force/decide', { id, pass: true })
  },

  async 'reports from the floor'() {
    await step('操作工', 'POST /ops/save', { kind: 'in', mat_name: '胶水', qty: 2 })
    // Saving isn't relied on for the number. The first pending report is taken instead, so the new
    // one has to stand first or alone in this list.
    const [{ id }] = (await by('车间主任', 'GET /ops/list?pending=1')).list
    await step('车间主任', 'POST /ops/handle', { id, action: 'reject' })
    // Takes an order that has at least one operation, because `ops[0]` is read below. The scene
    // makes no such order itself, so one must be left from what happened earlier in the company.
    const { no, ops } = (await by('操作工', 'GET /prodreport/orders')).orders.find(
      ({ ops }: { ops: object[] }) => ops.length,
    )
    const work = { wo_no: no, op_id: ops[0].id, op_seq: ops[0].seq, op_name: ops[0].name }
    await step('操作工', 'POST /prodreport/save', { ...work, good_qty: 1, bad_qty: 0, remark: '' })
    const [report] = (await by('车间主任', 'GET /prodreport/list?pending=1')).list
    await step('车间主任', 'POST /prodreport/confirm', { id: report.id, action: 'reject' })
  },

  async 'an order is closed while material lies in the workshop'() {
    const party = (await by(OWNER, 'GET /sales/accounts'))[0].id
    // The answer carries both keys of the order: the production plan refers to its number, the
    // delivery to its id.
    const { id: order_id, order_no: order } = await by('业务员', 'POST /so/save', orderOf(party, 5))
    const plan = { order, qty: 5, unit: '件', machine: '', team: '', plan: '', due: '' }
    const { no } = await by(OWNER, 'POST /prod/wo/save', plan)
    const sku = await steel(by)
    // The material has to be drawn before the order is closed, otherwise nothing would lie in the
    // workshop at that moment. All of this is preparation; only the closing is a step.
    await by('车间主任', 'POST /prod/wo/pick', { no, sku, wh: 'WH-01', qty: 5, by: '' })
    await step('业务员', 'POST /so/deliver', { order_id, close: true, confirmed: true })
  },

  async 'what runs low in the store is asked for'() {
    // The answered number is that of a paper in approval, so the owner can decide on it at once at
    // its first step, which counts from 0.
    const { no } = await step('仓管员', 'POST /wms/doc/replenish', {})
    await step(OWNER, 'POST /approval/decide', { no, step: 0, ok: true, op: '' })
  },

  async 'visitors and rooms'() {
    const visit = { name: '罗师傅', org: '顺达物流', phone: '', reason: '提货', plate_no: '', idcard: '' }
    // The host is given by number and the name is left empty. The same person then finds the visit
    // in their own approval list and lets it through, before the visitor is entered as having come
    // in.
    await step(OWNER, 'POST /park/access/visitor/save', { ...visit, host: '', host_id: idOf('仓管员') })
    const [{ id }] = (await by('仓管员', 'GET /park/access/visitor/approve/list')).list
    await step('仓管员', 'POST /park/access/visitor/approve', { id, pass: 1 })
    await by(OWNER, 'POST /park/access/visitor/in', { id })
    const room = { name: '小会议室', location: '2F', capacity: 4, open_h: 7, close_h: 20, note: '' }
    const keeping = { admin_ids: [idOf('会议室管理员')], need_approve: 1, remind_min: 15, photos: [] }
    const layout = { device_ids: [], seat_layout: gridOfSeats([], 1, 2) }
    const { id: room_id } = await by(OWNER, 'POST /meet/room/save', { ...room, ...keeping, ...layout })
    // The booking keeps within what the room allows: 3 attendees for a capacity of 4, and 10:00 to
    // 12:00 between the opening hours of 7 and 20.
    const time = { date: dayText(1), start: '10:00', end: '12:00', remind_min: 15 }
    const booking = { room_id, title: '例会', ...time, attendees: 3, dept: '', note: '' }
    await step('操作工', 'POST /meet/book', booking)
  },

  async 'meetings and what colleagues write'() {
    // Only the inspector is invited at first. The worker is left out, so that the invitation that
    // follows adds somebody new.
    const { id } = await step('车间主任', 'POST /meet/session/save', {
      title: '周会',
      mtype: '例会',
      mform: 'offline',
      location: '食堂',
      online_url: '',
      booking_id: 0,
      start_at: `${dayText(1)} 10:00`,
      end_at: `${dayText(1)} 11:00`,
      attendees: [idOf('质检员')],
      agenda: '',
      agenda_items: [],
      seat_mode: 'free',
      materials: [],
      note: '',
    })
    await step('质检员', 'POST /meet/session/invite', { session_id: id, user_ids: [idOf('操作工')] })
    const notice = { title: '年底盘点', type: '通知', body: '—', scope: '全员', needRead: true, top: false }
    await step('人事专员', 'POST /ann/save', notice)
    await by('操作工', 'POST /worklog/save', { values: { done: '装订', plan: '打包', issue: '缺胶水' } })
    const [log] = (await by('操作工', 'GET /worklog/list')).logs
    await step('操作工', 'POST /worklog/escalate', { id: log.id })
    // Rows of a list are pairs whose second element is the record. The pattern skips the key of
    // the first row and takes its record, and throws if the company has no section.
    const [[, section]] = (await by(OWNER, 'GET /lists?commSections=')).commSections.rows
    // The mention stands twice, as a name in the text and as a user number in `mentioned`.
    const question = { sec: section.name, text: '谁有梯子？@仓管员', mentioned: [idOf('仓管员')] }
    await step('操作工', 'POST /comm/post', question)
    const sent = await by('车间主任', 'POST /corp/msg', { ckey: 'all', content: '明天停电' })
    await step('车间主任', 'POST /corp/remind', { ckey: 'all', id: sent.id, way: 'app', skip: 0 })
    const { id: uid, code } = await by('店长', 'GET /friend/qr')
    await step('操作工', 'POST /friend/add', { uid, code })
  },

  async 'papers that others decide on and read'() {
    const asked = (who: string) => ({ id: idOf(who), name: who })
    // Two nodes follow each other: the supervisor decides, then the storekeeper is given the paper
    // to read. The key in `vals` below must be the label of the field, 用途, which is required.
    const { id: template } = await by(OWNER, 'POST /approval/template/publish', {
      name: '领用',
      fields: [{ l: '用途', t: '单行文本', req: true }],
      nodes: [nodeOf('主管', asked('车间主任')), nodeOf('传阅', asked('仓管员'), { kind: '传阅' })],
      limit: 24,
      settings: templateSettings(),
      templateRev: 0,
      flowRev: 0,
    })
    // One paper is refused and a second one approved, each submitted anew because a decision
    // settles the former. The first urging comes while the decision is still open. Readers are
    // urged only for the approved paper.
    for (const ok of [false, true]) {
      const { no } = await step('操作工', 'POST /approval/docs', { template, vals: { 用途: '检修' } })
      await step('操作工', 'POST /approval/urge', { no })
      await step('车间主任', 'POST /approval/decide', { no, step: 0, ok, op: '—' })
      if (ok) await step('操作工', 'POST /approval/read/urge', { no })
    }
  },

  async 'contracts, budgets and assessments'() {
    const { flow } = await by(OWNER, 'GET /ctrreview/flow')
    const { legal_enabled, legal_user_id, leader_levels } = flow
    // An edit sends the former values beside the new ones. `now` starts from `was` and replaces
    // just the last two fields, so the legal settings stay as they were read. The finance director
    // becomes the only leader here, before the contract is confirmed, and is the one who rejects
    // it below.
    const was = { legal_enabled, legal_user_id, leader_levels, leader_users: [] }
    const now = { ...was, leader_levels: 1, leader_users: [{ id: idOf('财务总监') }] }
    await by(OWNER, 'POST /ctrreview/flow', { was: { flow: was }, now: { flow: now } })
    const contract = { case_key: '', name: '', text: CONTRACT, advice: [] }
    const { id } = await by('会计', 'POST /ctrreview/save', contract)
    await step('会计', 'POST /ctrreview/confirm', { id, note: '' })
    await step('财务总监', 'POST /ctrreview/step', { id, action: 'reject', opinion: '金额不清' })
    const more = { scope: '年度', month: 1, dept: '生产部', item: '办公费用', newV: 20_000, memo: '扩产' }
    await step('会计', 'POST /expense/request', more)
    const [request] = await by('财务总监', 'GET /expense/requests')
    await step(OWNER, 'POST /expense/request/decide', { id: request.id, act: 'pass' })
    const emps: { no: string; userId?: number }[] = await by(OWNER, 'GET /hr/emps')
    // Assessments name people by the number of their employee record, not by their user number, so
    // the record is looked up through `userId`.
    const { no: emp } = emps.find(({ userId }) => userId === idOf('操作工'))!
    const penalty = { type: 1, item: '迟到', result: '处罚', points: 2, date: dayText(), note: '', imgs: [] }
    await step(OWNER, 'POST /hr/assess/add', { emps: [emp], ...penalty })
  },

  async 'a shift, a voided penalty and a step of a contract'() {
    const emps: { no: string; userId?: number }[] = await by(OWNER, 'GET /hr/emps')
    const { no: emp } = emps.find(({ userId }) => userId === idOf('操作工'))!
    const shift = { date: dayText(1), bz: '一车间', who: '', emp, cls: '早班' }
    // The later `who` replaces the empty one of `shift`.
    await step(OWNER, 'POST /hr/shift/save', { ...shift, who: '操作工' })
    // Voids whichever assessment comes first, so there must be one. The scene before this adds a
    // penalty.
    const [{ id }] = (await by(OWNER, 'GET /lists/window?list=assess')).rows
    await step(OWNER, 'POST /hr/assess/void', { no: id })
    const party = (await by(OWNER, 'GET /sales/accounts'))[0].id
    const terms = {
      no: 'XS-9',
      name: '年度合同',
      amount: 100,
      from: dayText(),
      to: dayText(9),
      sign: '',
      term: '',
    }
    await step('会计', 'POST /contract/add', { party, ...terms })
    // The node below needs the contract's id, which is read back by customer and contract number.
    // The number in the address must therefore stay equal to `terms.no`.
    const { contract } = await by('会计', `GET /contract/detail?party=${party}&no=XS-9`)
    const due = { kind: 'accept', name: '验收', dueDate: dayText(), amount: 0, owner: '操作工' }
    await step('会计', 'POST /ctr/node/save', { contract: contract.id, ...due })
  },

  async 'a new phone number, and pay'() {
    const emps: { no: string; ph: string; userId?: number }[] = await by(OWNER, 'GET /hr/emps')
    const { no, ph } = emps.find(({ userId }) => userId === idOf('操作工'))!
    await step(OWNER, 'POST /hr/emp/save', { no, was: { ph }, now: { ph: '13900000008' } })
    const month = thisMonth()
    const own = (await by(OWNER, 'GET /hr/pay/sheet')).slips.find((slip: { no: string }) => slip.no === no)
    // The base pay is set before the sheet is submitted, for this one employee. `was` repeats the
    // base just read from the slip.
    await by(OWNER, 'POST /hr/pay/edit', { month, no, was: { base: own.base }, now: { base: 5000 } })
    const { no: calc } = await by(OWNER, 'POST /hr/pay/submit', {
      month,
      dept: own.dept,
      nos: [no],
      note: '',
    })
    const proof = { amt: 1, date: dayText(), way: '银行转账', serial: '', imgs: [PHOTO] }
    let sheet = await by(OWNER, `GET /approval/doc?no=${calc}`)
    // The number of approval steps isn't assumed. Each decision answers the sheet as it stands
    // afterwards, whose `step` goes into the next decision, until its state no longer waits. The
    // proof of payment goes along every time, whichever step it is. Only then is the pay paid out.
    while (stateOf(sheet.st).waits)
      sheet = await by(OWNER, 'POST /approval/decide', {
        no: calc,
        step: sheet.step,
        ok: true,
        op: '',
        proof,
      })
    await step(OWNER, 'POST /hr/pay/pay', { month, no })
    const fix = { date: dayText(), period: '下班卡', reason: '忘了' }
    const { id } = await by('操作工', 'POST /att/fix/submit', fix)
    await step(OWNER, 'POST /att/fix/decide', { no: id, ok: true })
  },

  async 'a patrol finds a fault'() {
    const [[, form]] = (await by(OWNER, 'GET /lists?patrolForms=')).patrolForms.rows
    await step(OWNER, 'POST /patrol/point/save', {
      point: '配电室',
      area: '东区',
      freq: '每日 1 次',
      typeId: form.id,
      ownerId: idOf('巡检员'),
      users: [idOf('巡检员')],
    })
    const [{ id, items }] = (await by('巡检员', 'GET /patrol/today')).tasks
    // `item` is the position in the list, and 0 counts as false: of three items the first is
    // answered 异常 and the other two 正常. Exactly one fault is found, however long the form is.
    // Answers and photo come before the task is submitted.
    for (const item of items.keys())
      await by('巡检员', 'POST /patrol/task/answer', { id, item, r: item ? '正常' : '异常' })
    await by('巡检员', 'POST /patrol/task/photo', { id, data: PHOTO })
    await step('巡检员', 'POST /patrol/task/submit', { id })
  },

  async 'fire, doors and the office’s devices'() {
    const key = { provider: 'http', was: {}, now: { push_key: GATEWAY_KEY } }
    // The key must be stored before anything is reported, as both reports from outside carry the
    // same one in their header.
    await by(OWNER, 'POST /park/access/integration/save', key)
    const headers = { 'x-gw-key': GATEWAY_KEY }
    const pool = { name: '消防水池', type: 'water', code: 'WT-1', location: '泵房', gateway: 'GW-1' }
    await by(OWNER, 'POST /park/fire/save', { ...pool, protocol: 'http', unit: 'm' })
    // The rule has to exist before the report. Its operator is `lt` with a threshold of 1.8, and
    // the pool reports 1, which is below it, so there is an alarm to read and resolve.
    const rule = {
      name: '水位过低',
      dev_type: 'water',
      op: 'lt',
      threshold: 1.8,
      level: 'critical',
      enabled: 1,
    }
    await by(OWNER, 'POST /park/fire/rule/save', rule)
    await outside('/api/park/fire/report', { items: [{ code: 'WT-1', val1: 1 }] }, headers)
    const [alarm] = await by(OWNER, 'GET /park/fire/alarms')
    await step('设备管理员', 'POST /park/fire/alarm/handle', { id: alarm.id, action: 'resolve' })

    await by(OWNER, 'POST /park/access/door/save', { ...DOOR, code: 'D1' })
    const former = {
      name: '旧卡',
      dept: '',
      job_no: '',
      card_no: 'C2',
      phone: '',
      person_type: '员工',
      status: 0,
    }
    await by(OWNER, 'POST /park/access/person/save', former)
    // Door and card are matched by their codes, so D1 and C2 must be those saved just above. The
    // card belongs to the person saved with status 0.
    const passage = { door_code: 'D1', card_no: 'C2', event_id: 'e1', result: 'pass' }
    await outside('/api/park/access/report', { items: [passage] }, headers)

    // The later keys win over those of `FAN`: the device is called 空压机 and its cycle is 1 instead
    // of 7.
    await step(OWNER, 'POST /bizdata/device/save', { ...FAN, name: '空压机', cycle: 1 })
    const broken = { device_id: 0, title: '打印机卡纸', content: '', level: '中' }
    await step('操作工', 'POST /home/ticket/create', broken)
    const [{ id: ticket }] = await by('会议室管理员', 'GET /home/tickets')
    await step('会议室管理员', 'POST /home/ticket/handle', { id: ticket, status: '已解决', note: '' })
  },

  async 'a line is dispatched, and its step asks for material'() {
    // Lines write a person as the letter u before the user number, so 1203 becomes `u1203`. The
    // same record serves as leader, as sole member of the line and as the one dispatched, who then
    // asks for the material.
    const leader = { id: `u${idOf('车间主任')}`, name: '车间主任' }
    const sku = await steel(by)
    const step1 = {
      name: '裁切',
      mode: '计件',
      rate: 0.5,
      stdH: 0,
      speed: 0,
      speedUnit: '件/小时',
      workMode: '人工',
      maxWorkers: 9,
      outKind: 'semi',
      outName: '半成品',
      outSku: '',
      outQty: 1,
      outUnit: '件',
      yield: 100,
      ins: [{ sku, kind: '原料', name: '钢板', qty: 1, unit: '张', basis: 'batch' }],
    }
    const { code: rt } = await by(OWNER, 'POST /route/save', {
      prod: '支架',
      base: 1,
      unit: '件',
      steps: [step1],
    })
    const line = { name: '一号线', wsId: '', type: '', leader, members: [leader] }
    const { id: lineId } = await by(OWNER, 'POST /line/save', line)
    const terms = { shift: '白班', by: '', note: '', members: [leader], steps: [1] }
    await step(OWNER, 'POST /line/dispatch', { lineId, rt, qty: 5, wo: '', ...terms })
    // Put together from the route's code and the number of the step: step 1 of a route R7 gives
    // `RTS-R7-1`. It must be the step that was dispatched above.
    const code = `RTS-${rt}-1`
    const wanted = { code, worker: leader.id, inputs: [{ sku, name: '钢板', qty: 2, unit: '张' }] }
    const { no } = await step('车间主任', 'POST /floor/pick/request', wanted)
    await step('仓管员', 'POST /floor/pick/refuse', { no, why: '没有货' })
  },

  async 'people who join, and a batch that expires'() {
    const { code } = await by(OWNER, 'POST /company/invite/create', { deptName: '生产部', expireDays: 7 })
    const guest = { code, name: '新同事', phone: '13900000009', password: 'secret-1' }
    // The guest has no session yet, so the request is sent as the owner; the invitation's code in
    // the body says which company is joined.
    await step(OWNER, 'POST /company/invite/join', guest)
    const glue = material({ name: '胶水', unit: '桶', price: 30 })
    const { sku } = await by('仓管员', 'POST /mat/save', glue)
    const batch = { sku, name: '胶水', unit: '桶', qty: 5, wh: 'WH-01', exp_date: dayText(5) }
    await step('仓管员', 'POST /inv/batch/in', batch)
    // The store may hold other lots, so they are narrowed to the glue that was just saved.
    const [{ id }] = (await by('仓管员', 'GET /lot/list')).filter((each: { sku: string }) => each.sku === sku)
    await step('仓管员', 'POST /lot/dispose', { id, way: '报废' })
  },

  async 'customers order in the shop, and ask for offers'() {
    const { slug } = await by('店长', 'POST /shop/site/create', { name: '小店' })
    await by('店长', 'POST /shop/product/save', { name: '名片', price: 10 })
    const [{ id }] = (await by('店长', 'GET /shop/products')).products
    const receipt = 'r'.repeat(43)
    const person = { customer: '周姐', phone: '13900000001', receipt }
    // The cart is a text of product id, x and quantity, so one piece of product 7 is `7x1`. The
    // total is a text too and agrees with the cart: 1 piece at a price of 10.
    await outside(`/shop/${slug}/checkout`, { ...person, cart: `${id}x1`, otype: '到店自取', total: '10' })
    const { id: cid } = (await by(OWNER, 'GET /me')).company
    await outside(`/factory/portal.html?cid=${cid}`, { ...person, product: '支架', qty: '100' })
  },
})
