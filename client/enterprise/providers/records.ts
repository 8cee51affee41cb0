/** What the centre has loaded, and the words for it. */
import type { DataOf } from '../../../api/contract'
import { INACTIVE_DAYS } from '../../../api/enterprise/provider-rules'
import type { Assessment, Lead, Pool, Quota, Team, Visit } from '../../../api/enterprise/providers'
import { apiGet, settled } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { sellerGet, keepSellerToken } from './session'

export interface Centre extends DataOf<'GET /agent/my'> {
  leads: Record<'agent' | 'staff' | Pool, Lead[]>
  visits: Visit[]
  kpi?: Assessment
  quota?: Quota
  team?: Team
}

/** It lasts while the page is open, so the centre reopens on the tab that was chosen last. */
export const CENTRE: { centre?: Centre; tab: string; leadTab?: 'agent' | 'staff'; poolTab: Pool } = {
  tab: 'leads',
  poolTab: 'city',
}

export const LEVELS = { province: '省代', city: '区代', staff: '业务员' }
export const LEAD_STAGES = {
  lead: '公海',
  claimed: '已报备',
  visited: '已拜访',
  deal: '已成交',
  lost: '已流失',
}
export const POOLS = { city: '城市公海', province: '省级公海', area: '大区公海' }

export const inactiveDays = () => CENTRE.centre?.quota?.inactiveDays || INACTIVE_DAYS

/** Everything that the centre shows. A part that is refused keeps what it had; without a network nothing is taken. */
export async function loadCentre(): Promise<Centre | string> {
  const account = await sellerGet('/agent/my')
  if (!account.ok) return account.msg || '加载失败'
  const replies = await Promise.all([
    sellerGet('/agent/leads?scope=mine&pool=agent'),
    sellerGet('/agent/leads?scope=mine&pool=staff'),
    sellerGet('/agent/leads?scope=pool&pool=city'),
    sellerGet('/agent/leads?scope=pool&pool=area'),
    sellerGet('/agent/leads?scope=pool&pool=province'),
    sellerGet('/agent/visits'),
    sellerGet('/agent/kpi'),
    sellerGet('/agent/quota'),
    settled(apiGet('/agent/team')),
  ])
  if (replies.some((reply) => !reply.ok && reply.offline)) return '网络错误'
  const [agent, staff, city, area, province, visits, kpi, quota, team] = replies
  const old = CENTRE.centre
  const listed = (name: keyof Centre['leads'], reply: typeof agent) =>
    reply.data?.list ?? old?.leads[name] ?? []
  return {
    ...account.data,
    leads: {
      agent: listed('agent', agent),
      staff: listed('staff', staff),
      city: listed('city', city),
      area: listed('area', area),
      province: listed('province', province),
    },
    visits: visits.data ?? old?.visits ?? [],
    kpi: kpi.data?.current ?? old?.kpi,
    quota: quota.data ?? old?.quota,
    team: team.data ?? old?.team,
  }
}

/** Takes another token, or none, and forgets what the one before has loaded. */
export function changeSeller(token: string) {
  keepSellerToken(token)
  CENTRE.centre = CENTRE.leadTab = undefined
}

export function leaveCentre() {
  changeSeller('')
  return show('agGate')
}
