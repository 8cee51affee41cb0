/** A work order's operations: set up, started, reported and finished one after another. */
import { UNDO_COLUMN } from '../mistyped'
import type { Reply } from '../../../api/contract'
import type { Stored } from '../../../api/records'
import { exact, sum, typedNumber } from '../../../api/money'
import { bareName } from '../../../api/names'
import { userOf } from '../../../api/production/floor/crews'
import { DISPATCHING } from '../../../api/production/duties'
import { stepCode } from '../../../api/production/floor/step-codes'
import {
  endedShort,
  isNamed,
  isOpen,
  isRunning,
  percentDone,
  progressOf,
  spoiltOf,
  USUAL_OPERATIONS,
} from '../../../api/production/orders/rules'
import type { NewOperation, Operation, WorkOrder } from '../../../api/production/orders/work-orders'
import { OPERATION_STATES } from '../../../api/production/states'
import type { StandardOperation } from '../../../api/production/structure/operation-library'
import { priceAsked } from '../../../api/production/structure/piece-rates'
import {
  asksForHours,
  inOrderUnit,
  inStepUnit,
  routingsOfOrder,
  stepOfOperation,
  stepUnit,
} from '../../../api/production/structure/routing-rules'
import { callout, html, link, links, step, card, note, notes } from '../../kit/page'
import { ask, askText, askWhich, say } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { worded } from '../../shell/words/industry-words'
import { DEVICES } from '../../equipment/devices/records'
import { may } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, here, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { named } from '../../warehouse/stock/goods-and-papers'
import { loadOrdersAt } from '../floor/order-field'
import { loadWorkers, reporterChoices, workerChoices, WORKERS } from '../floor/people'
import { hoursField, inUnitOf } from '../floor/labels'
import { LINES, ROUTINGS } from '../structure/records'
import { logColumns } from '../structure/routings/log-columns'
import {
  firstOf,
  inOwnWords,
  machineChoices,
  quantityField,
  titleLine,
  reportDone,
  toList,
} from './fields-and-marks'
import { loadWorkOrder } from './records'

/**
 * Every action answers with the whole work order as it stands afterwards, including the `rev` by
 * which `act` judges whether it is newer than the one on the page.
 */
type Request = Promise<Reply<Stored<'workOrders'>>>
/** Sends an action, draws the work order as it then stands, and tells the user how it went. */
type Act = (request: Request, message?: (now: WorkOrder) => string) => Promise<void>

/**
 * The steps of the work order's routing come first: what workers report there counts for an operation of the same name.
 * Then come the company's standard operations, which name the wages.
 */
function operationNames(order: WorkOrder, library: StandardOperation[]) {
  // The demonstration company gets the usual operations at once, and neither its routings nor the
  // library is looked at.
  if (isDemoCompany()) return inOwnWords(USUAL_OPERATIONS)
  const steps = routingsOfOrder(ROUTINGS, order).flatMap((routing) => routing.steps)
  // A Set keeps the order of first appearance, so a name found in both places is offered once, at
  // its routing position: steps 印刷 and 模切 with a library of 模切 and 装订 give 印刷, 模切, 装订.
  const own = new Set([...steps, ...library].map(({ name }) => name))
  return own.size ? [...own].map((name) => [name, name] as const) : inOwnWords(USUAL_OPERATIONS)
}

/**
 * Everything is loaded before the first draw. `workOrder` and `reported` then live on as variables
 * of this call: `act` replaces them, and the functions below read them when they run, so they must
 * not copy them beforehand.
 */
