/** The company's library of standard operations. It begins with those of the company's industry. */
import {
  ByIndustry,
  OperationForm,
  type OperationLibraryApi,
  type StandardOperation,
  Wages,
} from '../../../api/production/structure/operation-library'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { audit } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { beginOperations, INDUSTRIES } from '../../shell/industries'

const sets = { role: 'manager' } as const
const GONE = '工序不存在，可能已被删除'

export const operationLibrary: Endpoints<OperationLibraryApi> = {
  'GET /ind/detail': {
    right: 'member',
    async run({ query }) {
      const { name, fields } = INDUSTRIES.find(({ code }) => code === query.code) ?? {}
      return { name, fields }
    },
  },

  'GET /routing/list': {
    right: { module: 'mes' },
    async run({ sql, session }) {
      const list = await sql<StandardOperation>`
        select id, seq, name, wage_type, wage, unit from standard_operations where company = ${session.company} order by seq`
      const [company] = await sql<{
        industry: string
      }>`select industry from companies where id = ${session.company}`
      return { list, industry: company?.industry ?? '' }
    },
  },

  'POST /routing/save': {
    right: sets,
    body: OperationForm,
    async run(change) {
      const { sql, session, body } = change
      const { id, wage_type, wage } = body
      const name = body.name.trim() ? checkedName(body.name, '工序名称') : refuse('请填工序名称')
      const unit = body.unit || '件'
      if (id) {
        const found =
          await sql`update standard_operations set name = ${name}, wage_type = ${wage_type}, wage = ${wage}, unit = ${unit}
          where company = ${session.company} and id = ${id} returning id`
        if (!found.length) refuse(GONE)
      } else {
        const [last] = await sql<{ seq: number }>`
          select seq from standard_operations where company = ${session.company} order by seq desc limit 1`
        await sql`insert into standard_operations (company, id, seq, name, wage_type, wage, unit)
          values (${session.company}, ${newId()}, ${(last?.seq ?? 0) + 1}, ${name}, ${wage_type}, ${wage}, ${unit})`
      }
      await audit(change, '标准工序配置', `${name} ¥${wage}/${unit}`)
      return null
    },
  },

  'POST /routing/apply': {
    right: sets,
    body: ByIndustry,
    async run(change) {
      const { sql, session, body } = change
      const industry = industryOf(body.code)
      await sql`delete from standard_operations where company = ${session.company}`
      await beginOperations(sql, session.company, industry)
      await audit(change, '套用行业模板', industry.name)
      return { count: industry.op_names.length }
    },
  },

  'POST /routing/wage/batch': {
    right: sets,
    body: Wages,
    async run(change) {
      const { sql, session, body } = change
      for (const { id, wage, wage_type } of body.items) {
        const found = await sql`update standard_operations set wage = ${wage}, wage_type = ${wage_type}
          where company = ${session.company} and id = ${id} returning id`
        if (!found.length) refuse(GONE)
      }
      await audit(change, '批量设置工价', `${body.items.length} 道工序`)
      return null
    },
  },
}

export function industryOf(code: string) {
  return INDUSTRIES.find((industry) => industry.code === code) ?? refuse('没有这个行业')
}
