/**
 * A company in the middle of its work. Then all its people get one name, and each department the name that another had:
 * whatever went by a name would now go elsewhere.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest'
import type { ApprovalDocument } from '../../api/approval/documents/record'
import { nodeOf } from '../../api/approval/flows'
import { DEMO_PEOPLE } from '../../api/demo'
import type { ServerDept } from '../../api/org/people'
import { dayText, instantOf, lastDayOf, thisMonth } from '../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { templateSettings } from '../testing/template-settings'

const app = await shareTestApp()
/**
 * The order of the roles matters: `newNotices` gives its counts in the same one.
 */
const [boss, head, worker] = (await Promise.all(
  (['admin', 'manager', 'staff'] as const).map(async (role) => {
    const token = await app.signIn(role, OTHER_COMPANY)
    return (key: string, body?: unknown): Promise<any> => app.call(key, { token, body })
  }),
)) as [Send, Send, Send]
type Send = (key: string, body?: unknown) => Promise<any>

/**
 * Compares the whole reply, so that a refused call fails with its message and not later, on
 * missing data.
 */
async function must(asked: Promise<any>) {
  const reply = await asked
  expect(reply).toMatchObject({ ok: true })
  return reply.data
}
const rowsOf = async (list: string) => (await must(boss(`GET /lists/window?list=${list}`))).rows

const [OWNER, CHIEF, WORKER] = DEMO_PEOPLE as [Person, Person, Person]
type Person = (typeof DEMO_PEOPLE)[0]
/** Their names at first, and by the end. Nobody is a member of the third but the accountant, who has no account. */
const DEPTS = {
  workshop: ['后道车间', '生产部'],
  production: ['生产部', '财务部'],
  finance: ['财务部', '后道车间'],
}
const month = thisMonth()
let depts: Record<keyof typeof DEPTS | 'devices', ServerDept>
/** 0, and 1 once all are renamed. */
let phase = 0
/**
 * Call it while a case runs. When the table of cases is built, `phase` is still 0, so a name taken
 * then would stay the old one. The workshop is 后道车间 in phase 0 and 生产部 in phase 1, which is what
 * production was called before.
 */
const nameOf = (dept: keyof typeof DEPTS) => DEPTS[dept][phase]!

let template: string
beforeAll(async () => {
  await must(boss('POST /hr/emp/enrol'))
  const accountant = { no: 'E050', name: '周会计', dept: DEPTS.finance[0], pos: '会计', ph: '13700000001' }
  await must(boss('POST /hr/emp/save', accountant))
  for (const name of ['后道车间', '生产部', '财务部', '设备部']) await must(boss('POST /dept/save', { name }))
  const all: ServerDept[] = await must(boss('GET /dept/list'))
  const called = (name: string) => all.find((each) => each.name === name)!
  depts = {
    workshop: called('后道车间'),
    production: called('生产部'),
    finance: called('财务部'),
    devices: called('设备部'),
  }
  // The worker, E003, heads the workshop, which lies below the production department of the chief,
  // E002. Hence the worker's form goes to the chief, and the chief sees the pay of both.
  const heads = { parent: depts.production.id, heads: ['E003'] }
  await must(boss('POST /dept/save', { id: depts.workshop.id, was: {}, now: heads }))
  await must(boss('POST /dept/save', { id: depts.production.id, was: {}, now: { heads: ['E002'] } }))
  await must(boss('POST /dept/save', { id: depts.devices.id, was: {}, now: { heads: ['E003'] } }))

  // What names a department or a person here is typed, and found when it is saved.
  const conds = [{ field: '发起人部门', op: '=' as const, val: '后道车间' }]
  // The workshop may file and production may look on. So the worker can file the form, the chief
  // is refused, and the chief is the one viewer.
  const perm = {
    visible: { type: 'dept' as const, list: [{ id: 0, name: '后道车间' }] },
    groups: [
      {
        name: '稽核',
        members: [{ id: 0, name: '🏢 生产部' }],
        scope: 'all' as const,
        perms: ['view' as const],
      },
    ],
  }
  // The last node of the flow asks whoever this field names.
  const field = { l: '经办人', t: '人员', req: true }
  const design = {
    name: '领用',
    fields: [field],
    nodes: [
      nodeOf('上级', OWNER, { atype: 'deptHead', users: [] }),
      nodeOf('老板', OWNER, { conds }),
      nodeOf('经办', OWNER, { atype: 'formPerson', users: [] }),
    ],
    limit: 24,
    settings: templateSettings(perm),
    templateRev: 0,
    flowRev: 0,
  }
  template = (await must(boss('POST /approval/template/publish', design))).id

  const place = { dept: '生产部', item: '设备维修' }
  // The budget and the claim belong to production. The claim is left undecided, for the case about
  // budgets to pass.
  await must(boss('POST /expense/budget/add', { ...place, amt: 12_000 }))
  await must(boss('POST /expense/claim', { ...place, amt: 500, memo: '' }))
  // These are the two days of annual leave that the worker's balance must show as used, and the
  // chief's must not.
  const leave = { type: '年假', from: `${month}-10`, to: `${month}-11`, reason: '' }
  await must(worker('POST /hr/leave/submit', leave))
  await must(boss('POST /hr/shift/save', { date: dayText(), bz: '甲班', who: WORKER.name, cls: '早班' }))
  // The month's pay is submitted as if on the evening of its last day, whatever day the tests run.
  // Only `Date` is faked, so that timers go on working while the call is awaited.
  vi.useFakeTimers({ toFake: ['Date'], now: instantOf(`${lastDayOf(month)} 18:00`) })
  // Nobody decides on this submission, so a second one for the same department must be refused in
  // both rounds.
  await must(boss('POST /hr/pay/submit', { month, dept: '后道车间', note: '' }))
  vi.useRealTimers()
})

