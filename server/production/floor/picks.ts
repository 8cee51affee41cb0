/** Material for a step: asked for and issued, or taken from the stock with a quick report. */
import { round, sum } from '../../../api/money'
import { userOf } from '../../../api/production/floor/crews'
import { coveredBy, withIssued } from '../../../api/production/floor/material-in-hand'
import { type NamedGoods, servingRow, storeOf } from '../../../api/production/floor/needs'
import {
  Issue,
  NewPickRequest,
  PickRefusal,
  type PickLine,
  type PickRequest,
  type PicksApi,
} from '../../../api/production/floor/picks'
import { PICK_STATES } from '../../../api/production/states'
import type { StepInput } from '../../../api/production/structure/routings'
import { timeText } from '../../../api/times'
import { LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import { holds } from '../../../api/warehouse/units'
import { newId } from '../../base/database'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { type Acting, type InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { nextCount } from '../../base/numbers'
import { counted, type Waiting } from '../../base/subsystem'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { moveBack, onUndo } from '../../warehouse/documents/undoing'
import { keepersOf, warehouseOf } from '../../warehouse/masters/warehouses'
import { bookStock } from '../../warehouse/stock/stock'
import { inStockUnit } from '../../warehouse/stock/units'
import { usableNamed } from '../../warehouse/stock/usable'
import { weightOf } from '../../warehouse/stock/weights'
import { onlyOrderAt, orderNamed } from '../orders/at-step'
import { eitherWorkOrder } from '../orders/chained'
import { countPick, undoPick } from '../orders/picks'
import { refuseStopped } from '../orders/stopped'
import { dutyKey, HELD_MATERIAL, ON_DUTY } from './records'
import { floorNumber, stepWithInputs } from './steps'
import { workerOf } from './workers'

export const pickTables = madeIn(
  2,
  `create table pick_requests (
    company bigint not null, id bigint not null, no text not null, code text not null, worker text not null,
    is_waiting bigint not null, data text not null, primary key (company, id));
  create unique index pick_requests_by_number on pick_requests (company, no);
  create index pick_requests_by_step on pick_requests (company, code, id);
  create index pick_requests_by_status on pick_requests (company, is_waiting, id, worker)`,
  // The codes of all that was ever asked for; the name of what had none.
  `create table asked_goods (company bigint not null, sku text not null, primary key (company, sku))`,
)

const PAGE = 50
/** What `is_waiting` holds of a request: 0 once it is issued, and -1 where the storekeeper has turned it down. */
const waits = ({ st }: Pick<PickRequest, 'st'>) =>
  PICK_STATES[st].waiting ? 1 : PICK_STATES[st].refused ? -1 : 0

/** The warehouse issues what the floor has asked for. */
const ISSUING = { module: 'wms', edit: true } as const

export const picks: Endpoints<PicksApi> = {
  'POST /floor/pick/request': {
    right: { module: 'mes', edit: true },
    body: NewPickRequest,
    async run(change, body) {
      const { routing, step, code, inputs } = await stepWithInputs(change, body)
      const { id: worker, name: by } = await workerOf(change, body.worker, '请选择领料人')
      if (!inputs.length) refuse('请填写领用数量')
      const items = []
      for (const input of inputs) {
        const line = lineOf(input)
        const row = await rowServing(change, line, line.wh)
        // Nobody could issue a quantity that can't be converted to the stock's unit.
        if (row) await inStockUnit(change, line, row)
        // The routing may still call it by an older name.
        items.push({ ...line, name: row?.name ?? line.name })
      }
      const wo = body.wo ?? (await onlyOrderAt(change, { routing, step })).wo
      if (wo) await refuseStopped(change, await orderNamed(change, wo))
      const { no } = await addPickRequest(change, {
        code,
        rt: routing.code,
        step: step.name,
        worker,
        by,
        at: timeText(),
        st: '待发料',
        items,
        wo: wo || undefined,
      })
      const keepers = await keepersOf(change, await warehouseOf(change, RAW_STORE), ISSUING)
      await audit(change, '扫码领料', `${routing.prod} ${step.name} ${by} 领${inputs.length}项 → 仓管`)
      await notify(change, keepers, '📦 领料单待发料', `${no} · ${step.name} · ${by}`, '领料', no)
      return { no }
    },
  },

  'POST /floor/pick/issue': {
    right: ISSUING,
    body: Issue,
    async run(change, body) {
      const { given, wh } = body
      const request = await waitingRequest(change, body.no)
      const { no, code, step, worker, by, wo } = request
      const { items, rest } = parted(request.items, given)
      const workOrder = wo ? await eitherWorkOrder(change, wo) : undefined
      const { vno = '', lines } = await bookStock(change, await linesToIssue(change, items, wh), {
        as: 'issue',
        no,
        by,
        order: workOrder?.order,
        rel: [`领料 ${step}`, workOrder?.no].filter(Boolean).join(' '),
        serves: { ...(workOrder ? { kind: 'work', no: workOrder.no } : { kind: 'request', no }), ends: true },
        undo: `request ${no}`,
      })
      const picked = items.map(({ sku = '', name, qty, unit }, at) => {
        return { sku, name, qty, unit, cost: lines[at]!.cost, work: lines[at]!.work }
      })
      const pick = workOrder && (await countPick(change, workOrder.no, { items: picked, by }))
      await keepRequest(change, { ...request, items, st: '已发料', issuedAt: timeText(), pick: pick?.no })
      // The next reports needn't take from the stock what was issued here, for their work order or to their worker.
      if (!workOrder) await hand(change, dutyKey(code, worker), items)
      await settleNoticesOf(change, '领料', no)
      const later = rest.length ? (await addPickRequest(change, { ...request, items: rest })).no : undefined
      await tellWorker(change, request, '📦 领料已发出', later ? `，未发完的转 ${later} 待发` : '')
      await audit(change, '仓管发料', `${no} ${step} ${by}`)
      return { vno, later }
    },
  },

  'POST /floor/pick/refuse': {
    right: ISSUING,
    body: PickRefusal,
    async run(change, body) {
      const { why } = body
      const request = await waitingRequest(change, body.no)
      const { no, step, by } = request
      await keepRequest(change, { ...request, st: '已退回' })
      await settleNoticesOf(change, '领料', no)
      await tellWorker(change, request, '❌ 领料被退回', `：${why}`)
      await audit(change, '退回领料', `${no} ${step} ${by} ${why}`)
    },
  },

  'GET /floor/picks': {
    right: { module: 'mes' },
    async run({ sql, session: { company } }, query) {
      const before = Number(query.before ?? Number.MAX_SAFE_INTEGER)
      const rows = await (query.code
        ? sql<Stored>`select data from pick_requests
            where company = ${company} and code = ${query.code} and id < ${before} order by id desc limit ${PAGE + 1}`
        : sql<Stored>`select data from pick_requests
            where company = ${company} and id < ${before} order by id desc limit ${PAGE + 1}`)
      return { list: rows.slice(0, PAGE).map(requestOf), more: rows.length > PAGE }
    },
  },

  // The shop floor's ledger and the warehouse's home both show these figures.
  'GET /floor/picks/counts': {
    right: 'member',
    async run({ sql, session: { company } }) {
      const [requests] = await sql<{ waiting: number; issued: number; workers: number }>`
        select count(case when is_waiting = 1 then 1 end) as waiting, count(case when is_waiting = 0 then 1 end) as issued,
          count(distinct worker) as workers
        from pick_requests where company = ${company}`
      const [names] = await sql<{ materials: number }>`
        select count(*) as materials from asked_goods where company = ${company}`
      return { ...requests!, ...names! }
    },
  },

  'GET /floor/picks/store': {
    right: { module: 'wms' },
    async run({ sql, session: { company } }) {
      const waiting = await sql<Stored>`
        select data from pick_requests where company = ${company} and is_waiting = 1 order by id desc`
      const issued = await sql<Stored>`
        select data from pick_requests where company = ${company} and is_waiting = 0 order by id desc limit 10`
      return { waiting: waiting.map(requestOf), issued: issued.map(requestOf) }
    },
  },
}

export const requestUndo = onUndo('request', async (change, no, papers) => {
  const { pick, issuedAt: _, ...request } = await requestNamed(change, no)
  const { code, worker, by, items } = request
  if (pick) await undoPick(change, pick, papers)
  else {
    const key = dutyKey(code, worker)
    const { issued } = (await ON_DUTY.get(change, key)) ?? (await HELD_MATERIAL.get(change, key)) ?? {}
    const isUsed = coveredBy(issued, items).some((held, at) => held < items[at]!.qty)
    if (isUsed) refuse(`${by} 已用掉一部分，不能撤回`)
    await moveBack(change, papers, { as: 'issue', serves: { kind: 'request', no } })
    const back = items.map((item) => ({ ...item, qty: -item.qty }))
    await hand(change, key, back)
  }
  // It waits again: the store issues it anew, or turns it down.
  await keepRequest(change, { ...request, st: '待发料' })
  await tellWorker(change, request, '↩ 发料登记有误，已撤回')
})

/** Tells whoever has asked for the material what became of that. */
function tellWorker(change: Acting, request: PickRequest, title: string, more = '') {
  const { no, code, step, worker, by } = request
  const user = userOf({ id: worker, name: by }) ?? []
  return notify(change, user, title, `${no} · ${step}${more}`, '领料结果', `${no} ${code}`)
}

async function requestNamed({ sql, session }: InCompany, no: string) {
  const [stored] = await sql<Stored>`
    select data from pick_requests where company = ${session.company} and no = ${no}`
  return requestOf(stored ?? refuse('领料单不存在'))
}

const keepRequest = ({ sql, session }: InCompany, request: PickRequest) =>
  sql`update pick_requests set is_waiting = ${waits(request)}, data = ${JSON.stringify(request)}
    where company = ${session.company} and no = ${request.no}`

async function waitingRequest(reading: InCompany, no: string) {
  const request = await requestNamed(reading, no)
  return PICK_STATES[request.st].waiting ? request : refuse(`领料单 ${no} ${request.st}，不能重复发料`)
}

/** Whoever is off duty finds it there at the next check-in. */
export async function hand(change: Acting, key: string, items: readonly Omit<PickLine, 'wh'>[]) {
  const duty = await ON_DUTY.get(change, key)
  if (duty) return ON_DUTY.put(change, { ...duty, issued: withIssued(duty.issued, items) })
  const held = await HELD_MATERIAL.get(change, key)
  return HELD_MATERIAL.put(change, { key, issued: withIssued(held?.issued, items) })
}

export const waitingPicks: Waiting<'pick'> = {
  type: 'pick',
  icon: '📦',
  name: '待发料',
  title: '车间扫码领料，等待仓库发料',
  sub: '有领料单待发料',
  right: ISSUING,
  async find({ sql, session: { company } }, most) {
    const rows = await sql<Stored & { count: number }>`select data, (select count(*) from pick_requests
        where company = ${company} and is_waiting = 1) as count
      from pick_requests where company = ${company} and is_waiting = 1 order by id limit ${most}`
    return counted(rows, (row) => {
      const { no, step, by, at } = requestOf(row)
      return { no, step, by, time: at.slice(0, 16) }
    })
  },
}

export async function addPickRequest(change: InCompany, draft: Omit<PickRequest, 'id' | 'no'>) {
  const { sql, session } = change
  const request = { ...draft, id: newId(), no: floorNumber('PL')(await nextCount(change, 'pickRequests')) }
  await sql`insert into pick_requests (company, id, no, code, worker, is_waiting, data)
    values (${session.company}, ${request.id}, ${request.no}, ${draft.code}, ${draft.worker}, ${waits(draft)},
      ${JSON.stringify(request)})`
  await countAsked(change, draft.items)
  return request
}

async function countAsked({ sql, session }: InCompany, items: readonly PickLine[]) {
  for (const { sku, name } of items)
    await sql`insert into asked_goods (company, sku) values (${session.company}, ${sku || name}) on conflict do nothing`
}

/** What of the lines goes out now, and what is left of them. */
function parted(lines: readonly PickLine[], given = lines.map(({ qty }) => qty)) {
  const taken = (qtyOf: (line: PickLine, now: number) => number) =>
    lines.flatMap((line, at) => {
      const qty = round(qtyOf(line, given[at] ?? 0), 6)
      return qty ? { ...line, qty } : []
    })
  for (const [at, { name, qty, unit }] of lines.entries())
    if ((given[at] ?? 0) > qty) refuse(`${name} 只申领了 ${qty}${unit}`)
  const items = taken((_, now) => now)
  return items.length ? { items, rest: taken(({ qty }, now) => qty - now) } : refuse('请填写发料数量')
}

/**
 * From the store that the storekeeper has chosen, or one that holds enough. Refuses with the names of all that are short.
 * Lines that draw on one row count together.
 */
async function linesToIssue(change: InCompany, items: PickLine[], chosen?: string) {
  const lines: { name: string; sku: string; wh: string; qty: number; held: number }[] = []
  for (const item of items) {
    const isAtLine = item.wh === LINE_STORE
    const row = await (chosen && !isAtLine
      ? rowServing(change, item, chosen)
      : rowServing(change, item, item.wh, item))
    const qty = row ? await inStockUnit(change, item, row) : item.qty
    const { sku = '', wh, qty: held = 0 } = row ?? { wh: item.wh }
    lines.push({ name: item.name, sku, wh, qty: -qty, held })
  }
  const short = lines.filter(({ sku, wh, held }) => {
    const onRow = lines.filter((line) => line.sku === sku && line.wh === wh)
    return held + sum(onRow, ({ qty }) => qty) < 0
  })
  if (short.length) refuse(`库存不足：${[...new Set(short.map(({ name }) => name))].join('、')}`)
  return lines
}

export function lineOf(input: StepInput): PickLine {
  const { sku, name, qty, unit } = input
  return { sku: sku || undefined, name, qty, unit, wh: storeOf(input) }
}

/** The row from which a line is served: in that warehouse, or in another that holds as much as is needed. */
export async function rowServing(
  change: InCompany,
  { sku, name }: NamedGoods,
  wh: string,
  need?: { qty: number; unit: string },
) {
  const rows = await usableNamed(change, { name: sku ? '' : name, sku })
  const kg = need && rows[0] ? await weightOf(change, rows[0].sku) : 0
  return servingRow(rows, { sku, name }, wh, (row) => !need || holds(row, need, kg))
}

interface Stored {
  data: string
}
const requestOf = ({ data }: Stored): PickRequest => JSON.parse(data)
