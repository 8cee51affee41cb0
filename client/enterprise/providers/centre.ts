/** The service-provider centre: its entry, and its main screen with five tabs. */
import { activityOf, addressText, DEPOSIT } from '../../../api/enterprise/provider-rules'
import type {
  Assessment,
  Commission,
  Lead,
  Pool,
  Provider,
  Quota,
  Team,
  Visit,
} from '../../../api/enterprise/providers'
import { yuan } from '../../../api/money'
import {
  html,
  actionBar,
  button,
  link,
  callout,
  card,
  empty,
  failed,
  loading,
  note,
  notes,
  page,
  stack,
  type View,
  dotted,
} from '../../kit/page'
import { chips, tabs } from '../../kit/choices'
import { kpi, kpis, progress, tag, row, rows } from '../../kit/records'
import { apiGet, sessionToken } from '../../shell/requests/rest'
import { drawPage, drawScreen, here, newest, show } from '../../shell/routing/routing'
import { state, roleName } from '../../shell/session/user'
import { assignLead, claimLead, closeDeal, releaseLead, noteVisit } from './lead-actions'
import {
  CENTRE,
  LEVELS,
  LEAD_STAGES,
  type Centre,
  changeSeller,
  inactiveDays,
  leaveCentre,
  loadCentre,
  POOLS,
} from './records'
import { sellerToken, isBehindCard, openAlone, toMine } from './session'

const head = { back: ['返回', toMine], title: '服务商中心' } as const

/**
 * The entry decides who is asking. A seller token leads straight to the main screen. Without one,
 * the platform session is used to ask for the provider identity, and the answer leads to the
 * centre, the waiting page or the application form.
 */
export async function vAgent(): Promise<void> {
  if (isBehindCard()) return openAlone()
  if (!sellerToken()) {
    // Without a session there is no account to identify, so the request is skipped. The
    // application page also offers the login for existing providers.
    if (!sessionToken()) return show('agApplyPage')
    drawPage(head, loading('正在识别服务商身份…'))
    const { data: identity } = await here(apiGet('/agent/whoami'))
    // A failed request leaves identity undefined and ends at the application form, just like an
    // account that never applied.
    if (!identity?.token) return identity?.pending ? show('agPendingPage', identity) : show('agApplyPage')
    // The token is put in place before reload() below asks for the centre's data.
    changeSeller(identity.token)
    state.isAgent = true
  }
  // The function looks at CENTRE.centre each time it runs. Data from an earlier visit is thus
  // shown at once while reload() fetches anew, and the loading page appears just when there is
  // none yet.
  drawScreen(() => (CENTRE.centre ? mainScreen(CENTRE.centre) : page(head, loading())))
  return reload()
}

async function reload(): Promise<void> {
  // loadCentre yields either the data or a text with the reason for failing, so the type of the
  // result tells the two apart.
  const loaded = await newest('centre', loadCentre())
  if (typeof loaded !== 'string') return void (CENTRE.centre = loaded)
  // The wording of the message decides: a text with 过期 or 权限 means that the login no longer holds,
  // and the centre is left. Any other text is shown as a failure, with vAgent as the way to try
  // again. Changing those words on the server changes this branch.
  if (/过期|权限/.test(loaded)) return leaveCentre()
  return drawPage(
    head,
    failed(loaded, () => show('vAgent')),
  )
}

function mainScreen(centre: Centre) {
  const { agent, summary, leads, team } = centre
  // The two totals feed both the figures in the card and the tab labels. With 3 customers in the
  // provider's list and 4 in the staff list, both places show 7.
  const reported = leads.agent.length + leads.staff.length
  const pooled = leads.city.length + leads.province.length + leads.area.length
  // The keys are the values that CENTRE.tab may take; the lookup further down relies on each of
  // them being present. The contents are functions, so the chosen tab is built while the others
  // give no more than their labels.
  const parts: Record<string, [label: string, content: () => View]> = {
    leads: [`客户(${reported})`, () => customers(centre)],
    pool: [`公海(${pooled})`, () => pools(centre)],
    visit: ['拜访', () => rows(centre.visits, visitRow, '还没有拜访记录')],
    comm: ['佣金', () => rows(centre.commissions, commissionRow, '还没有佣金记录')],
    team: [team?.members ? `团队(${team.members.length})` : '团队', () => teamOf(team)],
  }
  return page(
    { ...head, tools: link('退出', leaveCentre) },
    card(
      html`${agent.name} ${tag(LEVELS[agent.level], 'blue')}`,
      stack(
        note(html`推荐码 <b>${agent.code}</b> · 保证金 ${deposit(agent)}`),
        kpis(
          kpi('我的客户', reported),
          kpi('公海可抢', pooled),
          kpi('待结佣金', yuan(Math.round(summary.pend))),
          kpi('已结佣金', yuan(Math.round(summary.paid))),
        ),
      ),
    ),
    centre.kpi && assessment(centre.kpi),
    rows([
      row({ icon: '📇', title: '我的档案（证照/负责人/规模）', open: () => show('agProfilePage') }),
      agent.level !== 'staff' &&
        row({ icon: '👥', title: '我的员工（工作台 / 销售码）', open: () => show('agStaffPage') }),
    ]),
    tabs(
      Object.entries(parts).map(([key, [label]]) => [key, label] as const),
      CENTRE.tab,
      (tab) => (CENTRE.tab = tab),
    ),
    parts[CENTRE.tab]![1](),
    CENTRE.tab === 'leads' && actionBar(button('＋ 新增客户（自动报备）', () => show('agNew'), 'main')),
  )
}

