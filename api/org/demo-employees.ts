/*
 * Builds the demonstration company's employee records from one table of seeds. Each call of
 * `demoEmployees` makes new objects and counts the contract dates from the current day. `demoWho`
 * finds a person by name, in the accounts first and then in the same seeds.
 */
import { DEMO_PEOPLE } from '../demo'
import { dayText } from '../times'
import { DEMO_DEPTS } from './departments'
import type { Employee } from './people'
import type { Who } from './who'

/**
 * The contract's text must be a key of `DAYS_LEFT`, since it is looked up there for the dates.
 */
type Seed = [
  no: string,
  name: string,
  dept: string,
  pos: string,
  joined: string,
  salary: number,
  contract: keyof typeof DAYS_LEFT,
]

/** How far from today the contracts end, so that the demonstration never grows old. */
const DAYS_LEFT = { 生效: 500, '30天内到期': 18, 已过期: -12 }

/**
 * The order matters: phone and id figures come from a row's position, so a row put in between
 * changes those of the rows after it.
 */
const SEEDS: Seed[] = [
  ['E001', '岚峪', '总经办', '总经理', '2018-03-01', 35000, '生效'],
  ['E012', '陈国梁', '生产部', '生产主管', '2019-05-06', 16000, '生效'],
  ['E023', '赵永福', '生产一部', '车间主任', '2020-02-17', 12000, '生效'],
  ['E031', '孙立新', '生产二部', '车间主任', '2020-08-10', 11800, '30天内到期'],
  ['E045', '周建军', '印刷车间', '机长', '2021-03-15', 9800, '生效'],
  ['E067', '李小满', '后道车间', '装订工', '2022-06-20', 7000, '已过期'],
  ['E088', '吴晓燕', '销售部', '销售经理', '2019-11-04', 15000, '30天内到期'],
  ['E102', '郑文静', '财务部', '会计', '2021-09-01', 10500, '生效'],
]

/** One of the demonstration's people, as records know them. */
export function demoWho(name: string): Who {
  const member = DEMO_PEOPLE.find((each) => each.name === name)
  // The empty array leaves `emp` undefined for a name without a seed.
  const [emp] = SEEDS.find((seed) => seed[1] === name) ?? []
  return member ? { id: member.id, name } : { id: 0, emp, name }
}

/** The demonstration company's people. */
export const demoEmployees = () =>
  SEEDS.map(([no, name, dept, pos, join, salary, cst], at): Employee => {
    // For E031, at position 3, the phone is 138****3400, from 8 - 0 and 1207 + 3 * 731. Its
    // contract ends in 18 days and began 3 * 365 days before that, 1077 days ago.
    return {
      no,
      name,
      dept,
      // The back end replaces it by the department's own.
      deptId: DEMO_DEPTS.findIndex(([name]) => name === dept) + 1,
      pos,
      tags: [],
      isHead: true,
      join,
      ph: `13${8 - (at % 3)}****${String(1207 + at * 731).padStart(4, '0')}`,
      id: `3702**********${String(1013 + at * 97)}`,
      cno: `HT-${join.slice(0, 4)}-${no.slice(1)}`,
      cs: dayText(DAYS_LEFT[cst] - 3 * 365),
      ce: dayText(DAYS_LEFT[cst]),
      cst,
      salary,
      emg: `家属 139****${String(2046 + at * 313)}`,
    }
  })
