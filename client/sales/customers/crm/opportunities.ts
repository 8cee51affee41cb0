/** The CRM's opportunities by stage, and the funnel that they make. */
import { yuan } from '../../../../api/money'
import { editOf } from '../../../../api/edits'
import {
  CRM_STAGES,
  type Funnel,
  isOpen,
  type Stage,
  STAGE_KEYS,
} from '../../../../api/sales/customers/crm-rules'
import { pickerNames } from '../../../../api/sales/customers/party-rules'
import type { Opportunity, Pipeline } from '../../../../api/sales/customers/pipeline'
import { html, adding, button, card, panel, empty, spread, dotted } from '../../../kit/page'
import { hue, hueStyle } from '../../../kit/colours'
import { fmt, tinted, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { inTrade } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { loadLists } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { loaded, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { CUSTOMERS } from '../records'
import { deleteAfter } from './customer-lists'
import { redraw } from '../../../shell/routing/routing'

/** Of each stage. */
const shown = reach()

/**
 * The reach is read at the moment of the call, so a load after it has moved asks for the new
 * range. One reach serves all the stages together.
 */
export const loadOpportunities = () => apiGet(`/crm/opp/list?newest=${shown.newest}`)

/**
 * A stage without opportunities gets no card, and if no stage has one the empty panel stands
 * instead. The button for older ones is offered as long as a stage's list is shorter than its
 * count.
 */
export function opportunitiesTab(groups: Pipeline) {
  const found = STAGE_KEYS.filter((stage) => groups[stage].count)
  return [
    may('crm.edit') && adding('+ 新建商机', editOpportunity),
    !found.length && panel(empty('还没有商机')),
    found.map((stage) => {
      const { name, colour } = CRM_STAGES[stage]
      // `count` and `amount` come with the group and are not worked out from `list`, which may
      // hold only part of it. With a count of 120 and 50 records loaded, the title says 120 and
      // the button for older ones stays.
      const { list, count, amount } = groups[stage]
      return card(tinted(`${name} (${count})`, colour), rows(list, opportunityRow), yuan(amount))
    }),
    shown.more(
      '查看更早的商机',
      found.some((stage) => groups[stage].list.length < groups[stage].count),
    ),
  ]
}

/**
 * Both ways of changing an opportunity hang on the right crm.edit: without it the row has no
 * buttons and opens no form. At most four other stages are offered, in the order of STAGE_KEYS.
 */
function opportunityRow(opp: Opportunity) {
  const { id, title, customer_name, expect_date, amount, win_rate } = opp
  const moveTo = (stage: Stage) => {
    // The stage that the row was drawn with goes into the edit beside the new one, so the request
    // is built from what the user saw.
    const edit = editOf<{ stage: Stage }>({ stage: opp.stage }, { stage })
    return saved(apiPost('/crm/opp/stage', { id, ...edit }), { done: '已推进' })
  }
  // The order of STAGE_KEYS decides what comes next. A closed opportunity gives false and the last
  // key gives undefined; neither equals a stage, so no button is then highlighted.
  const following = isOpen(opp) && STAGE_KEYS[STAGE_KEYS.indexOf(opp.stage) + 1]
  const lookOf = (stage: Stage) => (stage === following ? 'small main' : 'small')
  return row({
    title,
    text: [
      dotted(customer_name, expect_date && `预计 ${expect_date}`),
      spread(html`<b>${yuan(amount)}</b>`, `赢率 ${win_rate}%`),
    ],
    buttons:
      may('crm.edit') &&
      STAGE_KEYS.filter((stage) => stage !== opp.stage)
        .slice(0, 4)
        .map((stage) => button(`→${CRM_STAGES[stage].name}`, () => moveTo(stage), lookOf(stage))),
    open: may('crm.edit') ? () => editOpportunity(opp) : undefined,
  })
}

/** A new opportunity may begin with a customer. */
export async function editOpportunity(
  held?: Opportunity,
  customer = held?.customer_id,
  changed: () => unknown = redraw,
) {
  // The sheet opens at once with its own customer; thousands of others join the choice when they have arrived.
  let customers = customer ? [[customer, held?.customer_name ?? '加载中…'] as const] : []
  const stages = STAGE_KEYS.map((stage) => [stage, CRM_STAGES[stage].name] as const)
  // The customer field takes a function and not the list itself. That is what lets the later
  // assignment to `customers` reach a form that is already built.
  const opp = form({
    title: field.text('商机名称', {
      value: held?.title,
      hint: inTrade('如：2026年度画册印刷', '如：2026年度配件供货', '如：2026年度长期供货'),
      required: true,
      max: 100,
    }),
    customer_id: field.select('客户', () => customers, { value: customer || undefined, none: '（不关联）' }),
    amount: field.amount('金额', { value: held?.amount, min: 0 }),
    stage: field.select('阶段', stages, { value: held?.stage ?? 'contact', required: true }),
    expect_date: field.date('预计成交日', { value: held?.expect_date }),
    remark: field.text('备注', { value: held?.remark, max: 500 }),
  })
  // Built only when the user saves, so it takes the fields as they stand then. The id goes along
  // only for an opportunity that exists already.
  const body = () =>
    opp.body(held && { id: held.id }, ({ customer_id = 0, amount = 0, ...values }) => {
      // A field left empty arrives as undefined, and the defaults turn it into 0: no customer
      // chosen is sent as customer_id 0, and no amount as 0.
      return { customer_id, amount, ...values }
    })
  const remove = (id: number) => deleteAfter('删除该商机？', () => apiPost('/crm/opp/del', { id }))
  // This has to come before the wait for the customers, or the sheet would open only after they
  // have loaded.
  opp.sheet(
    held ? '编辑商机' : '新建商机',
    '保存',
    () => saved(apiPost('/crm/opp/save', body()), { done: '已保存', next: changed }),
    { id: 'coMask', beside: held && button('删除', () => remove(held.id), 'danger') },
  )
  // If the lists fail to load, the sheet stays usable with the one customer that it began with.
  if (!(await loaded(loadLists(CUSTOMERS)))) return
  // `toReversed` gives a copy, so the shared CUSTOMERS keeps its own order. The new list replaces
  // the first one whole, including the name that stood there while loading.
  customers = [...pickerNames(CUSTOMERS.toReversed())].map(([{ rid }, name]) => [rid, name] as const)
}

export function funnelTab({ funnel, conversion, won, lose, weighted_amount, rank }: Funnel) {
  // Places count from 0: the first three get a medal, and at place 3 the lookup gives undefined,
  // so the row shows 4.
  const place = ({ owner, amount, count }: Funnel['rank'][number], at: number) =>
    row({ icon: ['🥇', '🥈', '🥉'][at] ?? at + 1, title: owner, end: `${yuan(amount)} · ${count}单` })
  return [
    card(
      '销售漏斗',
      html`<div class="stacked">
        ${funnel.map(stageBar)} ${spread('加权预计成交', html`<b>${fmt(weighted_amount)}</b>`)}
      </div>`,
      `赢单率 ${conversion}%（${won}胜/${lose}负）`,
    ),
    rank.length > 0 && card('业绩排行（赢单）', rows(rank, place)),
  ]
}

/**
 * The amount of the stage stands above its bar, and the weighted amount inside it. A bar is at
 * least 3% wide so that an empty stage can still be seen, and its text appears only above 18: a
 * `pct` of 0 draws 3% without text, 18 draws 18% without text, and 19 has it.
 */
function stageBar({ stage, name, count, rate, amount, pct, weighted }: Funnel['funnel'][number]) {
  const { colour } = CRM_STAGES[stage]
  return html`<div>
    ${spread(`${name} (${count}个 · ${rate}%)`, yuan(amount))}
    <div class="funnel-bar ${hue(colour)}" .style=${`${hueStyle(colour)}; --share: ${Math.max(3, pct)}%`}>
      ${pct > 18 && fmt(weighted)}
    </div>
  </div>`
}
