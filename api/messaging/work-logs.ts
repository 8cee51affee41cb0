import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Saving, Text } from '../schemas'

export const NewWorkLog = Type.Object({
  values: Type.Record(Type.String(), Text('日志内容', 10_000), { maxProperties: 200 }),
})

export interface WorkLog {
  id: number
  name: string
  dept: string
  /** YYYY-MM-DD */
  date: string
  /** The texts by the keys of the template's fields. */
  values: Record<string, string>
  /** What the fields were called that day, by their keys. Older logs go by today's template. */
  labels?: Record<string, string>
}

export const LogFieldKey = Type.Object({ key: Text('字段', 30) })
export const LogFieldFields = Type.Object({
  label: Text('字段名称', 50),
  /** The hint in the empty field. */
  ph: Text('提示语', 200),
  rows: Type.Integer({ minimum: 1, title: '行数' }),
  req: Type.Boolean({ title: '必填' }),
})
type LogFieldKey = Static<typeof LogFieldKey>
export type LogField = LogFieldKey & Static<typeof LogFieldFields>

export interface WorkLogsApi {
  /** `?tab=team&most=`: the caller's newest logs, or those of the others in the caller's department, and the counts. */
  'GET /worklog/list': { data: { logs: WorkLog[]; all: number; mine: number; team: number } }
  /** `?id=` */
  'GET /worklog/detail': { data: WorkLog }
  'POST /worklog/save': { body: Static<typeof NewWorkLog>; data: null }
  /** Tells the heads of the writer's department of the log's difficulty. */
  'POST /worklog/escalate': { body: ById; data: null }
  'POST /worklog/field/save': { body: Saving<LogFieldKey, Static<typeof LogFieldFields>>; data: LogFieldKey }
  'POST /worklog/field/del': { body: { id: string }; data: null }
}
