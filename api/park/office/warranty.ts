import { daysBetween } from '../../times'

export interface Warranty {
  warranty_end: string
  warranty_status: '保修中' | '即将到期' | '已过保' | '未登记'
  days_left: number | null
}

/** A warranty holds through its last day. One bought on a 31st ends on the last day of a shorter month. */
export function warrantyOf(bought: string, months: number, today: string): Warranty {
  if (!bought || !months) return { warranty_end: '', warranty_status: '未登记', days_left: null }
  const [year, month, day] = bought.split('-').map(Number) as [number, number, number]
  const end = Math.min(Date.UTC(year, month - 1 + months, day), Date.UTC(year, month + months, 0))
  const warranty_end = new Date(end).toISOString().slice(0, 10)
  const days_left = daysBetween(today, warranty_end)
  const warranty_status = days_left < 0 ? '已过保' : days_left <= 30 ? '即将到期' : '保修中'
  return { warranty_end, warranty_status, days_left }
}
