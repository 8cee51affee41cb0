/** The free designer: a template's form, flow and settings in one place. */
import { actionBar, button } from '../../../kit/page'
import { tabs } from '../../../kit/choices'
import { loadEmployees } from '../../../org/people/choices'
import { loadDepts } from '../../../org/departments/departments'
import { drawPage, show } from '../../../shell/routing/routing'
import { optionsOf } from '../controls'
import { advancedTab } from './advanced'
import { flowTab } from './canvas'
import { FREE_DOC } from './draft'
import { formTab } from './form-tab'
import { permissionsTab } from './permissions'
import { publishTemplate } from './publishing'
import './designer.css'

const TABS = { form: '📝 表单设计', flow: '🔀 流程设计', perm: '🔒 权限设置', adv: '⚙️ 高级' }
const VIEWS = { form: formTab, flow: flowTab, perm: permissionsTab, adv: advancedTab }

let openTab: keyof typeof TABS = 'form'

/** The draft lies on the device, so the designer opens at once, also without a network. */
export function vFreeDoc() {
  // A node's editor, people and departments are only drawn in sheets, which open later.
  void Promise.all([import('./node-editor'), loadEmployees(), loadDepts()])
  drawPage(() => {
    const { name, fields, nodes } = FREE_DOC
    return [
      {
        back: ['返回审批设置', () => show('vFlowConfig', true)],
        title: name || '新建审批模板',
        sub: `${fields.length} 个控件 · ${nodes.length} 个审批节点`,
      },
      tabs(optionsOf(TABS), openTab, (tab) => (openTab = tab)),
      VIEWS[openTab](),
      actionBar(
        button('👁 预览', async () => (await import('./filling')).previewFreeDoc()),
        button('🚀 发布', () => publishTemplate(() => (openTab = 'flow')), fields.length ? 'main' : ''),
        button('下一步 ›', () => show('vFreeFill')),
      ),
    ]
  })
}
