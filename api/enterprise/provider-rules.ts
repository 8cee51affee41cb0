/** The terms of the service-provider programme, and the rules that both sides apply. */
import { DAY, instantOf } from '../times'

/** A lead without a deal goes to the city pool so many days after it was entered or claimed. */
export const PROTECT_DAYS = 180
/** A lead that nobody has visited for so many days moves one step on. */
export const INACTIVE_DAYS = 90
export const DEPOSIT = 10_000

/** The best grade first: the deals of a quarter that earn it, and the pool leads that it may claim in a month. */
export const GRADES = [
  { level: 'gold', name: '金牌服务商', deals: 20, quota: 30 },
  { level: 'silver', name: '银牌服务商', deals: 10, quota: 20 },
  { level: 'bronze', name: '铜牌服务商', deals: 3, quota: 10 },
  { level: 'none', name: '未评级', deals: 0, quota: 5 },
] as const

/** The stages of an application, in their order. */
export const STAGES: Record<string, string> = {
  bd: '大客户BD',
  city: '城市经理',
  region: '大区经理',
  ceo: 'CEO/总经理',
  contract: '签署合同',
}

export const APPLIED_LEVELS = [
  ['city', '区域服务商'],
  ['province', '省级服务商'],
  ['staff', '业务顾问'],
] as const

export const SCALES = ['1-10人', '10-30人', '30-100人', '100人以上'] as const

type Address = Record<'pool_province' | 'pool_city' | 'pool_district' | 'pool_street' | 'region', string>

/** A municipality that stands as both province and city is named once. */
export function addressText(lead: Address) {
  const bare = (part: string) => part.replace(/[省市]$/, '')
  const parts = [lead.pool_province, lead.pool_city, lead.pool_district, lead.pool_street]
    .map((part) => part.trim())
    .filter((part, at, all) => part && all.findIndex((other) => other && bare(other) === bare(part)) === at)
  return parts.join(' ') || lead.region.trim()
}

/** How long nobody has followed a lead up, and whether it is about to flow out. */
export function activityOf(
  lead: { last_visit?: string; created_at: string; flow_days: number | null },
  now = Date.now(),
) {
  const { last_visit, created_at, flow_days } = lead
  const idle = Math.max(0, Math.floor((now - instantOf(last_visit ?? created_at)) / DAY))
  const since = last_visit ? `最后跟进 ${idle} 天前` : `录入 ${idle} 天未跟进`
  if (flow_days === null) return { text: since, urgent: false }
  return { text: `${since} · 剩 ${flow_days} 天不活跃将流出`, urgent: flow_days <= 15 }
}
