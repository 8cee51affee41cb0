/**
 * Whatever waits for somebody, and whatever they are told of, opens the very record: framed in its list, or on a page of
 * its own. Each recommended role is held by one person, and everybody opens what is new to them at once.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { NOTICE_KINDS } from '../../api/messaging/notice-kinds'
import type { ServerNotice } from '../../api/messaging/notices'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { dayText, MINUTE, timeText } from '../../api/times'
import { TODO_ORDER } from '../../api/workbench/todos'
import { OWNER, SALES } from '../../server/testing/factory'
import { furtherNews } from '../../server/testing/further-news'
import { blank, handOvers, PHOTO } from '../../server/testing/hand-overs'
import { jpeg, standIn, Status } from '../../server/testing/peers'
import { unseen } from '../../server/testing/unseen'
import { openHouse, openTab, PASSWORD, press } from '../browser'
import { codeFor, newCompany, person } from '../company'

/**
 * The operator's test writes PLATFORM_COMPANY into this object between stopping and starting the
 * house, so it is a shared, mutable object and not a literal in the call.
 */
const settings: NodeJS.ProcessEnv = { DEVICE_NETWORKS: '127.0.0.1' }
const house = await openHouse({ settings })
const owner = await newCompany(house, OWNER)
/**
 * The keys are the names by which the tests act through `by`, and also the list of those who look
 * for news after each step. The map is filled while the file loads, before the first test runs.
 */
const people = new Map<string, Awaited<ReturnType<typeof owner.hire>>>([[OWNER, owner]])

for (const role of [...ROLE_TEMPLATES, { n: '业务员', p: SALES, leads: false, prices: true }]) {
  const colleague = await owner.hire(role.n, role.leads ? '中层' : '员工')
  await owner.send('POST /perm/role/save', { name: role.n, note: '', perms: role.p })
  // The answer to the save is not used: the role is found again by its name. Two roles of one name
  // would both lead to the first, and `people` would keep only the later colleague.
  const { id } = (await owner.send('GET /perm/roles')).find(({ name }) => name === role.n)!
  await owner.send('POST /perm/assign', { uid: colleague.id, roleId: id })
  if (role.prices) await owner.send('POST /stock/perm/set', { user_id: colleague.id, see_price: 1 })
  people.set(role.n, colleague)
}
// Stays without an assigned role, unlike the colleagues above.
people.set('操作工', await owner.hire('操作工', '员工'))

/** These show one record. */
const PAGES = [
  // Whoever was turned down as a provider applies anew.
  'agApplyPage',
  'openEmp',
  'renderChat',
  'vAgent',
  'vAnnDetail',
  'vAssessDetail',
  'vCompanyVerify',
  'vContractDetail',
  'vCtrReviewDetail',
  'vDevCheck',
  'vDispatch',
  'vDocDetail',
  'vDocTrace',
  'vDocView',
  'vEntityDetail',
  'vEquipDetail',
  'vFieldConfirm',
  'vFinishIn',
  'vFixAssign',
  'vInspectDetail',
  'vLineDispatchDetail',
  'vLotDeal',
  'vMyPayslip',
  'vMyRoster',
  'vPerm',
  'vPoDetail',
  'vRealname',
  'vReturnDeal',
  'vTodoDetail',
  'vWoOps',
  'vWorklogView',
]

/** Not everybody who must know of it may see the inspection, or the paper of a transfer. The text tells them all of it. */
const ONLY_READ = ['质检 ⛔ 成品检验不合格', 'info 🔄 调岗已批准']

/**
 * These take a document of an older device, an older version that told of pay which had changed since, a socket that has gone, and a plan
 * for maintenance, which only the demonstration has.
 */
const ELSEWHERE = ['submit', '工资表', 'dev', 'upkeep']

/**
 * One page for each person, kept through all tests of the file.
 */
const pages = new Map<string, Page>()
/**
 * Holds to-do groups as `who：name` and notices as `who title`. It is never emptied, so what one
 * test has opened is not opened again in a later one.
 */
const known = new Set<string>()
/** The kinds of notices and to-dos that somebody has opened. */
const opened = new Set<string>()
/**
 * Misses are gathered here instead of thrown, so that one run names them all. Tests take them out
 * with `splice(0)`, which keeps one test's misses from failing the next.
 */
const missed: string[] = []

/**
 * Sends a request as the named person. Where `unseen` has something for this key and body, it goes
 * along as `seen`; otherwise the body goes as it is. Nobody's page is looked at here, in contrast
 * to `step`.
 */
