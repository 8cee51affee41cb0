/** What patrols leave behind: their log, and the orders to put abnormal items right. */
import { type FindingsApi, type PatrolTask, RectifyStep } from '../../../api/equipment/patrols'
import { tally } from '../../../api/equipment/patrols/rules'
import { RECTIFICATION_STATES } from '../../../api/equipment/states'
import { MOST_IN_WINDOW } from '../../../api/lists'
import { strictPercent } from '../../../api/money'
import { dayText, thisMonth } from '../../../api/times'
import { type Endpoints, audit, demand, refuse } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { InCompany } from '../../base/lists'
import { nextCount } from '../../base/numbers'
import { firstOf, type Waiting } from '../../base/subsystem'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { dependOnPeople } from '../../org/duties'
import { memberById, whoSeesTo } from '../../org/people'
import { CHANGING, MANAGING, PATROL_LOG, PATROL_POINTS, RECTIFICATIONS } from './records'

/**
 * Counted from the day an order is raised: one raised on the 10th is due on the 12th.
 */
const DAYS_TO_RECTIFY = 2

export const findings: Endpoints<FindingsApi> = {
  'GET /patrol/figures': {
    right: MANAGING,
    // The rate is taken over answered items, not over patrols: one normal and two abnormal answers
    // give 1 of 3, or 33, and an item left open counts on neither side. The outer open counts
    // every unfinished order, while the one under month keeps to those raised this month.
    async run(reading) {
      const month = thisMonth()
      const lines = await PATROL_LOG.all(reading, { during: month })
      const open = await RECTIFICATIONS.all(reading, { of: '未完成' })
      const { ok, bad } = tally(lines.flatMap(({ items }) => items))
      return {
        points: await PATROL_POINTS.count(reading),
        open: open.length,
        month: {
          count: lines.length,
          rate: strictPercent(ok, ok + bad),
          abnormal: bad,
          open: open.filter(({ at }) => at.startsWith(month)).length,
        },
      }
    },
  },

  'GET /patrol/log': {
    right: MANAGING,
    // One line more than wanted is read, just to learn whether older ones exist. With most at 200,
    // a 201st line sets more; as the lines are turned newest first, the slice drops that oldest
    // one.
    async run(reading, { limit }) {
      const most = limitOf(limit, 20_000, 200)
      const lines = (await PATROL_LOG.all(reading, { newest: most + 1 })).toReversed()
      return { lines: lines.slice(0, most), more: lines.length > most }
    },
  },

  'GET /patrol/rectifications': {
    right: 'member',
    async run(reading, query) {
      const shown = (await RECTIFICATIONS.shown(reading)).toReversed()
      const newest = limitOf(query.newest, MOST_IN_WINDOW, 200)
      // An order beyond the newest still comes along while its state has a next step, so
      // unfinished work cannot fall out of the window. The count and the month cover all orders
      // the reader may see, not just the rows sent.
      return {
        rows: shown.filter(({ st }, at) => at < newest || RECTIFICATION_STATES[st].next),
        count: shown.length,
        month: shown.filter(({ at }) => at.startsWith(thisMonth())).length,
      }
    },
  },

  'POST /patrol/rectify/next': {
    right: 'member',
    body: RectifyStep,
    async run(change, body) {
      const order = (await RECTIFICATIONS.seen(change, body.no)) ?? refuse('整改单不存在')
      // The owner of an order may move it on without the right to change patrols; everybody else
      // needs that right.
      if (order.ownerId !== change.session.user) demand(change.session, CHANGING)
      // The caller sends the state they saw. A second click, or a colleague who was quicker, would
      // otherwise push the order two steps on.
      if (order.st !== body.st) refuse(`该整改单状态已变为「${order.st}」`)
      // A state without a next step is the end of the road, and the order stays as it is.
      const { st, step } = RECTIFICATION_STATES[order.st].next ?? refuse('该整改单已闭环')
      await RECTIFICATIONS.put(change, { ...order, st })
      await settleNoticesOf(change, '巡检', order.no)
      await audit(change, step, `${order.no} ${order.point}`)
    },
  },
}

/** Raises one order for each abnormal item of a submitted task, and tells the task's owner. */
export async function raiseRectifications(change: InCompany, { point, owner, ownerId, items }: PatrolTask) {
  const raised: string[] = []
  const lines: string[] = []
  // What an earlier submission of the day has raised already is still being put right.
  const open = (await RECTIFICATIONS.all(change, { of: '未完成' })).filter((each) => each.at === dayText())
  // Orders carry no task id, so the point's name and the item's text identify a finding. Only
  // unfinished orders raised today hold back a new one: the same fault found tomorrow, or again
  // after today's order was closed, raises another.
  const isRaised = (item: string) => open.some((each) => each.point === point && each.item === item)
  for (const { n: item } of items.filter(({ n, r }) => r === '异常' && !isRaised(n))) {
    // The count starts at 1000, so a company's first order is R-1000.
    const no = `R-${await nextCount(change, 'rectifications', 1000)}`
    await RECTIFICATIONS.put(change, {
      no,
      point,
      item,
      level: '中',
      owner,
      ownerId,
      at: dayText(),
      due: dayText(DAYS_TO_RECTIFY),
      st: '待整改',
    })
    raised.push(no)
    lines.push(`${no} ${item}`)
  }
  // A submission without new findings sends no notice; past this line raised[0] exists.
  if (!raised.length) return
  // When the owner is no longer found among the members, the notice goes to somebody who sees to
  // patrols.
  const asked = (await memberById(change, ownerId))?.id ?? (await whoSeesTo(change, CHANGING))
  // One notice lists all new orders but is filed under the first number, the key by which 'POST
  // /patrol/rectify/next' settles notices.
  await notify(change, asked, '🛠 巡检异常待整改', `${point}：${lines.join('、')}`, '巡检', raised[0])
}

export const waitingRectifications: Waiting<'rectify'> = {
  type: 'rectify',
  icon: '🛠',
  name: '巡检整改',
  title: '巡检发现的问题还没有闭环',
  sub: '有整改单待处理',
  // Whoever has to put it right hears of it, beside those who manage patrols.
  right: 'member',
  // The right is as wide as membership, so it is shown, unlike all, that keeps other people's
  // orders out of the result.
  async find(reading, most) {
    const open = await RECTIFICATIONS.shown(reading, { of: '未完成' })
    return firstOf(open, most, ({ no, point, item, owner, due }) => ({ no, point, item, owner, due }))
  },
}

/**
 * When somebody leaves, their unfinished orders pass to the successor; finished ones keep the old
 * name. The check that ownerId is set keeps an order without an owner from matching a person
 * without an account.
 */
export const findingDuty = dependOnPeople('巡检整改', {
  find: async (reading, { userId }) =>
    (await RECTIFICATIONS.all(reading, { of: '未完成' })).filter(
      ({ ownerId }) => ownerId && ownerId === userId,
    ),
  name: ({ no, point }) => `${no} ${point}`,
  right: CHANGING,
  // Name and id are stored side by side and have to change together.
  pass: (change, order, { id, name }) => RECTIFICATIONS.put(change, { ...order, owner: name, ownerId: id }),
})
