/*
 * Drives the provider centre end to end through its HTTP routes, from an application to the leads,
 * the pools and the registration of companies. The tests share one app and its database, so they
 * build on each other in order: the provider 南区 of the first test signs in again in a later one,
 * and the last test needs the pools as the flow of days left them. Helpers wrap a token into a
 * sender whose answer is either the data or the text of a refusal, which lets a test check both
 * alike. Time passes by moving the clock, with the expiry of sessions pushed out in the database
 * where the leap is long.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { editOf } from '../../../api/edits'
import { DAY } from '../../../api/times'
import { nameOperator } from '../../commerce/operator'
import { COMPANY, OTHER_COMPANY, PHONES, shareTestApp } from '../../testing/app'
import { samples } from '../access-samples'
import { leadsFlow } from './lead-records'

const app = await shareTestApp()
// Has to come before the first provider: `POST /agent/apply` refuses everybody while `hasOperator`
// finds none.
await nameOperator(app.database, COMPANY)
// The clock is put back after each test, or the days that one skips would age the leads and
// sessions of the next.
afterEach(() => void vi.useRealTimers())

const license_img = 'data:image/jpeg;base64,AAAA'
/**
 * An edit that carries nothing. `POST /agent/lead/update` handles the stage first and then
 * returns, so this body tests a deal by itself.
 */
const untouched = { was: {}, now: {} }
const blank = (names: string) => Object.fromEntries(names.split(' ').map((name) => [name, '']))
/**
 * The licence number, its photo and the owner's name are filled because an application is refused
 * without them; the rest may be blank.
 */
const details = {
  ...blank('owner_phone addr scale emp_count biz_years experience website'),
  license_no: '91500',
  license_img,
  owner_name: '何远',
}

/** Sends as the holder of a token, and answers the data or the refusal's text. */
const as =
  (token: string) =>
  async (key: string, body?: object): Promise<any> => {
    // A refusal doesn't throw but comes back as a string, so a step whose answer nobody checks may
    // fail unnoticed until a later expectation.
    const reply = await app.call(key, { token, body })
    return reply.ok ? reply.data : reply.msg
  }
const [nobody, operator] = [as(''), as(app.admin)]

const apply = (name: string, phone: string) =>
  nobody('POST /agent/apply', {
    ...details,
    ...blank('contact city region remark'),
    name,
    phone,
    level: 'city',
    province: '重庆',
  })

async function decide(name: string, verdict: object = { pass: true }) {
  // The case is read anew for each decision because its version goes back with the verdict, and
  // one that was decided meanwhile is refused.
  const { kind, id, version } = (await operator('GET /operator/cases')).cases.find(
    (each: any) => each.name === name,
  )
  return operator('POST /operator/decide', { kind, id, version, ...verdict })
}

const signIn = async (login: object) => as((await nobody('POST /agent/login', login)).token)

/**
 * Passes the application until a decision answers something. That takes five passes, four stages
 * and then the contract, and the fifth answers the login with which the new provider signs in.
 */
async function newProvider(name: string, phone: string) {
  await apply(name, phone)
  let opened
  while (!opened) opened = await decide(name)
  return signIn(opened)
}

type Seller = ReturnType<typeof as>
/**
 * The private lists are both scope `mine` and differ only by `pool`: `staff` asks for the leads
 * that lie with staff, `agent` for the provider's own. Other names are pools.
 */
const list = async (seller: Seller, where: string): Promise<any[]> =>
  (
    await seller(
      `GET /agent/leads?scope=${['agent', 'staff'].includes(where) ? 'mine' : 'pool'}&pool=${where}`,
    )
  ).list
const add = (seller: Seller, name: string, details = {}) =>
  seller('POST /agent/lead/add', {
    ...blank('contact phone province city district street region remark'),
    ...details,
    name,
  })
/**
 * Adding answers only the days of protection, so the id is looked up by name. A staff account has
 * to pass `staff`, since its `agent` list is empty.
 */
async function added(seller: Seller, name: string, where = 'agent'): Promise<number> {
  await add(seller, name)
  return (await list(seller, where)).find((lead) => lead.name === name).id
}
/**
 * `pool_type` is empty for a lead in a private list, and then the name of a staff member tells the
 * two lists apart.
 */
