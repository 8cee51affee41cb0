/** Inspection orders: each waits until an inspector says how many pieces passed. */
import { Findings, type InspectionOrder, type InspectionsApi } from '../../../api/equipment/quality'
import { batchOf, verdictOf } from '../../../api/equipment/quality/rules'
import { INSPECTION_STATES, type InspectionResult } from '../../../api/equipment/states'
import { ById } from '../../../api/schemas'
import { sum } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { SELLING } from '../../../api/sales/orders/duties'
import { thisMonth, timeText } from '../../../api/times'
import { GOODS_STORE } from '../../../api/warehouse/rules'
import { heard, type Hears } from '../../base/hears'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { mayUse } from '../../base/caller'
import { limitOf } from '../../base/input'
import type { Acting, InCompany } from '../../base/lists'
import { counted, type Waiting } from '../../base/subsystem'
import { states } from '../../base/database'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { whoSeesTo } from '../../org/people'
import { keepersOf, warehouseOf } from '../../warehouse/masters/warehouses'
import { inspectedEver, inspectedSince } from './board'
import { keepBad, raiseInspection } from './door'

const INSPECTING = { module: 'qc', edit: true } as const

/** Whoever takes the goods in says how they are. That is their verdict, if they may give one. */
export const inspectFinished: Hears['received'] = (
  change,
  { no: source_no },
  { mat: mat_name, sku, unit, qty, batch_no, quality },
) => {
  const goods = { source_type: 'finish' as const, source_no, mat_name, sku, unit, qty, batch_no }
  const note = quality === '合格' ? '' : quality
  const found = { ok_qty: qty, ng_qty: 0, inspector: change.session.name, note }
  return raiseInspection(change, goods, mayUse(change.session, INSPECTING) ? found : undefined)
}

export const inspections: Endpoints<InspectionsApi> = {
  'GET /qc/insp/list': {
    right: { module: 'qc' },
    async run({ sql, session: { company } }, query) {
      const most = limitOf(query.limit, 20_000, 200)
      const rows = await (query.result
        ? sql<InspectionOrder>`select * from inspection_orders
            where company = ${company} and result = ${query.result} order by id desc limit ${most + 1}`
        : sql<InspectionOrder>`select * from inspection_orders
            where company = ${company} order by id desc limit ${most + 1}`)
      return { list: rows.slice(0, most).map(orderOf), more: rows.length > most }
    },
  },

  'GET /qc/insp/stats': {
    right: { module: 'qc' },
    async run(reading) {
      const { sql, session } = reading
      const { company } = session
      const counts = await sql<{ result: string; count: number }>`
        select result, count(*) as count from inspection_orders where company = ${company} group by result`
      const judged = (result: InspectionResult) => counts.find((each) => each.result === result)?.count ?? 0
      return {
        pending: judged('待检'),
        passed: judged('合格'),
        rejected: judged('不合格'),
        month: await inspectedSince(reading, `${thisMonth()}-01`),
        ever: await inspectedEver(reading),
      }
    },
  },

  'POST /qc/insp/submit': {
    right: INSPECTING,
    body: Findings,
    async run(change, body) {
      const { session } = change
      const waiting = await inspectionOf(change, body.id)
      if (!INSPECTION_STATES[waiting.result].waiting)
        refuse(`该检验单已由${waiting.inspector}检验，结果为「${waiting.result}」`)
      const [ok, ng] = [quantity(body.ok_qty, '合格数量'), quantity(body.ng_qty, '不合格数量')]
      if (sum([ok, ng]) !== sum([waiting.qty]))
        refuse(`合格数量与不合格数量之和应等于送检数量 ${waiting.qty}`)

      const result = verdictOf(ok, ng)
      const { defect_type, note } = body
      const found = { ok_qty: ok, ng_qty: ng, defect_type, note: note.trim(), inspector: session.name }
      const judged = await judge(change, { ...waiting, result, ...found, hat: timeText() })
      if (ng && ['finish', 'return'].includes(waiting.source_type)) await tellOfRejected(change, judged)
      await audit(change, '提交检验结果', `${waiting.qc_no} ${result} 合格${ok} 不合格${ng}`)
      return { result }
    },
  },

  'POST /qc/insp/undo': {
    right: INSPECTING,
    body: ById,
    async run(change, body) {
      const { session } = change
      const judged = await inspectionOf(change, body.id)
      if (INSPECTION_STATES[judged.result].waiting) refuse('该检验单还没有检验结果')
      // The owner corrects who has left.
      if (judged.inspector !== session.name && !session.owner) refuse('只能撤回自己提交的检验结果', 403)
      // What was accepted of a delivery is in the stock and in the books.
      if (judged.source_type === 'purchase') refuse('来料检验已随到货入库，不能撤回')
      const none = { ok_qty: 0, ng_qty: 0, defect_type: '', note: '', inspector: '', hat: '' }
      await judge(change, { ...judged, result: '待检', ...none })
      await settleNoticesOf(change, '质检', judged.qc_no)
      const { qc_no, result, ok_qty, ng_qty } = judged
      await audit(change, '撤回检验结果', `${qc_no} ${result} 合格${ok_qty} 不合格${ng_qty}`)
    },
  },
}

