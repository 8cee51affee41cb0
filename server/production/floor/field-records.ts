/** Requests, goods in and out, and work logs from the floor. A manager's handling books the goods. */
import { PLANNING } from '../../../api/production/duties'
import { round } from '../../../api/money'
import {
  type FieldRecord,
  type FieldRecordsApi,
  NewFieldRecord,
} from '../../../api/production/floor/field-records'
import { Decision } from '../../../api/production/floor/reports'
import { FIELD_RECORD_STATES } from '../../../api/production/states'
import { dayText, timeText } from '../../../api/times'
import { LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import { mayUse, notDecidedBy } from '../../base/caller'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { limitOf } from '../../base/input'
import type { Acting } from '../../base/lists'
import { counted, type Waiting } from '../../base/subsystem'
import { notify } from '../../messaging/notices'
import { MATERIALS } from '../../warehouse/masters/materials'
import { documentNumber } from '../../warehouse/documents/document-log'
import { bookStock } from '../../warehouse/stock/stock'
import { stockRowOf } from '../../warehouse/stock/rows'
import { inStockUnit } from '../../warehouse/stock/units'
import { usableNamed } from '../../warehouse/stock/usable'
import { handOut, takeBackGoods } from '../../warehouse/documents/wanted'
import { WAREHOUSES } from '../../warehouse/masters/warehouses'
import { goodsNamed } from '../materials/goods'
import { rowServing } from './picks'
import { LOOKED_INTO } from './reports'

export const fieldTables = [
  `create table field_records (
    company bigint not null, id bigint not null, user_id bigint not null, wd text not null, is_waiting bigint not null,
    data text not null, primary key (company, id));
  create index field_records_by_day on field_records (company, wd, user_id);
  create index field_records_that_wait on field_records (company, id) where is_waiting = 1`,
]

const NAMES = { pick: '领料申请', in: '入库登记', out: '出库登记', log: '工作日志' }

export const fieldRecords: Endpoints<FieldRecordsApi> = {
  'POST /ops/save': {
    right: { module: 'mes', edit: true },
    body: NewFieldRecord,
    again: true,
    async run(change, body) {
      const { sql, session } = change
      const now = timeText()
      const note = body.note?.trim() ?? ''
      if (body.kind === 'log' && !note) refuse('请填写今天做了什么')
      const record: FieldRecord = {
        id: newId(),
        kind: body.kind,
        user_name: session.name,
        wd: now.slice(0, 10),
        hm: now.slice(11, 16),
        note,
        ...(body.kind === 'log'
          ? { mat_name: '', sku: '', qty: 0, unit: '', wh: '', hours: body.hours ?? 0, status: '已记录' }
          : { ...(await goodsOf(change, body)), hours: 0, status: '待处理' }),
      }
      await sql`insert into field_records (company, id, user_id, wd, is_waiting, data)
        values (${session.company}, ${record.id}, ${session.user}, ${record.wd}, ${FIELD_RECORD_STATES[record.status].waiting ?? false},
          ${JSON.stringify(record)})`
    },
  },

  'GET /ops/list': {
    right: { module: 'mes' },
    async run({ sql, session }, query) {
      const most = limitOf(query.limit, 200, 30)
      if (query.pending && !mayUse(session, PLANNING)) return { list: [] }
      const rows = await (query.pending
        ? sql<{ data: string }>`select data from field_records
            where company = ${session.company} and is_waiting = 1 and user_id <> ${notDecidedBy(session)}
            order by id limit ${most}`
        : sql<{ data: string }>`select data from field_records
            where company = ${session.company} and wd >= ${dayText(-LOOKED_INTO)} and user_id = ${session.user}
            order by id desc`)
      const records = rows.map(({ data }): FieldRecord => JSON.parse(data))
      const isShown = ({ wd, status }: FieldRecord) =>
        query.pending || wd === dayText() || FIELD_RECORD_STATES[status].refused
      const list = records.filter(isShown).slice(0, most)
      if (!session.seesPrices) for (const record of list) delete record.amount
      return { list }
    },
  },

  'POST /ops/handle': {
    right: PLANNING,
    body: Decision,
    async passes({ sql, session }, { id, action }) {
      const [row] = await sql<{ user_id: number }>`
        select user_id from field_records where company = ${session.company} and id = ${id}`
      return action === 'pass' ? row?.user_id : undefined
    },
    async run(change, body) {
      const { sql, session } = change
      const [row] = await sql<{ user_id: number; data: string }>`
        select user_id, data from field_records where company = ${session.company} and id = ${body.id}`
      if (!row) refuse('记录不存在')
      const record: FieldRecord = JSON.parse(row.data)
      if (!FIELD_RECORD_STATES[record.status].waiting) refuse(`这条记录${record.status}，不能重复处理`)
      const passes = body.action === 'pass'
      if (passes) await bookGoods(change, record, row.user_id)
      await sql`update field_records
        set is_waiting = 0, data = ${JSON.stringify({ ...record, status: passes ? '已完成' : '已驳回' })}
        where company = ${session.company} and id = ${body.id}`
      const [name, what] = [NAMES[record.kind], `${record.mat_name} ${record.qty}${record.unit}`]
      await audit(change, (passes ? '处理' : '驳回') + name, `${record.user_name} ${what}`)
      if (!passes) await notify(change, row.user_id, `❌ ${name}被驳回`, what, '现场', body.id)
    },
  },
}

/** The goods of a new record, with their amount: a request's by the master's price, any other's by the typed one. */
async function goodsOf(
  change: Acting,
  { kind, mat_name = '', sku, qty, unit = '', wh = '', price, order, vid, settles }: NewFieldRecord,
) {
  const typed = mat_name.trim() || refuse('请填写物料名称')
  if (!qty) refuse('请填写数量')
  const place = wh.trim() || (kind === 'in' ? RAW_STORE : await storeOf(change, typed, sku))
  const warehouse =
    (await WAREHOUSES.all(change)).find(({ id, name }) => id === place.toUpperCase() || name === place) ??
    refuse('仓库不存在')
  // Whoever approves the record reads the name, so it is that of the code.
  const goods = (sku && (await stockRowOf(change, sku))) || (await goodsNamed(change))(typed)
  // Whoever approves it can't serve what the stock doesn't have, nor in a unit that it doesn't know.
  const row = await rowServing(change, goods, warehouse.id)
  if (!row && kind !== 'in') refuse(`库存里没有「${goods.name}」`)
  const converted = row ? await inStockUnit(change, { qty, unit: unit.trim() }, row) : qty
  const isPick = kind === 'pick'
  const each = isPick ? (await MATERIALS.get(change, goods.sku))?.price : price
  const amount = round((isPick ? converted : qty) * (each ?? 0))
  const answers = { order, vid, settles }
  return {
    mat_name: goods.name,
    sku: goods.sku,
    qty,
    unit: unit.trim(),
    wh: warehouse.id,
    amount,
    ...answers,
  }
}

/** Where a material lies: in the raw store, or else in the first other one that has any. */
async function storeOf(reading: Acting, name: string, sku?: string) {
  const rows = (await usableNamed(reading, { name, sku })).filter(
    ({ qty, wh }) => qty > 0 && wh !== LINE_STORE,
  )
  return rows.some(({ wh }) => wh === RAW_STORE) ? RAW_STORE : (rows[0]?.wh ?? RAW_STORE)
}

async function bookGoods(
  change: Acting,
  {
    kind,
    mat_name: name,
    sku,
    unit,
    wh,
    note,
    user_name,
    amount,
    order,
    vid,
    settles,
    ...record
  }: FieldRecord,
  user: number,
) {
  const row = await rowServing(change, { sku, name }, wh)
  if (!row && kind !== 'in') refuse(`库存里没有「${name}」`)
  const goods = row ?? { sku: sku || (await newCode(change)), name, unit }
  const qty = row ? await inStockUnit(change, { qty: record.qty, unit }, row) : record.qty
  if (order && row)
    return kind === 'in'
      ? takeBackGoods(change, order, { ...row, loc: undefined, qty, by: user_name, settles })
      : handOut(change, order, { row, qty, by: user_name, rel: note, vid })
  const line = kind === 'in' ? { qty, paid: amount || undefined } : { qty: -qty }
  await bookStock(change, [{ sku: goods.sku, wh, ...line, fresh: goods }], {
    as: kind === 'pick' ? 'issue' : 'hand',
    by: user_name,
    filed: user,
    rel: note ? `${NAMES[kind]}：${note}` : NAMES[kind],
    st: '已完成',
    summary: `现场领料 ${goods.name} ${user_name}`,
  })
}

/** A code for goods that come in and that the stock has never held. */
async function newCode(change: Acting): Promise<string> {
  const code = await documentNumber(change, 'XC')
  return (await stockRowOf(change, code)) ? newCode(change) : code
}

export const waitingFieldRecords: Waiting<'record'> = {
  type: 'record',
  icon: '📝',
  name: '现场登记',
  title: '车间登记的领料和出入库，处理后才调整库存',
  sub: '有领料或出入库待处理',
  right: PLANNING,
  async find({ sql, session }, most) {
    const rows = await sql<{ data: string; count: number }>`select data, count(*) over () as count
      from field_records where company = ${session.company} and is_waiting = 1 and user_id <> ${notDecidedBy(session)}
      order by id limit ${most}`
    return counted(rows, ({ data }) => {
      const { id, kind, mat_name: name, qty, unit, user_name: by }: FieldRecord = JSON.parse(data)
      return { id, kind: NAMES[kind], name, qty, unit, by }
    })
  },
}
