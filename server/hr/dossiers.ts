/** New employees, the import, and what a dossier shows beside the record. The records themselves are in `org/`. */
import type { Static } from '@sinclair/typebox'
import { HIRING } from '../../api/org/hr-rights'
import { stateOf } from '../../api/approval/documents/record'
import { type DossiersApi, Import, NewEmployee, OwnEdit } from '../../api/hr/dossiers'
import { digitsOf, FIRST_SALARY, isUnpaid, personKey } from '../../api/hr/import-rules'
import { inScope, nextEmpNo } from '../../api/org/employee-rules'
import type { Employee } from '../../api/org/people'
import { dayText, thisMonth } from '../../api/times'
import { checkedDay } from '../base/days'
import { declared } from '../base/edits'
import { type Endpoints, refuse } from '../base/endpoints'
import type { Acting } from '../base/lists'
import { addDepartment, departmentsOf } from '../org/departments'
import {
  addEmployee,
  employeeByNo,
  employeesOf,
  keepEmployee,
  refuseReturner,
  scopeOf,
} from '../org/employees'
import { logOrg } from '../org/log'
import { checkedName } from '../org/people'
import { linkRecords } from '../org/record-links'
import { guarded } from '../org/accounts/standing'
import { ASSESSMENTS } from './assessments'
import { ATTENDANCE_GROUPS } from './attendance/groups'
import { ARCHIVES, LEAVES, OVERTIME, quotaOf, TRANSFERS } from './applications/request-records'
import { myself, READ } from './staff'
import { tallyOf } from './attendance/tallies'

export const dossiers: Endpoints<DossiersApi> = {
  'POST /hr/emp/add': {
    right: HIRING,
    body: NewEmployee,
    async run(change, body) {
      const { sql, session } = change
      const { no, ...newcomer } = declared(NewEmployee, body)
      // The spread order matters: newRecord fills the contract fields with empty strings, and
      // firstContract then overwrites the number, the start and the end.
      const employee = { ...newRecord(no, newcomer, FIRST_SALARY), ...firstContract(no, body.join) }
      if (await employeeByNo(change, body.no)) refuse('工号已存在')
      await refuseReturner(change, employee)
      // The insert and the linking run together inside guarded. The log entry is written after
      // both, so a refusal in either leaves no entry.
      await guarded(change, async () => {
        await addEmployee(sql, session.company, employee)
        await linkRecords(sql, session.company)
      })
      await logOrg(sql, session, '员工', '新增', employee.name, `${body.no} · ${body.dept} ${body.pos}`)
    },
  },

  'POST /hr/emp/import': {
    right: HIRING,
    body: Import,
    limit: 4_000_000,
    run: (change) => guarded(change, () => importEmployees(change)),
  },

  'POST /hr/emp/own': {
    right: 'member',
    body: OwnEdit,
    // Just `emg` is taken from the request. Every other field is copied from the caller's stored
    // record, so members can't alter their pay or department here.
    async run(change, { emg }) {
      await keepEmployee(change.sql, change.session.company, {
        ...(await myself(change)),
        emg,
      })
    },
  },

  'GET /hr/dossier': {
    right: READ,
    async run(reading, { no }) {
      const employee = await employeeByNo(reading, no ?? '')
      // An unknown number and an employee out of scope get the same refusal, so the answer doesn't
      // reveal which numbers exist.
      if (!employee || !inScope(await scopeOf(reading), employee)) return refuse('只能查看本部门员工的档案')
      return {
        month: await tallyOf(reading, employee, thisMonth()),
        annual: (await quotaOf(reading, employee.no)).annual,
        lastLeave: (await LEAVES.shown(reading, { of: employee.no })).findLast(
          ({ st }) => stateOf(st).passed,
        ),
      }
    },
  },

  'GET /hr/counts': {
    right: READ,
    async run(reading) {
      return {
        leaves: (await LEAVES.open(reading)).length,
        transfers: (await TRANSFERS.open(reading)).filter(({ st }) => stateOf(st).waits).length,
        overtime: (await OVERTIME.open(reading)).length,
        archives: (await ARCHIVES.all(reading)).filter(({ st }) => st === '调出中').length,
        groups: await ATTENDANCE_GROUPS.count(reading),
        assess: (await ASSESSMENTS.shown(reading, { during: thisMonth() })).length,
      }
    },
  },
}

