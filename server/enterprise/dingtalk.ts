/** Copies a company's contacts, approvals and punches from DingTalk. Nothing is written back, and nobody is deleted. */
import { RUNS_COMPANY } from '../../api/rights'
import {
  Days,
  type DingApproval,
  DingConfig,
  type DingFile,
  type DingPunch,
  type DingTalkApi,
} from '../../api/enterprise/dingtalk'
import { nameFault } from '../../api/names'
import { nextEmpNo } from '../../api/org/employee-rules'
import { DAY } from '../../api/times'
import type { Caller } from '../base/caller'
import type { Database } from '../base/database'
import { type Endpoints, Refusal, refuse, audit } from '../base/endpoints'
import { pruning } from '../base/jobs'
import type { Acting } from '../base/lists'
import { decipher, encipher } from '../base/secrets'
import { addDepartment, departmentsOf } from '../org/departments'
import { addEmployee, employeesOf, enrolMembers, keepEmployee } from '../org/employees'
import { logOrg } from '../org/log'
import { onlyOneNamed } from '../org/people'
import { fetchTyped } from '../outside/addresses'
import { type DingTalk, openDingTalk } from '../outside/dingtalk'
import { keepFile } from '../base/files'
import { putRow } from '../base/rows'
import type { Employee } from '../../api/org/people'

export const dingTalkTables = [
  // `ding_people` remembers whose employee record a DingTalk account is. A `settled` approval isn't fetched again.
  `create table ding_apps (company bigint primary key, corp_id text not null, appkey text not null, secret text not null);
  create table ding_people (company bigint not null, ding_id text not null, no text not null, primary key (company, ding_id));
  create table ding_approvals (
    company bigint not null, id text not null, created text not null, settled bigint not null, data text not null,
    copies text not null default '{}', primary key (company, id));
  create table ding_punches (
    company bigint not null, id text not null, at bigint not null, data text not null, primary key (company, id))`,
]

const PUNCH_DAYS = 7
export const oldDingPunches = pruning(
  (sql, now) => sql`delete from ding_punches where at < ${now - PUNCH_DAYS * DAY}`,
)

const right = RUNS_COMPANY

export const dingTalk: Endpoints<DingTalkApi> = {
  'POST /ding/config': {
    right,
    body: DingConfig,
    async run(change, body) {
      const { sql, session } = change
      const old = await appOf(change)
      const appkey = body.appkey.trim() || refuse('请填写 AppKey')
      await sql`insert into ding_apps (company, corp_id, appkey, secret)
        values (${session.company}, ${body.corpId || old.corp_id}, ${appkey}, ${encipher(body.appsecret ?? '') || old.secret})
        on conflict (company) do update set corp_id = excluded.corp_id, appkey = excluded.appkey, secret = excluded.secret`
      await audit(change, '保存钉钉配置', body.appsecret ? '已更换 AppSecret' : '')
    },
  },

  'POST /ding/sync': {
    right,
    async steps(request) {
      const contacts = await (await connect(request)).contacts()
      return request.change(({ sql }) => takeContacts({ sql, session: request.session }, contacts))
    },
  },

  'POST /ding/approval/sync': {
    right,
    body: Days(365),
    async steps(request, { days }) {
      const ding = await connect(request)
      const templates = await ding.templates()
      const now = Date.now()
      let saved = 0
      for (const { code, name } of templates)
        for (const id of await ding.approvalIds(code, now - days * DAY, now)) {
          await copyApproval(request, ding, id, name)
          saved++
        }
      return { templates: templates.length, saved }
    },
  },

  'POST /ding/attendance/sync': {
    right,
    body: Days(PUNCH_DAYS),
    async steps(request, { days }) {
      const ding = await connect(request)
      const { people } = await ding.contacts()
      const now = Date.now()
      const punches = await ding.punches(people, now - days * DAY, now)
      await request.change(async ({ sql }) => {
        for (const { id, ...punch } of punches)
          await sql`insert into ding_punches (company, id, at, data)
            values (${request.session.company}, ${id}, ${punch.userCheckTime || now}, ${JSON.stringify(punch)})
            on conflict (company, id) do update set data = excluded.data`
      })
      return { users: people.length, saved: punches.length }
    },
  },

  'GET /biz/approval': {
    right,
    async run({ sql, session }) {
      const rows = await sql<{ data: string }>`
        select data from ding_approvals where company = ${session.company} order by created desc, id limit 1000`
      return rows.map(({ data }): DingApproval => JSON.parse(data))
    },
  },

  'GET /biz/attendance': {
    right,
    async run({ sql, session }) {
      const rows = await sql<{ data: string }>`
        select data from ding_punches where company = ${session.company} and at >= ${Date.now() - PUNCH_DAYS * DAY}`
      return rows.map(({ data }): DingPunch => JSON.parse(data))
    },
  },
}

async function appOf({ sql, session }: Acting) {
  const [app] = await sql<{ corp_id: string; appkey: string; secret: string }>`
    select corp_id, appkey, secret from ding_apps where company = ${session.company}`
  return app ?? { corp_id: '', appkey: '', secret: '' }
}