async function placeOf(seller: Seller, id: number) {
  const { lead } = await seller(`GET /agent/lead/detail?id=${id}`)
  return lead.pool_type || (lead.staff_name ? 'staff' : 'agent')
}

const east = await newProvider('东区', '13600000001')
const west = await newProvider('西区', '13600000002')
/**
 * The empty password lets the server make one up, and the answer serves as the login.
 */
const hire = (phone: string) =>
  east('POST /agent/staff/add', { name: '小周', phone, password: '', region: '' })

test('an application passes every stage, and opens the centre only to the proven holder of its phone', async () => {
  const applicant = as(await app.signIn('manager', OTHER_COMPANY))
  await apply('南区', PHONES.manager)
  expect(await apply('南区二', PHONES.manager)).toContain('已提交过申请')
  expect(await decide('南区', { pass: false })).toBe('请填写驳回原因')
  await decide('南区', { pass: false, remark: '执照不清' })
  expect(await applicant('GET /agent/whoami')).toEqual({ agent: false })

  // The phone is unique among applications, so this passes only if the rejection has freed it.
  await apply('南区', PHONES.manager)
  // Kept with the version of the first stage, to be sent again once the case has moved on.
  const [first] = (await operator('GET /operator/cases')).cases
  // Counts the operator's unread notices about applications. It has to stay at one from stage to
  // stage, not grow with each, and fall to none once the centre is open.
  const asked = async () =>
    (await operator('GET /notice/list')).list.filter((each: any) => each.kind === '平台审核' && !each.is_read)
      .length
  for (const stage of ['bd', 'city', 'region', 'ceo']) {
    expect(await applicant('GET /agent/whoami')).toEqual({ agent: false, pending: true, stage })
    expect(await asked()).toBe(1)
    await decide('南区')
  }
  expect(await operator('POST /operator/decide', { ...first, pass: true })).toContain('已被处理')
  expect(await applicant('GET /agent/whoami')).toMatchObject({ pending: 'sign', depositAmount: 10_000 })
  await decide('南区')
  expect(await asked()).toBe(0)
  const centre = as((await applicant('GET /agent/whoami')).token)
  expect((await centre('GET /agent/my')).agent.name).toBe('南区')
  expect(await as(app.staff)('GET /agent/whoami')).toEqual({ agent: false })
  const giveOwnPassword = (own: number) =>
    app.database.change(
      ({ sql }) => sql`update users set own_password = ${own} where phone = ${PHONES.manager}`,
    )
  // An administrator who resets a colleague's password can sign in as that colleague.
  await giveOwnPassword(0)
  expect(await applicant('GET /agent/whoami')).toEqual({ agent: false })
  await giveOwnPassword(1)
  // The account counts as proven again by now, so only the end of the session that the token was
  // lent from can make it expire.
  await applicant('POST /auth/logout')
  expect(await centre('GET /agent/my')).toContain('过期')

  // An administrator can give a colleague's account any number.
  await app.database.change(
    ({ sql }) => sql`update users set phone = '13600000001', own_password = 0 where phone = ${PHONES.staff}`,
  )
  expect(await as(app.staff)('GET /agent/whoami')).toEqual({ agent: false })
})

test('no request of the centre answers without its token', async () => {
  // One body with the fields of all the routes, so that none is refused for its form before the
  // token is looked at.
  const body = {
    ...untouched,
    ...details,
    ...blank('contact province city district street region remark way nextPlan'),
  }
  Object.assign(body, {
    id: 1,
    leadId: 1,
    staffId: 0,
    name: '甲',
    phone: '13600000009',
    password: 'abcdef',
    content: '好',
  })
  // The three routes left out are meant to answer without a token. The admin's token is valid
  // elsewhere, which shows that a company's session doesn't open the centre either.
  for (const key of samples.open!.filter((key) => !/apply|login|program/.test(key)))
    for (const token of ['', app.admin, 'lent.abc']) expect(await as(token)(key, body), key).toContain('过期')
})