/**
 * The text in `vals` is nobody's name and the id in `means` is the chief's, so the last node can
 * ask the chief only by going by the id.
 */
const file = (by: Send) =>
  by('POST /approval/docs', { template, vals: { 经办人: '随便' }, means: { 经办人: { id: CHIEF.id } } })
/**
 * The ids asked at each node, in the order of the flow. For the worker's form that is the chief as
 * superior, the owner, and the chief again as the person in the field.
 */
const asked = ({ nodes }: ApprovalDocument) => nodes.map(({ users }) => users.map(({ id }) => id))

/** How many notices each of the three gets by it. */
async function newNotices(act: () => Promise<unknown>) {
  // Unread notices pile up from case to case and from round to round, so only the difference
  // between two counts can be the same in both.
  const counts = () =>
    Promise.all([boss, head, worker].map(async (by) => (await must(by('GET /notice/list'))).unread))
  const before = await counts()
  await act()
  return (await counts()).map((count, place) => count - before[place])
}

/** What depends on departments and people, and what it comes to. */
const cases: [string, () => Promise<unknown>, unknown][] = [
  ['a form asks the filer’s superior', async () => asked(await must(file(worker))), [[2], [1], [2]]],
  ['only its department files it', async () => (await file(head)).msg, '你不在该单据的发起范围内'],
  [
    'a department of its permission group sees it',
    async () => {
      const { no } = await must(file(worker))
      return (await must(boss(`GET /approval/doc?no=${no}`))).viewers.map(({ id }: Person) => id)
    },
    [CHIEF.id],
  ],
  [
    'its conditions know the department',
    async () => {
      const { no, step } = await must(file(worker))
      // The first node is the chief's. Once it is passed, the owner's node follows, because its
      // condition on the filer's department holds.
      const doc = await must(head('POST /approval/decide', { no, step, ok: true, op: '' }))
      return doc.nodes[doc.cur].name
    },
    '老板',
  ],
  [
    'leave counts for whoever took it',
    async () => (await must(worker('GET /hr/balance'))).quota.annual.used,
    2,
  ],
  ['nobody else’s does', async () => (await must(head('GET /hr/balance'))).quota.annual.used, 0],
  ['a shift stays its worker’s', async () => (await must(worker('GET /hr/shift/today')))?.cls, '早班'],
  [
    'a head sees the pay of the own department and of those below it',
    async () => (await must(head('GET /hr/pay/sheet'))).slips.map(({ no }: { no: string }) => no),
    ['E002', 'E003'],
  ],
  [
    'a department’s pay is submitted once',
    async () => (await boss('POST /hr/pay/submit', { month, dept: nameOf('workshop'), note: '' })).msg,
    expect.stringContaining('正在审批中'),
  ],
  [
    'a claim is charged to its department’s budget',
    async () => {
      const { list } = await must(boss('GET /expense/claims'))
      const { no } = list.find(({ st }: { st: string }) => st === '待审批')
      const before = (await must(boss('GET /expense/book'))).budgets[0].used
      // Passing the claim adds its 500 to what is used. The new claim below adds nothing yet, or
      // the difference would be 1,000. It is there for the next round to pass, by when its
      // department bears another name.
      await must(boss('POST /expense/claim/decide', { no, act: 'pass' }))
      const place = { dept: nameOf('production'), item: '设备维修' }
      await must(boss('POST /expense/claim', { ...place, amt: 500, memo: '' }))
      const [{ dept, budget, used }] = (await must(boss('GET /expense/book'))).budgets
      return [dept === place.dept, budget, used - before]
    },
    [true, 12_000, 500],
  ],
  [
    'the superior hears of a difficulty',
    async () => {
      // Saved outside `newNotices`, so that only the notices of the escalation are counted.
      await must(worker('POST /worklog/save', { values: { done: '装订', plan: '打包', issue: '缺胶水' } }))
      const [{ id }] = (await must(worker('GET /worklog/list'))).logs
      return newNotices(() => must(worker('POST /worklog/escalate', { id })))
    },
    // The worker heads the workshop, so the owner is the superior.
    [1, 0, 0],
  ],
  [
    'the head of the department for devices hears of a fault',
    () =>
      newNotices(() =>
        must(boss('POST /device/repair/report', { id: 'X-1', fault: '异响', level: '中', by: '' })),
      ),
    [0, 0, 1],
  ],
]

