/** What people with different levels and roles may do, tried on the real endpoints. */
import { expect, test } from 'vitest'
import { editOf } from '../../../api/edits'
import type { Permission } from '../../../api/modules'
import type { Employee } from '../../../api/org/people'
import { ROLE_TEMPLATES } from '../../../api/org/role-templates'
import type { ServerRole } from '../../../api/shell/session'
import { dayText } from '../../../api/times'
import { FLOWS } from '../../approval/forms/lists'
import { addCustomer } from '../../sales/customers/parties'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { addEmployee } from '../employees'

/**
 * Everybody below is tried on this one app. Their changes stay apart because each gets a company
 * number of their own.
 */
const app = await shareTestApp()

/**
 * A name that no template bears throws while PEOPLE is being built, so a renamed template can't
 * leave somebody quietly tested with the wrong rights.
 */
const roleNamed = (name: string): Permission[] => ROLE_TEMPLATES.find(({ n }) => n === name)!.p

/** Each works in 生产部. A level without a role of the company's own has that level's package. */
const PEOPLE: Record<string, { role: ServerRole; perms?: Permission[]; seesPrices?: true }> = {
  foreman: { role: 'manager' },
  bookkeeper: { role: 'manager', perms: roleNamed('会计'), seesPrices: true },
  planner: { role: 'manager', perms: roleNamed('生产计划员') },
  personnel: { role: 'admin', perms: roleNamed('人事专员') },
  rooms: { role: 'admin', perms: roleNamed('会议室管理员') },
  administrator: { role: 'admin' },
}

interface Place {
  /** Whether the person's request is carried out. */
  may(key: string, body?: object): Promise<boolean>
  /**
   * Takes the `list` out of the answer. Unlike `may`, it lets a refused request throw, which fails
   * the test instead of counting as "no".
   */
  rows(key: string): Promise<unknown[]>
  /**
   * For preparations. A request made here is the tested person's only where it names 'manager'.
   */
  company: Awaited<ReturnType<typeof openCompany>>
  customer: string
  /** The ids of 生产部 and 财务部. */
  depts: number[]
}
/**
 * Employee numbers, tied below to the accounts 2, 3 and 4. Account 2 is the one whose level and
 * role change from person to person.
 */
const [SELF, WORKER, CHIEF] = ['E902', 'E903', 'E904']

/**
 * Each duty is tried by everybody, and whoever isn't named after the function must fail at it. The
 * duties run in this order in one company, so what one changes is there for the next: an
 * administrator who has taken the post 财务经理 still holds it in the duties that follow.
 */