function by(who: string, key: string, body?: object): Promise<any> {
  const seen = unseen(key, body)
  return people.get(who)!.send(key as never, (seen ? { ...body, seen } : body) as never)
}

/**
 * Acts, then lets everybody open their news before the answer is handed back. The next step
 * therefore cannot settle a to-do before somebody has opened it.
 */
async function step(_: number, who: string, key: string, body: object) {
  const answer = await by(who, key, body)
  await Promise.all([...people.keys()].map(openNews))
  return answer
}

/** Opens one to-do of each group, and one notice of each title, when they are first there. */
async function openNews(who: string) {
  // Both lists are read before anything is opened. What arrives during the clicks waits for the
  // next call.
  const [{ groups }, { list }] = await Promise.all([
    by(who, 'GET /todo/board?brief=1'),
    by(who, 'GET /notice/list'),
  ])
  for (const { name, type } of groups as { name: string; type: string }[]) {
    if (known.has(`${who}：${name}`)) continue
    // Marked before the clicks, so a to-do that leads nowhere is reported once and not after every
    // further step.
    known.add(`${who}：${name}`)
    opened.add(type)
    const page = await deviceOf(who)
    await openTab(page, '待办')
    const item = page.locator('.todos', { hasText: name }).locator('.row').first()
    // Read before the click, while the row is still on the screen. The record's numbers are taken
    // from this text.
    const about = await item.innerText()
    await item.getByRole('button', { name: '处理', exact: true }).click()
    await expectRecord(page, `${who}：${name}`, about, true)
  }
  for (const { kind, title, content, is_read } of list as ServerNotice[]) {
    // A notice that is already read is passed over without being marked, so a later unread one of
    // the same title is still opened. Those in ONLY_READ do not count as opened either: their
    // kinds need another title to satisfy the last test.
    if (is_read || known.has(`${who} ${title}`) || ONLY_READ.includes(`${kind} ${title}`)) continue
    known.add(`${who} ${title}`)
    opened.add(kind)
    const page = await deviceOf(who)
    await openTab(page, '消息')
    await press(page, '查看全部')
    await page.locator('.notice', { hasText: title }).getByRole('button').first().click()
    await expectRecord(page, `${who} ${title}`, content)
  }
}

/**
 * The page enters the map only once it has been opened, so calls for the same person must follow
 * one another. Side by side, callers ask for different people only.
 */
async function deviceOf(who: string) {
  const page = pages.get(who) ?? (await people.get(who)!.open('', { size: 'desktop', industry: 'general' }))
  pages.set(who, page)
  return page
}

/** The record is framed, or has a page that bears its number. What waits can be done there. */
async function expectRecord(page: Page, what: string, about: string, waits = false) {
  // A number is one to four capitals, a hyphen and a digit, with whatever word characters and
  // hyphens follow: `MO-2411-88` is found whole. A text without any gives an empty list, and then
  // the kind of page alone decides.
  const sought = { pages: PAGES, numbers: about.match(/[A-Z]{1,4}-\d[\w-]*/g) ?? [], waits }
  // Runs inside the browser page, so it sees nothing of this file but its argument. It is asked
  // again and again until it returns true or the time is up.
  const isThere = ({ pages, numbers, waits }: typeof sought) => {
    const page = document.querySelector<HTMLElement>('#content')!
    if (page.ariaBusy === 'true') return false
    const { opened = '' } = page.dataset
    // A meeting stands on a sheet over the others.
    const content = opened === 'vMeet' ? document.querySelector<HTMLElement>('dialog[open]') : page
    // The meeting's sheet is not open, so only a framed row can count.
    if (!content) return !!page.querySelector('.sought')
    // A sheet needs no entry in PAGES, since it was only chosen for a meeting.
    const isPage = content !== page || pages.includes(opened)
    // One of the numbers is enough, because a text may also mention other records.
    const names = isPage && (!numbers.length || numbers.some((no) => content.innerText.includes(no)))
    const record = content.querySelector('.sought') ?? (names ? content : undefined)
    // For a to-do, finding the record is not enough: it needs a button other than the way back, or
    // the screen needs a main button.
    return (
      record !== undefined &&
      (!waits || !!record.querySelector('button:not(.back)') || !!content.querySelector('.btn.main'))
    )
  }
  // Running out of time is noted together with the screen that was open instead, and the walk goes
  // on.
  await page.waitForFunction(isThere, sought).catch(async () => {
    missed.push(
      `${what} → ${await page.evaluate(() => document.querySelector<HTMLElement>('#content')!.dataset.opened)}`,
    )
  })
  // Closes a sheet that may still lie over the tabs, which the next item is reached by.
  await page.keyboard.press('Escape')
}

