/** 200 people at work in each factory: each sends what the screens send, and taps again after two to eight seconds. */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { Agent, type IncomingMessage, request, type RequestOptions } from 'node:http'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { dayText } from '../../../api/times'
import { PEOPLE, tokenOf } from '../fillers/year'
import { row, SEEN_ALL } from '../harness'

/** Before they count, all have been at work for a while. */
const LEAD_IN = 10
/** A back end clears its memory about once a minute. In a shorter time, that would count for too much or not at all. */
const SECONDS = 60

interface Person {
  id: number
  /** Sends the request, and answers its data. After a refusal, the person goes on with something else. */
  ask(key: string, body?: object): Promise<any>
  /** Brings the person's mirrors of these lists up to date. */
  lists(...names: string[]): Promise<void>
}

class Refused extends Error {}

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

async function report({ ask }: Person) {
  const { no, done, bad = 0 } = await ask(`GET /prod/wo?no=${runningOrder()}`)
  await ask('POST /prod/wo/report', { no, qty: 1, seen: { done, bad } })
}

async function punch({ ask }: Person) {
  const { in: came, out: went } = await ask('GET /att/mine')
  if (!went) await ask('POST /att/punch', { out: came !== '', coord: '' })
}

async function decide({ ask }: Person) {
  const { list } = await ask('GET /approval/docs?scope=todo')
  await ask('POST /approval/batch', { docs: list.slice(0, 1), ok: true, op: '同意' })
}

const WORKERS: Task[] = [
  [20, reads('/dashboard/cfg', '/expense/mine', '/floor/tasks', '/hr/shift/today')],
  [15, reads('/corp/chats?since=0', '/notice/list', '/approval/inbox', COUNT)],
  [15, (person) => person.ask(`GET /prod/wo?no=${runningOrder()}`)],
  [15, report],
  [10, chat],
  [6, punch],
  [5, reads('/ann/list?newest=200')],
  [4, reads('/comm/feed')],
  [4, reads('/approval/centre', '/approval/docs?scope=mine')],
  [4, ({ ask }) => ask('POST /notice/read', { all: 1 })],
  [2, ({ ask }) => ask('POST /approval/docs', { template: 'claim', vals: CLAIM, invoice: invoice() })],
]

/** All documents wait for the owner. */
const OWNER: Task[] = [
  [60, decide],
  [40, reads('/dashboard/cfg', COUNT, '/approval/centre')],
]

const MANAGERS: Task[] = [
  [20, reads('/dashboard/cfg')],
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
        by: { id: '', name: '员工1' },
        ...SEEN_ALL,
      }),
  ],
  [6, chat],
  [3, reads('/qc/insp/list')],
  [2, reads('/pur/hub')],
  [2, reads('/ar/list')],
  [1, reads('/att/stats')],
  [1, reads(`/fin/trial?period=${dayText().slice(0, 7)}`)],
]

interface Answer {
  key: string
  time: number
  refusal?: string
}

const agent = new Agent({ keepAlive: true })

/** Lighter than `fetch`, with which the people of six factories would wait for each other here. */
async function sent(options: RequestOptions, body?: string) {
  const asking = request({ host: '127.0.0.1', agent, ...options }).end(body)
  const [response] = (await once(asking, 'response')) as [IncomingMessage]
  return text(response)
}

/** The people of these factories, spread over the back ends. Answers each request with its time, the slowest last. */
export async function crowd(ports: number[], factories: number[]) {
  let answers: Answer[] = []

  function personOf(id: number, token: string, port: number): Person {
    const cursors: Record<string, string> = {}
    async function ask(key: string, body?: { seen?: object; twins?: object }) {
      const [method, path] = key.split(' ')
      const headers = {
        authorization: `Bearer ${token}`,
        ...(body && { 'content-type': 'application/json', 'idempotency-key': randomUUID() }),
      }
      const since = performance.now()
      const reply = await sent({ port, path: `/api${path}`, method, headers }, JSON.stringify(body)).catch(
        (error) => JSON.stringify({ ok: false, msg: `no answer: ${error}` }),
      )
      const time = performance.now() - since
      const { ok, data, stands, twin, msg } = JSON.parse(reply)
      answers.push({ key: key.split('?')[0]!, time, refusal: ok || stands || twin ? undefined : msg })
      // Two colleagues have entered as much of the same, and both are meant.
      if (twin) return ask(key, { ...body, twins: { ...body?.twins, [twin.id]: 'other' } })
      // A colleague has reported on the same work meanwhile, and this report is meant all the same.
      if (stands) return ask(key, { ...body, seen: { ...body?.seen, ...stands } })
      if (!ok) throw new Refused(`${key}: ${reply}`)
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

  const people = factories.map((company) =>
    PEOPLE.map(({ id, role }, at) => ({
      person: personOf(id, tokenOf(company, id), ports[at % ports.length]!),
      tasks: role === 'owner' ? OWNER : role === 'staff' ? WORKERS : MANAGERS,
    })),
  )
  // The day is under way: every back end has answered everything once, and the managers' pages hold their mirrors.
  await Promise.all(
    people.map(async (colleagues) => {
      for (const { person, tasks } of [
        ...colleagues.slice(0, 2 * ports.length),
        ...colleagues.slice(-ports.length),
      ])
        for (const [, work] of tasks) await work(person)
      for (const { person, tasks } of colleagues)
        if (tasks === MANAGERS) await person.lists('stock', 'materials')
    }),
  )
  setTimeout(() => (answers = []), LEAD_IN * 1000)

  const end = performance.now() + (LEAD_IN + SECONDS) * 1000
  await Promise.all(
    people.flat().map(async ({ person, tasks }) => {
      const hundred = tasks.flatMap(([share, work]) => Array<Task[1]>(share).fill(work))
      for (let wait = any(5000); performance.now() + wait < end; wait = 2000 + any(6000)) {
        await pause(wait)
        await hundred[any(hundred.length)]!(person).catch((error) => {
          if (!(error instanceof Refused)) throw error
        })
      }
    }),
  )
  return answers.toSorted((a, b) => a.time - b.time)
}

/** Prints how long they waited, and what was refused. */
export function tellAnswers(people: string, answers: Answer[]) {
  const within = (share: number) => answers[Math.ceil(answers.length * share) - 1]!.time
  const changes = answers.filter(({ key }) => key.startsWith('POST')).length
  console.log(`${people}: ${answers.length} requests, ${changes} of them changes`)
  row('  half of the answers within', within(0.5))
  row('  99 of 100 within', within(0.99), 'at most 100 ms')
  row('  the slowest', within(1), answers.at(-1)!.key)
  const refused = answers.flatMap(({ key, refusal }) => (refusal ? `${key}: ${refusal}` : []))
  row('  refused', `${refused.length}`, [...new Set(refused)].join('; ') || 'none')
}
