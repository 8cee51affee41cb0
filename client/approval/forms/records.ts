/** The company's templates, flows and design rights. A screen names those that it draws from in its `lists`. */
import { holder, myUser } from '../../shell/session/user'
import { mayDesign } from '../../../api/approval/templates'
import { mirror } from '../../shell/requests/mirrors'

export const TEMPLATES = mirror('templates', { copy: 'ly_tpl_v1' })
export const FLOWS = mirror('flows', { copy: 'ly_flows_v1' })
export const APPROVAL_PERM = mirror('approvalRights', { copy: 'ly_apprperm_v1' })

export const templatesInOrder = () => TEMPLATES.toSorted((a, b) => a.order - b.order)

export const isFlowAdmin = () => APPROVAL_PERM.some((rights) => mayDesign(rights, me()))

const me = () => ({ ...holder(), user: myUser().id ?? -1 })
