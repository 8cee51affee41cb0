/** Requests to change a budget. An administrator decides those of other people, and a passed one takes effect at once. */
import { SEES_BUDGETS, BUDGETING, BUDGET_KEEPING } from '../../../api/finance/expenses/duties'
import { stateOf } from '../../../api/approval/documents/record'
import { type BudgetRequestsApi, NewRequest, RequestDecision } from '../../../api/finance/expenses/budgets'
import { budgetInForce, excessOf } from '../../../api/finance/expenses/rules'
import { round, yuan } from '../../../api/money'
import { holds, mayDecideOn, mayUse } from '../../base/caller'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import type { Waiting } from '../../base/subsystem'
import { dependOn } from '../../org/endings'
import {
  bookOf,
  BUDGET_REQS,
  calendarOf,
  itemOf,
  logChange,
  namesToday,
  placeNamed,
  setBudget,
  setMonths,
  signed,
  tellFiler,
} from './records'

/**
 * Carries a budget change from asking to taking effect. Filing stores a waiting request with the
 * ids of its department and item, the figure then in force and the one wanted. Deciding it either
 * closes it with the budget untouched, or writes the budget, marks the request passed, tells the
 * filer and logs the change. The decision, the list of what waits and the clean-up for an item all
 * judge by `stateOf(...).waits`, so a request that has left that state is out of reach for all
 * three.
 */
export const requests: Endpoints<BudgetRequestsApi> = {
  'GET /expense/requests': {
    right: SEES_BUDGETS,
    async run(reading) {
      return (await BUDGET_REQS.all(reading)).map(await namesToday(reading)).toReversed()
    },
  },

  'POST /expense/request': {
    right: BUDGETING,
    body: NewRequest,
    again: true,
    async run(change, body) {
      const { scope } = body
      const month = scope === '月度' ? body.month : null
      // Rounds to whole yuan before anything is compared, so 0.3 becomes 0 and is refused like an
      // empty field.
      const newV = round(body.newV, 0) || refuse('请填写调整后预算')
      const place = await placeNamed(change, body)
      const book = await bookOf(change)
      const oldV = budgetInForce(book, place, month)
      if (newV === oldV) refuse('调整后预算与当前一致')
      const memo = body.memo.trim() || refuse('请填写调整事由')
      // A yearly request has a null month and skips this check. An excess is answered as data
      // instead of a refusal, and nothing is stored.
      const excess = month && excessOf(book, place.item, month, newV)
      if (excess) return { excess }
      await BUDGET_REQS.put(change, {
        ...place,
        id: await BUDGET_REQS.newKey(change, monthly('BR')),
        scope,
        year: book.year,
        month,
        oldV,
        newV,
        memo,
        st: '待审批',
        byId: change.session.user,
        ...signed(change),
      })
      return {}
    },
  },

  'POST /expense/request/decide': {
    right: BUDGETING,
    body: RequestDecision,
    passes: async (change) => (await BUDGET_REQS.get(change, change.body.id))?.byId,
    async run(change, { id, act }) {
      if (!mayUse(change.session, BUDGET_KEEPING)) refuse('仅管理层可审批', 403)
      const request = (await BUDGET_REQS.get(change, id)) ?? refuse('申请不存在')
      const { byId, deptId, dept, itemId, item, year, month, oldV, newV } = request
      // What was asked for in December and is decided in January changes the year that is over.
      const ofYear = year === calendarOf(change).year ? '' : `${year} 年 · `
      const about = `${ofYear}${dept} · ${item} ${yuan(oldV)} → ${yuan(newV)}`
      // Comes before both outcomes, so a second tap can neither set the budget again nor turn a
      // passed request into a rejected one.
      if (!stateOf(request.st).waits) refuse(`该申请${request.st}，不能重复审批`)
      // Rejecting doesn't look up the item, so it also works once the item is gone.
      if (act === 'reject') {
        await BUDGET_REQS.put(change, { ...request, st: '已驳回' })
        await tellFiler(change, byId, '预算', false, about, request.id)
        return {}
      }
      const stored = await itemOf(change, request)
      // Checked again because the item's other months may have changed since the filing. The book
      // lists items under their present names, hence `stored.name` and not the request's own text.
      // With an excess the request stays waiting.
      const excess = month && excessOf(await bookOf(change, year), stored.name, month, newV)
      if (excess) return { excess }
      // A month's figure goes into the item's overrides and leaves its other months alone; a
      // year's figure goes into the row of this department and item.
      if (month) await setMonths(change, stored, year, { [month]: newV })
      else await setBudget(change, request, newV, year)
      await BUDGET_REQS.put(change, { ...request, st: '已通过' })
      await tellFiler(change, byId, '预算', true, about, request.id)
      const memo = `审批通过（${month ? `${month}月` : '年度'}）${request.memo}`
      await logChange(change, { deptId, dept, itemId, item, from: oldV, to: newV, memo })
      return {}
    },
  },
}

const undecided = async (reading: InCompany) =>
  (await BUDGET_REQS.all(reading)).filter(({ st }) => stateOf(st).waits)

/** Nobody decides on the budget of an item that is gone. */
export const requestsForItem = dependOn('expenseItem', {
  find: async (reading, item) =>
    (await undecided(reading))
      .filter(({ itemId }) => itemId === item)
      .map((request) => ({
        request,
        label: `预算调整申请 ${request.id}（${request.dept} ${yuan(request.newV)}）`,
        people: [request.byId],
      })),
  // Closes the request without touching a budget.
  end: (change, { request }) => BUDGET_REQS.put(change, { ...request, st: '已驳回' }),
})

export const waitingRequests: Waiting<'budget'> = {
  type: 'budget',
  icon: '📊',
  name: '预算调整',
  title: '同事申请调整预算，通过后立即生效',
  sub: '有预算调整申请等待审批',
  right: BUDGET_KEEPING,
  async find(reading, most) {
    const { session } = reading
    const pending = holds(session, 'fin.edit') ? await undecided(reading) : []
    const theirs = pending.filter(({ byId }) => mayDecideOn(session, byId))
    if (!theirs.length) return { count: 0, items: [] }
    // The count covers all that this person may decide, the items only the first `most`: of 12
    // with `most` 5, the answer is 12 and five rows.
    const items = theirs
      .slice(0, most)
      .map(await namesToday(reading))
      .map(({ id, dept, item, oldV, newV, by }) => ({ id, dept, item, oldV, newV, by }))
    return { count: theirs.length, items }
  },
}
