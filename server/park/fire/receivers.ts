/** Who hears of an alarm while the company has named nobody, and who hears how it ended. */
import type { FireAlarm } from '../../../api/park/fire'
import { SETTLES_ALARMS } from '../../../api/park/fire/duties'
import { SAFETY_OFFICER } from '../../../api/org/tags'
import type { Acting, InCompany } from '../../base/lists'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { employeesOf } from '../../org/employees'
import { membersByRole, whoSeesTo } from '../../org/people'

/** 管理层, the safety officers, and whoever may settle the alarm. */
export async function caretakers(within: InCompany) {
  const [admins, settling, employees] = await Promise.all([
    membersByRole(within, 'admin'),
    whoSeesTo(within, SETTLES_ALARMS),
    employeesOf(within.sql, within.session.company),
  ])
  const officers = employees.flatMap(({ userId, tags }) =>
    userId && tags?.includes(SAFETY_OFFICER) ? userId : [],
  )
  return [...admins.map(({ id }) => id), ...settling, ...officers]
}

/** Whoever was told of the alarm may still stand outside. This notice names no record: it asks for nothing. */
export async function tellOutcome(change: Acting, { id, title, detail }: FireAlarm, outcome: string) {
  const { sql, session } = change
  const told = await sql<{ id: number }>`select user_id as id from members m
    where company = ${session.company} and user_id <> ${session.user} and exists (
      select 1 from notices n where n.company = m.company and n.user_id = m.user_id and n.id > ${id}
        and n.kind = 'fire' and n.record = ${String(id)})`
  await settleNoticesOf(change, 'fire', id)
  const people = told.map(({ id }) => id)
  await notify(
    change,
    people,
    `✅ 消防告警${outcome} · ${title}`,
    `${detail.split('\n', 1)[0]}\n处理人：${session.name}`,
    'fire',
  )
}