const DUTIES: Record<string, [does: (place: Place) => Promise<boolean>, ...people: string[]]> = {
  'opens any customer': [
    async ({ company, customer }) =>
      'party' in (await company.get(`/archive/detail?id=${customer}`, 'manager')),
    'foreman',
    'bookkeeper',
    'administrator',
  ],
  'reads all contracts': [
    async ({ rows }) => (await rows('GET /contract/list')).length > 0,
    'foreman',
    'bookkeeper',
    'administrator',
  ],
  'puts somebody in charge of a customer': [
    ({ may, customer }) =>
      may('POST /archive/assign', {
        id: customer,
        was: { team: { owner: 0, collabs: [] } },
        now: { team: { owner: 3, collabs: [] } },
      }),
    'foreman',
    'bookkeeper',
    'administrator',
  ],
  'sees purchase prices': [
    ({ may }) => may('GET /lists/window?list=priceBook'),
    'bookkeeper',
    'administrator',
  ],
  'keeps the books': [
    ({ may }) =>
      may('POST /fin/opening/import', { text: '1001,库存现金,100,0\n4001,实收资本,0,100', replace: true }),
    'bookkeeper',
    'administrator',
  ],
  'reads how everybody’s pay was changed': [
    ({ may }) => may('GET /lists/window?list=payLog&of=E903'),
    'personnel',
    'administrator',
  ],
  hires: [
    ({ may }) => may('POST /hr/emp/save', { no: 'E950', name: '新员工', dept: '生产部', pos: '' }),
    'personnel',
    'administrator',
  ],
  'decides about a claim': [
    async ({ company, may }) => {
      // Budget and claim are entered without naming 'manager', so only the decision is the tested
      // person's. The claim of 90 stays far below the 9000.
      await company.post('/expense/budget/add', { dept: '生产部', item: '办公费用', amt: 9000 })
      const { no } = await company.post('/expense/claim', {
        dept: '生产部',
        item: '办公费用',
        amt: 90,
        memo: '',
      })
      return may('POST /expense/claim/decide', { no, act: 'pass' })
    },
    'foreman',
    'bookkeeper',
    'administrator',
  ],
  'invites a worker': [invites('staff', '生产部'), 'foreman', 'personnel', 'administrator'],
  'invites a 中层 to 财务部': [invites('manager', '财务部'), 'administrator'],
  'invites their second phone to a post that decides': [
    invites('staff', '生产部', '财务经理'),
    'administrator',
  ],
  // The record waits for its account, and its pay would be read there.
  'invites it under the name of another department’s colleague': [
    async (place) => {
      // Written straight into the records without a `userId`, so it waits for an account. It bears
      // the same name as the guest in `invites`, which is how the two are matched.
      await place.company.inside(({ sql, session: { company } }) =>
        addEmployee(sql, company, { no: 'E905', name: '小满', dept: '财务部', pos: '出纳' }),
      )
      // The same invitation as in 'invites a worker', where the foreman succeeds. That he fails
      // here is due to the waiting record alone, whose place is in 财务部.
      return invites('staff', '生产部')(place)
    },
    'personnel',
    'administrator',
  ],
  'reads the accounts': [({ may }) => may('GET /account/list'), 'administrator'],
  'redraws a flow': [
    ({ may }) => may('POST /approval/flow/save', { type: '请假', was: { limit: 24 }, now: { limit: 12 } }),
    'administrator',
  ],
  'heads 财务部': [
    ({ may, depts }) => may('POST /dept/save', { id: depts[1], was: { heads: [] }, now: { heads: [SELF] } }),
    'administrator',
  ],
  'makes a friend the head': [edits(WORKER, { isHead: true }), 'administrator'],
  'takes a post that decides': [edits(SELF, { pos: '财务经理' }), 'administrator'],
  'gives a friend that post': [edits(WORKER, { pos: '财务经理' }), 'administrator'],
  'enters a friend at that post': [
    ({ may }) =>
      may('POST /hr/emp/add', {
        no: 'E951',
        name: '小满',
        ph: '13900000498',
        dept: '财务部',
        pos: '财务经理',
        join: dayText(),
        cst: '试用',
        emg: '',
      }),
    'administrator',
  ],
  'gives their own post its name': [
    async ({ company, may, depts }) => {
      // Renaming refuses a post that isn't on the department's list, so 主管 is put there first. The
      // tested person starts out with that post in 生产部, and a rename changes its holders' records
      // too.
      await company.post('/dept/post', { dept: depts[0], name: '主管' })
      return may('POST /dept/post', { dept: depts[0], old: '主管', name: '财务经理' })
    },
    'administrator',
  ],
  'lets a friend who had that post come back': [
    async ({ company, may }) => {
      // Entered as having left, with a post that decides. Coming back would give that post to
      // somebody who works again.
      const former = { no: 'E906', name: '老何', dept: '生产部', pos: '财务经理', st: '离职' as const }
      await company.inside(({ sql, session }) => addEmployee(sql, session.company, former))
      return may('POST /hr/emp/state', { no: 'E906', st: '在职', account: false })
    },
    'administrator',
  ],
  'gives a worker another post': [edits(WORKER, { pos: '机长' }), 'foreman', 'personnel', 'administrator'],
  'moves a worker to 财务部': [
    (place) => edits(WORKER, { deptId: place.depts[1]! })(place),
    'personnel',
    'administrator',
  ],
  'passes a leave that nobody was drawn for': [passesLeave, 'foreman', 'personnel', 'administrator'],
  'passes a leave that waits for its drawn approver': [
    async (place) => {
      // Has to come after the duty without a drawn approver, because the changed flow stays for
      // the rest of this person's run.
      await place.company.inside(async (change) => {
        const flow = (await FLOWS.all(change)).find(({ type }) => type === '请假')!
        const [first, ...others] = flow.nodes
        const drawn = { ...first!, users: [{ id: 4, name: '高翔' }], standIns: undefined }
        await FLOWS.put(change, { ...flow, nodes: [drawn, ...others] })
      })
      return passesLeave(place)
    },
  ],
  'lets a 管理层 go': [
    ({ may }) => may('POST /hr/emp/state', { no: CHIEF, st: '离职', account: false }),
    'personnel',
    'administrator',
  ],
}

function invites(role: ServerRole, deptName: string, pos = '') {
  const guest = { name: '小满', phone: '13900000499', deptName, pos, role }
  return ({ may }: Place) => may('POST /company/invite/direct', guest)
}

/**
 * Reads the record afresh at each call, since earlier duties may have changed it and the edit says
 * what stood there before. It is read without naming 'manager', so only the saving is put to the
 * test.
 */
