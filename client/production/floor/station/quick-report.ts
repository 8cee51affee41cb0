/** The quick report on a step's page: a quantity and hours, with the materials that they have used up. */
import { yuan, exact, round } from '../../../../api/money'
import { coveredBy } from '../../../../api/production/floor/material-in-hand'
import { neededOf } from '../../../../api/production/floor/needs'
import type { QuickReported } from '../../../../api/production/floor/shifts'
import type { ProcessLog } from '../../../../api/production/structure/process-logs'
import type { StepOrder } from '../../../../api/production/floor/step-dispatches'
import { asksForHours, batchAt, stepUnit } from '../../../../api/production/structure/routing-rules'
import type { RoutingStep, StepInput } from '../../../../api/production/structure/routings'
import { LINE_STORE } from '../../../../api/warehouse/rules'
import { html, stack, button, callout, card, sideBySide, toast, wrapping } from '../../../kit/page'
import { say } from '../../../kit/dialogs'
import { seenOf } from '../../../kit/edits'
import { fmt, toned } from '../../../kit/records'
import { section, field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { apiPost, isLost } from '../../../shell/requests/rest'
import { here, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { kindTag } from '../../../warehouse/materials/records'
import { whOf } from '../../../warehouse/stock/records'
import { correctReport } from '../../mistyped'
import { allKnown, apartNote, HOURS_PAID, quantity, stockCell } from '../labels'
import { loadOrdersAt, orderChosen, orderField, orderPreset } from '../order-field'
import { onDutyList, type Station } from '../records'
import { reportedToday } from '../reported-today'
import { atDevice, quantities, sentFrom, stockOf, workerField } from './station'

/** What the page has loaded for the report. */
interface Loaded {
  station: Station
  /** Looked up again before the report is sent, since colleagues use what was picked for an order. */
  orders: StepOrder[]
  newest: { newest: number }
  today: { rows: ProcessLog[] }
}

type Work = ReturnType<typeof workForm>
/** The column in which the user says how much of each material was used up. */
type Picked = ReturnType<typeof quantities<StepInput>>

/** `lookAgain` reads who is on duty, and what they have been given. */
export function quickReport(loaded: Loaded, lookAgain: () => Promise<unknown>) {
  const { step } = loaded.station
  const work = workForm(loaded)
  const picked = quantities(
    step.ins,
    ({ name }) => `${name} 实领`,
    (input) => {
      const { wanted, ofOrder, issued } = cover(loaded, work).get(input)!
      return exact(wanted - ofOrder - issued)
    },
  )
  return {
    /** The id of who is chosen under "报工人". */
    worker: () => work.draft.worker ?? '',
    view: (isNext: boolean) => [
      section(
        '',
        sideBySide(work.fields('qty', 'hours')),
        work.fields('worker'),
        loaded.orders.length > 0 && work.fields('wo'),
        summary(step, work),
      ),
      card(
        '领料登记（本工序要用的料）',
        stack(
          html`<p class="note">按报工数量自动算应领量，可改实领数；提交时自动扣仓</p>`,
          materials(loaded, work, picked),
        ),
      ),
      button('提交报工并领料', () => submitReport(loaded, lookAgain, work, picked), isNext ? 'main' : ''),
    ],
  }
}

function workForm(loaded: Loaded) {
  const { routing, step } = loaded.station
  const place = { rt: routing.code, stepId: step.id }
  const work = form(
    {
      qty: field.number(`完成数量 ${stepUnit(routing, step)}`, { hint: '0' }),
      hours: field.number('实际工时 h', {
        hint: '0',
        ...(asksForHours(step) ? HOURS_PAID : { min: 0 }),
      }),
      worker: workerField('报工人', (): string | undefined =>
        reportedToday(loaded.today, place, { id: work.draft.worker }),
      ),
      wo: orderField(() => loaded.orders),
    },
    ({ worker }) => (atDevice.worker = worker),
  )
  return work
}

/**
 * How much of each material the work needs, as far as that is known, and what of it needn't come from the stock: it was
 * picked for the work order, or issued to the worker. `wanted` is the standard until anything was reported. What is
 * used by the hour is then left to the user, until the hours are entered.
 */
function cover({ station, orders }: Loaded, { draft }: Work) {
  const { ins } = station.step
  const needs = ins.map((input) => neededOf(input, batchAt(station), draft))
  const wanted = ins.map((input, at) => ({ ...input, qty: needs[at] ?? (draft.qty ? 0 : input.qty) }))
  const ofOrder = coveredBy(orders.find(({ no }) => no === draft.wo)?.picked, wanted)
  const rest = wanted.map((input, at) => ({ ...input, qty: round(input.qty - ofOrder[at]!, 6) }))
  const duty = onDutyList(station.code).find(({ worker }) => worker === draft.worker)
  const issued = coveredBy(duty?.issued, rest)
  return new Map(
    ins.map((input, at) => {
      const { qty } = wanted[at]!
      return [input, { needed: needs[at], wanted: qty, ofOrder: ofOrder[at]!, issued: issued[at]! }]
    }),
  )
}

function summary({ ins }: RoutingStep, { draft: { qty = 0, hours = 0 } }: Work) {
  return callout(
    [
      `· 完成 ${fmt(qty)} ｜ 工时 ${hours} h`,
      `· 效率 ${qty && hours ? `${round(qty / hours, 0)}/小时` : '—'}`,
      `· 领料 ${ins.length} 项${ins.length ? '（提交时从线边仓/原料仓扣减）' : ''}`,
      '提交后生成报工记录 + 领料单',
    ].join('\n'),
    'gray',
  )
}

function materials(loaded: Loaded, work: Work, picked: Picked) {
  const { ins } = loaded.station.step
  if (!ins.length) return html`<p class="note">本工序无耗材（纯能耗工序）</p>`
  const covered = cover(loaded, work)
  const held = (input: StepInput) => stockOf({ ...input, qty: covered.get(input)!.wanted })
  const standard = ({ qty, basis }: StepInput) => (basis === 'hour' ? `${qty}/h` : qty)
  return table(ins, [
    ['类型', ({ kind }) => kindTag(kind), 'state'],
    ['物料', ({ name }) => wrapping(name), 'name'],
    [
      '应领',
      (input) => {
        const { needed = standard(input), ofOrder, issued } = covered.get(input)!
        const given = [ofOrder && `已随工单领料 ${ofOrder}`, issued && `已发料 ${issued}`]
          .filter(Boolean)
          .join('，')
        return given ? html`${needed} <small class="note">（${given}）</small>` : needed
      },
      'n',
    ],
    ['实领', picked.field, 'entry'],
    ['库存', (input) => stockCell(held(input)), 'n'],
    ['来源', (input) => whOf(held(input).wh).name],
  ])
}

const submitReport = (loaded: Loaded, lookAgain: () => Promise<unknown>, work: Work, picked: Picked) =>
  work.submit(async ({ qty = 0, hours = 0, worker, wo }) => {
    const { station, newest } = loaded
    const { routing, step, code } = station
    if (qty <= 0) return toast('请填写完成数量', false)
    const shown = String(picked.values())
    // A report whose answer was lost goes out as it was, whatever it has taken meanwhile.
    if (!isLost('/floor/quick-report')) {
      const { data: now } = await here(loadOrdersAt(code))
      if (now.length) loaded.orders = now
      await lookAgain()
    }
    if (shown !== String(picked.values())) return toast('所领的料刚有变动，实领已更新，请核对后再提交', false)
    const inputs = picked.read()
    if (!inputs) return undefined
    const order = { wo: orderChosen(loaded.orders, wo), seen: seenOf(newest, 'newest') }
    const report = { ...sentFrom(station, inputs), worker, qty, hours, ...order }
    return saved(apiPost('/floor/quick-report', report), {
      async next(reported) {
        await show('vRoutingDetail', routing.code)
        void say(receipt(step, reported), ['数量有误', () => correctReport(reported.log)])
      },
      // The network may have been away when the page was opened.
      async refused() {
        if (loaded.orders.length) return
        loaded.orders = (await here(loadOrdersAt(code))).data
        work.set({ wo: orderPreset(loaded.orders) })
      },
    })
  })

function receipt(step: RoutingStep, { log, picks, dispatch }: QuickReported) {
  const taken = picks.filter(({ qty }) => qty)
  const short = picks.filter(({ qty, asked }) => qty < asked)
  return [
    allKnown(log) ?? [
      html`<b>报工成功</b>`,
      `\n单号：${log.no}\n`,
      html`<b>${step.name}</b>`,
      ` 完成 ${quantity(log)}\n工资 `,
      html`<b>${yuan(log.wage)}</b>`,
    ],
    `\n报工人 ${log.by}`,
    dispatch && `\n已计入派工单 ${dispatch}`,
    apartNote(log),
    taken.length > 0 && ['\n', html`<b>已领料：</b>`],
    taken.map((pick) => `\n· ${pick.name} ${quantity(pick)}（${whOf(pick.wh).name}）`),
    short.length > 0 && ['\n', toned('库存不足，未扣足：', 'red')],
    short.map(({ name, qty, asked, unit }) => `\n· ${name} 缺 ${quantity({ qty: asked - qty, unit })}`),
    // What an earlier step has made lies there only once a supervisor has entered it.
    short.some(({ wh }) => wh === LINE_STORE) && '\n上道工序的半成品，由主管在「线边仓作业」录入产出后入库',
  ]
}