/**
 * Gives the first row of this warehouse that has anything left, or undefined if it is empty. Each
 * row comes as a pair, of which the second part is the record.
 */
async function stocked(wh: string) {
  const { stock } = await by(OWNER, 'GET /lists?stock=')
  return stock.rows
    .map(([, row]: [number, { wh: string; qty: number }]) => row)
    .find((row: any) => row.wh === wh && row.qty > 0)
}

const idOf = (who: string) => people.get(who)!.id

test.each(Object.entries(handOvers({ step, by, stocked, idOf })))('%s', async (_, chapter) => {
  await chapter()
  expect(missed.splice(0)).toEqual([])
})

const further = furtherNews({
  // `step` ignores its number, so any would do here.
  step: (who, key, body) => step(1, who, key, body),
  by,
  // Sends what comes from outside the application. With headers the body goes as JSON; without
  // them it goes as a form with a receipt, which a `receipt` in the body would replace.
  async outside(path, body, headers) {
    const form = new URLSearchParams({ receipt: 'r'.repeat(43), ...body })
    const sent = headers
      ? { headers: { ...headers, 'content-type': 'application/json' }, body: JSON.stringify(body) }
      : { body: form }
    // Redirects are not followed, so the status checked below is that of the first answer, and a
    // 303 passes as well as a 200.
    const reply = await fetch(new URL(path, house.address), { method: 'POST', redirect: 'manual', ...sent })
    expect(reply.status, path).toBeLessThan(400)
    await Promise.all([...people.keys()].map(openNews))
  },
  idOf,
})

test.each(Object.entries(further))('%s', async (_, scene) => {
  await scene()
  expect(missed.splice(0)).toEqual([])
})

test('a camera sees something move, and falls silent like the fire devices', async () => {
  const pictures = [jpeg(), jpeg(90)]
  // The counter rises before it is used, so the first request gets `pictures[1]`, the second
  // `pictures[0]`, and so on: two successive pictures always differ. Once `works` is false, each
  // request gets a 500.
  let [asked, works] = [0, true]
  const { port } = await standIn(() => (works ? pictures[++asked % 2] : new Status(500)))
  const access = {
    brand: 'hikvision',
    access_type: 'direct',
    ip: '127.0.0.1',
    port,
    username: '',
    password: '',
  }
  const place = { name: '东门', location: '', channel: 1, device_serial: '', ai_enabled: 1 }
  await by(OWNER, 'POST /park/cam/save', { ...access, ...place })
  let now = Date.now()
  /** Lets the time pass until somebody hears of it. */
  const comes = async (who: string, news: string) => {
    const heard = async () => {
      // Each look moves the clock on by two minutes, given to the minute. `now` is shared by all
      // three waits, so the time never runs backwards between them.
      house.setClock(timeText((now += 2 * MINUTE)).slice(0, 16))
      const [{ groups }, { list }] = await Promise.all([
        by(who, 'GET /todo/board?brief=1'),
        by(who, 'GET /notice/list'),
      ])
      // To-do groups carry a `type` and notices a `kind`, so one list serves both sorts of news.
      return [...groups, ...list].map(({ type, kind }) => type ?? kind)
    }
    // At one look every 6 seconds, 150 seconds allow about 25 looks, or some 50 minutes on the
    // house's clock.
    await expect.poll(heard, { interval: 6000, timeout: 150_000 }).toContain(news)
  }
  await comes(OWNER, 'camera')
  works = false
  await comes(OWNER, '摄像头')
  await comes('设备管理员', '消防设备')
  await Promise.all([...people.keys()].map(openNews))
  expect(missed.splice(0)).toEqual([])
})