export async function vWoOps(woNo: string) {
  // The names on the left follow the order of the requests after the list of mirrors. The workers
  // come last and are not named here, because they are read through WORKERS.
  let [workOrder, { list: library }, reported, { list: unconfirmed }] = await ready(
    [LINES, ROUTINGS, DEVICES],
    loadWorkOrder(woNo),
    apiGet('/routing/list'),
    reportsOf(woNo),
    apiGet('/prodreport/list?pending=1&limit=200'),
    loadWorkers(),
  )
  // The request asks for pending reports of any work order, at most 200, so those of this one are
  // picked out here.
  const waiting = unconfirmed.filter(({ wo_no }) => wo_no === woNo).length
  const names = operationNames(workOrder, library)
  let chosen = names[0]?.[0]
  const next = form(
    {
      name: firstOf('工序名称', names),
      // Some operations need no machine. The map keeps one "—" where the choices have it already.
      machine: firstOf(worded('机台'), [...new Map([...machineChoices(), ['—', '—']])]),
      owner: firstOf('负责人', workerChoices()),
      qty: quantityField('计划数量', '请输入计划数量', {
        value: await unassigned(workOrder, chosen),
        note: `单位：${workOrder.unit}`,
      }),
    },
    ({ name }) => {
      // While the operation's name stays the same nothing is proposed, which keeps a quantity that
      // the user has typed.
      if (name === chosen) return
      chosen = name
      void propose()
    },
  )

  async function propose() {
    // Both are remembered before the wait below, so that the late answer can be compared with what
    // the form holds by then. The figure from the loaded work order is shown at once, and the one
    // that also counts dispatched work follows.
    const [name, qty] = [chosen, withoutOwner(workOrder, chosen)]
    next.set({ qty })
    const left = await unassigned(workOrder, name)
    // What the user has typed meanwhile stays.
    if (name === chosen && next.draft.qty === qty) next.set({ qty: left })
  }

  const act: Act = async (request, message) => {
    // When the device is offline the failed reply is kept as it is, since asking for the work
    // order again would fail too.
    const reply = await here(request)
    // A refusal often means that a colleague was quicker: the page then shows what they did.
    const now = reply.ok || reply.offline ? reply : await here(loadWorkOrder(woNo))
    // Replies may arrive out of order. With revision 8 on the page, one that carries revision 7 is
    // dropped, while an equal or higher one is taken.
    if (now.ok && now.data.rev >= workOrder.rev) workOrder = now.data
    // Reports are read again only after a success. If that second request fails, the earlier list
    // stays.
    const latest = reply.ok && (await here(reportsOf(woNo)))
    if (latest && latest.ok) reported = latest.data
    if (!reply.ok) await say(reply.msg || '操作失败')
    else if (message) await say(message(reply.data))
  }
  /** Once its goods have come in, the rest is planned as another work order. */
  const isOver = () => workOrder.inDone && endedShort(workOrder)
  drawPage(() => [
    { back: toList(), title: '⚙ 工单工序', sub: titleLine(workOrder) },
    figures(workOrder),
    isOver() && whereTheRestIs(workOrder),
    card(
      '工艺路线',
      route(workOrder, act),
      link('段末报工 ›', () => show('vOpFlow', woNo)),
    ),
    may('mes.edit') &&
      !isOver() &&
      card(
        '添加工序',
        next.view('＋ 添加工序', async ({ owner, ...values }) => {
          // The owner chosen in the form must be found in WORKERS, or reading the name on the next
          // line would throw.
          const worker = WORKERS.find(({ id }) => id === owner)!
          const whose = { owner: worker.name, ownerId: userOf(worker) }
          const at = await askStep(workOrder, values.name)
          // Null and undefined differ here: null means that the user gave up and nothing is added,
          // undefined that there was nothing to ask. The price below follows the same rule.
          if (at === null) return
          const rate = await askPrice(workOrder, { name: values.name, step: at }, library)
          if (rate === null) return
          // Taken after both questions, because `workOrder` may have been replaced while they were
          // open. It tells the service which operation was the newest that this page knew, with 0
          // for none.
          const seen = { newest: newestOf(workOrder).id }
          await addOperation({ no: woNo, ...values, ...whose, step: at, rate, seen }, act)
          // The new operation may have taken part of the quantity, so the form proposes what is
          // left now.
          await propose()
        }),
      ),
    card(
      '最近报工',
      [
        !!waiting && note(html`${waiting} 份报工待确认 ${link('去确认', to('vReport'))}`),
        table(reported.rows, [...logColumns('数量'), ['人', ({ by }) => by], UNDO_COLUMN], {
          none: '还没有已确认的报工',
        }),
      ],
      logsReach.more('查看更早的报工', reported.more),
    ),
    notes(
      '工序按顺序流转：前道完工后道才能开工',
      '全部工序完工后工单可报完工并成品入库',
      !isOver() && '负责人为「—」的工序，在上面添加同名工序即可派给负责人',
    ),
  ])
}

