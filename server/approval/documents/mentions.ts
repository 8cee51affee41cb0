/** The colleagues whom an approver mentions in an opinion by "@". */
import type { ApprovalDocument } from '../../../api/approval/documents/record'
import { seesAllDocuments } from '../../../api/approval/templates'
import { bareName } from '../../../api/names'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { activeMembers, holdersIn, type Person } from '../../org/people'
import { approvalRights } from '../forms/lists'
import { hiddenFrom, readerOf } from './who-sees'

/** A mention opens the document to a colleague, but no further than it is open to the approver. */
export async function mentioned(
  reading: Acting,
  doc: ApprovalDocument,
  opinion: string,
  chosen: number[] = [],
) {
  if (!opinion.includes('@')) return []
  const hidden = hiddenFrom(await readerOf(reading), doc)
  const rights = await approvalRights(reading)
  const holders = hidden.length ? await holdersIn(reading) : []
  const mayReadAll = new Set(
    holders.flatMap(({ ids, ...each }) => ids.filter((user) => seesAllDocuments(rights, { ...each, user }))),
  )
  return mentionsIn(opinion, await activeMembers(reading), chosen).map(({ id, name }) =>
    hidden.length && !mayReadAll.has(id) ? { id, name, hidden } : { id, name },
  )
}

/** After each "@", the colleague with the longest name that stands there: Chinese goes on without a blank. */
function mentionsIn(opinion: string, people: Person[], chosen: number[]) {
  const [, ...afterSigns] = opinion.split('@')
  const all = afterSigns.flatMap((text) => {
    const fitting = people.filter(({ name }) => bareName(name) && text.startsWith(bareName(name)))
    const longest = Math.max(...fitting.map(({ name }) => bareName(name).length))
    const namesakes = fitting.filter(({ name }) => bareName(name).length === longest)
    if (namesakes.length < 2) return namesakes
    const picked = namesakes.filter(({ id }) => chosen.includes(id))
    if (picked.length) return picked
    return refuse(
      `有 ${namesakes.length} 位同事叫「${bareName(namesakes[0]!.name)}」，请用「@ 提醒某人」选择`,
    )
  })
  return [...new Set(all)]
}
