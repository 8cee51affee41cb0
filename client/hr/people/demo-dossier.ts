/** What the system keeps of nobody, made up from the employee number for the demonstration's dossiers. */
import { isDemoCompany } from '../../shell/storage/lists'
import type { Employee } from '../../../api/org/people'
import { dayText, monthBefore, thisMonth } from '../../../api/times'

type Facts = [label: string, value: string][]

/**
 * Drops the first character and reads the rest as a number: E002 gives 2. Where that yields
 * nothing usable, or zero, 1 is taken, so the sums below always have a number to work with.
 */
const numberOf = ({ no }: Employee) => Number(no.slice(1)) || 1

type Details = Record<'person' | 'contact' | 'bank' | 'contract' | 'insurance', Facts>

/**
 * Every group is present but empty, so callers can spread them into their own facts without asking
 * which kind of company it is.
 */
const NONE: Details = { person: [], contact: [], bank: [], contract: [], insurance: [] }

/** Empty in a real company. */
export function demoDetails(employee: Employee): Details {
  if (!isDemoCompany()) return NONE
  const n = numberOf(employee)
  // The same employee always gets the same choice. For 2, a list of two gives its first entry and
  // a list of four its third; an entry written twice comes up more often.
  const pick = (...choices: string[]) => choices[n % choices.length]!
  // Employee 2 is born in 1977 and began work in 2008. The years stay within 1975 to 1994 and 2006
  // to 2017, and the month and day digits below stay single, so each date made from them exists.
  // The age is a plain difference of years.
  const [born, began, year] = [1975 + (n % 20), 2006 + (n % 12), new Date().getFullYear()]
  return {
    person: [
      ['性别', pick('男', '女')],
      ['出生日期', `${born}-0${1 + (n % 9)}-1${n % 9}（${year - born} 岁）`],
      ['民族', '汉族'],
      ['籍贯', pick('重庆', '四川', '湖南', '湖北')],
      ['婚姻状况', pick('未婚', '已婚')],
      ['政治面貌', pick('中共党员', '群众', '群众')],
      ['最高学历', pick('大专', '本科', '本科', '中专')],
      ['毕业院校', pick('滨海职业技术学院', '东岭理工学院', '江城财经学院', '青禾技工学校')],
      ['所学专业', pick('印刷工程', '机械设计制造', '市场营销', '会计学')],
      ['参加工作', `${began}-0${1 + (n % 9)}（工龄 ${year - began} 年）`],
    ],
    contact: [
      ['备用电话', `1${3 + (n % 6)}8${String(10_000_000 + 913 * n).slice(0, 8)}`],
      ['电子邮箱', `${n === 1 ? 'lanyu' : `user${100 + n}`}@example.com`],
      ['微信号', employee.ph ?? ''],
      ['现居住地址', `青岛市兴业路 ${100 + n} 号`],
    ],
    bank: [
      ['社保号', `3702**********${1000 + 211 * n}`],
      ['工资卡', `${pick('工商银行', '建设银行', '农业银行')} 6222 **** **** ${1000 + 137 * n}`],
    ],
    contract: [['合同附件', '劳动合同扫描件.pdf']],
    insurance: [
      ['社保', '已缴纳（五险）'],
      ['公积金', '已缴纳'],
    ],
  }
}

/**
 * Each entry has the three cells of the reward table: kind, matter, result. The months are worked
 * out once, when the module loads.
 */
export const DEMO_REWARDS = [
  ['奖励', `${monthBefore(thisMonth(), 3)} 旺季产量标兵`, '+500 元'],
  ['处罚', `${monthBefore(thisMonth(), 7)} 未戴防护用具`, '警告 1 次'],
]

export const DEMO_TRAINING = [
  ['安全生产培训', dayText(-286), '合格'],
  ['印刷工艺提升', dayText(-189), '合格'],
  ['消防应急演练', dayText(-138), '参与'],
]