function whereTheRestIs(workOrder: WorkOrder) {
  const { order, qty, done, unit } = workOrder
  // Spoilt pieces count as dealt with: of 1000 ordered, with 940 done and 10 spoilt, 50 are named
  // as not made.
  const rest = `工单已入库并结束，还有 ${fmt(exact(qty - done - spoiltOf(workOrder)))} ${unit}没有做`
  return may(DISPATCHING)
    ? callout(html`${rest}。还要做的，请在订单中另派工单 ${link('去订单 ›', () => show('openOrder', order))}`)
    : callout(`${rest}。还要做的，请管理层在「待安排生产」另派工单`)
}

const logsReach = reach(15)
/**
 * The reach is read at each call, so the reload after an action asks for as many reports as the
 * user has opened by then, not for the first few.
 */
const reportsOf = (of: string) => windowOf('procLogs', { of, newest: logsReach.newest })

/** Asks which of its routing's steps is meant, where several have that name; null once the user gives up. */
async function askStep({ rt = '' }: WorkOrder, name: string) {
  // A work order without a routing, or whose routing is not found, has no steps here and so raises
  // no question.
  const steps = ROUTINGS.find(({ code }) => code === rt)?.steps.filter((each) => each.name === name) ?? []
  if (steps.length < 2) return undefined
  const choices = steps.map(({ id, seq }) => [id, `第 ${seq} 道`] as const)
  const id = await askWhich(`「${name}」在工艺中有 ${steps.length} 道，是哪一道？`, choices)
  // The step is identified by its routing's code and its id. The position `seq` only words the
  // choice.
  return id === undefined ? null : { rt, id }
}

/**
 * Asks what the operation pays, where its named price can't be converted to the order's unit; null once the user gives
 * up.
 */
async function askPrice(
  order: WorkOrder,
  op: Pick<Operation, 'name' | 'step'>,
  library: StandardOperation[],
) {
  const asked = priceAsked({ at: stepOfOperation(ROUTINGS, order, op), name: op.name }, order.unit, library)
  if (!asked) return undefined
  const answer = await askText(`${asked.why}\n每${asked.unit}多少元？`)
  if (answer === null) return null
  const rate = typedNumber(answer)
  // A price of 0 is accepted, but an empty or blank answer is not taken for 0.
  if (rate >= 0 && answer.trim()) return rate
  await say('请输入有效工价')
  // An invalid price ends the same way as giving up, so no operation is added without the price
  // that was asked for.
  return null
}

/** How much of an operation nobody is responsible for. */
function withoutOwner({ qty, ops }: WorkOrder, name = '') {
  // Operations without a named owner don't reduce the rest. Of 1000 pieces, with 400 and 300 given
  // to two people under the same name, 300 remain even if a third operation has nobody.
  const given = ops.filter((op) => op.name === name && isNamed(op))
  // More may be given out than was ordered, hence the floor at 0. Nothing left becomes undefined,
  // so that the field is not filled with a 0.
  return Math.max(0, qty - sum(given, (op) => op.qty)) || undefined
}

/** The same without what was dispatched at its step. */
async function unassigned(order: WorkOrder, name = '') {
  const rest = withoutOwner(order, name)
  // With nothing left, `at` is undefined too, and the request below is spared.
  const at = rest && stepOfOperation(ROUTINGS, order, { name })
  if (!at) return rest
  const { data } = await here(loadOrdersAt(stepCode(at.routing.code, at.step)))
  const found = data.find(({ no, apart }) => no === order.no && !apart)
  // What is left at the step is counted in the step's unit and must be converted before it is
  // compared with `rest`. Without an entry or a conversion, `rest` stands alone.
  const left = found && inOrderUnit(at, found.left, stepUnit(at.routing, at.step), order.unit)
  // The smaller figure wins: 300 without an owner but 120 left at the step proposes 120.
  return left === undefined ? rest : Math.min(rest, left) || undefined
}