async function connect(request: Acting) {
  const { appkey, secret } = await appOf(request)
  if (!secret) refuse('未配置钉钉应用，请先在企业设置中填写 AppKey 和 AppSecret')
  return openDingTalk(appkey, decipher(secret))
}

type Contacts = Awaited<ReturnType<DingTalk['contacts']>>

/** People become employee records, without accounts. One is recognised by an earlier copy, the phone, or the name. */
async function takeContacts(change: Acting, { depts, people }: Contacts) {
  const { sql, session } = change
  const { company } = session
  await takeDepartments(change, depts)
  await enrolMembers(change)
  const records = await employeesOf(sql, company)
  const copies = await sql<{ ding_id: string; no: string }>`
    select ding_id, no from ding_people where company = ${company}`
  const numbers = new Map(copies.map(({ ding_id, no }) => [ding_id, no]))
  const copied = new Set(numbers.values())
  let others = records.filter(({ no }) => !copied.has(no))
  let next = nextEmpNo(records)
  let [added, updated] = [0, 0]
  for (const person of people) {
    const { id, name, phone, dept, title, hired } = person
    if (nameFault(name)) continue
    const old = records.find(({ no }) => no === numbers.get(id)) ?? recordOf(person, others)
    const no = old?.no ?? next
    const details = {
      dept: dept || old?.dept || '未分组',
      pos: title || old?.pos || '员工',
      ph: phone || old?.ph || '',
    }
    if (!old) {
      await addEmployee(sql, company, { no, name, ...details, tags: [], join: hired, st: '在职' })
      next = nextEmpNo([{ no }])
      added++
    } else if (details.dept !== old.dept || details.pos !== old.pos || details.ph !== (old.ph ?? '')) {
      await keepEmployee(sql, company, { ...old, ...details })
      updated++
    }
    others = others.filter((record) => record !== old)
    await putRow(sql, 'ding_people', { company, ding_id: id }, { no })
  }
  await logOrg(sql, session, '员工', '钉钉同步', `新增 ${added} 人，更新 ${updated} 人`)
  return { depts: depts.length, added, updated }
}

/** New departments come under the one above them. */
async function takeDepartments({ sql, session }: Acting, depts: Contacts['depts']) {
  const ids = new Map((await departmentsOf(sql, session.company)).map(({ id, name }) => [name, id]))
  for (const { name, parent } of depts) {
    if (nameFault(name) || ids.has(name)) continue
    const above = ids.get(parent) ?? 0
    ids.set(name, await addDepartment(sql, session.company, { name, parent: above, posts: [], heads: [] }))
  }
}

/** Whose record this is, by the phone, or by a name that only one of those bears who have no other phone. */
function recordOf({ name, phone }: Contacts['people'][number], records: Employee[]) {
  const byPhone = phone ? records.find(({ ph }) => ph === phone) : undefined
  const withoutOtherPhone = records.filter(({ ph }) => !ph || !phone)
  return byPhone ?? onlyOneNamed(withoutOtherPhone, name)
}

type Copying = Pick<Database, 'sql' | 'change'> & { session: Caller }

/** Each approval is stored by itself, so a synchronisation that breaks off keeps what it has got. */
async function copyApproval(request: Copying, ding: DingTalk, id: string, template: string) {
  const { company } = request.session
  const [old] = await request.sql<{ settled: number; copies: string }>`
    select settled, copies from ding_approvals where company = ${company} and id = ${id}`
  if (old?.settled) return
  const copies = new Map<string, string>(Object.entries(JSON.parse(old?.copies ?? '{}')))
  const approval = await ding.approval(id, template)
  let settled = ['COMPLETED', 'TERMINATED', 'CANCELED'].includes(approval.status)
  for (const field of approval.formValues) {
    const files = filesIn(field.value)
    for (const file of files) {
      const fileId = String(file.fileId)
      file.localUrl = copies.get(fileId) ?? (await copyFile(request, ding, id, file))
      if (file.localUrl) copies.set(fileId, file.localUrl)
      else settled = false
    }
    if (files.length) field.value = JSON.stringify(files)
  }
  const kept = { data: JSON.stringify(approval), copies: JSON.stringify(Object.fromEntries(copies)) }
  const columns = { created: approval.createTime, settled, ...kept }
  await request.change(({ sql }) => putRow(sql, 'ding_approvals', { company, id }, columns))
}

function filesIn(value: string): DingFile[] {
  try {
    const files = JSON.parse(value)
    return Array.isArray(files) && files.every((file) => file?.fileId) ? files : []
  } catch {
    return []
  }
}

/** A file that can't be fetched or stored stays at DingTalk, and the next synchronisation tries it again. */
async function copyFile({ change, session }: Copying, ding: DingTalk, approval: string, file: DingFile) {
  try {
    const address = await ding.fileAddress(approval, String(file.fileId))
    const reply = await fetchTyped(address, { patience: 60_000, most: 20_000_000 })
    if (!reply.ok) return undefined
    const type = reply.headers.get('content-type')?.split(';')[0] ?? ''
    const bytes = new Uint8Array(await reply.arrayBuffer())
    return await change(({ sql }) =>
      keepFile(sql, session, { type, bytes, name: String(file.fileName ?? '') }),
    )
  } catch (error) {
    if (error instanceof Refusal) return undefined
    throw error
  }
}
