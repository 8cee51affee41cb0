/** The log of what people ask the assistant, and the phrases that administrators teach it. */
import { RUNS_COMPANY } from '../../../api/rights'
import { DAY } from '../../../api/times'
import {
  Asked,
  type Learning,
  type LearningApi,
  type Often,
  Phrase,
  type Vocabulary,
} from '../../../api/workbench/assistant'
import { INTENT_NAMES, stripped } from '../../../api/workbench/assistant/intents'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { pruning } from '../../base/jobs'
import { putRow } from '../../base/rows'

export const assistantTables = [
  `create table assistant_log (
    company bigint not null, id bigint not null, user_id bigint not null, role text not null, dept text not null,
    q text not null, intent text not null, ok bigint not null, at bigint not null, primary key (company, id));
  create index assistant_log_by_user on assistant_log (company, user_id);
  create table assistant_phrases (
    company bigint not null, q text not null, intent text not null, id bigint not null, primary key (company, q))`,
]

export const pruneAssistantLog = pruning(
  (sql, now) => sql`delete from assistant_log where at < ${now - 180 * DAY}`,
)

const TEACHERS = RUNS_COMPANY

export const learning: Endpoints<LearningApi> = {
  'GET /ai/alias/list': {
    right: 'member',
    async run({ sql, session: { company } }) {
      const list = await sql<Phrase>`
        select q, intent from assistant_phrases where company = ${company} order by id desc`
      const [row] = await sql<{ industry: string }>`select industry from companies where id = ${company}`
      return { list, terms: { ...INDUSTRY_TERMS[row?.industry ?? ''], ...EVERYDAY_TERMS } }
    },
  },

  'POST /ai/alias/save': {
    right: TEACHERS,
    body: Phrase,
    async run(change, { q, intent }) {
      if (!stripped(q) && intent !== 'none') refuse('这句话只有标点，学不了')
      const { company } = change.session
      await putRow(change.sql, 'assistant_phrases', { company, q }, { intent, id: newId() })
      await audit(change, '教助手新说法', `${q} → ${INTENT_NAMES[intent]}`)
    },
  },

  'POST /ai/learn': {
    right: 'member',
    body: Asked,
    async run({ sql, session: { company, user, role, dept } }, { q, intent, ok }) {
      await sql`insert into assistant_log (company, id, user_id, role, dept, q, intent, ok, at)
        values (${company}, ${newId()}, ${user}, ${role}, ${dept}, ${q}, ${intent}, ${ok}, ${Date.now()})`
    },
  },

  'GET /ai/learn/list': {
    right: TEACHERS,
    async run({ sql, session: { company } }) {
      const [counts] = await sql<Pick<Learning, 'total' | 'bad'>>`
        select count(*) as total, count(*) filter (where ok = 0) as bad from assistant_log where company = ${company}`
      const unmatched = await sql<Often>`
        select q, count(*) as n from assistant_log where company = ${company} and ok = 0
          and q not in (select q from assistant_phrases where company = ${company})
        group by q order by n desc, max(id) desc limit 100`
      const hot = await sql<Often>`
        select q, count(*) as n from assistant_log where company = ${company}
        group by q order by n desc, max(id) desc limit 30`
      const byRole = await sql<Learning['byRole'][number]>`
        select role, dept, count(*) as n from assistant_log where company = ${company}
        group by role, dept order by n desc, max(id) desc`
      return { ...counts!, unmatched, hot, byRole }
    },
  },

  'GET /ai/profile': {
    right: 'member',
    async run({ sql, session: { company, user } }) {
      const rows = await sql<{ q: string }>`
        select q from assistant_log where company = ${company} and user_id = ${user} and ok = 1
          and q not in (select q from assistant_phrases where company = ${company} and intent = 'none')
        group by q having count(*) >= 3 order by count(*) desc, max(id) desc limit 3`
      return { hot: rows.map(({ q }) => q) }
    },
  },
}

/** What people say in every factory. */
const EVERYDAY_TERMS: Vocabulary['terms'] = {
  厂里怎么样: 'dash_all',
  厂里情况: 'dash_all',
  还剩多少: 'stock',
  还有多少料: 'stock',
  要我批: 'approval',
  等我批: 'approval',
  天假: 'leave_page',
  请个假: 'leave_page',
}

/** What the people of an industry say, by the industry's code. The first term that a sentence contains decides. */
const INDUSTRY_TERMS: Record<string, Vocabulary['terms']> = {
  general: { 领零件: 'pick', 还有多少零件: 'stock', 今天装了多少: 'dash_prod' },
  print: { 领纸: 'pick', 领油墨: 'pick', 还有多少纸: 'stock', 今天印了多少: 'dash_prod' },
  electron: { 领元件: 'pick', 还有多少元件: 'stock', 今天贴了多少: 'dash_prod' },
  textile: { 领布: 'pick', 领面料: 'pick', 还有多少布: 'stock', 今天缝了多少: 'dash_prod' },
  food: { 领配料: 'pick', 还有多少原料: 'stock', 今天包了多少: 'dash_prod' },
  metal: { 领钢材: 'pick', 领刀具: 'pick', 还有多少钢材: 'stock', 今天加工了多少: 'dash_prod' },
  chem: { 领助剂: 'pick', 还有多少原料: 'stock', 今天灌了多少: 'dash_prod' },
}