function figures(order: WorkOrder) {
  const { ops } = order
  const done = ops.filter((op) => !isOpen(op)).length
  return kpis(
    kpi('工序总数', ops.length, '道', '工艺路线'),
    kpi('已完成', done, '道', '完成工序数'),
    kpi(
      '当前工序',
      [...new Set(ops.filter(isRunning).map(({ name }) => name))].join('、') || '—',
      '',
      '进行中',
    ),
    kpi('工序进度', progressOf(order), '%', '各道工序合计'),
  )
}

function route(workOrder: WorkOrder, act: Act) {
  const { no, ops } = workOrder
  // An operation already running comes before one that could be started. Only this one has its
  // button marked as the next step.
  const next = ops.find(isRunning) ?? ops.find(isOpen)
  // Ended operations offer nothing, and users without the right to edit see the bare state. For
  // the others the running state decides between reporting or finishing and starting.
  const actions = (op: Operation) =>
    !isOpen(op)
      ? html`<span class="note">完成</span>`
      : !may('mes.edit')
        ? op.st
        : links(
            isRunning(op)
              ? [
                  step('报工', () => reportOperation(workOrder, op, act), op === next),
                  link('完工', () => finishOperation(no, op, act)),
                ]
              : step('开工', () => startOperation(no, op, act), op === next),
            link('删', () => deleteOperation(no, op, act)),
          )
  return table(
    ops,
    [
      ['序', (op) => html`<span class=${isRunning(op) ? 'wo-running' : ''}>${op.seq}</span>`],
      ['工序', ({ name }) => name, 'name'],
      [worded('机台'), ({ machine }) => machine],
      ['负责人', ({ owner }) => owner],
      [
        '计划/完成',
        ({ qty, done, bad }) =>
          named(fmt(qty), [toned(fmt(done), done >= qty && 'green'), bad ? ` 不良 ${fmt(bad)}` : '']),
        'n',
      ],
      ['状态', ({ st }) => tag(st, OPERATION_STATES[st].tone)],
      ['操作', actions, 'acts'],
    ],
    { none: '尚未设置工序' },
  )
}

/** The operation that was added last, wherever it stands. */
const newestOf = ({ ops }: Pick<WorkOrder, 'ops'>) => ops.toSorted((a, b) => b.id - a.id)[0] ?? NO_OPERATION
/**
 * It stands in when a work order has no operations, so that `newestOf` can be read without a
 * check. Its id 0 is also what the page then sends as the newest one seen.
 */
const NO_OPERATION = { id: 0, seq: 0, name: '', machine: '', owner: '' }

function addOperation(operation: NewOperation, act: Act) {
  return act(apiPost('/prod/op/add', operation), ({ ops }) => {
    // The reply holds the whole work order and doesn't say which operation is new, so the highest
    // id tells. The end of the list would not do, as `seq` and id may run differently.
    const { seq, name, machine, owner } = newestOf({ ops })
    return `已添加工序\n第 ${seq} 道：${name}\n${worded('机台')}：${machine}\n负责人：${owner}`
  })
}

async function deleteOperation(no: string, { id, seq }: Operation, act: Act) {
  if (await ask(`删除第 ${seq} 道工序？`)) await act(apiPost('/prod/op/del', { no, id }))
}

function startOperation(no: string, { id }: Operation, act: Act) {
  return act(apiPost('/prod/op/start', { no, id }), (now) => {
    const { seq, name, owner } = opOf(now, id)
    return `工序已开工\n第 ${seq} 道：${name}\n负责人：${owner}`
  })
}

