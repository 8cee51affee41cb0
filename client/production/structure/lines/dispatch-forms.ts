/** Making a dispatch, and reporting its steps. */
import { yuan } from '../../../../api/money'
import { stepCode } from '../../../../api/production/floor/step-codes'
import type { Worker } from '../../../../api/production/floor/steps'
import type { LineDispatch } from '../../../../api/production/structure/lines'
import { asksForHours, stepMeant, stepUnit } from '../../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../../api/production/structure/routings'
import { html, stack, actionBar, button, card, panel, sideBySide } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { seenOf } from '../../../kit/edits'
import { fmt, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { myName } from '../../../shell/session/user'
import { enteredIn } from '../../../shell/words/hints'
import { newestIn, rowOf } from '../../../shell/requests/mirrors'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show } from '../../../shell/routing/routing'
import { dispatchOrders } from '../../floor/order-field'
import { allKnown, apartNote, hoursField, inUnitOf } from '../../floor/labels'
import { loadWorkers, nameNow, peopleFields, workerMeant } from '../../floor/people'
import { drawGone } from '../layout'
import { lineOf, LINES, routingOf, ROUTINGS } from '../records'

/**
 * One message serves for an empty field and for a number that is not above zero. `check` returns
 * the message for 0 or -5 and false for 5, which means no objection.
 */
const quantity = (label: string, missing: string, note?: () => string | undefined) =>
  field.number(label, { hint: '0', note, required: missing, check: (qty) => qty <= 0 && missing })

/**
 * All that the open dispatch screen shares with its helpers: the form, the work order field, the
 * newest dispatch known at opening, and what was unticked.
 */
interface Dispatching extends ReturnType<typeof dispatchForm> {
  newest: { newest: number }
  /** Everything is ticked at first, also after another line or product is chosen. */
  unticked: Set<unknown>
}

/**
 * The lists are loaded, then the form is built from them, then the page is drawn. `preset` is the
 * line from whose screen the user came.
 */
export async function vDispatchNew(preset?: string) {
  // Must come before `dispatchForm`, which turns LINES and ROUTINGS into choices at once and would
  // otherwise find them unfilled.
  const [, newest] = await ready([LINES, ROUTINGS], loadWorkers(), newestIn('lineDispatches'))
  const dispatching: Dispatching = { ...dispatchForm(preset), newest, unticked: new Set() }
  const { order } = dispatching
  drawPage(() => {
    // Read again at each drawing, so another line or product changes both lists at once. Where
    // `routing` is undefined `steps` is empty, so the row below that relies on a routing is not
    // reached.
    const { routing, steps, members } = chosenIn(dispatching)
    return [
      {
        back: backTo('返回生产线', 'vLineDispatch'),
        title: '＋ 新建派工单',
        sub: '选线 · 选产品 · 定工序 · 点人',
      },
      panel(
        stack(
          order.fields('lineId', 'rt', 'wo'),
          sideBySide(order.fields('qty', 'shift', 'by', 'note')),
          order.fields('crew'),
        ),
      ),
      html`<div class="two">
        ${card(
          `本单工序（${steps.length} 道）`,
          rows(
            steps,
            (step) =>
              row({
                title: `${step.seq}. ${step.name}`,
                text: termsOf(routing!, step),
                ...tick(dispatching, step),
              }),
            '请先新增工艺路线',
          ),
        )}
        ${card(
          `参与人员（本线 ${members.length} 人）`,
          rows(
            members,
            (each) => row({ title: nameNow(each), ...tick(dispatching, memberKey(dispatching, each)) }),
            LINES.length ? '本线还没有人员' : '请先新增生产线',
          ),
        )}
      </div>`,
      actionBar(button('确认派工', () => saveDispatch(dispatching), 'main')),
    ]
  })
}