test('a lead is its holder’s alone; released, it goes to one of two who claim it at once', async () => {
  // The space matters: names are compared folded, so 晨光印务 below meets the same lead.
  const id = await added(east, '晨光 印务')
  await east('POST /agent/visit/add', { leadId: id, way: '电话', content: '底价八折', nextPlan: '' })
  expect(await add(west, '晨光印务')).toContain('其他服务商')
  // The second stranger works for the very provider that holds the lead. It lies with the provider
  // itself (staff 0), and staff reach only what is assigned to them.
  for (const stranger of [west, await signIn(await hire('13600000011'))]) {
    expect([
      ...(await list(stranger, 'agent')),
      ...(await list(stranger, 'staff')),
      ...(await stranger('GET /agent/visits')),
    ]).toEqual([])
    for (const key of [
      `GET /agent/lead/detail?id=${id}`,
      'POST /agent/lead/release',
      'POST /agent/lead/update',
      'POST /agent/visit/add',
    ])
      expect(
        await stranger(key, {
          id,
          stage: 'deal',
          ...untouched,
          leadId: id,
          way: '',
          content: '好',
          nextPlan: '',
        }),
      ).toContain('不在你的名下')
  }

  await east('POST /agent/lead/release', { id })
  // In a pool the lead is visible to all, but what was noted on it stays with the provider that
  // wrote it.
  expect((await west(`GET /agent/lead/detail?id=${id}`)).visits).toEqual([])
  // The loser has to find the provider already set by the winner. The winner has the ten claims of
  // a first quarter and has used one.
  const claims = await Promise.all([east, west].map((each) => each('POST /agent/lead/claim', { id })))
  expect(claims).toEqual(expect.arrayContaining(['该客户已被领取', { protectDays: 180, quota: 10, used: 1 }]))
})

test('the stored answer to a repeated request goes only to the token that sent it', async () => {
  const { token } = await nobody(
    'POST /agent/login',
    await operator('POST /operator/provider/password', {
      id: (await operator('GET /operator/cases')).providers.find(({ name }: any) => name === '南区').id,
    }),
  )
  const payload = { name: '小吴', phone: '13600000021', password: '', region: '' }
  async function send(token: string) {
    const headers = { authorization: `Bearer ${token}`, 'idempotency-key': 'k'.repeat(24) }
    return (
      await app.fastify.inject({ method: 'POST', url: '/api/agent/staff/add', headers, payload })
    ).json()
  }
  const first = await send(token)
  expect(first.data.password).toBeTruthy()
  // Equal down to the generated password, which a second run couldn't repeat. That is also why a
  // stranger with the same key mustn't get the stored answer.
  expect(await send(token)).toEqual(first)
  expect((await send('stranger')).msg).toContain('过期')
})

test('a pool lists what entered it last first, and entering a pool lead’s name claims it', async () => {
  const middle = await newProvider('中区', '13600000004')
  const ids = [await added(west, '老客户'), await added(west, '新客户')]
  await west('POST /agent/lead/update', { id: ids[0], was: {}, now: { contact: '王总', phone: '1' } })
  // Released in reverse, so that the first id enters the pool last and is listed first.
  for (const id of ids.toReversed()) {
    // The pool is ordered by `flows_at`, which derives from the time of release; two releases in
    // the same millisecond would have no order.
    vi.setSystemTime(Date.now() + 1000)
    await west('POST /agent/lead/release', { id })
  }
  expect((await list(middle, 'city')).map(({ id }) => id)).toEqual(ids)
  await add(middle, '老客户', { phone: '2' })
  await add(middle, '新客户')
  // The private list runs from the newest id down, so 老客户 is second. The typed phone replaces the
  // old one, while the contact that was left blank keeps 王总.
  expect((await list(middle, 'agent'))[1]).toMatchObject({ id: ids[0], contact: '王总', phone: '2' })
  expect(await middle('GET /agent/quota')).toMatchObject({ used: 2 })
})

test('a month’s claims end at the quota of the grade, which a new provider has for one quarter', async () => {
  const north = await newProvider('北区', '13600000003')
  const id = await added(north, '反复领取')
  let claim
  // Entering the lead counted as `new` and not as a claim, so ten rounds succeed and the eleventh
  // meets the quota.
  for (let times = 0; times < 11; times++) {
    await north('POST /agent/lead/release', { id })
    claim = await north('POST /agent/lead/claim', { id })
  }
  expect(claim).toContain('已用完（10/10）')
  await app.database.change(
    ({ sql }) => sql`update provider_sessions set expires_at = expires_at + ${200 * DAY}`,
  )
  // No quarter has 100 days, so this lands in a later one: the grade given to newcomers is gone,
  // and with no deals the quota falls from 10 to 5. The month is new too, hence none used.
  vi.setSystemTime(Date.now() + 100 * DAY)
  expect(await north('GET /agent/quota')).toMatchObject({ quota: 5, used: 0, levelName: '未评级' })
})

