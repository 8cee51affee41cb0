/** 20,000 approval documents from the last twelve months, in all of which the owner takes part. */
import { act } from '../../../api/approval/documents/engine'
import { DEMO_PEOPLE } from '../../../api/demo'
import { DAY, timeText } from '../../../api/times'
import { fileDocument } from '../../../server/approval/documents/door'
import { saveDocument } from '../../../server/approval/documents/store'
import type { Acting } from '../../../server/base/lists'

const DOCUMENTS = 20_000

/** A tenth of them waits for the owner, who has approved the rest. */
export async function fillApprovals(change: Acting) {
  const [owner, ...filers] = DEMO_PEOPLE
  for (let i = 0; i < DOCUMENTS; i++) {
    const { id: user, name, dept } = filers[i % 2]!
    const at = timeText(Date.now() - (1 - i / DOCUMENTS) * 365 * DAY)
    const type = ['请假申请', '加班申请', '报价审批', '调岗申请'][i % 4]!
    const vals = { 事由: `第 ${i} 笔申请的事由，写得和真实的单据一样长一些`, 金额: String(i), 备注: '—' }
    const doc = await fileDocument(
      { ...change, session: { ...change.session, user, name, dept } },
      { type, vals },
      at,
    )
    const approved = act(doc, owner!, { do: 'decide', seen: 0, ok: true, op: '' }, at)
    if (i % 10 && typeof approved !== 'string') await saveDocument(change, approved)
  }
}