/** `works` are the work orders at the product's first step, to one of which the dispatch belongs. */
function dispatchForm(preset?: string) {
  // A line with a type reads like "一线（缝纫 · 5人）", and one with an empty type like "一线（5人）".
  const lines = LINES.map(
    ({ id, name, type, members }) => [id, `${name}（${type && `${type} · `}${members.length}人）`] as const,
  )
  const products = ROUTINGS.map(
    ({ code, prod, steps }) => [code, `${prod}（${steps.length} 道工序）`] as const,
  )
  // Gets a function because `order` is declared only in the next statement; reading it directly at
  // this point would throw.
  const works = dispatchOrders(() => order)
  const order = form(
    {
      lineId: field.select('生产线', lines, {
        value: preset ?? LINES[0]?.id,
        none: lines.length ? false : '暂无生产线',
        note: enteredIn('产线', 'vLineSetup', lines),
      }),
      rt: field.select('生产产品', products, {
        value: ROUTINGS[0]?.code,
        none: products.length ? false : '暂无工艺路线',
        note: enteredIn('工艺路线', 'vRouting', products),
      }),
      wo: works.field,
      qty: quantity('派工数量', '请填写派工数量'),
      shift: field.select('班次', ['白班', '夜班', '加班'], { value: '白班', none: false }),
      by: field.text('派工人', { value: myName(), max: 40 }),
      note: field.text('备注', { hint: '如 旺季急单', max: 200 }),
      crew: field.text('参与人员（逗号分隔）', {
        hint: '本线还没有人员，如 张三,李四',
        required: '请至少选择一名参与人员',
        // Names are typed only if the chosen line is known and has no members. Without a line the
        // comparison is undefined with 0, which is false. The written return type is needed
        // because `order` is used within its own definition, where TypeScript cannot infer it.
        when: (): boolean => lineOf(order.draft.lineId ?? '')?.members.length === 0,
      }),
    },
    followStep,
  )
  // Points the work order field at the first step of the chosen product. A missing product, or one
  // without steps, leaves the field as it is.
  function followStep() {
    const routing = routingOf(order.draft.rt ?? '')
    if (routing?.steps[0]) void works.follow(stepCode(routing.code, routing.steps[0]))
  }
  // The form gets `followStep` as its handler, but the product chosen at the start needs this
  // first call.
  followStep()
  return { order, works }
}

/** The steps of the chosen product, and the members of the chosen line. */
function chosenIn({ order }: Dispatching) {
  const routing = routingOf(order.draft.rt ?? '')
  // An unknown product or line gives empty lists, so callers can go through them without asking
  // first.
  return { routing, steps: routing?.steps ?? [], members: lineOf(order.draft.lineId ?? '')?.members ?? [] }
}

/**
 * The line is part of the key: whoever was unticked on one line is still ticked on another. A
 * worker without an id is told apart by name.
 */
const memberKey = ({ order }: Dispatching, { id, name }: Worker) => `${order.draft.lineId} ${id || name}`

/**
 * For steps the key is the step object itself, for people the text from `memberKey`.
 * `saveDispatch` has to ask with the same keys, or it would send what the user had unticked.
 */
const tick = ({ unticked }: Dispatching, key: unknown) => ({
  ticked: !unticked.has(key),
  // `delete` returns true only if the key was in the set, so `add` runs just when there was
  // nothing to remove. One click unticks, the next ticks again.
  open: () => unticked.delete(key) || unticked.add(key),
})

/**
 * Sends the form together with what is ticked, then opens the line's screen.
 */
const saveDispatch = (dispatching: Dispatching) =>
  dispatching.order.submit(async ({ lineId = '', rt = '', shift = '白班', wo, crew = '', ...rest }) => {
    const { works, newest, unticked } = dispatching
    const { steps, members } = chosenIn(dispatching)
    const named = peopleFields()
    // The typed names have to be learnt before `members` below can turn them into people. If that
    // does not succeed, nothing is sent.
    if (!(await named.learn('', crew))) return
    // Steps are sent as ids, without the unticked ones: of 1, 2 and 3 with 2 unticked, 1 and 3
    // remain. A line with members sends those still ticked, and only a line without any uses the
    // typed crew. `seen` tells the back end which dispatch was the newest when the screen was
    // opened.
    const chosen = {
      steps: steps.flatMap((step) => (unticked.has(step) ? [] : step.id)),
      members: members.length
        ? members.filter((each) => !unticked.has(memberKey(dispatching, each)))
        : named.members(crew),
      wo: works.sent(wo),
      seen: seenOf(newest, 'newest'),
    }
    return saved(apiPost('/line/dispatch', { lineId, rt, shift, ...rest, ...chosen }), {
      next(dispatch) {
        // Not waited for, so that the line's screen opens while the message is still showing.
        void say(dispatched(dispatch))
        return show('vLineDispatchDetail', lineId)
      },
    })
  })

