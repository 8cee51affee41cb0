/** The factory tree. Every node is a row that names its parent; the factories' parent is 0. */
import { yuan } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { groupBy } from '../../../api/groups'
import {
  ByNode,
  EnergyPrice,
  type FactoriesApi,
  type Factory,
  type FactoryOperation,
  type Level,
  LineTemplate,
  NewNode,
  NodeFields,
  type UnitCost,
} from '../../../api/production/structure/factories'
import { DEFAULT_KWH_PRICE, roundedCost, unitCostOf } from '../../../api/production/structure/factory-rules'
import { isEdit } from '../../../api/edits'
import { ById, Saving } from '../../../api/schemas'
import { dayText, monthText, thisMonth } from '../../../api/times'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { firstDayOf } from '../../org/past-facts'
import { checkedName } from '../../org/people'
import { industryOf } from './operation-library'

export const factoryTables = madeIn(
  2,
  `create table factory_nodes (
    company bigint not null, id bigint not null, level text not null, parent bigint not null, data text not null,
    primary key (company, id));
  create index factory_nodes_by_parent on factory_nodes (company, parent, id)`,
  // A new price leaves alone what was made before.
  `create table kwh_prices (
    company bigint not null, since text not null, price double precision not null, primary key (company, since))`,
)

const LEVELS = {
  factory: { word: '工厂', parent: undefined },
  workshop: { word: '车间', parent: 'factory' },
  line: { word: '产线', parent: 'workshop' },
  op: { word: '工序', parent: 'line' },
} as const

interface Node {
  id: number
  parent: number
  data: string
}

const reads = { module: 'mes' } as const

export const factories: Endpoints<FactoriesApi> = {
  'GET /fac/tree': {
    right: reads,
    async run(reading) {
      const nodes = await reading.sql<Node>`
        select id, parent, data from factory_nodes where company = ${reading.session.company} order by id`
      const below = groupBy(nodes, ({ parent }) => parent)
      const grown = (parent: number, [branch, ...deeper]: string[]): object[] => {
        const children = below.get(parent) ?? []
        if (!branch) return operationsOf(children)
        return children.map(({ id, data }) => ({ id, ...JSON.parse(data), [branch]: grown(id, deeper) }))
      }
      const factories = grown(0, ['workshops', 'lines', 'ops']) as Factory[]
      return { energy_price: (await kwhPricesOf(reading))(), factories }
    },
  },

  'GET /fac/cost': {
    right: reads,
    async run(reading, { line_id }) {
      const line = await nodeOf(reading, 'line', Number(line_id ?? 0))
      const price = (await kwhPricesOf(reading))()
      const ops = operationsOf(await childrenOf(reading, line.id))
      const costs = ops.map((op) => unitCostOf(op, price))
      const total = (part: keyof UnitCost) => costs.reduce((all, cost) => all + cost[part], 0)
      return {
        energy_price: price,
        ops: ops.map((op, at) => {
          const { mat, en, lab, loss, unit } = roundedCost(costs[at]!)
          return { ...op, c_mat: mat, c_energy: en, c_labor: lab, c_loss: loss, c_unit: unit }
        }),
        total: roundedCost({
          mat: total('mat'),
          en: total('en'),
          lab: total('lab'),
          loss: total('loss'),
          unit: total('unit'),
        }),
      }
    },
  },

  'POST /fac/save': {
    right: PLANNING,
    body: Saving(ById.properties, NewNode),
    async run(change, body) {
      const { sql, session } = change
      if (isEdit(body)) {
        const [node] = await sql<Node & { level: Level }>`
          select id, parent, level, data from factory_nodes where company = ${session.company} and id = ${body.id}`
        const { level, data } = node ?? refuse('这条记录不存在，可能已被删除')
        const fields = fieldsOf(level, edited<NodeFields>(NodeFields, JSON.parse(data), body))
        await sql`update factory_nodes set data = ${JSON.stringify(fields)}
          where company = ${session.company} and id = ${body.id}`
        await audit(change, `编辑${LEVELS[level].word}`, fields.name)
        return { id: body.id }
      }
      const { level } = body
      const { word, parent } = LEVELS[level]
      const fields = fieldsOf(level, body)
      const under = parent ? (await nodeOf(change, parent, body[`${parent}_id`] ?? 0)).id : 0
      const id = await addNode(change, level, under, fields)
      await audit(change, `添加${word}`, fields.name)
      return { id }
    },
  },

  'POST /fac/del': {
    right: PLANNING,
    body: ByNode,
    async run(change, { level, id }) {
      const { data } = await nodeOf(change, level, id)
      await removeBranch(change, id)
      await audit(change, `删除${LEVELS[level].word}`, JSON.parse(data).name)
    },
  },

  'POST /fac/energy': {
    right: PLANNING,
    body: EnergyPrice,
    async run(change, { price, from }) {
      await setKwhPrice(change, price, from)
    },
  },

  'POST /fac/op/apply': {
    right: PLANNING,
    body: LineTemplate,
    again: true,
    async run(change, { line_id, code }) {
      const line = await nodeOf(change, 'line', line_id)
      const { op_names } = industryOf(code)
      for (const name of op_names) await addNode(change, 'op', line.id, fieldsOf('op', { name }))
      return { count: op_names.length }
    },
  },
}

