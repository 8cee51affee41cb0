/** 20,000 approval documents a year, in all of which the owner takes part. */
import { act } from '../../../api/approval/documents/engine'
import { awaitedAt, type StoredDocument } from '../../../api/approval/documents/record'
import { DEMO_PEOPLE } from '../../../api/demo'
import { fileDocument } from '../../../server/approval/documents/door'
import { saveDocument } from '../../../server/approval/documents/store'
import type { Acting } from '../../../server/base/lists'
import { overYears } from './years'

/** A tenth of the last year's waits for the owner, who has approved the rest. */
export async function fillApprovals(change: Acting, years = 1) {
  const [, ...filers] = DEMO_PEOPLE
  for (const { i, at, isOld } of overYears(years, 20_000)) {
    const { id: user, name, dept } = filers[i % 2]!
    // Of 200 people, one in a working day goes to another post.
    const type = i % 100 === 3 ? '调岗申请' : ['请假申请', '加班申请', '报价审批', '原材料采购'][i % 4]!
    const vals = { 事由: `第 ${i} 笔申请的事由，写得和真实的单据一样长一些`, 金额: String(i), 备注: '—' }
    const doc = await fileDocument(
      { ...change, session: { ...change.session, user, name, dept } },
      { type, vals },
      at,
    )
    if (i % 10 || isOld) await approve(change, doc, at)
  }
}

/** Everybody whom the document still asks agrees. */
export async function approve(change: Acting, filed: StoredDocument, at: string) {
  const proof = { amt: 0, date: at.slice(0, 10), way: '银行转账', serial: '', imgs: [] }
  let doc = filed
  for (let open; (open = doc.nodes.find(({ state }) => state === 'open'));) {
    const decision = { do: 'decide', seen: doc.step, ok: true, op: '同意', proof } as const
    const next = act(doc, awaitedAt(open)[0]!, decision, at)
    if (typeof next === 'string') throw new Error(next)
    doc = next
  }
  await saveDocument(change, doc)
}
