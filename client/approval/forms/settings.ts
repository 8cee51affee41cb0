/** The administrator's menu of everything around approvals. */
import { RUNS_COMPANY } from '../../../api/rights'
import { say } from '../../kit/dialogs'
import { card, toast } from '../../kit/page'
import { row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { drawPage, show } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { approvalTabBar } from './tab-bar'
import './forms.css'

/**
 * Checks the right itself, by the same RUNS_COMPANY that decides whether the tab bar offers this
 * screen. Without it the user gets a message and lands in the approval centre, and nothing of the
 * menu is drawn.
 */
export function vApprSettings() {
  if (!may(RUNS_COMPANY)) {
    toast('⚠️ 仅管理员可访问审批设置', false)
    return show('vApprovalCenter')
  }
  const entry = (icon: string, title: string, open: () => unknown) => row({ icon, title, open })
  // For a row that leads to no screen. A tap shows the title and below it the sample, marked as a
  // demonstration, or outside the demo company that the feature isn't open yet. Which of the two
  // is decided at the tap.
  const information = (icon: string, title: string, sample: string) =>
    entry(icon, title, () => say(`${title}\n${isDemoCompany() ? `${sample}（演示）` : '这项功能暂未开放'}`))
  return drawPage(
    { back: ['返回审批', () => show('vApprovalCenter')], title: '设置', sub: '审批管理与更多' },
    card(
      '审批管理',
      rows([
        entry('➕', '创建审批表单', () => show('vFreeDoc')),
        entry('⚙️', '管理审批表单', () => show('vFlowConfig', true)),
        entry('🗂', '客户档案', () => show('vEntityAdmin', 'customer', 'appr')),
        information('📤', '导出报表', '已生成近30天审批统计报表'),
        information('👥', '设置代理人', '出差/休假期间可将审批委托他人'),
      ]),
    ),
    card(
      '更多',
      rows([
        information('🔔', '启用通知', '审批通知随消息推送'),
        information('🤖', 'OA审批助手设置', '提醒频率、自动催办等'),
        information('💬', '意见反馈', '感谢反馈，我们会尽快处理'),
      ]),
    ),
    approvalTabBar('设置'),
  )
}