/** It pays whoever has done the work. That is proposed to be the one who is responsible. */
function reportOperation(workOrder: WorkOrder, op: Operation, act: Act) {
  // `before` keeps the operations as they were when the sheet opened, for the comparison in the
  // message.
  const { no, ops: before } = workOrder
  const { id, qty: planned, done, owner, ownerId } = op
  // The owner's id decides where there is one. Otherwise the name is compared after `bareName`,
  // and without a match nobody is proposed.
  const own = WORKERS.find((each) => (ownerId ? userOf(each) === ownerId : each.name === bareName(owner)))
  const at = stepOfOperation(ROUTINGS, workOrder, op)
  const { unit, shown, sent } = countingAt(workOrder, at)
  const entry = form({
    qty: field.number(`本次完成数量（计划 ${shown(planned)}，已完成 ${shown(done)}）`, {
      note: inUnitOf(unit),
      required: '请输入有效数量',
      above: 0,
    }),
    by: field.select('报工人', [...reporterChoices(), ['', '不计工资']], { value: own?.id, required: true }),
    hours: hoursField(() => Boolean(at && asksForHours(at.step))),
  })
  entry.sheet(
    '工序报工',
    '确定',
    ({ qty: typed, by, hours }, box) => {
      box.close()
      // From here on the quantity is in the work order's unit, as are `done` and the figures that
      // come back. Only the wording uses the step's unit.
      const qty = sent(typed)
      const made = { qty, by: { id: by, name: '' }, hours }
      // `done` is the figure that the user saw when opening the sheet, sent along so that the
      // service can tell what the report was based on.
      return act(apiPost('/prod/op/report', { no, id, ...made, seen: { done } }), (now) => {
        // This is the operation after the report and hides the outer `op`, whose figures are out
        // of date by now.
        const op = opOf(now, id)
        const hint = isOpen(op) ? '' : `\n\n已达计划量，工序完工${ahead(now, op)}`
        // Colleagues who share the operation take what exceeds this worker's part.
        const passed = (ops: Operation[]) => sum(ops, ({ name, done }) => (name === op.name ? done : 0))
        // The difference is taken over all operations of that name. A report of 120 may bring this
        // one from 400 to its planned 500 and a colleague's from 0 to 20: 520 less 400 gives the
        // full 120.
        const counted = reportDone(shown(qty), shown(passed(now.ops) - passed(before)), unit, op.name)
        return `${counted}\n累计 ${fmt(shown(op.done))} / ${fmt(shown(op.qty))}（${percentDone(op)}%）${hint}`
      })
    },
    { as: 'box' },
  )
}

/** Pieces are counted as at their step, on each screen, though the work order may be for cartons of them. */
function countingAt({ unit: ordered }: WorkOrder, at: ReturnType<typeof stepOfOperation>) {
  // Converting a single unit tests whether a conversion exists. If there is none, or no step,
  // `own` is falsy and everything stays in the work order's unit.
  const own = at && inStepUnit(at, 1, ordered) && stepUnit(at.routing, at.step)
  return {
    unit: own || ordered,
    // The assertions here and in `sent` hold only because the test above succeeded. For cartons of
    // 12 pieces, 5 cartons are shown as 60, and 60 typed pieces are sent as 5.
    shown: (qty: number) => (own ? inStepUnit(at, qty, ordered)! : qty),
    sent: (qty: number) => (own ? inOrderUnit(at, qty, own, ordered)! : qty),
  }
}

async function finishOperation(no: string, { id, seq, name, qty, done }: Operation, act: Act) {
  // Only an operation short of its plan needs the user's consent. One that has reached or passed
  // it ends without a question.
  if (done < qty && !(await ask(`第 ${seq} 道「${name}」仅完成 ${fmt(done)} / ${fmt(qty)}\n确认提前完工？`)))
    return
  await act(apiPost('/prod/op/done', { no, id }), (now) => {
    const op = opOf(now, id)
    return `工序完工\n第 ${op.seq} 道：${op.name}${ahead(now, op)}`
  })
}

/** What comes after an operation that has ended. */
function ahead({ ops }: WorkOrder, { seq }: Operation) {
  // This comes first because operations need not end in their order: whichever ends last brings
  // the message, even if it is not the last in the list.
  if (!ops.some(isOpen)) return '\n\n🎉 全部工序已完成，工单可成品入库'
  const next = ops[seq] // `seq` counts from 1
  // The last in the list may end while an earlier one is still open. Then nothing follows it, and
  // nothing is added.
  return next ? `\n\n下一道：${next.name}` : ''
}

/**
 * The id must still be in the work order that came back. That is why a deletion passes no message
 * to `act`: its operation would not be found.
 */
const opOf = ({ ops }: WorkOrder, id: number) => ops.find((op) => op.id === id)!
