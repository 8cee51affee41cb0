/** Dispatching a product to a line, and reporting its steps. A line's `cur` follows its newest dispatch. */
import { reportedSince } from '../work-done/reported-since'
import { figureText } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import { LINE_DISPATCH_STATES } from '../../../api/production/states'
import { DispatchReport, type LineDispatchesApi, NewDispatch } from '../../../api/production/structure/lines'
import { stepMeant } from '../../../api/production/structure/routing-rules'
import { dayText, timeText } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { monthly } from '../../base/numbers'
import { advance } from '../floor/progress'
import { twinMessage } from '../floor/step-dispatches'
import { reporterMeant, workersMeant } from '../floor/workers'
import { orderDispatchedTo } from '../orders/at-step'
import { bookWork } from '../work-done/book-work'
import { lineOf, tellLeader } from './lines'
import { LINE_DISPATCHES, LINES, ROUTINGS } from './records'

/**
 * Turns a request into a stored dispatch and then counts reports against it. Dispatching checks
 * the line, the routing, its steps and the people, has an order found for the work, stores the
 * dispatch and only then points the line's `cur` at it. Reporting finds the dispatch by its number
 * and the step by `seq`, books the work at the routing's own step where there still is one, and
 * advances the dispatch.
 */
export const lineDispatches: Endpoints<LineDispatchesApi> = {
  'POST /line/dispatch': {
    right: PLANNING,
    body: NewDispatch,
    // Only line and routing are compared, not quantity, steps or people: 500 pieces after 300 of
    // the same routing on the same line still match.
    stands: (change) =>
      LINE_DISPATCHES.sameSince(change, (other) => {
        const { lineId, rt } = change.body
        return other.lineId === lineId && other.rt === rt && twinMessage(other)
      }),
    // The refusals written here all come before `orderDispatchedTo` and the puts, so a request
    // that fails one has stored no dispatch and left the line as it was.
    async run(change, body) {
      const { lineId, rt, qty, shift, by, note } = body
      if (qty <= 0) refuse('请填写派工数量')
      if (!body.steps.length) refuse('请至少选择一个工序')
      if (!body.members.length) refuse('请至少选择一名参与人员')
      const line = await lineOf(change, lineId)
      const routing = (await ROUTINGS.get(change, rt)) ?? refuse('工艺不存在')
      // As a set, a step sent twice counts once. The stored order is the routing's: 'c', 'a', 'a'
      // sent for a routing of a, b, c gives a, c.
      const chosen = new Set(body.steps)
      if ([...chosen].some((id) => !routing.steps.some((step) => step.id === id))) refuse('工序不存在')
      const steps = routing.steps
        .filter(({ id }) => chosen.has(id))
        .map(({ id, seq, name }) => ({ id, seq, name, plan: qty, done: 0 }))
      // Whoever is dispatched to a line that had nobody belongs to it from now on.
      const crew = line.members.length ? line.members : await workersMeant(change, body.members)
      // Ids must agree, and where both are empty the names decide, which tells apart people
      // without an account. The result is the crew's own object, not the one that was sent, and
      // the `Set` below relies on that: it compares by identity, so somebody sent twice is stored
      // once.
      const members = line.members.length
        ? body.members.map(
            (each) =>
              crew.find(({ id, name }) => id === each.id && (id || name === each.name)) ??
              refuse(`${each.name} 不在本线人员中`),
          )
        : crew
      // Only a line without a crew can fail here, when `workersMeant` finds nobody; the other
      // branch maps a list already known to have entries.
      if (!members.length) refuse('请至少选择一名参与人员')

      const wo = await orderDispatchedTo(change, {
        routing,
        step: routing.steps.find(({ id }) => chosen.has(id))!,
      })
      const { prod, unit } = routing
      // Each step's plan is the whole quantity, not a share of it: 1000 pieces over three steps
      // are three plans of 1000.
      const dispatch = await LINE_DISPATCHES.put(change, {
        no: await LINE_DISPATCHES.newKey(change, monthly('DP')),
        lineId,
        line: line.name,
        rt,
        prod,
        unit,
        qty,
        steps,
        members: [...new Set(members)],
        date: dayText(),
        at: timeText(),
        shift,
        st: '生产中',
        wo,
        by: by || '—',
        note: note || '—',
      })
      // This replaces `cur` even if the dispatch before it is still open. That one stays stored
      // and can still be reported on by its number.
      const cur = { prod, qty, done: 0, dp: dispatch.no }
      await LINES.put(change, { ...line, members: crew, cur })
      await audit(change, '派工', `${line.name} ${prod} ${qty}${unit}`)
      const label = `${line.name} ${prod} ${figureText(qty)}${unit}（${steps.length} 道工序）`
      await tellLeader(change, line, '🏭 新派工单', label, '派工', lineId)
      return dispatch
    },
  },

  'POST /line/dispatch/report': {
    right: PLANNING,
    body: DispatchReport,
    // An unknown dispatch or step gives undefined here, and `run` then refuses it with its own
    // message. With a plan of 100 and 80 done, 20 more are not over the plan, but 30 are.
    async stands(change, { no, seq, qty, by }) {
      const dispatch = await LINE_DISPATCHES.get(change, no)
      const step = dispatch?.steps.find((each) => each.seq === seq)
      // Colleagues who made other pieces don't stop each other until the plan is full.
      const isFull = step && step.done + qty > step.plan
      return step && reportedSince(change, { rt: dispatch!.rt, stepId: step.id }, by, isFull)
    },
    async run(change, body) {
      const { no, seq, qty, hours } = body
      if (qty <= 0) refuse('请填写完成数量')
      const dispatch = (await LINE_DISPATCHES.get(change, no)) ?? refuse('派工单不存在')
      if (!LINE_DISPATCH_STATES[dispatch.st].open) refuse('该派工单已完工，不能再报工')
      const reported = dispatch.steps.find((step) => step.seq === seq) ?? refuse('工序不存在')
      const routing = await ROUTINGS.get(change, dispatch.rt)
      // The dispatch holds its own copy of the steps, so the routing may have changed or gone
      // since. Without a matching step nothing is booked and the answer has no log, yet the
      // dispatch still advances by the quantity sent.
      const step = routing && stepMeant(routing, reported)
      const by = await reporterMeant(change, body.by)
      const work = { by, qty, hours, wo: dispatch.wo, dispatch: { of: 'line' as const, no } }
      const booked = step && (await bookWork(change, { at: { routing, step }, ...work }))
      // Booking comes first because the log's quantity, where there is a log, is what the dispatch
      // advances by, so that the two agree.
      await advance(change, dispatch, reported, booked?.log.qty ?? qty)
      await audit(change, '工序报工', `${dispatch.line} ${reported.name} +${qty}`)
      return { log: booked?.log }
    },
  },
}
