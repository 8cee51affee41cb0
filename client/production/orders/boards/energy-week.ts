/** The demonstration company's week of energy figures, and the alerts that follow from such a week. */
import { exact, round, sum } from '../../../../api/money'
import { dayText, monthDay } from '../../../../api/times'
import { fmt } from '../../../kit/records'

export interface EnergyDay {
  d: string
  /** kWh, tonnes and cubic metres. */
  ele: number
  water: number
  gas: number
  /** In ten thousands. */
  out: number
}

interface Week {
  /** Oldest first; the last one is today. */
  day: EnergyDay[]
  byLine: { line: string; share: number }[]
}

const USED = [
  [4120, 38, 1260, 12.4],
  [4380, 41, 1310, 13.8],
  [4650, 42, 1380, 15.2],
  [4210, 39, 1240, 12.9],
  [4020, 37, 1210, 11.6],
  [4490, 40, 1330, 14.5],
  [4760, 43, 1390, 15.8],
] as const

export const ENERGY = {
  day: USED.map(([ele, water, gas, out], at) => ({ d: monthDay(dayText(at - 6)), ele, water, gas, out })),
  price: { ele: 0.78, water: 4.2, gas: 3.1 },
  byLine: [
    { line: '一号印刷线', ele: 1837, share: 38.6 },
    { line: '二号烫金线', ele: 1066, share: 22.4 },
    { line: '三号模切线', ele: 752, share: 15.8 },
    { line: '四号装订线', ele: 533, share: 11.2 },
    { line: '公共与照明', ele: 572, share: 12 },
  ],
}

export function dayCost({ ele, water, gas }: EnergyDay) {
  const { price } = ENERGY
  return sum([ele * price.ele, water * price.water, gas * price.gas])
}

export const costPerPrint = (day: EnergyDay) => (day.out ? dayCost(day) / (day.out * 10_000) : 0)

/** By how many percent a figure differs from another, with one decimal. */
export const change = (value: number, from: number) => round(((value - from) / from) * 100, 1)

export const withSign = (percent: number) => `${percent > 0 ? '+' : ''}${percent.toFixed(1)}`

/** Compares today with the mean of the days before it. A figure exactly at its threshold raises no alert. */
export function energyAlerts({ day, byLine }: Week) {
  const today = day.at(-1)!
  const meanOf = (kind: 'ele' | 'water') => sum(day.slice(0, -1), (each) => each[kind]) / (day.length - 1)
  const mean = meanOf('ele')
  const deviation = change(today.ele, mean)
  const alerts: { level: '高' | '中'; title: string; detail: string; advice: string }[] = []
  if (today.ele > exact(mean * 1.05)) {
    const detail = `今日 ${fmt(today.ele)} kWh，均值 ${fmt(round(mean, 0))} kWh（${withSign(deviation)}%）`
    alerts.push({
      level: '高',
      title: '今日用电超 7 日均值',
      detail,
      advice: '核查空压机待机耗电、烘干设备是否超时运行',
    })
  }
  if (today.water > exact(meanOf('water') * 1.1))
    alerts.push({
      level: '中',
      title: '用水偏高',
      detail: `今日 ${today.water} 吨`,
      advice: '检查管路渗漏与清洗用水',
    })
  for (const { line, share } of byLine.filter((each) => each.share > 35))
    alerts.push({
      level: '中',
      title: `${line} 用电占比偏高`,
      detail: `占比 ${share}%`,
      advice: '该产线为主要耗能单元，建议错峰生产',
    })
  return { today, mean: round(mean, 0), deviation, alerts }
}
