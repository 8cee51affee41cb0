/** Finished goods of which some or all failed their inspection, for whoever is about to ship them. They may still be shipped. */
import type { Reply } from '../../../api/contract'
import type { Rejected } from '../../../api/equipment/quality'
import { batchOf } from '../../../api/equipment/quality/rules'
import { fmt } from '../../kit/records'
import { apiGet, settled } from '../../shell/requests/rest'

/** For `ready`. The form opens without it too. */
export async function loadRejected(): Promise<Reply<Rejected[]>> {
  const reply = await settled(apiGet('/qc/rejected'))
  return { ok: true, data: reply.data ?? [] }
}

/** An empty text where nothing was rejected. */
export const rejectionNote = (rejected: readonly Rejected[]) =>
  rejected
    .map((each) => {
      const share = each.ng_qty < each.qty ? `有 ${fmt(each.ng_qty)} ${each.unit}` : ''
      return `⚠ ${each.mat_name} ${batchOf(each)} ${share}检验不合格（${each.qc_no}）`
    })
    .join('\n')