test('each tile of somebody’s workbench opens a page that they may see', { timeout: 1_200_000 }, async () => {
  const locked: string[] = []
  const tryTiles = async (who: string) => {
    const page = await deviceOf(who)
    await openTab(page, '工作台')
    const tiles = page.locator('#content .tile:visible')
    await tiles.first().waitFor()
    // The locator finds its tiles anew at each use, so position `at` holds only because the loop
    // returns to the workbench after every tile.
    for (let at = 0; at < (await tiles.count()); at++) {
      const name = await tiles.nth(at).innerText()
      await tiles.nth(at).click()
      await page.waitForFunction(() => !document.querySelector('[aria-busy=true], #content .spinner'))
      // A lock in the empty screen is how a page tells that this person may not see it.
      if (await page.locator('#content .empty > span', { hasText: '🔒' }).count())
        locked.push(`${who} ${name}`)
      // Some are only a sheet.
      await page.keyboard.press('Escape')
      await openTab(page, '工作台')
      await tiles.first().waitFor()
    }
  }
  await Promise.all([...people.keys()].map(tryTiles))
  expect(locked).toEqual([])
})

test('the platform’s operator decides on what people and companies hand in', async () => {
  const { id: company } = (await by(OWNER, 'GET /me')).company
  // Its own company operates the platform from now on.
  await house.stop()
  // Set while the house is stopped, so that it starts with this company as the operator. The id
  // had to be asked for before.
  settings.PLATFORM_COMPANY = String(company)
  await house.start()
  const { phone } = (await by(OWNER, 'GET /me')).user
  await by('操作工', 'POST /me/realname', { name: '李小满', idno: '11010519491231002X' })
  await by(OWNER, 'POST /company/verify', { bizLicenseImg: PHOTO, authLetterImg: PHOTO })
  const provider = { name: '海棠服务', owner_name: OWNER, license_no: '91500', license_img: PHOTO, phone }
  const unsaid = blank(
    'owner_phone',
    'addr',
    'scale',
    'emp_count',
    'biz_years',
    'experience',
    'website',
    'contact',
  )
  const place = { ...blank('city', 'region', 'remark'), level: 'city', province: '浙江' }
  await person(house, '').send('POST /agent/apply', { ...unsaid, ...provider, ...place } as never)
  // The owner opens the cases while they still wait. The loop below refuses each of them, and the
  // refusals are then news to those who handed them in.
  await openNews(OWNER)
  for (const { kind, id, version } of (await by(OWNER, 'GET /operator/cases')).cases)
    await by(OWNER, 'POST /operator/decide', { kind, id, version, pass: false, remark: '看不清' })
  await Promise.all([OWNER, '操作工'].map(openNews))
  expect(missed.splice(0)).toEqual([])
})

test('somebody asks for an account, and the company gets another owner', async () => {
  const phone = '13900000010'
  const { id: company } = (await by(OWNER, 'GET /me')).company
  const asked = {
    company,
    u: 'newcomer',
    n: '新人',
    r: '员工' as const,
    ph: phone,
    dept: '',
    password: PASSWORD,
  }
  await person(house, '').send('POST /account/apply', { ...asked, code: await codeFor(house, phone) })
  await openNews(OWNER)
  // The keys of `people` do not change with this: OWNER still stands for the person who has handed
  // the company over.
  await by(OWNER, 'POST /perm/transfer', { uid: idOf('仓管员') })
  await openNews('仓管员')
  expect(missed.splice(0)).toEqual([])
})

test('the next day, a device is due for its point check, a customer for a call, a visitor has never left, and goods and a file are late', async () => {
  const [{ no }] = await by(OWNER, 'GET /hr/emps')
  await by(OWNER, 'POST /hr/emp/save', { no, was: { ce: '' }, now: { ce: dayText(20) } })
  const loan = { file: '劳动合同原件', use: '', out: dayText(), due: dayText(1) }
  await by(OWNER, 'POST /hr/archive/lend', { emp: no, ...loan })
  // The account's id has a prefix of two characters before the number: `C-001` gives 1.
  const customer_id = Number((await by(OWNER, 'GET /sales/accounts'))[0].id.slice(2))
  const call = { customer_id, type: 'call', content: '报价', next_date: dayText(1) }
  await by(OWNER, 'POST /crm/follow/save', call)
  // A single jump to the next morning makes everything dated `dayText(1)` above due at once.
  house.setClock(`${dayText(1)} 09:00`)
  await Promise.all([OWNER, '设备管理员', '采购员'].map(openNews))
  expect(missed.splice(0)).toEqual([])
})

// Has to stay last, since the tests above fill `opened`. The comparison is exact and in the order
// of the two lists, so a kind that gets opened here must also leave ELSEWHERE.
test('whatever is told or waits has been opened here', () => {
  const kinds = [...NOTICE_KINDS, ...TODO_ORDER].filter((kind) => kind !== 'info')
  expect(kinds.filter((kind) => !opened.has(kind))).toEqual(ELSEWHERE)
})