/**
 * Works in two passes over the same rows: first it completes records that are already there but
 * unpaid, then it adds the people whose personKey is unknown. A row whose person is known and paid
 * changes nothing.
 */
async function importEmployees({ sql, session, body }: Acting & { body: Static<typeof Import> }) {
  const { company } = session
  const listed = declared(Import, body).rows
  const before = await employeesOf(sql, company)
  const employeeOf = new Map(before.map((employee) => [personKey(employee), employee]))
  let filled = 0
  for (const { join, salary, ...row } of listed) {
    const employee = employeeOf.get(personKey(row))
    if (!employee || !isUnpaid(employee) || !(salary || join)) continue
    checkedDay(join, '入职日期')
    // A row may bring a salary without a day. The recorded join date then stays.
    const since = join || employee.join
    await keepEmployee(sql, company, { ...employee, salary, join: since }, since)
    filled++
  }
  const depts = new Set((await departmentsOf(sql, company)).map(({ name }) => name))
  // Rows with the same personKey collapse into one: the last row's values win, at the first one's
  // place. Rows A1, B, A2 give A2, B.
  const newcomers = new Map(listed.map((row) => [personKey(row), row]))
  const rows = [...newcomers].flatMap(([key, row]) => (employeeOf.has(key) ? [] : row))
  let no = nextEmpNo(before)
  for (const row of rows) {
    if (!depts.has(row.dept))
      await addDepartment(sql, company, {
        name: checkedName(row.dept, '部门名称'),
        parent: 0,
        posts: [row.pos],
        heads: [],
      })
    // Remembering the name keeps a second row of the same new department from creating it again.
    depts.add(row.dept)
    // Unlike a single addition, an import adds no first contract; its fields stay empty.
    await addEmployee(sql, company, newRecord(no, row, row.salary))
    // The next number follows from the one just given, so the employees needn't be read again for
    // each row.
    no = nextEmpNo([{ no }])
  }
  await linkRecords(sql, company)
  if (rows.length) await logOrg(sql, session, '员工', '批量新增', `${rows.length} 人`)
  if (filled) await logOrg(sql, session, '员工', '补全档案', `${filled} 人的基本工资和入职日期`)
  return { count: rows.length, filled }
}

type Newcomer = Required<Pick<Employee, 'name' | 'ph' | 'dept' | 'pos' | 'join'>>

/**
 * Builds a full record for both ways of adding people. Later spreads win, so the checked name, the
 * cleaned phone and the given salary replace what the newcomer brought.
 */
function newRecord(no: string, newcomer: Newcomer, salary: number): Employee {
  const { ph } = newcomer
  const name = checkedName(newcomer.name)
  checkedDay(newcomer.join, '入职日期')
  // Digits are counted before the cleaning below, which strips spaces and hyphens: "137 0000-0001"
  // has 11 digits and is kept as 13700000001.
  if (digitsOf(ph).length < 11) refuse('请填写 11 位手机号')
  const unsaid = { id: '', cno: '', cs: '', ce: '', cst: '', emg: '' }
  return { ...unsaid, ...newcomer, no, name, ph: ph.replace(/[\s-]/g, ''), salary, st: '在职' }
}

/** It runs until the end of the third year from now. */
function firstContract(no: string, join: string) {
  // The year is that of today, not of the join date. In 2025, E004 gets HT-2025-004, ending on
  // 2028-12-31, even if they joined in 2020.
  const year = Number(dayText().slice(0, 4))
  return { cno: `HT-${year}-${no.slice(1)}`, cs: join, ce: `${year + 3}-12-31` }
}