describe('as it was', () => {
  // Both rounds run the same cases in the same company and expect the same results. A case must
  // therefore leave behind whatever its second run needs.
  test.each(cases)('%s', async (_, find, wanted) => expect(await find()).toEqual(wanted))
})

describe('with all renamed', () => {
  beforeAll(async () => {
    // `was` carries the name as last known here, so `depts` has to keep up with a department that
    // is renamed twice.
    const rename = (dept: keyof typeof depts, name: string) =>
      must(boss('POST /dept/save', { id: depts[dept].id, was: { name: depts[dept].name }, now: { name } }))
    await rename('devices', '机修组')
    // The three names go round in a circle. With the workshop out of the way, finance can take its
    // name, production that of finance, and the workshop that of production, without two
    // departments ever sharing one.
    await rename('workshop', '暂名')
    depts.workshop.name = '暂名'
    await rename('finance', DEPTS.finance[1]!)
    await rename('production', DEPTS.production[1]!)
    await rename('workshop', DEPTS.workshop[1]!)
    for (const { id, name } of [CHIEF, WORKER, OWNER])
      await must(boss(`PUT /member/${id}`, { was: { name }, now: { name: '王伟' } }))
    await must(boss('POST /hr/emp/save', { no: 'E050', was: { name: '周会计' }, now: { name: '王伟' } }))
    // Comes last, since `nameOf` may give the new names only once the departments bear them.
    phase = 1
  })

  test.each(cases)('%s', async (_, find, wanted) => expect(await find()).toEqual(wanted))

  test('a typed name that all of them bear is asked about', async () => {
    const shift = { date: dayText(1), bz: '甲班', who: '王伟', cls: '早班' }
    // The four are the three members and the accountant, who counts although only an employee
    // record stands for them.
    expect((await boss('POST /hr/shift/save', shift)).msg).toBe('有 4 位同事叫「王伟」，请从列表中选择')
    // With an employee number the typed name no longer matters: 别人 is sent, and the row shows the
    // name of E003.
    expect(await boss('POST /hr/shift/save', { ...shift, who: '别人', emp: 'E003' })).toMatchObject({
      ok: true,
    })
    expect((await rowsOf('shifts'))[0]).toMatchObject({ who: '王伟', emp: 'E003' })
  })
})
