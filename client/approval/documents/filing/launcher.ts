/** "发起审批": the templates by category. */
import { mayFile } from '../../../../api/approval/documents/faults'
import type { Template } from '../../../../api/approval/model'
import { asOptions, chips } from '../../../kit/choices'
import { panel, empty } from '../../../kit/page'
import { tiles, tintedIcon } from '../../../kit/records'
import { ready } from '../../../shell/requests/service'
import { loadEmployees } from '../../../org/people/choices'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { APPROVAL_PERM, TEMPLATES, isFlowAdmin, templatesInOrder } from '../../forms/records'
import { approvalTabBar } from '../../forms/tab-bar'
import { myPlace } from './controls/pickers'
import { CATEGORIES, categoryOf, templateIcon } from './kinds'

/**
 * Kept outside the screen function, so the chosen category is still selected when the user returns
 * from a form.
 */
let category = '全部'

export async function vNewDoc() {
  await ready([TEMPLATES, APPROVAL_PERM])
  // This reads TEMPLATES, so it must follow the first wait. The employees are awaited only if some
  // template has filers, and before myPlace() is read below.
  if (TEMPLATES.some(({ filers }) => filers)) await ready([], loadEmployees())
  const me = { ...myPlace(), designs: isFlowAdmin() }
  drawPage(() => {
    // '全部' is in the compared list for each template, so that choice lets all categories through.
    // A template named 请假单 shows under 全部 and 人事行政, but in either case only if mayFile agrees.
    const shown = templatesInOrder().filter(
      (each) => mayFile(each, me) && ['全部', categoryOf(each.name).name].includes(category),
    )
    return [
      { back: backTo('返回审批', 'vApprovalCenter'), title: '发起审批', sub: '选择审批类型发起' },
      chips(
        asOptions(['全部', ...CATEGORIES.map(({ name }) => name)]),
        category,
        (name) => (category = name),
      ),
      panel(shown.length ? tiles(shown.map(tileOf)) : empty('暂无模板')),
      approvalTabBar('发起审批'),
    ]
  })
}

const tileOf = ({ id, name }: Template) => ({
  icon: tintedIcon(templateIcon(name), categoryOf(name).tint),
  label: name,
  open: () => show('vNewDocForm', id),
})
