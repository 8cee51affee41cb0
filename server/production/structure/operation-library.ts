/** The company's library of standard operations. It begins with those of the company's industry. */
import { yuan } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import {
  ByIndustry,
  OperationFields,
  type OperationLibraryApi,
  type StandardOperation,
  Wage,
  Wages,
} from '../../../api/production/structure/operation-library'
import { priceAsked } from '../../../api/production/structure/piece-rates'
import { stepUnit } from '../../../api/production/structure/routing-rules'
import { isEdit } from '../../../api/edits'
import { ById, Saving } from '../../../api/schemas'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { putRow } from '../../base/rows'
import { checkedName } from '../../org/people'
import { beginOperations, INDUSTRIES } from '../../shell/industries'
import { keepPrices, standardOperations } from './former-prices'
import { correctRates } from './mistyped-rates'
import { ROUTINGS } from './records'

export const operationLibrary: Endpoints<OperationLibraryApi> = {
  'GET /ind/detail': {
    right: 'member',
    async run(_, query) {
      const { name, fields } = INDUSTRIES.find(({ code }) => code === query.code) ?? {}
      return { name, fields }
    },
  },

  'GET /routing/list': {
    right: { module: 'mes' },
    async run(reading) {
      const { sql, session } = reading
      const list = await standardOperations(reading)
      const [company] = await sql<{
        industry: string
      }>`select industry from companies where id = ${session.company}`
      const industry = company?.industry ?? ''
      return { list, industry, industryName: INDUSTRIES.find(({ code }) => code === industry)?.name ?? '' }
    },
  },

  'POST /routing/save': {
    right: PLANNING,
    body: Saving(ById.properties, OperationFields),
    async run(change, body) {
      const { sql, session } = change
      const operation = isEdit(body)
        ? edited(OperationFields, await operationOf(change, body.id), body)
        : { id: newId(), seq: await nextNumber(change), ...declared(OperationFields, body) }
      const { id, seq, wage_type, wage } = operation
      const name = operation.name.trim() ? checkedName(operation.name, '工序名称') : refuse('请填工序名称')
      const unit = operation.unit.trim() || refuse('请填单位')
      await checkSteps(change, { ...operation, name, unit })
      const before = await keepLibraryPrices(change)
      const columns = { seq, name, wage_type, wage: wage ?? null, unit }
      await putRow(sql, 'standard_operations', { company: session.company, id }, columns)
      await correctRates(change, { before, now: await standardOperations(change) })
      await audit(
        change,
        '标准工序配置',
        `${name} ${wage === undefined ? '未设工价' : `${yuan(wage)}/${unit}`}`,
      )
      return { id }
    },
  },

  'POST /routing/apply': {
    right: PLANNING,
    body: ByIndustry,
    async run(change, body) {
      const { sql, session } = change
      const industry = industryOf(body.code)
      await keepLibraryPrices(change)
      await sql`delete from standard_operations where company = ${session.company}`
      const steps = (await ROUTINGS.all(change)).flatMap((routing) =>
        routing.steps.map((step) => [step.name, stepUnit(routing, step)] as const),
      )
      await beginOperations(sql, session.company, industry, new Map(steps))
      await audit(change, '套用行业模板', industry.name)
      return { count: industry.op_names.length }
    },
  },

  'POST /routing/wage/batch': {
    right: PLANNING,
    body: Wages,
    async run(change, body) {
      const { sql, session } = change
      const prices = await keepLibraryPrices(change)
      for (const { id, ...edit } of body.items) {
        const before = await operationOf(change, id)
        const { wage } = edited(Wage, before, edit)
        await checkSteps(change, { ...before, wage })
        await sql`update standard_operations set wage = ${wage ?? null} where company = ${session.company} and id = ${id}`
      }
      await correctRates(change, { before: prices, now: await standardOperations(change) })
      await audit(change, '批量设置工价', `${body.items.length} 道工序`)
    },
  },
}

/** What was done until yesterday is paid by the library's former prices. They are kept beside those of the routings, with no code. */
async function keepLibraryPrices(change: InCompany) {
  const before = await standardOperations(change)
  await keepPrices(change, '', before)
  return before
}

/** A price has to fit the unit in which the routings count the operation, unless they name one of their own. */
async function checkSteps(change: InCompany, operation: StandardOperation) {
  for (const routing of await ROUTINGS.all(change))
    for (const step of routing.steps) {
      const at = step.name === operation.name && { routing, step }
      const asked = at && priceAsked({ at, name: step.name }, stepUnit(routing, step), [operation])
      if (asked) refuse(`${asked.why}\n工艺「${routing.prod}」按「${asked.unit}」计算这道工序`)
    }
}

export function industryOf(code: string) {
  return INDUSTRIES.find((industry) => industry.code === code) ?? refuse('没有这个行业')
}

async function operationOf(reading: InCompany, id: number) {
  const operation = (await standardOperations(reading)).find((each) => each.id === id)
  return operation ?? refuse('工序不存在，可能已被删除')
}

async function nextNumber({ sql, session }: InCompany) {
  const [last] = await sql<{ seq: number }>`
    select seq from standard_operations where company = ${session.company} order by seq desc limit 1`
  return (last?.seq ?? 0) + 1
}
