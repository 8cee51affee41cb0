/** 200 people at work: each sends what the screens send, and taps again after two to eight seconds. */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { dayText } from '../../../api/times'
import { PEOPLE } from '../fillers/year'
import { SEEN_ALL } from '../harness'

const SECONDS = 20

interface Person {
  id: number
  /** Sends the request, and answers its data. A refusal ends the measurement. */
  ask(key: string, body?: object): Promise<any>
  /** Brings the person's mirrors of these lists up to date. */
  lists(...names: string[]): Promise<void>
}

/** What somebody does with one tap, and how often in a hundred. */
type Task = [share: number, work: (person: Person) => Promise<unknown>]

const any = (count: number) => Math.floor(Math.random() * count)
const reads =
  (...paths: string[]) =>
  (person: Person) =>
    Promise.all(paths.map((path) => person.ask(`GET ${path}`)))
/** Every third of the newest work orders is in production. */
const runningOrder = () => `WO-${11_204 + 3 * any(300)}`
const CLAIM = {
  报销类型: '差旅费',
  费用发生日期: dayText(),
  费用明细: '打车 ¥80',
  报销金额: '80',
  收款方式: '现金',
}
const invoice = () => ({
  no: String(1e7 + any(9e7)),
  amt: 80,
  date: dayText(),
  imgs: ['data:image/png;base64,AAAA'],
})
const COUNT = '/todo/board?brief=1'

const chat: Task[1] = async ({ ask, id }) => {
  await ask('POST /corp/msg', { ckey: 'all', content: `${id} 号机已换版，可以上纸` })
  await ask('GET /corp/msgs?ckey=all')
}

const WORKERS: Task[] = [
  [20, reads('/dashboard/cfg', COUNT, '/expense/mine', '/floor/tasks', '/hr/shift/today')],
  [15, reads('/corp/chats?since=0', '/notice/list', '/approval/inbox', COUNT)],
  [15, (person) => person.ask(`GET /prod/wo?no=${runningOrder()}`)],
  [15, ({ ask }) => ask('POST /prod/wo/report', { no: runningOrder(), qty: 1, seen: { done: 0, bad: 0 } })],
  [10, chat],
  [6, reads('/att/mine')],
  [5, reads('/ann/list?newest=200')],
  [4, reads('/comm/feed')],
  [4, reads('/approval/centre', '/approval/docs?scope=mine')],
  [4, ({ ask }) => ask('POST /notice/read', { all: 1 })],
  [2, ({ ask }) => ask('POST /approval/docs', { template: 'claim', vals: CLAIM, invoice: invoice() })],
]

const MANAGERS: Task[] = [
  [20, reads('/dashboard/cfg', COUNT)],
  [10, reads('/corp/chats?since=0', '/notice/list', '/approval/inbox', COUNT)],
  [8, reads('/todo/board')],
  [8, reads('/approval/centre', '/approval/docs?scope=todo', '/att/field/waiting')],
  [8, reads('/prod/wos?newest=100', '/prod/wo/counts')],
  [8, (person) => Promise.all([person.lists('stock', 'materials'), person.ask('GET /wms/docs/today')])],
  [
    12,
    ({ ask }) =>
      ask('POST /wms/doc/book', {
        kind: '入库',
        sku: `M-${any(5000)}`,
        qty: 1,
        wh: 'WH-01',
        loc: 'A-01',
        rel: '采购入库',
        by: '',
        ...SEEN_ALL,
      }),
  ],
  [6, ({ ask }) => ask(`GET /crm/customer/list?kw=${any(10_000)}`)],
  [
    5,
    ({ ask }) =>
      ask('POST /line/dispatch/report', {
        no: `DP-${any(5000)}`,
        seq: 1,
        qty: 1,
        by: { id: '', name: '工人1' },
        seen: { done: 0 },
      }),
  ],
  [6, chat],
  [3, reads('/qc/insp/list')],
  [2, reads('/pur/hub')],
  [2, reads('/ar/list')],
  [1, reads('/att/stats')],
  [1, reads(`/fin/trial?period=${dayText().slice(0, 7)}`)],
]

/** Answers each request with its time, the slowest last. */
export async function crowd(port: number) {
  let answers: { key: string; time: number }[] = []

  function personOf({ id, token }: (typeof PEOPLE)[number]): Person {
    const cursors: Record<string, string> = {}
    async function ask(key: string, body?: { seen?: object }) {
      const [method, path] = key.split(' ')
      const headers = {
        authorization: `Bearer ${token}`,
        ...(body && { 'content-type': 'application/json', 'idempotency-key': randomUUID() }),
      }
      const since = performance.now()
      const response = await fetch(`http://127.0.0.1:${port}/api${path}`, {
        method,
        headers,
        body: JSON.stringify(body),
      })
      const text = await response.text()
      answers.push({ key: key.split('?')[0]!, time: performance.now() - since })
      const { ok, data, stands } = JSON.parse(text)
      // A colleague has reported on the same work meanwhile, and this report is meant all the same.
      if (stands) return ask(key, { ...body, seen: { ...body?.seen, ...stands } })
      if (!ok) throw new Error(`${key}: ${text}`)
      return data
    }
    async function lists(...names: string[]) {
      const asked = new URLSearchParams(names.map((name) => [name, cursors[name] ?? '']))
      const changes = Object.entries<{ cursor: string; more: boolean }>(await ask(`GET /lists?${asked}`))
      for (const [name, { cursor }] of changes) cursors[name] = cursor
      if (changes.some(([, { more }]) => more)) await lists(...names)
    }
    return { id, ask, lists }
  }

  const people = PEOPLE.map((each) => ({
    person: personOf(each),
    tasks: each.role === 'staff' ? WORKERS : MANAGERS,
  }))
  // The day is under way: the back end has answered everything once, and the managers' pages hold their mirrors.
  for (const { person, tasks } of [people[0]!, people.at(-1)!])
    for (const [, work] of tasks) await work(person)
  for (const { person, tasks } of people) if (tasks === MANAGERS) await person.lists('stock', 'materials')
  answers = []

  const end = performance.now() + SECONDS * 1000
  await Promise.all(
    people.map(async ({ person, tasks }) => {
      const hundred = tasks.flatMap(([share, work]) => Array<Task[1]>(share).fill(work))
      for (let wait = any(5000); performance.now() + wait < end; wait = 2000 + any(6000)) {
        await pause(wait)
        await hundred[any(hundred.length)]!(person)
      }
    }),
  )
  return answers.toSorted((a, b) => a.time - b.time)
}
