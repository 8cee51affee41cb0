/** Step dispatches: a planner hands a step's work to people, and confirms or withdraws it. */
import { PLANNING } from '../../../api/production/duties'
import { yuan } from '../../../api/money'
import { stepCode } from '../../../api/production/floor/step-codes'
import type { StepDispatch } from '../../../api/production/floor/step-dispatches'
import { STEP_DISPATCH_STATES } from '../../../api/production/states'
import { html, adding, button, dotted, panel, empty, locked, notes } from '../../kit/page'
import { seenOf } from '../../kit/edits'
import { fmt, kpi, kpis, tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { enteredIn } from '../../shell/words/hints'
import { begunBy, may } from '../../shell/session/user'
import { newestIn, windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show } from '../../shell/routing/routing'
import { routingOf, ROUTINGS } from '../structure/records'
import { quantity, stepTitle } from './labels'
import { dispatchOrders } from './order-field'
import { loadWorkers, workerChoices, WORKERS } from './people'

/**
 * Kept outside the page function, so that how far back the list goes isn't lost when the page is
 * drawn again. The page reads `newest` from it for the query and lets it draw the button for older
 * orders.
 */
const dispatchesReach = reach()

/**
 * The totals are asked for separately because the list holds only a window of the newest orders.
 * Counting its rows would give figures that grow as older ones are opened.
 */
export async function vStepDispatch() {
  const [totals, orders] = await ready(
    [],
    apiGet('/floor/dispatch/totals'),
    windowOf('stepDispatches', { newest: dispatchesReach.newest }),
  )
  drawPage(
    { back: backTo('返回工艺路线', 'vRouting'), title: '👷 工序派工', sub: '人工/人机工序 → 派人干活' },
    kpis(
      kpi('派工单', fmt(totals.count), '单', '累计'),
      kpi('未完成', fmt(totals.open), '单', '待开工+进行中'),
      kpi('工资合计', yuan(totals.wage), '', '派工预算'),
      kpi('涉及人数', totals.people, '人', '去重'),
    ),
    may(PLANNING) && adding('＋ 新建派工单', () => show('vStepDispatchNew')),
    rows(orders.rows, orderRow, empty('暂无派工单', begunBy(PLANNING))),
    dispatchesReach.more('查看更早的派工单', orders.more),
  )
}

function orderRow(order: StepDispatch) {
  const { no, stepName, rt, line, wo, st, hours, wage, members, plan, by, reported, unit } = order
  // Compared with undefined and not tested for truth, so that a wage of 0 is still shown. An order
  // that comes without a wage leaves this part out.
  const pay = wage !== undefined && html` ｜ 工资 <b>${yuan(wage)}</b>`
  const finish = () => saved(apiPost('/floor/dispatch/done', { no }), { done: `已完工：${no}` })
  const withdraw = () => saved(apiPost('/floor/dispatch/withdraw', { no }), { done: '已撤销' })
  // Parts that say nothing are dropped: a line of '—', and the reported quantity while it is 0.
  // The two buttons need the planning right and a state that counts as open.
  return row({
    title: stepName,
    // There somebody can check out who has forgotten it.
    open: () => show('vStepScan', stepCode(rt, { id: order.stepId })),
    mark: tag(st, STEP_DISPATCH_STATES[st].tone),
    text: [
      dotted(no, rt, line !== '—' && line, wo),
      html`数量 <b>${quantity(order)}</b> ｜ 工时 <b>${hours}h</b>${pay}`,
      `派给：${members.map(({ name }) => name).join('、')}`,
      `计划开工 ${plan} · 派工人 ${by}`,
      ...(reported ? [`已报工 ${quantity({ qty: reported, unit })}`] : []),
    ],
    // Once it is completed, its wages have been logged.
    buttons: may(PLANNING) &&
      STEP_DISPATCH_STATES[st].open && [
        button('✓ 完工确认', finish, 'small main'),
        button('撤销派工', withdraw, 'small danger'),
      ],
  })
}

/** The routing that was last chosen in the form. */
let chosenRouting = ''

/**
 * Builds the form around the module's chosenRouting, which the list of steps, the change handler
 * and the sending all read. It outlives the page, so the next new order begins with the same
 * routing.
 */
export async function vStepDispatchNew(): Promise<void> {
  const head = {
    back: backTo('返回派工', 'vStepDispatch'),
    title: '新建派工单',
    sub: '选工序 · 选人 · 定数量',
  }
  // Stands before the loading, so a user without the planning right gets the locked page and no
  // lists are fetched for it.
  if (!may(PLANNING)) return drawPage(head, locked('派工由主管安排'))
  // `newest` is the state of the dispatches when the form opens. It goes back with the order as
  // `seen`, so it must not be fetched anew at sending.
  const [, newest] = await ready([ROUTINGS], loadWorkers(), newestIn('stepDispatches'))
  // The remembered routing may no longer exist. Then the first one takes its place, or an empty
  // text when there are none, for which the routing field shows its own hint.
  chosenRouting = (routingOf(chosenRouting) ?? ROUTINGS[0])?.code ?? ''

  // A function, because the steps depend on chosenRouting at the moment of asking. Purely
  // automatic steps are left out; those that mix people and machine stay, with the crew size where
  // one is set.
  const manned = () =>
    (routingOf(chosenRouting)?.steps ?? [])
      .filter(({ workMode }) => workMode !== '自动')
      .map((step) => {
        const crew = step.labor ? ` · ${step.labor.n}人` : ''
        return [step.id, `${stepTitle(step)}（${step.workMode}${crew}）`] as const
      })
  const routings = ROUTINGS.map(({ code, prod }) => [code, `${code} · ${prod}`] as const)
  // works needs the form, and the form needs works.field. The callback resolves this circle:
  // `order` is read only when it is called, which must not happen before the form below has been
  // made.
  const works = dispatchOrders(() => order)
  const order = form(
    {
      rt: field.select('工艺路线', routings, {
        value: chosenRouting || undefined,
        none: chosenRouting ? false : '还没有工艺路线',
        note: enteredIn('工艺路线', 'vRouting', routings),
      }),
      step: field.select('派哪道工序（自动工序无需派人）', manned, {
        value: manned()[0]?.[0],
        // Tells two cases apart: there are steps but none is chosen, or the routing has no step
        // that needs people.
        none: () => (manned().length ? '请选择' : '该工艺无人工工序'),
      }),
      qty: field.number('派工数量', { hint: '0' }),
      hours: field.number('计划工时 h', { hint: '0', min: 0 }),
      plan: field.moment('计划开工时间'),
      wo: works.field,
      members: field.many('派给谁（可多选）', workerChoices),
    },
    ({ rt = '', step }) => {
      if (step) void works.follow(stepCode(rt, { id: step }))
      // Only a change of routing goes on. chosenRouting has to be set before manned() is called,
      // or the first step of the former routing would be filled in. The people are cleared too, as
      // they were picked for the former step.
      if (rt === chosenRouting) return
      chosenRouting = rt
      order.set({ step: manned()[0]?.[0], members: [] })
    },
  )

  // The first step is already filled in when the form opens, so its work orders are looked up at
  // once instead of after a change. With no manned step there is nothing to look up.
  const [first] = manned()
  if (first) void works.follow(stepCode(chosenRouting, { id: first[0] }))
  // Filters WORKERS by the picked ids, so the names stand in the order of that list and not in the
  // order of picking.
  const picked = ({ members }: { members: string[] }) => {
    const names = WORKERS.filter(({ id }) => members.includes(id)).map(({ name }) => name)
    return names.length > 0 && html`<p class="note">已选 ${names.length} 人：${names.join('、')}</p>`
  }
  const fields = order.view(
    '下发派工单',
    ({ qty = 0, hours = 0, wo, ...typed }) => {
      // Spread after the typed values, so the routing and the work order given here win over the
      // fields of the same name. A blank quantity becomes 0 and so does a negative one: −5 is sent
      // as 0.
      const chosen = { rt: chosenRouting, wo: works.sent(wo), seen: seenOf(newest, 'newest') }
      const body = { ...typed, ...chosen, qty: Math.max(0, qty), hours }
      return saved(apiPost('/floor/dispatch/save', body), {
        done: ({ no }) => `派工单已下发：${no}`,
        next: () => show('vStepDispatch'),
      })
    },
    { live: picked },
  )
  return drawPage(
    head,
    panel(fields),
    notes(
      '只有「人工」和「人工+自动」工序需要派工',
      '派工后工人在手机上能看到自己的活',
      '完工确认后自动生成报工记录',
    ),
  )
}