test('a disabled account is out at once, and a deleted one leaves its leads to the provider', async () => {
  const login = await hire('13600000012')
  const staff = await signIn(login)
  const lead = await added(staff, '员工的客户', 'staff')
  const { id, lead_cnt } = (await east('GET /agent/staff/list')).at(-1)
  expect(lead_cnt).toBe(1)
  expect(await staff('POST /agent/lead/assign', { id: lead, staffId: 0 })).toContain('仅服务商本人')
  expect(await west('POST /agent/staff/del', { id })).toBe('员工不存在')
  // West owns this lead, so it is the staff member of another provider that is refused.
  expect(await west('POST /agent/lead/assign', { id: await added(west, '西区客户'), staffId: id })).toContain(
    '员工不存在',
  )
  await east('POST /agent/staff/update', { id, status: 0 })
  expect(await staff('GET /agent/my')).toContain('过期')
  expect(await nobody('POST /agent/login', login)).toContain('已停用')
  await east('POST /agent/staff/del', { id })
  expect(await placeOf(east, lead)).toBe('agent')
})

test('a provider’s password that is reset while it is being compared opens no session', async () => {
  const login = await hire('13600000016')
  const { change } = app.database
  // Replaces the password right after the login's first change, when `passwordHolder` has already
  // read the old one. The comparison then succeeds against the old row, and it is `unchanged` that
  // finds no account with that password.
  const spy = vi.spyOn(app.database, 'change').mockImplementationOnce(async (work, turn) => {
    const counted = await change(work, turn)
    await change(
      ({ sql }) => sql`update provider_accounts set password = 'new' where account = '13600000016'`,
    )
    return counted
  })
  expect(await nobody('POST /agent/login', login)).toBe('账号或密码错误')
  spy.mockRestore()
})

test('after too many wrong passwords, a code by SMS opens the centre, and the password on a device that it knows', async () => {
  const printed = vi.spyOn(console, 'log').mockReturnValue()
  const login = { ...(await hire('13600000015')), device_id: 'own' }
  const enter = (body: object) => nobody('POST /agent/login', body)
  expect(await enter(login)).toHaveProperty('token')
  // Stands in for a long run of wrong guesses. The device `own` was remembered by the login above
  // and still gets in, a new one doesn't.
  await app.database.change(
    ({ sql }) => sql`update attempts set count = 100 where name like 'provider login of %'`,
  )
  expect(await enter({ ...login, device_id: 'new' })).toContain('请改用短信验证码登录')
  expect(await enter(login)).toHaveProperty('token')
  await app.database.change(({ sql }) => sql`delete from attempts`)

  const codeFor = async (phone: string) => {
    await nobody('POST /auth/sendcode', { phone })
    return { phone, code: /验证码 (\d{6})/.exec(String(printed.mock.lastCall))![1] }
  }
  const proof = await codeFor('13600000015')
  // A code proves only the phone that it was sent to. The failed try doesn't use it up, as the
  // next line signs in with it.
  expect(await enter({ ...proof, phone: '13600000001' })).toContain('验证码错误')
  expect((await as((await enter(proof)).token)('GET /agent/my')).agent).toMatchObject({ level: 'staff' })
  const provider = as((await enter(await codeFor('13600000001'))).token)
  expect((await provider('GET /agent/my')).agent).toMatchObject({ name: '东区' })
  expect(await enter(await codeFor('13600000099'))).toContain('没有服务商账号')
})

test('an edit changes only what it carries', async () => {
  const id = await added(west, '改资料')
  // The last two aren't fields that an edit may set. They have to be dropped, so the editor's name
  // below is still that of west.
  const now = { contact: '王总', last_edit_name: '冒名', owner_agent_id: 0 }
  await west('POST /agent/lead/update', { id, was: {}, now })
  await west('POST /agent/lead/update', { id, was: {}, now: { phone: '2' } })
  await west('POST /agent/lead/update', { id, stage: 'deal', ...untouched })
  const { lead } = await west(`GET /agent/lead/detail?id=${id}`)
  expect(lead).toMatchObject({
    name: '改资料',
    contact: '王总',
    phone: '2',
    stage: 'deal',
    last_edit_name: '西区',
    left_days: null,
  })
  expect(await west('POST /agent/lead/release', { id })).toContain('不可释放')
  // The provider's name isn't changed by its profile, so 改名 has no effect, and the photo, which is
  // the same in both states, has to survive the save.
  await west('POST /agent/profile/save', editOf<object>(details, { addr: '渝北', name: '改名' }))
  expect((await west('GET /agent/profile')).profile).toMatchObject({
    name: '西区',
    addr: '渝北',
    license_img,
  })
})