/**
 * Status 1 is paid and 2 is refunded; everything else counts as unpaid. An unpaid deposit with no
 * amount, or 0, shows the standard DEPOSIT instead.
 */
function deposit({ deposit_status: status, deposit_amount: amount }: Provider) {
  if (status === 1) return tag(`已缴 ${yuan(amount)}`, 'green')
  return status === 2 ? tag('已退') : tag(`未缴 ${yuan(amount || DEPOSIT)}`, 'red')
}

const GRADE_MARKS = {
  gold: ['🥇 金牌服务商', 'amber'],
  silver: ['🥈 银牌服务商', '#64748b'],
  bronze: ['🥉 铜牌服务商', '#92400e'],
  none: ['⚪ 未达标', 'gray'],
} as const

function assessment(quarter: Assessment) {
  // The level must be one of the keys of GRADE_MARKS, which includes 'none' for a provider below
  // the lowest grade.
  const [grade, colour] = GRADE_MARKS[quarter.level]
  // The detail arrives as JSON text and is parsed for its firstQuarter mark alone. The double
  // negation turns a missing mark into false, so that the note is left out.
  return card(
    tag(grade, colour),
    stack(
      !!JSON.parse(quarter.detail).firstQuarter && note('新入驻首季度保底铜牌，下季度起按实际业绩考核'),
      kpis(
        kpi('活跃员工', quarter.active_staff),
        kpi('拉新', quarter.new_leads),
        kpi('回款客户', quarter.paid_customers),
        kpi('回款额', yuan(quarter.paid_amount)),
      ),
    ),
    `${quarter.period} 季度考核`,
  )
}

/**
 * A list the user has picked stays chosen through CENTRE.leadTab. Without a pick, a staff account
 * whose first list is empty starts on the second: 0 and 4 customers open 'staff', 2 and 4 open
 * 'agent'. Everyone else starts on 'agent'.
 */
function customers({ agent, leads }: Centre) {
  const isStaff = agent.level === 'staff'
  // A staff account's customers are all on the second list.
  const chosen = CENTRE.leadTab ?? (isStaff && !leads.agent.length ? 'staff' : 'agent')
  // The words for an empty list depend on the list and the reader: staff are told how to enter a
  // customer, the provider how customers get onto the staff list.
  const [none, next] =
    chosen === 'agent'
      ? ['服务商私库暂无客户', '从公海抢客或员工释放后会进入这里']
      : isStaff
        ? ['还没有客户，点下方＋录入', '录入即自动报备锁定保护期']
        : ['还没有员工私有客户', '员工抢客或录入的客户会显示在这里']
  return [
    chips<'agent' | 'staff'>(
      [
        ['agent', `服务商私库(${leads.agent.length})`],
        ['staff', `${isStaff ? '我的客户' : '员工私库'}(${leads.staff.length})`],
      ],
      chosen,
      (leadTab) => (CENTRE.leadTab = leadTab),
    ),
    rows(leads[chosen], (lead) => leadCard(lead, !isStaff), empty(none, html`<p>${next}</p>`)),
  ]
}

/**
 * A closed deal keeps the visit and history buttons and loses closing, assigning and releasing,
 * along with the line on its activity. Assigning also needs mayAssign, which customers() withholds
 * from staff accounts.
 */
function leadCard(lead: Lead, mayAssign: boolean) {
  const { id, stage, staff_name } = lead
  const isDeal = stage === 'deal'
  const { text, urgent } = activityOf(lead)
  const openFile = () => show('vLeadFile', id)
  return row({
    title: lead.name,
    mark: [tag(LEAD_STAGES[stage], 'blue'), protection(lead)],
    text: [
      contactOf(lead),
      lead.region,
      staff_name && `负责人：${staff_name}`,
      !isDeal && (urgent ? tag(text, 'red') : text),
    ].filter(Boolean),
    open: openFile,
    buttons: [
      button('📝 拜访', () => noteVisit(id), 'small'),
      !isDeal && button('✓ 成交', () => closeDeal(id), 'small main'),
      button('历史', openFile, 'small'),
      !isDeal && mayAssign && button('分配', () => assignLead(id), 'small'),
      !isDeal && button('释放', () => releaseLead(id), 'small danger'),
    ],
  })
}

/**
 * Trimming removes the space that remains when the contact or the phone is blank.
 */
