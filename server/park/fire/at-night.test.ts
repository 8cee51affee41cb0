/** A fire at night, in a company in which each recommended role is held by one person. */
import { afterEach, expect, test, vi } from 'vitest'
import { DAY, dayText, shortTime } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openFactory, OWNER } from '../../testing/factory'
import { DOOR, GATEWAY_KEY } from '../../testing/park'
import { employeesOf } from '../../org/employees'
import { ON_DUTY } from '../../production/floor/records'

const app = await shareTestApp()
const COMPANY = 493
const { by, people, inside, idOf } = await openFactory(app, COMPANY)
afterEach(() => void vi.useRealTimers())

const [evening, nextDay] = [dayText(1), dayText(2)]
const at = (hm: string, day = evening) =>
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(`${day}T${hm}:00+08:00`) })
async function tell(of: 'access' | 'fire', items: object[]) {
  const url = `/api/park/${of}/report`
  const reply = await app.fastify.inject({
    method: 'POST',
    url,
    headers: { 'x-gw-key': GATEWAY_KEY },
    payload: { items },
  })
  expect(reply.json()).toMatchObject({ ok: true, data: { accepted: items.length } })
}
const report = (code: string, val1: number) => tell('fire', [{ code, val1 }])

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
    ['smoke', 'SM-2'],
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

  // The worker went home days ago, and never checked out at the step.
  const duty = { key: 'RTS-1 u1', code: 'RTS-1', mode: '专职', dev: 'D', ts: Date.now() - DAY } as const
  await inside((change) => ON_DUTY.put(change, { ...duty, worker: `u${idOf('操作工')}`, name: '操作工' }))

  at('19:50')
  for (const who of ['仓管员', '质检员']) await by(who, 'POST /att/punch', { coord: '', out: false })
  at('23:10')
  await by('质检员', 'POST /att/punch', { coord: '', out: true })

  // A driver loads late. Two contractors went in by the door, and one has left.
  const visit = { name: '罗师傅', org: '顺达物流', phone: '', reason: '提货', plate_no: '', idcard: '' }
  const { id: driver } = await by(OWNER, 'POST /park/access/visitor/save', {
    ...visit,
    host: '',
    host_id: idOf('仓管员'),
  })
  await by('仓管员', 'POST /park/access/visitor/approve', { id: driver, pass: 1 })
  await by(OWNER, 'POST /park/access/visitor/in', { id: driver })
  await by(OWNER, 'POST /park/access/door/save', { ...DOOR, code: 'D-1' })
  const person = { dept: '外包队', emp: '', job_no: '', phone: '', person_type: '外包', status: 1 }
  for (const [card_no, name] of [
    ['C-1', '朱电工'],
    ['C-2', '马师傅'],
  ])
    await by(OWNER, 'POST /park/access/person/save', { ...person, name, card_no })
  const pass = (card_no: string, direction: string) => ({
    door_code: 'D-1',
    card_no,
    direction,
    result: 'pass',
  })
  await tell('access', [pass('C-1', 'in'), pass('C-2', 'in')])
  at('23:30')
  await tell('access', [pass('C-2', 'out')])

  at('02:10', nextDay)
  // The gate goes through those who should have left.
  const { groups } = await by(OWNER, 'GET /todo/board')
  expect(groups.find(({ type }: { type: string }) => type === 'inside')).toMatchObject({
    items: [{ id: driver, name: '罗师傅' }],
  })
  // Whoever has no role of the company's own makes rounds too. The accountant is the safety officer.
  const caretakers = [OWNER, '巡检员', '设备管理员', '车间主任', '操作工', '会计'].toSorted()
  await report('WT-1', 1)
  expect(await heard('WT-1')).toEqual(caretakers)
  await report('SM-1', 30)
  const all = [...caretakers, '仓管员'].toSorted()
  expect(await heard('SM-1')).toEqual(all)
  const [{ detail }] = await by('操作工', 'GET /park/fire/alarms')
  expect(detail).toBe(
    `喷漆房 · 当前值 30 > 阈值 8\n在厂员工 1 人：仓管员\n访客和外来人员 2 人：罗师傅（顺达物流，${shortTime(`${evening} 23:10`)} 入厂）、朱电工（外包队）`,
  )
  await report('MN-1', 0)
  await report('MN-1', 1)
  expect(await heard('MN-1：有人报警')).toEqual(all)

  // Whom the company names hears in place of the caretakers. Whoever is in danger hears all the same.
  await by(OWNER, 'POST /park/fire/notify/save', { was: { targets: '' }, now: { targets: '会计' } })
  await report('SM-2', 30)
  expect(await heard('SM-2')).toEqual(['仓管员', '会计'])

  // Everybody sees it. Once it is confirmed, it is news all the more to whoever hasn't read it.
  const alarms: { id: number; title: string }[] = await by('操作工', 'GET /park/fire/alarms')
  const { id } = alarms.find(({ title }) => title.startsWith('SM-1'))!
  await by('巡检员', 'POST /park/fire/alarm/handle', { id, action: 'confirm' })
  expect(await heard('消防告警 · SM-1')).toEqual(all.filter((who) => who !== '巡检员'))
  await by('车间主任', 'POST /park/fire/alarm/handle', { id, action: 'resolve' })
  expect(await heard('消防告警 · SM-1')).toEqual([])
  expect(await heard('消防告警已处置 · SM-1')).toEqual(all.filter((who) => who !== '车间主任'))
})
