/** Whoever takes the next step hears of it: the owner only of what nobody else may do. */
import { expect, test } from 'vitest'
import type { ListName } from '../../api/records'
import type { NoticeKind } from '../../api/messaging/notice-kinds'
import { shareTestApp } from '../testing/app'
import { openFactory, OWNER } from '../testing/factory'
import { furtherNews } from '../testing/further-news'
import { handOvers } from '../testing/hand-overs'
import { stockRows } from '../warehouse/stock/rows'

const app = await shareTestApp()
const COMPANY = 491
const { by, people, idOf, inside } = await openFactory(app, COMPANY)

const row = (list: ListName) => (key: string) => `/lists/window?list=${list}&key=${key}`
const document = (no: string) => `/approval/doc?no=${no}`
/** What shows the record of a notice. Its reader has to get it. The browser tries the screens (`what-one-opens`). */
const SHOWS: Partial<Record<NoticeKind, (record: string) => string>> = {
  ...Object.fromEntries(
    ['审批', 'submit', 'pass', 'reject', '传阅', '催阅', '补货'].map((kind) => [kind, document]),
  ),
  档案: (id) => `/archive/detail?id=${id}`,
  采购单: (no) => `/pur/po/detail?no=${no}`,
  盘点: row('counts'),
  调拨: row('stockTransfers'),
  报价: row('supplierQuotations'),
  报修: row('repairs'),
  维修: row('repairs'),
  设备: row('devices'),
  巡检: row('rectifications'),
  调岗: row('transfers'),
  合同: (id) => `/ctrreview/get?id=${id}`,
  assess: row('assess'),
  公告: (id) => `/ann/detail?id=${id}`,
}

const waiting = new Map<string, number>()
let last = 0

/** What somebody has read since the last call: each group of to-dos that has grown, and each new notice. */
async function news() {
  const found: string[] = []
  for (const who of people) {
    const { groups }: { groups: { type: string; name: string; count: number }[] } = await by(
      who,
      'GET /todo/board?brief=1',
    )
    for (const { name, count } of groups)
      // The owner may settle whatever waits, and needn't.
      if (count > (waiting.get(`${who} ${name}`) ?? 0) && who !== OWNER) found.push(`${who}：${name}`)
    for (const key of waiting.keys()) if (key.startsWith(`${who} `)) waiting.delete(key)
    for (const { name, count } of groups) waiting.set(`${who} ${name}`, count)
  }
  const notices = await inside(
    ({ sql }) => sql<{ id: number; user_id: number; title: string; kind: NoticeKind; record: string }>`
      select id, user_id, title, kind, record from notices where company = ${COMPANY} and id > ${last} order by id`,
  )
  last = notices.at(-1)?.id ?? last
  const nameOf = (id: number) => people.find((who) => idOf(who) === id)!
  for (const { user_id, title, kind, record } of notices) {
    const path = record && SHOWS[kind]?.(record)
    const shown = path ? await by(nameOf(user_id), `GET ${path}`) : {}
    expect(shown?.rows ?? [shown].filter(Boolean), `${nameOf(user_id)} ${title} ${path}`).toHaveLength(1)
  }
  return [...found, ...notices.map(({ user_id, title }) => `${nameOf(user_id)} ${title}`)]
}

/** How many notices each person gets in a month in which each step is taken so many times. */
const monthly = new Map(people.map((who) => [who, 0]))

async function step(times: number, who: string, key: string, body: object, hears: string[]) {
  const answer = await by(who, key, body)
  const notices = await news()
  expect(notices.toSorted(), `${who} ${key}`).toEqual(hears.toSorted())
  for (const line of notices) {
    const [reader, title] = line.split(' ')
    if (title) monthly.set(reader!, monthly.get(reader!)! + times)
  }
  return answer
}

/** The oldest goods of a warehouse. */
const stocked = async (wh: string) => (await inside(stockRows)).find((row) => row.wh === wh && row.qty > 0)!

const month = handOvers({ step, by, idOf, stocked })

test.each(Object.entries(month))('%s', async (_, chapter) => {
  await chapter()
  // What was only sent, such as the first records, isn't told of.
  await news()
})

test('the owner is rarely asked', () => {
  expect(monthly.get(OWNER)).toBeLessThan(25)
})

const further = furtherNews({
  async step(who, key, body) {
    const answer = await by(who, key, body)
    await news()
    return answer
  },
  by,
  async outside(url, body, headers) {
    const sent = headers ?? { 'content-type': 'application/x-www-form-urlencoded' }
    const payload = headers ? body : new URLSearchParams(body as Record<string, string>).toString()
    const { statusCode } = await app.fastify.inject({ method: 'POST', url, headers: sent, payload })
    expect(statusCode, url).toBeLessThan(400)
    await news()
  },
  idOf,
})

test.each(Object.entries(further))('%s', async (_, scene) => {
  await scene()
})