/** Answers what a kWh cost on a day, in yuan; today without one. */
export async function kwhPricesOf({ sql, session }: InCompany) {
  const prices = await sql<{ since: string; price: number }>`
    select since, price from kwh_prices where company = ${session.company} order by since desc`
  return (day = dayText()) => prices.find(({ since }) => since <= day)?.price ?? DEFAULT_KWH_PRICE
}

export async function setKwhPrice(change: Acting, price: number, from = thisMonth()) {
  const { sql, session } = change
  const since = firstDayOf(from)
  await sql`delete from kwh_prices where company = ${session.company} and since >= ${since}`
  await sql`insert into kwh_prices (company, since, price) values (${session.company}, ${since}, ${price})`
  await audit(change, '设置电价', `${yuan(price)}/kWh，从${monthText(from)}起`)
}

/** What a node of that level keeps of the fields. */
function fieldsOf(level: Level, form: NodeFields) {
  const name = form.name.trim() ? checkedName(form.name, '名称') : refuse('请填名称')
  const {
    addr = '',
    remark = '',
    equip = '',
    mat_in = '',
    mat_in_unit = '',
    mat_out = '',
    mat_out_unit = '',
  } = form
  if (level === 'factory') return { name, addr, remark }
  if (level !== 'op') return { name, remark }
  const figures = (
    ['mat_in_qty', 'mat_price', 'mat_out_qty', 'loss_rate', 'energy_kwh', 'man_hours', 'man_rate'] as const
  ).map((field) => {
    const value = Number(form[field] ?? '')
    return [
      field,
      value >= 0 && value <= 1e9 ? value : refuse(`${NodeFields.properties[field].title}请填不小于 0 的数字`),
    ]
  })
  return { name, equip, mat_in, mat_in_unit, mat_out, mat_out_unit, ...Object.fromEntries(figures) }
}

function operationsOf(nodes: Node[]): FactoryOperation[] {
  return nodes.map(({ id, data }, at) => ({ id, seq: at + 1, ...JSON.parse(data) }))
}

async function nodeOf({ sql, session }: InCompany, level: Level, id: number) {
  const [node] = await sql<Node>`
    select id, parent, data from factory_nodes where company = ${session.company} and id = ${id} and level = ${level}`
  return node ?? refuse(`${LEVELS[level].word}不存在，可能已被删除`)
}

function childrenOf({ sql, session }: InCompany, parent: number) {
  return sql<Node>`
    select id, parent, data from factory_nodes where company = ${session.company} and parent = ${parent} order by id`
}

async function addNode({ sql, session }: InCompany, level: Level, parent: number, fields: object) {
  const id = newId()
  await sql`insert into factory_nodes (company, id, level, parent, data)
    values (${session.company}, ${id}, ${level}, ${parent}, ${JSON.stringify(fields)})`
  return id
}

async function removeBranch(change: InCompany, id: number) {
  for (const child of await childrenOf(change, id)) await removeBranch(change, child.id)
  await change.sql`delete from factory_nodes where company = ${change.session.company} and id = ${id}`
}
