/** Whoever takes the next step hears of it: the owner only of what nobody else may do. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { openFactory, OWNER } from '../testing/factory'
import { handOvers } from '../testing/hand-overs'
import { stockRows } from '../warehouse/stock-rows'

const app = await shareTestApp()
const COMPANY = 491
const { by, people, idOf, inside } = await openFactory(app, COMPANY)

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
    ({ sql }) => sql<{ id: number; user_id: number; title: string }>`
      select id, user_id, title from notices where company = ${COMPANY} and id > ${last} order by id`,
  )
  last = notices.at(-1)?.id ?? last
  const nameOf = (id: number) => people.find((who) => idOf(who) === id)
  return [...found, ...notices.map(({ user_id, title }) => `${nameOf(user_id)} ${title}`)]
}

/** How many notices each person gets in a month in which each step is taken so many times. */
const monthly = new Map(people.map((who) => [who, 0]))

async function step(times: number, who: string, key: string, body: object, hears: string[]) {
  const answer = await by(who, key, body)
  const notices = await news()
  expect(notices, `${who} ${key}`).toEqual(hears)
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
