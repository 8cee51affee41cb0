/** Who may design templates and flows, and who sees every document. */
import { namesOf } from '../../../api/approval/flows'
import type { Who } from '../../../api/org/who'
import { RightsFields, type TemplatesApi } from '../../../api/approval/forms/templates'
import { mayDesign } from '../../../api/approval/templates'
import { ROLE_NAMES, RUNS_COMPANY } from '../../../api/rights'
import { Editing } from '../../../api/schemas'
import type { ServerRole } from '../../../api/shell/session'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { onlyOneNamed } from '../../org/people'
import { colleagues } from '../../org/typed-names'
import { APPROVAL_PERM, approvalRights } from './lists'

export const rights: Endpoints<Pick<TemplatesApi, 'POST /approval/rights'>> = {
  'POST /approval/rights': {
    right: RUNS_COMPANY,
    body: Editing({}, RightsFields),
    async run(change, body) {
      const before = await approvalRights(change)
      const { roles, viewRoles, ...people } = edited(RightsFields, before, body)
      const users = (await peopleCheck(change))(people.users)
      if (!roles.length && !users.length) refuse('至少授权 1 个角色或 1 个人')
      const outsider = users.find(({ id }) => !id)
      if (outsider) refuse(`${outsider.name} 还没有账号，不能授权`)
      await APPROVAL_PERM.put(change, { id: 'rights', onBehalf: before.onBehalf, roles, users, viewRoles })
      const named = (keys: ServerRole[]) => keys.map((key) => ROLE_NAMES[key]).join('、') || '无'
      const detail = `角色：${named(roles)} ｜ 人员：${namesOf(users) || '无'} ｜ 可看全部：${named(viewRoles)}`
      await audit(change, '修改编辑权限', detail)
    },
  },
}

/** Every action of the designers begins with this: the company itself says who may design. */
export async function guardFlow(reading: Acting) {
  if (!mayDesign(await approvalRights(reading), reading.session))
    refuse('权限不足\n审批流程与单据模板的编辑仅限管理层管理员操作', 403)
}

/**
 * Answers a function that makes people ready to be stored: each once, and under the name that the company knows them by.
 * It refuses a user id that isn't an active member's. A name alone means its only bearer; one that nobody or several
 * bear stays a name, and the owner stands in.
 */
export async function peopleCheck(reading: InCompany) {
  const people = await colleagues(reading)
  function checked({ id, emp, name }: Who): Who {
    const found = people.find((who) => (id ? who.id === id : emp !== undefined && who.emp === emp))
    if (id && !found) refuse(`${name} 已不是本企业的在职成员，请改选其他人`)
    return found ?? (emp ? { id, emp, name } : (onlyOneNamed(people, name) ?? { id, name }))
  }
  return (people: readonly Who[]) => [
    ...new Map(people.map(checked).map((who) => [who.id || (who.emp ?? who.name), who])).values(),
  ]
}
