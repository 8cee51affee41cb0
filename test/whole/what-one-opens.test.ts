/**
 * Whatever waits for somebody, and whatever they are told of, opens the very record: framed in its list, or on a page of
 * its own. Each recommended role is held by one person, and everybody opens what is new to them at once.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { FIELD_PUNCH } from '../../server/testing/employees'
import { dayText } from '../../api/times'
import { OWNER, SALES } from '../../server/testing/factory'
import { handOvers } from '../../server/testing/hand-overs'
import { gridOfSeats } from '../../api/meetings/rules'
import { unseen } from '../../server/testing/unseen'
import { openHouse, openTab, press } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const owner = await newCompany(house, OWNER)
const people = new Map<string, Awaited<ReturnType<typeof owner.hire>>>([[OWNER, owner]])

for (const role of [...ROLE_TEMPLATES, { n: '业务员', p: SALES, leads: false, prices: true }]) {
  const colleague = await owner.hire(role.n, role.leads ? '中层' : '员工')
  await owner.send('POST /perm/role/save', { name: role.n, note: '', perms: role.p })
  const { id } = (await owner.send('GET /perm/roles')).find(({ name }) => name === role.n)!
  await owner.send('POST /perm/assign', { uid: colleague.id, roleId: id })
  if (role.prices) await owner.send('POST /stock/perm/set', { user_id: colleague.id, see_price: 1 })
  people.set(role.n, colleague)
}
people.set('操作工', await owner.hire('操作工', '员工'))

/** These show one record. */
const PAGES = [
  'vAnnDetail',
  'vDispatch',
  'vDocTrace',
  'vEntityDetail',
  'vEquipDetail',
  'vFieldConfirm',
  'vFinishIn',
  'vFixAssign',
  'vPoDetail',
  'vReturnDeal',
  'vTodoDetail',
  'vWoOps',
]

/** Not everybody who must know of it may see the inspection. They have its number, its goods and their batch in the text. */
const ONLY_READ = ['⛔ 成品检验不合格']

const pages = new Map<string, Page>()
const known = new Set<string>()
const missed: string[] = []

function by(who: string, key: string, body?: object): Promise<any> {
  const seen = unseen(key, body)
  return people.get(who)!.send(key as never, (seen ? { ...body, seen } : body) as never)
}

async function step(_: number, who: string, key: string, body: object) {
  const answer = await by(who, key, body)
  await Promise.all([...people.keys()].map(openNews))
  return answer
}

/** Opens one to-do of each group, and one notice of each title, when they are first there. */
async function openNews(who: string) {
  const [{ groups }, { list }] = await Promise.all([
    by(who, 'GET /todo/board?brief=1'),
    by(who, 'GET /notice/list'),
  ])
  for (const { name } of groups as { name: string }[]) {
    if (known.has(`${who}：${name}`)) continue
    known.add(`${who}：${name}`)
    const page = await deviceOf(who)
    await openTab(page, '待办')
    const item = page.locator('.todos', { hasText: name }).locator('.row').first()
    const about = await item.innerText()
    await item.getByRole('button', { name: '处理', exact: true }).click()
    await expectRecord(page, `${who}：${name}`, about, true)
  }
  for (const { title, content, is_read } of list as { title: string; content: string; is_read: boolean }[]) {
    if (is_read || known.has(`${who} ${title}`) || ONLY_READ.includes(title)) continue
    known.add(`${who} ${title}`)
    const page = await deviceOf(who)
    await openTab(page, '消息')
    await press(page, '查看全部')
    await page.locator('.notice', { hasText: title }).getByRole('button').first().click()
    await expectRecord(page, `${who} ${title}`, content)
  }
}

async function deviceOf(who: string) {
  const page = pages.get(who) ?? (await people.get(who)!.open('', { size: 'desktop', industry: 'general' }))
  pages.set(who, page)
  return page
}

/** The record is framed, or has a page that bears its number. What waits can be done there. */
async function expectRecord(page: Page, what: string, about: string, waits = false) {
  const numbers = about.match(/[A-Z]{1,4}-\d[\w-]*/g) ?? []
  const isThere = ({ pages, numbers, waits }: { pages: string[]; numbers: string[]; waits: boolean }) => {
    const content = document.querySelector<HTMLElement>('#content')!
    if (content.ariaBusy === 'true') return false
    const isPage = pages.includes(content.dataset.opened!)
    const names = isPage && (!numbers.length || numbers.some((no) => content.innerText.includes(no)))
    const record = content.querySelector('.sought') ?? (names ? content : undefined)
    return (
      record !== undefined &&
      (!waits || !!record.querySelector('button:not(.back)') || !!content.querySelector('.btn.main'))
    )
  }
  const sought = { pages: PAGES, numbers, waits }
  await page.waitForFunction(isThere, sought, { timeout: 20_000 }).catch(async () => {
    missed.push(
      `${what} → ${await page.evaluate(() => document.querySelector<HTMLElement>('#content')!.dataset.opened)}`,
    )
  })
}

async function stocked(wh: string) {
  const { stock } = await by(OWNER, 'GET /lists?stock=')
  return stock.rows
    .map(([, row]: [number, { wh: string; qty: number }]) => row)
    .find((row: any) => row.wh === wh && row.qty > 0)
}

const idOf = (who: string) => people.get(who)!.id

test.each(Object.entries(handOvers({ step, by, stocked, idOf })))('%s', async (_, chapter) => {
  await chapter()
  expect(missed).toEqual([])
})

test('what people ask of each other', async () => {
  const ask = (who: string, key: string, body: object) => step(1, who, key, body)
  const fix = { date: dayText(), period: '上班卡', reason: '手机没电' }
  const { id: no } = await ask('操作工', 'POST /att/fix/submit', fix)
  await ask('人事专员', 'POST /att/fix/decide', { no, ok: false })
  await ask('操作工', 'POST /att/field/submit', FIELD_PUNCH)
  await ask('操作工', 'POST /msg/force/request', { content: '底价', ckey: 'all', kind: 'chat', toId: 0 })

  await ask('操作工', 'POST /ops/save', { kind: 'in', mat_name: '胶水', qty: 2 })
  const [{ id }] = (await by('车间主任', 'GET /ops/list?pending=1')).list
  await ask('车间主任', 'POST /ops/handle', { id, action: 'reject' })

  const visit = { name: '罗师傅', org: '顺达物流', phone: '', reason: '提货', plate_no: '', idcard: '' }
  await ask(OWNER, 'POST /park/access/visitor/save', { ...visit, host: '', host_id: idOf('仓管员') })
  const room = {
    name: '小会议室',
    location: '2F',
    capacity: 4,
    open_h: 7,
    close_h: 20,
    note: '',
    device_ids: [],
  }
  const keeping = { admin_ids: [idOf('会议室管理员')], need_approve: 1, remind_min: 15, photos: [] }
  const { id: room_id } = await by(OWNER, 'POST /meet/room/save', {
    ...room,
    ...keeping,
    seat_layout: gridOfSeats([], 1, 2),
  })
  const time = { date: dayText(1), start: '10:00', end: '12:00', remind_min: 15 }
  await ask('操作工', 'POST /meet/book', {
    room_id,
    title: '例会',
    ...time,
    attendees: 3,
    dept: '',
    note: '',
  })
  expect(missed).toEqual([])
})
