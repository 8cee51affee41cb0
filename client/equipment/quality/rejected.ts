/** Goods that were judged 不合格, for whoever is about to ship them. They may still be shipped. */
import type { Reply } from '../../../api/contract'
import type { Rejected } from '../../../api/equipment/quality'
import { batchOf } from '../../../api/equipment/quality/rules'
import { inIndustryWords } from '../../shell/mirrors'
import { apiGet, settled } from '../../shell/rest'

/** For `ready`. The form opens without it too. */
export async function loadRejected(): Promise<Reply<Rejected[]>> {
  const reply = await settled(apiGet('/qc/rejected'))
  return { ok: true, data: (reply.data ?? []).map(inIndustryWords) }
}

/** An empty text where nothing was rejected. */
export const rejectionNote = (rejected: readonly Rejected[]) =>
  rejected.map((each) => `⚠ ${each.mat_name} ${batchOf(each)} 检验不合格（${each.qc_no}）`).join('\n')
