/** Reads the pasted or uploaded table of new employees. */
import { belowTitles, cellsOf, linesOf } from '../csv'
import { nameFault } from '../names'
import { accountedNumber } from '../money'
import { isWorking } from '../org/employee-rules'
import type { Employee } from '../org/people'
import { isDay } from '../times'
import { narrow } from '../narrow'

export const FIRST_SALARY = 6000
export const digitsOf = (phone = '') => phone.replace(/\D/g, '')

/** Two entries are taken for one person when name and the last four digits of the phone agree. */
export const personKey = ({ name, ph }: Pick<Employee, 'name' | 'ph'>) => `${name} ${digitsOf(ph).slice(-4)}`

export function parseImport(
  text: string,
  employees: readonly Employee[],
  depts: readonly { n: string; p: string[] }[],
) {
  const recordOf = new Map(employees.map((each) => [personKey(each), each]))
  const lines = belowTitles(linesOf(text), (cells) => cells.length > 1 && cells.some(isNameColumn))
  const headings = isNameColumn(lines[0] ?? '') ? cellsOf(lines.shift()!) : []
  const places = placesOf(headings)
  const width = Math.max(COLUMNS.length, headings.length)
  let above = ''
  const rows = lines.flatMap((line) => {
    // A dash stands for nothing, and a full-width digit for a digit.
    const cells = cellsOf(line).map((cell) => (/^[-–—]$/.test(cell) ? '' : narrow(cell)))
    const [listed = '', copied = '', ownDept, pos = '', join = '', typed = ''] = places.map((at) => cells[at])
    const rest = cells.slice(width)
    // Of merged cells, only the first row has the text.
    const isMerged = ownDept === '' && above !== ''
    const dept = ownDept || (isMerged ? above : '')
    above = dept
    // Lists set short names wide, with a blank between the two characters.
    const name = listed.replace(/(?<=\p{Script=Han})\s+(?=\p{Script=Han})/gu, '')
    // A phone number that was copied from a chat may bring invisible marks.
    const ph = copied.replace(/\p{Cf}/gu, '')
    if (!ph && (!name || /^(合计|总计)/.test(name))) return []
    // A salary such as 8,500 has been cut to pieces where commas part the cells.
    const salary = rest.some(Boolean) ? NaN : accountedNumber(typed)
    const found = depts.find(({ n }) => n === dept)
    const record = recordOf.get(personKey({ name, ph }))
    const isFilled = record !== undefined && isUnpaid(record)
    return {
      name,
      ph,
      dept: dept || '生产部',
      pos: pos || found?.p[0] || '员工',
      join: wholeDate(join),
      salary: salary || 0,
      /** They have an account already, and get what the list says. */
      isFilled,
      err:
        rowFault({ name, ph, dept, pos }, isFilled ? undefined : record) ||
        dayFault(join) ||
        salaryFault(salary),
      deptWarn: dept !== '' && !found,
      isMerged,
    }
  })
  // Whoever stood twice in the list would be two employees, and paid twice.
  const listed = new Map<string, number>()
  for (const [at, row] of rows.entries()) {
    const before = listed.get(personKey(row))
    if (row.err) continue
    if (before) row.err = `与第 ${before} 行重复（同名同尾号）`
    else listed.set(personKey(row), at + 1)
  }
  return rows
}
export type ImportRow = ReturnType<typeof parseImport>[number]

const isNameColumn = (heading: string) => /姓名|name/i.test(heading)

/** What the headings of another program call each column, in the usual order. */
const COLUMNS = [
  /姓名|name/i,
  /手机|电话|phone|mobile|tel/i,
  /部门|车间|dept|department/i,
  /岗位|职位|职务|工种|position|post|title/i,
  /入职|进厂|join|entry|hire/i,
  /工资|月薪|底薪|薪资|salary|wage/i,
]

/** The columns about somebody else, such as 紧急联系人电话. */
const OTHERS = /紧急|联系人|家属|亲属/

/** Where each column stands. A list without a heading for it has it at its usual place, unless another column is there. */
const placesOf = (headings: readonly string[]) =>
  COLUMNS.map((name, usual) => {
    const at = headings.findIndex((heading) => name.test(heading) && !OTHERS.test(heading))
    return at < 0 && !headings[usual] ? usual : at
  })

const dayFault = (join: string) => (join && !isDay(wholeDate(join)) ? '入职日期请填 2026-03-05 的样子' : '')

function salaryFault(salary: number) {
  return Number.isNaN(salary) ? '工资请填数字' : salary < 0 ? '工资不能为负数' : ''
}

/** Whoever came by an account has no salary until somebody enters it. */
export const isUnpaid = (employee: Employee) =>
  Boolean(employee.userId && isWorking(employee) && !employee.salary)

type Cells = Record<'name' | 'ph' | 'dept' | 'pos', string>

function rowFault({ name, ph, dept, pos }: Cells, record?: Employee) {
  if (!name) return '姓名缺失'
  if (!ph) return '手机号缺失'
  if (digitsOf(ph).length !== 11) return '手机号需 11 位'
  if (record) return isWorking(record) ? '疑似重复（同名同尾号）' : '曾在本公司任职，请在原档案中办理复职'
  return nameFault(name) ?? (dept && nameFault(dept, '部门')) ?? (pos && nameFault(pos, '岗位'))
}

/** A spreadsheet program saves 2026-03-05 as 2026/3/5 or 2026年3月5日. */
function wholeDate(text: string) {
  const parts = /^(\d{4})[/.年-](\d\d?)[/.月-](\d\d?)日?$/.exec(text.replace(/\s/g, ''))
  return (
    parts
      ?.slice(1)
      .map((part) => part.padStart(2, '0'))
      .join('-') ?? text
  )
}
