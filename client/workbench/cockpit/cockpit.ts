/** The management's cockpit: risks first, then the company's figures, then the ways to their details. */
import { nothing } from 'lit-html'
import type { Cockpit } from '../../../api/workbench/cockpit'
import { today } from '../../kit/dates'
import { fmt, kpis, tag, row, rows } from '../../kit/records'
import { callout, card, locked, type View } from '../../kit/page'
import { may } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, to } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'
import { isDemoCompany } from '../../shell/storage/lists'
import { shortcuts } from '../shortcuts'
import { activity, business, production, risks, security, stockHealth } from './sections'

export function vExecDash(): void | Promise<void> {
  const head = {
    title: '📊 管理层驾驶舱',
    sub: `全局经营 · 生产 · 库存 · 数据安全 ｜ ${today()}`,
  } as const
  if (!may({ role: 'admin', module: 'dashboard' })) return drawPage(head, locked('管理层驾驶舱仅管理层可见'))
  return service({
    head,
    load: () => apiGet('/cockpit'),
    content: (figures) => [
      callout(
        'ℹ️ 数据来源：订单 / 合同 / 客户 / 工单 / 产线 / 设备 / 库存 / 账号 / 审计日志等业务模块实时汇总，随业务操作即时更新，非静态示例值。',
      ),
      riskList(figures),
      section('全局经营分析', business(figures)),
      section('生产情况', production(figures)),
      section('库存健康度', stockHealth(figures)),
      toReplenish(figures),
      section('组织活跃度（近 7 天）', activity(figures)),
      section('数据安全', security(figures)),
      isDemoCompany() ? demoBaseline() : nothing,
      shortcuts('快速下钻', [
        ['📋 经营明细', '订单 / 客户 / 合同', 'vErp', 'erp'],
        ['🏭 生产明细', '排程 / 工单 / 质检', 'vMes', 'mes'],
        ['📦 库存明细', '物料 / 成品 / 盘点', 'vWms', 'wms'],
        ['🔐 审计日志', '操作留痕', 'vAuditLog'],
      ]),
    ],
  })
}

function section(title: string, cards: View[]) {
  return cards.length ? card(title, kpis(cards.filter(Boolean))) : nothing
}

function riskList(figures: Cockpit) {
  const found = risks(figures)
  if (!found.length) return nothing
  return card(
    `⚠ 风险预警 ${found.length} 项`,
    rows(found, (risk) => row({ ...risk, edge: 'red' })),
  )
}

function toReplenish({ stock }: Cockpit) {
  if (!stock?.low.length) return nothing
  const lines = stock.low.slice(0, 6).map((low) => {
    const { qty, min, unit } = low
    return row({
      title: low.name,
      end: `${fmt(qty)}${unit} / 安全 ${fmt(min)}${unit}`,
      open: to('vReplenish'),
    })
  })
  return card('⚠ 待补货物料', rows(lines))
}

/** Nothing measures these, so no other company sees them. */
function demoBaseline() {
  const marks = {
    数据库自动备份: '✓ 每日执行',
    操作审计留痕: '✓ 全量记录',
    敏感数据加密: '✓ 手机号等脱敏',
    权限分级: '✓ 管理层/中层/员工',
    登录保护: '✓ 失败锁定 + 验证码',
  }
  return card(
    '🔐 安全基线',
    rows(Object.entries(marks), ([title, mark]) => row({ title, end: tag(mark, 'green') })),
    '演示数据',
  )
}