/** Gives the order this verdict, or takes it back. Whoever waits for it hears of it, and bad goods are kept where they are. */
async function judge(change: Acting, order: InspectionOrder) {
  const { sql, session } = change
  const { id, result, ok_qty, ng_qty, defect_type, note, inspector, hat } = order
  await sql`update inspection_orders
    set result = ${result}, ok_qty = ${ok_qty}, ng_qty = ${ng_qty}, defect_type = ${defect_type}, note = ${note},
      inspector = ${inspector}, hat = ${hat}
    where company = ${session.company} and id = ${id}`
  for (const release of heard('inspected')) await release(change, order)
  await keepBad(change, order)
  return order
}

async function inspectionOf({ sql, session }: InCompany, id: number) {
  const [order] = await sql<InspectionOrder>`
    select * from inspection_orders where company = ${session.company} and id = ${id}`
  return orderOf(order ?? refuse('检验单不存在'))
}

/** The order without what only its table keeps. */
function orderOf(row: InspectionOrder & { company?: number; demo?: number }): InspectionOrder {
  const { company: _, demo: __, ...order } = row
  return order
}

/** The goods lie in the store already: its keeper and who sells must not send them, and the workshop makes others. */
async function tellOfRejected(change: Acting, order: InspectionOrder) {
  const { qc_no, mat_name, ng_qty, unit } = order
  const people = [
    ...(await keepersOf(change, await warehouseOf(change, GOODS_STORE))),
    ...(await whoSeesTo(change, SELLING)),
    ...(await whoSeesTo(change, PLANNING)),
  ]
  const message = `${mat_name} ${batchOf(order)} ${ng_qty}${unit}，检验单 ${qc_no}，请勿发货`
  await notify(change, people, '⛔ 成品检验不合格', message, '质检', qc_no)
}

/** An empty field counts as 0. */
function quantity(typed: string, label: string) {
  return /^(\d+(\.\d{1,6})?)?$/.test(typed.trim()) ? Number(typed) : refuse(`${label}请填不小于 0 的数字`)
}

export const waitingInspections: Waiting<'qc'> = {
  type: 'qc',
  icon: '🔍',
  name: '待质检',
  title: '已送检，等待检验结果',
  sub: '有检验单待检',
  right: INSPECTING,
  async find({ sql, session: { company } }, most) {
    const rows = await sql<InspectionOrder & { count: number }>`
      select mat_name, qc_no, batch_no, qty, unit, count(*) over () as count
      from inspection_orders where company = ${company} and result in ${states(INSPECTION_STATES, 'waiting')} order by id limit ${most}`
    return counted(rows, ({ mat_name, qc_no, batch_no, qty, unit }) => {
      return { name: mat_name, no: qc_no, batch: batch_no, qty, unit }
    })
  },
}
