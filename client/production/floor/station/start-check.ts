/** The check before a check-in. The work place must be in order; missing material only warns. */
import { crewOf, mostWorkers, START_CHECKS } from '../../../../api/production/floor/crews'
import { coveredBy } from '../../../../api/production/floor/material-in-hand'
import { isHandedOn, servingRow } from '../../../../api/production/floor/needs'
import type { DutyMode } from '../../../../api/production/floor/shifts'
import type { StepOrder } from '../../../../api/production/floor/step-dispatches'
import type { StepInput } from '../../../../api/production/structure/routings'
import { LINE_STORE } from '../../../../api/warehouse/rules'
import { html, stack, button, callout, card, toast, wrapping } from '../../../kit/page'
import { tag, row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { formSaved } from '../../../shell/routing/giving-way'
import { drawPage, show } from '../../../shell/routing/routing'
import { WSTOCK } from '../../../warehouse/stock/records'
import { heldFor, WEIGHTS } from '../../goods'
import { ROUTINGS } from '../../structure/records'
import { drawGone } from '../../structure/layout'
import { quantity } from '../labels'
import { loadOrdersAt } from '../order-field'
import { loadWorkers, WORKERS } from '../people'
import { ON_DUTY, onDutyList, type Station, stepAt } from '../records'
import { atDevice, backToStep, devId, devOnDuty, stockOf } from './station'

/** Why the check doesn't open for this worker; nothing when it does. */
export function startRefusal({ step, code }: Station, worker: string) {
  // An id that is empty or not among WORKERS gives no name, and the first refusal below rests on
  // that.
  const name = nameOf(worker)
  const duties = onDutyList(code)
  // The names in the refusal are those crewOf returns for the duties of this step, so the worker
  // can see whom to wait for.
  const { taken, limit, names, isFull } = crewOf(step, duties)
  // The order decides which message is shown. Somebody already on duty at a full step hears of
  // their own check-in, not that the step is full.
  if (!name) return '请选择报工人'
  if (duties.some((duty) => duty.worker === worker)) return `${name} 已在本工序在岗`
  return isFull ? `本工序已满员（${taken}/${limit}）：${names}，需等其下班后接班` : undefined
}

const nameOf = (worker: string) => WORKERS.find(({ id }) => id === worker)?.name

/**
 * Runs startRefusal on newly awaited lists although the step page has asked it too, because this
 * page can be opened with a code and a worker directly. A refusal is told in a toast and leads
 * back to the scan page of the same step.
 */
export async function vStepStartCheck(code: string, worker: string) {
  const [orders] = await ready([ROUTINGS, ON_DUTY, WSTOCK, WEIGHTS], loadOrdersAt(code), loadWorkers())
  const station = stepAt(code)
  // An unknown code has to end here, since startRefusal and drawCheck both take the step out of
  // the station.
  if (!station) return drawGone('工序')
  const refusal = startRefusal(station, worker)
  if (!refusal) return drawCheck(station, worker, orders)
  toast(refusal, false)
  return show('vStepScan', code)
}

function drawCheck({ routing, step, code }: Station, worker: string, orders: readonly StepOrder[]) {
  // Kept beyond this page: workerField begins with this worker the next time a form opens on the
  // device, until a reload clears it.
  atDevice.worker = worker
  // One answer for each entry of START_CHECKS, at the same index, ticked to begin with. The array
  // is sent in that order, so the two must stay aligned.
  const env = START_CHECKS.map(() => true)
  let mode: DutyMode = '专职'
  /** Where an input comes from that the stock needn't hold: a pick for a work order here, or the step before. */
  function broughtBy(input: StepInput) {
    // coveredBy is asked about this input alone, so its first answer is the one that counts. One
    // work order whose pick covers the input is enough.
    if (orders.some(({ picked }) => coveredBy(picked, [input])[0])) return '已随工单领料'
    return isHandedOn(input, servingRow(WSTOCK, input, LINE_STORE)) ? '上道工序移交' : undefined
  }
  // Worked out once, before the page is drawn; ticks and the mode don't change it. A step without
  // inputs counts as covered. An input whose unit can't be converted has no `covers` and so counts
  // as missing, unless a pick or the step before brings it.
  const isCovered = step.ins.every((input) => broughtBy(input) || atHand(input).covers)

  const checkIn = () =>
    saved(apiPost('/floor/check-in', { code, worker, mode, env, dev: devId() }), {
      // The figures come from the server's answer, so they count check-ins made elsewhere while
      // this page was open. With 2 of 3 places taken the toast ends in 2/3; 兼管 shows no count.
      done: ({ name, taken, limit }) =>
        `${name} ${mode}上工成功（${mode === '兼管' ? '兼管不占名额' : `${taken}/${limit}`}）`,
      next: () => (formSaved(), show('vStepScan', code)),
    })
  const check = (title: string, at: number) =>
    row({ title, ticked: env[at], open: () => (env[at] = !env[at]) })
  const way = (each: DutyMode, title: string, text: string) =>
    row({ title, text, ticked: mode === each, open: () => (mode = each) })
  drawPage(() => [
    {
      back: backToStep(code),
      title: '开工检查',
      sub: `${routing.prod} · ${step.name} · ${nameOf(worker)}`,
    },
    card('① 岗位环境检查', rows(START_CHECKS, check)),
    card(
      '② 在岗方式',
      stack(
        rows([
          way('专职', '专职在岗', `只干这一道，占本工序名额（${mostWorkers(step)} 人）`),
          way('兼管', '兼管（加料 / 巡检 / 看机）', '保留原有工位，同时兼看这道工序，不占名额、不限人数'),
        ]),
        deviceWarning(code),
      ),
    ),
    card('③ 线边库物资齐套检查', materials(step.ins, broughtBy)),
    isCovered
      ? callout('✓ 环境与物料检查通过，可以开工', 'green')
      : callout('⚠ 物料不足，请先补料再开工', 'red'),
    button('确认检查 · 上工打卡', checkIn, isCovered ? 'main' : ''),
  ])
}

/**
 * Only warns: the check-in button stays as it is. Nothing is shown when the device has no open
 * check-in, or when that check-in is at this very step.
 */
function deviceWarning(code: string) {
  const duty = devOnDuty()
  if (!duty || duty.code === code) return false
  // The other step may be missing from the loaded routings; then its code stands in the text
  // instead of its name.
  const where = `本机已在「${stepAt(duty.code)?.step.name ?? duty.code}」在岗（${duty.name}）`
  return [
    callout(`${where}\n· 选「专职」→ 需先回原工位下班\n· 选「兼管」→ 两个工位同时保留`, 'amber'),
    button('回原工位下班', () => show('vStepScan', duty.code)),
  ]
}

function materials(inputs: StepInput[], broughtBy: (input: StepInput) => string | undefined) {
  if (!inputs.length) return html`<p class="note">本工序无耗材（纯能耗工序），无需领料</p>`
  return table(inputs, [
    ['物料', ({ name }) => wrapping(name)],
    ['需用', quantity, 'n'],
    ['线边库/仓', (input) => quantity(atHand(input)), 'n'],
    [
      '状态',
      (input) => {
        // Asked before the stock, in the same order as for isCovered. Otherwise an input handed on
        // by the step before, with nothing in store, would be tagged 不足 here while the page below
        // says that all is covered.
        const brought = broughtBy(input)
        return brought ? tag(brought, 'green') : coverTag(atHand(input))
      },
    ],
  ])
}

/** What lies beside the line already, such as a pick for the work order, or else the store. */
function atHand(input: StepInput) {
  // The two places are not added up. With 5 kg beside the line and 4 kg in the material's own
  // store, a need of 8 kg shows the 4 kg and is not covered.
  const beside = heldFor(input, LINE_STORE)
  return beside.covers ? beside : stockOf(input)
}

/**
 * `covers` has three states, and undefined has to be tested first: as a merely false value it
 * would read as a shortage, though the quantities just can't be compared.
 */
function coverTag({ covers }: ReturnType<typeof stockOf>) {
  if (covers === undefined) return tag('单位无法换算', 'amber')
  return covers ? tag('齐备', 'green') : tag('不足', 'red')
}
