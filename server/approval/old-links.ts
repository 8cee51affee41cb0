/** Gives flows, templates and documents from before records had ids those of their people, departments and forms. */
import { templateOf } from '../../api/approval/templates'
import type { Who } from '../../api/org/who'
import { renewRows, type Upgrade } from '../base/upgrades'
import { onlyOneNamed } from '../org/people'
import { colleagues } from '../org/typed-names'
import { conditionsMeant } from './forms/flows'
import { FLOWS, TEMPLATES } from './forms/lists'

/**
 * Links by name what was stored without an id. People, templates and the condition reader are
 * loaded once beforehand, because the callback given to renewRows is synchronous and can't await
 * them.
 */
export const linkFlows: Upgrade = async (change) => {
  const people = await colleagues(change)
  // Whoever has an id or emp already stays untouched, and a name for which onlyOneNamed finds
  // nobody stays as it was typed.
  const linked = (all: Who[]) =>
    all.map((who) => (who.id || who.emp ? who : (onlyOneNamed(people, who.name) ?? who)))
  const templates = await TEMPLATES.all(change)
  const meant = await conditionsMeant(change, onlyOneNamed)
  await renewRows(change, FLOWS, (flow) => {
    // Conditions are read against the fields of the flow's own template; without one, meant gets
    // undefined.
    const fields = templateOf(templates, flow.type)?.fields
    return {
      ...flow,
      readers: linked(flow.readers),
      ccs: linked(flow.ccs),
      nodes: flow.nodes.map((node) => ({
        ...node,
        users: linked(node.users),
        nextUsers: node.nextUsers && linked(node.nextUsers),
        conds: node.conds?.map((each) => meant(each, fields)),
        bconds: node.bconds?.map((each) => meant(each, fields)),
      })),
    }
  })
}
