import { dayText } from '../../../api/times'

export function anyOf<T>(choices: readonly T[]): T {
  return choices[Math.floor(Math.random() * choices.length)]!
}

/** The day so many days from now, as it is spoken before 日 or 号: "12月28". */
export function spokenDay(days: number) {
  const [, month, day] = dayText(days).split('-').map(Number)
  return `${month}月${day}`
}