test('as the days pass, an idle lead flows through every pool, a visited one stays longer, and a deal for ever', async () => {
  const staff = await signIn(await hire('13600000013'))
  const ids = [await added(staff, '闲置', 'staff'), await added(east, '常访'), await added(east, '成交')]
  await east('POST /agent/lead/update', { id: ids[2], stage: 'deal', ...untouched })
  await app.database.change(
    ({ sql }) => sql`update provider_sessions set expires_at = expires_at + ${900 * DAY}`,
  )
  const start = Date.now()
  // Each row holds a day and where the idle, the visited and the closed lead then lie. Ninety idle
  // days move a lead one step on, but protection ends after 180 days, visits or not, so both open
  // leads are in the city pool on day 181.
  for (const [days, ...places] of [
    [89, 'staff', 'agent', 'agent'],
    [91, 'agent', 'agent', 'agent'],
    [170, 'agent', 'agent', 'agent'],
    [181, 'city', 'city', 'agent'],
    [271, 'province', 'province', 'agent'],
    [800, 'area', 'area', 'agent'],
  ] as const) {
    vi.setSystemTime(start + days * DAY)
    await app.database.change((change) => leadsFlow.run(change, Date.now(), app.database))
    expect(await Promise.all(ids.map((id) => placeOf(east, id))), `day ${days}`).toEqual(places)
    // Back in the provider's own list, the idle lead has its days anew, until its protection ends.
    const { lead } = await east(`GET /agent/lead/detail?id=${ids[0]}`)
    // For the idle lead, due on day 90: one day is left on day 89. Moving on adds 90 to the day it
    // was due, not to the day of the round, so on day 91 it is due on day 180, with 89 left. The
    // regional pool is the last, hence null.
    expect(lead.flow_days, `day ${days}`).toBe({ 89: 1, 91: 89, 170: 10, 181: 89, 271: 89, 800: null }[days])
    // Visits up to day 170 put off the idle date to day 260, beyond the end of protection. From
    // day 181 on the lead is no longer east's, and the refusal is ignored.
    await east('POST /agent/visit/add', { leadId: ids[1], way: '', content: '再谈', nextPlan: '' })
  }
})

test('a company that registers with a code is the provider’s customer; without one it enters the pool', async () => {
  const printed = vi.spyOn(console, 'log').mockReturnValue()
  async function register(companyName: string, phone: string, agentCode: string) {
    await nobody('POST /auth/sendcode', { phone })
    const code = /验证码 (\d{6})/.exec(String(printed.mock.lastCall))![1]
    const application = {
      ...blank('industry scale city'),
      province: '浙江',
      name: '沈海棠',
      password: 'abc12345',
    }
    return nobody('POST /company/register', { ...application, companyName, phone, code, agentCode })
  }
  const { code } = await hire('13600000014')
  const customer = await register('海棠厂', '13700000001', code)
  expect(customer).toMatchObject({ inPool: false, agentName: '东区' })
  // The array has to match in length too: the staff leads of earlier tests have by now gone to the
  // provider or on to the pools.
  expect(await list(east, 'staff')).toMatchObject([{ name: '海棠厂', stage: 'deal', staff_name: '小周' }])
  expect(await register('无码厂', '13700000002', '')).toMatchObject({ inPool: true })
  // West's earlier releases have all flowed past the city pool in the test before, which leaves
  // this company alone in it.
  expect(await list(west, 'city')).toMatchObject([{ name: '无码厂' }])

  // The list of companies marks a provider, and not a provider's customer.
  const mark = async () => (await as(customer.token)('GET /auth/mycompanies'))[0].agentId
  expect(await mark()).toBe(0)
  await newProvider('海棠渠道', '13700000001')
  expect(await mark()).toBeGreaterThan(0)
})