function edits(no: string, now: Partial<Employee>) {
  return async ({ company, may }: Place) => {
    const record = (await company.get('/hr/emps')).find((each: Employee) => each.no === no)
    return may('POST /hr/emp/save', { no, ...editOf(record, { ...record, ...now }) })
  }
}

/**
 * Counts on through all people, so no two leaves fall on the same day: two for each of six people,
 * from tomorrow to the twelfth day ahead.
 */
let leaves = 0
async function passesLeave({ company, may }: Place) {
  const day = dayText(++leaves)
  const leave = { type: '事假', from: day, to: day, reason: '' }
  // Handed in by 'staff' and decided by 'manager', so nobody decides about a leave of their own.
  const { no } = await company.post('/hr/leave/submit', leave, 'staff')
  return may('POST /hr/leave/decide', { no, ok: true })
}

test.each(Object.entries(PEOPLE))('%s', async (person, { role, perms, seesPrices }) => {
  // From 480 for the foreman to 485 for the administrator.
  const at = 480 + Object.keys(PEOPLE).indexOf(person)
  const did: string[] = []
  const company = await openCompany(app, at)
  const { inside, post } = company
  await post('/dept/save', { name: '生产部' })
  // Saving answers with the whole chart, so the second answer holds both ids. The duties take
  // `depts[0]` for 生产部 and `depts[1]` for 财务部.
  const depts = (await post('/dept/save', { name: '财务部' })).map(({ id }: { id: number }) => id)
  const customer = await inside(async (change) => {
    const { sql } = change
    await sql`insert into members (company, user_id, name, role, owner, dept, pos)
      values (${at}, 4, '高翔', 'admin', 0, '', '')`
    const staff = [
      { no: SELF, name: '本人', pos: '主管', userId: 2 },
      { no: WORKER, name: '李小满', pos: '操作工', userId: 3 },
      { no: CHIEF, name: '高翔', pos: '总监', userId: 4 },
    ]
    for (const each of staff) await addEmployee(sql, at, { ...each, dept: '生产部' })
    if (perms)
      await sql`insert into roles (company, id, name, note, perms) values (${at}, 77, '岗位', '', ${JSON.stringify(perms)})`
    // Without `perms` the role is null and the level's own package counts. Only the bookkeeper
    // gets `see_price`; the administrator is expected to see purchase prices without it.
    await sql`update members set role = ${role}, role_id = ${perms ? 77 : null}, see_price = ${Boolean(seesPrices)}
      where company = ${at} and user_id = 2`
    // Borrows the first flow as a pattern for one that asks whoever holds 财务经理. The duties about
    // "a post that decides" rest on this flow.
    const [flow] = await FLOWS.all(change)
    const asking = { ...flow!.nodes[0]!, atype: 'role' as const, posts: ['财务经理'], users: [] }
    await FLOWS.put(change, { ...flow!, id: 'payout', type: '打款', nodes: [asking] })
    return (await addCustomer(change, { name: '远帆贸易' })).id
  })
  // 'reads all contracts' counts rows, so without a contract it would fail for everybody.
  await post('/contract/add', {
    party: customer,
    no: 'HT-1',
    name: '年度合同',
    amount: 1000,
    from: dayText(),
    to: dayText(300),
    sign: '',
    term: '',
  })

  // Splits 'GET /contract/list' at its space. A GET drops the body, and everything goes out as
  // 'manager', which is account 2.
  const send = (key: string, body?: object) => {
    const [method, path] = key.split(' ')
    return method === 'GET' ? company.get(path!, 'manager') : post(path!, body, 'manager')
  }
  const place: Place = {
    company,
    customer,
    depts,
    rows: async (key) => (await send(key)).list,
    may: async (key, body) => {
      try {
        // The `await` must stay inside the `try`, or a refusal would escape the `catch`.
        return (await send(key, body)) !== undefined
      } catch {
        // Any failure counts as a refusal, a malformed body too. It is the people who succeed at a
        // duty that show its request to be well formed.
        return false
      }
    },
  }
  // One after the other, never in parallel, because the duties build on each other's changes.
  for (const [duty, [does]] of Object.entries(DUTIES)) if (await does(place)) did.push(duty)
  const meant = Object.entries(DUTIES).flatMap(([duty, [, ...people]]) =>
    people.includes(person) ? duty : [],
  )
  // Both lists follow the order of DUTIES, so a difference names the duties that were wrongly
  // allowed or wrongly refused.
  expect(did).toEqual(meant)
})
