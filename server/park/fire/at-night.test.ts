/** A fire at night, in a company in which each recommended role is held by one person. */
import { afterEach, expect, test, vi } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openFactory, OWNER } from '../../testing/factory'
import { GATEWAY_KEY } from '../../testing/park'
import { employeesOf } from '../../org/employees'

const app = await shareTestApp()
const COMPANY = 493
const { by, people, inside } = await openFactory(app, COMPANY)
afterEach(() => void vi.useRealTimers())

const [evening, nextDay] = [dayText(1), dayText(2)]
const at = (hm: string, day = evening) =>
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(`${day}T${hm}:00+08:00`) })
const report = (code: string, val1: number) =>
  app.fastify.inject({
    method: 'POST',
    url: '/api/park/fire/report',
    headers: { 'x-gw-key': GATEWAY_KEY },
    payload: { items: [{ code, val1 }] },
  })

/** Who has an unread notice of a fire, by its title. */
async function heard(title: string) {
  const found: string[] = []
  for (const who of people) {
    const { list }: { list: { title: string; is_read: boolean }[] } = await by(who, 'GET /notice/list')
    if (list.some((each) => !each.is_read && each.title.includes(title))) found.push(who)
  }
  return found.toSorted()
}

test('whoever is at work and whoever may act hears of a fire, and all of them hear how it ended', async () => {
  const push_key = GATEWAY_KEY
  await by(OWNER, 'POST /park/access/integration/save', { provider: 'http', was: {}, now: { push_key } })
  const device = { location: '喷漆房', gateway: '', protocol: 'http', unit: '' }
  for (const [type, code] of [
    ['smoke', 'SM-1'],
    ['water', 'WT-1'],
    ['manual', 'MN-1'],
  ])
    await by(OWNER, 'POST /park/fire/save', { ...device, name: code, type, code })
  const rule = { name: '越限', threshold: 8, level: 'warn', enabled: 1 }
  await by(OWNER, 'POST /park/fire/rule/save', { ...rule, dev_type: 'smoke', op: 'gt' })
  await by(OWNER, 'POST /park/fire/rule/save', { ...rule, dev_type: 'water', op: 'lt' })
  const officer = (await inside(({ sql }) => employeesOf(sql, COMPANY))).find(({ name }) => name === '会计')!
  const tagged = { was: { tags: officer.tags }, now: { tags: ['安全员'] } }
  await by(OWNER, 'POST /hr/emp/save', { no: officer.no, ...tagged })

  at('19:50')
  for (const who of ['仓管员', '质检员']) await by(who, 'POST /att/punch', { coord: '', out: false })
  at('23:10')
  await by('质检员', 'POST /att/punch', { coord: '', out: true })

  at('02:10', nextDay)
  // Whoever has no role of the company's own makes rounds too. The accountant is the safety officer.
  const caretakers = [OWNER, '巡检员', '设备管理员', '车间主任', '操作工', '会计'].toSorted()
  await report('WT-1', 1)
  expect(await heard('WT-1')).toEqual(caretakers)
  await report('SM-1', 30)
  const all = [...caretakers, '仓管员'].toSorted()
  expect(await heard('SM-1')).toEqual(all)
  await report('MN-1', 0)
  await report('MN-1', 1)
  expect(await heard('MN-1：有人报警')).toEqual(all)

  // Everybody sees it. Once it is confirmed, it is news all the more to whoever hasn't read it.
  const alarms: { id: number; title: string }[] = await by('操作工', 'GET /park/fire/alarms')
  const { id } = alarms.find(({ title }) => title.startsWith('SM-1'))!
  await by('巡检员', 'POST /park/fire/alarm/handle', { id, action: 'confirm' })
  expect(await heard('消防告警 · SM-1')).toEqual(all.filter((who) => who !== '巡检员'))
  await by('车间主任', 'POST /park/fire/alarm/handle', { id, action: 'resolve' })
  expect(await heard('消防告警 · SM-1')).toEqual([])
  expect(await heard('消防告警已处置 · SM-1')).toEqual(all.filter((who) => who !== '车间主任'))
})