const contactOf = ({ contact, phone }: Lead) => `${contact} ${phone}`.trim()

/**
 * The order of the checks matters. A deal is permanent whatever left_days says, and null means
 * there is no period to show. After that -1 reads as expired, while 0 is still protected, with 0
 * days left.
 */
function protection({ stage, left_days }: Lead) {
  if (stage === 'deal') return tag('已成交·永久', 'green')
  if (left_days === null) return false
  return left_days < 0 ? tag('已到期', 'red') : tag(`保护剩${left_days}天`, 'amber')
}

const POOL_TAGS = { city: '市公海', province: '省公海', area: '大区公海' }

function pools({ leads, quota }: Centre) {
  // The same key selects the customers, the pool's name and the tag on each card, so the three
  // tables must share their keys.
  const chosen = CENTRE.poolTab
  const poolCard = (lead: Lead) =>
    row({
      title: lead.name,
      mark: tag(POOL_TAGS[chosen]),
      text: [dotted(contactOf(lead), `闲置${lead.idle_days}天`), `📍 ${addressText(lead) || '地址未填'}`],
      // Opening the card shows the file, while claiming has its own button and goes through
      // claimLead.
      open: () => show('vLeadFile', lead.id),
      buttons: button('领取并报备', () => claimLead(lead.id), 'small main'),
    })
  // The quota card is left out when there is no quota or when it is 0. The counts on the chips
  // come from the loaded lists and do not depend on it.
  return [
    !!quota?.quota && quotaCard(quota),
    chips(
      (Object.keys(POOLS) as Pool[]).map((pool) => [pool, `${POOLS[pool]}(${leads[pool].length})`] as const),
      chosen,
      (poolTab) => (CENTRE.poolTab = poolTab),
    ),
    notes(
      '流转路径：员工私库 → 服务商私库 → 城市公海 → 省级公海 → 大区公海',
      `公海来源：① 拉新后 ${inactiveDays()} 天不活跃自动流出 ② 未填推荐码注册的企业`,
    ),
    rows(
      leads[chosen],
      poolCard,
      empty(`${POOLS[chosen]}暂无客户`, html`<p>服务商未成交客户会逐级流入这里</p>`),
    ),
  ]
}

/**
 * With 3 of 10 used, the bar gets 3 and 10 and the corner reads 3/10. The remainder is taken from
 * the data as it comes, not subtracted here.
 */
function quotaCard({ quota, used, left, levelName }: Quota) {
  return card(
    '本月公海抢客额度',
    html`${progress(used, quota)}
      <p class="note">剩余可抢 ${left} 家 · 金30/银20/铜10/未评级5（每月）· 自主拉新不限量</p>`,
    `${levelName} ${used}/${quota} 家`,
  )
}

/**
 * The next plan is optional, and the filter removes it, or a blank content, so that no empty line
 * appears.
 */
function visitRow({ lead_name, way, content, next_plan, created_at }: Visit) {
  return row({
    title: lead_name || '客户',
    mark: tag(way || '拜访', 'blue'),
    text: [content, next_plan && `下一步：${next_plan}`, created_at.slice(0, 10)].filter(Boolean),
  })
}

/**
 * Amounts keep two decimals here, so 12.5 reads 12.50, whereas the totals at the top of the centre
 * are rounded to whole numbers first. A deal without a company name is titled by the company's id.
 */
function commissionRow(deal: Commission) {
  return row({
    title: deal.company_name || `企业${deal.company_id}`,
    mark: deal.status ? tag('已结', 'green') : tag('待结', 'amber'),
    text: [
      html`订单额 ¥${deal.amount.toFixed(2)} · 分成 <strong>¥${deal.commission.toFixed(2)}</strong>`,
      `${deal.order_no} · ${deal.created_at.slice(0, 10)}`,
    ],
  })
}

/**
 * Three states come before the list: no team or not a provider, a provider without a department,
 * and a department without members. The first two pass an empty list to rows() so that just the
 * message is shown. Members default to an empty list, which keeps the count at 0 when the answer
 * has none.
 */
function teamOf(team?: Team) {
  if (!team?.isAgent) return rows([], '当前企业还不是服务商')
  const { deptId, deptName, members = [] } = team
  if (!deptId) return rows([], empty('尚未指定服务商部门', html`<p>到组织架构里新建「${deptName}」即可</p>`))
  return [
    callout(
      `👥 ${deptName}\n该部门及下级部门的成员即为服务商工作人员，共 ${members.length} 人\n人员调整请到「智能人事 → 组织架构」中将人员拉入该部门`,
    ),
    rows(
      members,
      (member) =>
        row({
          icon: member.name[0] ?? '?',
          title: member.name,
          text: `${member.deptName} · ${member.account}`,
          end: roleName(member.role),
        }),
      empty('该部门暂无成员', html`<p>到组织架构里把人员调入「${deptName}」即可</p>`),
    ),
  ]
}