/**
 * `yield` gets another name here because it is a reserved word in modules. Piecework is priced by
 * the step's unit, any other mode by the hour: a rate per "只" for 计件, else per "时".
 */
function termsOf(routing: Routing, step: RoutingStep) {
  const { outKind, outName, mode, rate, yield: good } = step
  const makes = outKind === 'none' ? '仅加工不产出' : `产出 ${outName}`
  return `${makes} ｜ 良率 ${good}% ｜ ${mode} ${yuan(rate)}/${mode === '计件' ? stepUnit(routing, step) : '时'}`
}

function dispatched({ no, line, prod, qty, unit, steps, members }: LineDispatch) {
  const lines = [
    `单号：${no}`,
    `${line} · ${prod}`,
    `数量 ${fmt(qty)} ${unit}`,
    `工序：${steps.map(({ name }) => name).join(' → ')}`,
    `人员 ${members.length} 人：${members.map(({ name }) => name).join('、')}`,
  ]
  return [html`<b>派工成功</b>`, `\n${lines.join('\n')}`]
}

/**
 * Reports pieces made at one step of a dispatch, then returns to the line's screen. The steps
 * offered come from the dispatch, while units and the question for hours come from the routing,
 * which may have changed since.
 */
export async function vDpReport(no: string) {
  const [dispatch, , newest] = await ready(
    [ROUTINGS],
    rowOf('lineDispatches', no),
    loadWorkers(),
    newestIn('procLogs'),
  )
  // A dispatch that is not found ends here, as everything below reads its fields.
  if (!dispatch) return drawGone('派工单')
  const { lineId, line, prod, steps, members } = dispatch
  const routing = routingOf(dispatch.rt)
  const choices = steps.map(
    ({ seq, name, done, plan }) => [seq, `${seq}. ${name}（已完 ${fmt(done)}/${fmt(plan)}）`] as const,
  )
  // Starts at the dispatch's first step, so it relies on a dispatch having at least one.
  const report = form({
    seq: field.select('工序', choices, { value: steps[0]!.seq, required: true }),
    qty: quantity('本次完成数量', '请填写完成数量', () => {
      // Asked for when the note is drawn, because the unit depends on the step chosen then.
      // Without a routing or a matching step no unit is passed on.
      const step = stepChosen()
      return inUnitOf(routing && step && stepUnit(routing, step))
    }),
    by: field.text('报工人', { value: members[0] && nameNow(members[0]), max: 40 }),
    hours: hoursField((): boolean => {
      // Hours are asked for only if the routing's step calls for them; a step that is gone from
      // the routing does not.
      const step = stepChosen()
      return Boolean(step && asksForHours(step))
    }),
  })
  // Goes from the chosen number to the dispatch's step, and from there to the step in the routing.
  // It reads `report`, so it may run only once the form exists; the fields therefore call it from
  // within functions.
  function stepChosen(): RoutingStep | undefined {
    const chosen = steps.find(({ seq }) => seq === report.draft.seq)
    return chosen && routing && stepMeant(routing, chosen)
  }
  const back = () => show('vLineDispatchDetail', lineId)
  const dprSave = report.view('提交报工', async (values) => {
    const step = steps.find(({ seq }) => seq === values.seq)!
    // The typed name is matched to a worker, with the dispatch's members at hand. Without a match
    // nothing is sent and the form stays open.
    const by = await workerMeant(values.by, members)
    if (!by) return
    // `by` follows the typed values so that the worker found replaces the typed name. An answer
    // without a log means that the step has left the routing: the report is recorded but earns no
    // wage, and the message says so.
    await saved(apiPost('/line/dispatch/report', { no, ...values, by, seen: seenOf(newest, 'newest') }), {
      done: ({ log }) =>
        log
          ? (allKnown(log) ??
            `报工 ${step.name} +${fmt(log.qty)} ｜ 工资 ${yuan(log.wage)}（${log.mode}）${apartNote(log)}`)
          : '报工已记录。该工序已从工艺中删除，不计工资',
      next: back,
    })
  })
  drawPage(
    { back: ['返回生产线', back], title: '📋 工序报工', sub: html`${no} · ${line} · ${prod}` },
    panel(dprSave),
  )
}
