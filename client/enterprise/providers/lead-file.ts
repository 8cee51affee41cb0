/** One lead: entering it, its file, and editing it. */
import { activityOf, addressText } from '../../../api/enterprise/provider-rules'
import type { Lead, Visit } from '../../../api/enterprise/providers'
import { html, button, buttons, callout, card, panel, facts, minuteOf, stack } from '../../kit/page'
import { tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { drawPage, show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { assignLead, claimLead, closeDeal, releaseLead, noteVisit } from './lead-actions'
import { LEAD_STAGES, POOLS } from './records'
import { sellerGet, sellerPost } from './session'

const toCentre = () => show('vAgent')

export function agNew() {
  const entries = form({
    name: field.text('企业名称', { required: '请填企业名称', max: 100 }),
    contact: field.text('联系人'),
    phone: field.text('电话', { as: 'tel' }),
    province: field.text('省'),
    city: field.text('市'),
    district: field.text('区/县'),
    street: field.text('街道/乡镇'),
    remark: field.text('备注（需求、规模等）', { lines: 3, max: 1000 }),
  })
  // The four parts are sent both singly and joined without separators as `region`: 重庆市, an empty
  // city, 渝北区 and an empty street give 重庆市渝北区.
  const view = entries.view('保存并报备', (lead) =>
    saved(
      sellerPost('/agent/lead/add', {
        ...lead,
        region: lead.province + lead.city + lead.district + lead.street,
      }),
      { alert: true, done: ({ protectDays }) => `已报备，保护 ${protectDays} 天`, next: toCentre },
    ),
  )
  drawPage(
    { back: ['返回', toCentre], title: '新增客户' },
    panel(view),
    html`<p class="note">保存后自动锁定保护期，到期未成交会释放到公海</p>`,
  )
}

/**
 * Loads the lead with its visits and with who is asking, then draws everything from that one
 * reply. The actions on it go back to the centre when they succeed, while editing opens a screen
 * of its own.
 */
export function vLeadFile(id: number) {
  return service({
    head: { back: ['返回', toCentre], title: '客户档案' },
    load: () => sellerGet(`/agent/lead/detail?id=${id}`),
    content({ lead, visits, me }) {
      const { text, urgent } = activityOf(lead)
      // A closed deal gets no callout about activity, and an empty remark none either: both
      // conditions then yield a value that isn't a view.
      return [
        card(lead.name, stack(buttons(...standing(lead)), details(lead))),
        lead.stage !== 'deal' && callout(text, urgent ? 'red' : 'gray'),
        lead.remark && callout(`备注：${lead.remark}`),
        buttons(actionsOn(lead, me.isBoss)),
        card(`跟进记录（${visits.length}）`, rows(visits, followUp, '暂无跟进记录')),
      ]
    },
  })
}

/**
 * Words the stage, the holder and the protection as up to three tags. An owner decides the second
 * one: with an owner it tells whose private store holds the lead, and only without one does the
 * pool count. Stage `lead` reads 待领取 here instead of the 公海 in `LEAD_STAGES`, a word the second
 * tag may already show.
 */
function standing({ stage, owner_agent_id, staff_name, pool_type, left_days }: Lead) {
  const holder = staff_name ? `员工私库 · ${staff_name}` : '服务商私库'
  // Null means no term to show. Otherwise 3 gives 保护剩 3 天, 0 still counts as protected with 保护剩 0
  // 天, and -1 gives 保护已到期.
  const running = left_days === null ? '' : left_days < 0 ? '保护已到期' : `保护剩 ${left_days} 天`
  // A deal overrides the days, whatever `left_days` says. An empty text here leaves the third tag
  // out.
  const protection = stage === 'deal' ? '已成交 · 永久归属' : running
  return [
    tag(stage === 'lead' ? '待领取' : LEAD_STAGES[stage], 'blue'),
    tag(owner_agent_id ? holder : pool_type ? POOLS[pool_type] : '公海'),
    protection && tag(protection, 'amber'),
  ]
}

function details(lead: Lead) {
  const { last_edit_by, last_edit_name, last_edit_at = '' } = lead
  // The keys are the labels on the screen, in the order shown. Times are cut to their first ten
  // characters, so 2024-05-06 10:20 becomes 2024-05-06.
  const all = {
    联系人: lead.contact,
    电话: lead.phone,
    行业: lead.industry,
    规模: lead.scale,
    地址: addressText(lead),
    归属: lead.agent_name || '—',
    录入时间: lead.created_at.slice(0, 10),
    最后跟进: lead.last_visit?.slice(0, 10) ?? '未跟进',
    最后修改: last_edit_by ? `${last_edit_by} · ${last_edit_name} · ${last_edit_at.slice(0, 10)}` : '—',
  }
  // Lines with an empty value disappear. Those that fall back on — or 未跟进 stay, as these texts
  // aren't empty.
  return facts(...Object.entries(all).filter(([, value]) => value))
}

/**
 * Chooses the buttons by owner first, then by stage. Without an owner, claiming is the only
 * action; the rest is for leads that somebody holds.
 */
function actionsOn({ id, owner_agent_id, stage }: Lead, isBoss: boolean) {
  if (!owner_agent_id) return button('领取并报备', () => claimLead(id, toCentre), 'main')
  const always = [
    button('📝 记录拜访', () => noteVisit(id, toCentre), 'small'),
    button('✎ 编辑资料', () => show('vLeadEdit', id), 'small'),
  ]
  // A deal stays with its owner for good, as the question in `closeDeal` says, so closing,
  // assigning and releasing are no longer offered. Visits and edits still are.
  if (stage === 'deal') return always
  return [
    always,
    button('✓ 标记成交', () => closeDeal(id, toCentre), 'small main'),
    isBoss && button('分配员工', () => assignLead(id, toCentre), 'small'),
    button('释放', () => releaseLead(id, toCentre), 'small danger'),
  ]
}

/**
 * A visit without a staff name is titled 跟进, and the line for the next step appears only where a
 * plan was entered.
 */
function followUp({ staff_name, way, content, next_plan, created_at }: Visit) {
  return row({
    title: staff_name || '跟进',
    mark: way && tag(way, 'blue'),
    text: [content, next_plan && `下一步：${next_plan}`],
    end: minuteOf(created_at),
  })
}

/**
 * Leads back to the file and not to the centre, both on 返回 and after saving. The file then loads
 * the lead anew and so shows what was saved.
 */
export function vLeadEdit(id: number) {
  const toFile = () => show('vLeadFile', id)
  return service({
    head: { back: ['返回', toFile], title: '编辑客户资料' },
    load: () => sellerGet(`/agent/lead/detail?id=${id}`),
    // The region is one text here, although a new lead enters it in four parts. Changing it leaves
    // those parts out of the form.
    content({ lead }) {
      const entries = form({
        name: field.text('企业名称', { value: lead.name, required: '企业名称不能为空', max: 100 }),
        contact: field.text('联系人', { value: lead.contact }),
        phone: field.text('电话', { value: lead.phone, as: 'tel' }),
        industry: field.text('行业（如 包装印刷）', { value: lead.industry }),
        scale: field.text('规模（如 30-100人）', { value: lead.scale }),
        region: field.text('区域（如 重庆渝北）', { value: lead.region }),
        remark: field.text('备注（需求、预算、决策人等）', { value: lead.remark, lines: 3, max: 1000 }),
      })
      const saying = { alert: true, done: '资料已更新', next: toFile }
      // `entries.edit()` runs when the button is pressed, so it takes what the fields hold then
      // and not what they held when drawn.
      return [
        callout('客户资料由服务商与厂商共同维护，修改后双方可见'),
        entries.panel('保存修改', () =>
          saved(sellerPost('/agent/lead/update', { id, ...entries.edit() }), saying),
        ),
      ]
    },
  })
}
