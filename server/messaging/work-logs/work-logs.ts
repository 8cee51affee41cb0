/** Daily work logs, which the writer and the colleagues of the log's department read, and their template. */
import { isEdit } from '../../../api/edits'
import { MOST_IN_WINDOW } from '../../../api/lists'
import { hasDifficulty } from '../../../api/messaging/work-log-rules'
import {
  LogFieldFields,
  LogFieldKey,
  NewWorkLog,
  type WorkLog,
  type WorkLogsApi,
} from '../../../api/messaging/work-logs'
import { ById, Saving } from '../../../api/schemas'
import { dayText, shortDay } from '../../../api/times'
import type { Caller } from '../../base/caller'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Hears } from '../../base/hears'
import { newId } from '../../base/database'
import { limitOf } from '../../base/input'
import { type Acting, type InCompany, list } from '../../base/lists'
import { headsOf, ownerOf } from '../../org/people'
import { deleting, typedRow } from '../../base/plain-lists'
import { madeIn } from '../../base/made-in'
import { notify } from '../notices'

export const workLogsTables = madeIn(
  2,
  `create table work_logs (
    company bigint not null, id bigint not null, user_id bigint not null, dept text not null, data text not null,
    dept_id bigint not null default 0, primary key (company, id))`,
  `create index work_logs_by_department on work_logs (company, dept_id, user_id)`,
)

const WORK_LOG_FIELDS = list('workLogFields', {
  key: 'key',
  read: 'member',
  initial: () => [
    { key: 'done', label: '今日完成工作', ph: '写清做了什么、进度如何', rows: 4, req: true },
    { key: 'plan', label: '明日工作计划', ph: '明天准备做什么', rows: 3, req: true },
    { key: 'issue', label: '问题与困难', ph: '卡在哪、需要谁配合（没有可填"无"）', rows: 2, req: false },
    { key: 'hours', label: '投入工时', ph: '8', rows: 1, req: false },
  ],
})

export const workLogs: Endpoints<WorkLogsApi> = {
  'GET /worklog/list': {
    right: 'member',
    async run({ sql, session }, query) {
      const { company, user } = session
      const deptId = ownDepartment(session)
      const most = limitOf(query.most, MOST_IN_WINDOW, 50)
      const rows = await (query.tab === 'team'
        ? sql<{ data: string }>`select data from work_logs
            where company = ${company} and dept_id = ${deptId} and user_id <> ${user} order by id desc limit ${most}`
        : sql<{ data: string }>`select data from work_logs
            where company = ${company} and user_id = ${user} order by id desc limit ${most}`)
      const [counts] = await sql<{ all: number; mine: number; team: number }>`
        select count(*) as "all", count(case when user_id = ${user} then 1 end) as mine,
          count(case when user_id <> ${user} and dept_id = ${deptId} then 1 end) as team
        from work_logs where company = ${company}`
      return { logs: rows.map(({ data }): WorkLog => JSON.parse(data)), ...counts! }
    },
  },

  'GET /worklog/detail': {
    right: 'member',
    run: async (reading) => (await findLog(reading, Number(reading.query.id) || 0)).log,
  },

  'POST /worklog/save': {
    right: 'member',
    body: NewWorkLog,
    again: true,
    async run(change, body) {
      const { user, name, dept, deptId } = change.session
      const values: WorkLog['values'] = {}
      const labels: WorkLog['labels'] = {}
      for (const { key, label, req } of await WORK_LOG_FIELDS.all(change)) {
        values[key] = body.values[key]?.trim() ?? ''
        if (req && !values[key]) refuse(`请填写：${label}`)
        if (values[key]) labels[key] = label
      }
      const date = dayText()
      await keepLog(change, user, deptId, { id: newId(), name, dept, date, values, labels })
      await audit(change, '提交工作日志', `${name} ${shortDay(date)}`)
    },
  },

  'POST /worklog/escalate': {
    right: 'member',
    body: ById,
    async run(change, body) {
      const { log, writer, deptId } = await findLog(change, body.id)
      if (!hasDifficulty(log.values)) refuse('这篇日志没有填写困难')
      const heads = (await headsOf(change, deptId)).filter(({ id }) => id !== writer)
      // The owner is the superior of a head, and of a department that has none.
      const to = (heads.length ? heads : [await ownerOf(change)])
        .map(({ id }) => id)
        .filter((id) => id !== writer)
      if (!to.length) refuse(`${log.name} 没有可提醒的上级`)
      await notify(change, to, `⚠️ ${log.name} 的工作日志有困难待关注`, log.values.issue!, '日志', log.id)
    },
  },

  'POST /worklog/field/save': {
    right: { role: 'manager', module: 'chat', edit: true },
    body: Saving(LogFieldKey.properties, LogFieldFields),
    again: true,
    async run(change, body) {
      const fresh = async () => ({ key: `f${newId()}` })
      const field = await typedRow(change, WORK_LOG_FIELDS, LogFieldFields, fresh)
      const label = field.label.trim() || refuse('字段名称不能为空')
      await WORK_LOG_FIELDS.put(change, { ...field, label, ph: field.ph.trim() })
      await audit(change, isEdit(body) ? '修改日志模板字段' : '新增日志模板字段', label)
      return { key: field.key }
    },
  },

  'POST /worklog/field/del': deleting(WORK_LOG_FIELDS, {
    right: { role: 'manager', module: 'chat', edit: true },
    what: '日志模板字段',
    describe: ({ label }) => label,
  }),
}

export const moveWorkLogs: Hears['departmentsJoined'] = ({ sql, session: { company } }, gone, into) =>
  sql`update work_logs set dept_id = ${into} where company = ${company} and dept_id = ${gone}`

/** Those who belong to no department are no colleagues by that. */
const ownDepartment = ({ deptId }: Caller) => deptId || -1

export async function keepLog({ sql, session }: InCompany, writer: number, deptId: number, log: WorkLog) {
  await sql`insert into work_logs (company, id, user_id, dept, dept_id, data)
    values (${session.company}, ${log.id}, ${writer}, ${log.dept}, ${deptId}, ${JSON.stringify(log)})`
}

async function findLog({ sql, session }: Acting, id: number) {
  const [row] = await sql<{ user_id: number; dept_id: number; data: string }>`
    select user_id, dept_id, data from work_logs
    where company = ${session.company} and id = ${id} and (user_id = ${session.user} or dept_id = ${ownDepartment(session)})`
  return row
    ? { writer: row.user_id, deptId: row.dept_id, log: JSON.parse(row.data) as WorkLog }
    : refuse('这篇日志不存在')
}
