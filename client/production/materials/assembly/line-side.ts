/** The line-side store: its work page, the entry of semi-finished output, and its ledger. */
import { semiOfLine } from '../../../../api/production/materials/assembly/rules'
import type { Stored } from '../../../../api/records'
import type { NewOutput, SemiOutput } from '../../../../api/production/materials/assembly/line-side'
import type { WorkOrder } from '../../../../api/production/orders/work-orders'
import { ASSEMBLY_STATES } from '../../../../api/production/states'
import { stepOutKind } from '../../../../api/production/structure/routing-rules'
import { shortDay } from '../../../../api/times'
import { together } from '../../../../api/warehouse/units'
import { figuresText } from '../../../kit/amounts'
import {
  html,
  actions,
  adding,
  button,
  ways,
  callout,
  card,
  heading,
  notes,
  type View,
} from '../../../kit/page'
import { myConfirm } from '../../../kit/dialogs'
import { fmt, kpi, kpis, kpisInLine, tag, toned } from '../../../kit/records'
import { field, form, section } from '../../../kit/form'
import { table } from '../../../kit/table'
import { myName, may } from '../../../shell/session/user'
import { worded } from '../../../shell/words/industry-words'
import { newestIn, windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { takeBack } from '../../../shell/requests/taking-back'
import { isDemoCompany } from '../../../shell/storage/lists'
import { amount, named } from '../../../warehouse/stock/goods-and-papers'
import { lowCodes, WAREHOUSES, whOf, WSTOCK } from '../../../warehouse/stock/records'
import { quantityField, titleLine } from '../../orders/fields-and-marks'
import { mayTakeBack } from '../../mistyped'
import { ROUTINGS } from '../../structure/records'
import { nameCell, plus, stacked, toLineWork } from '../figures-and-marks'
import { seenOf } from '../../../kit/edits'

/**
 * Pairs each semi-finished row at the line with a label showing its present stock. It reads WSTOCK
 * as it stands at the call, so a page has to await WSTOCK through ready first, as vSemiIn does.
 */
export function semiChoices() {
  return semiOfLine(WSTOCK).map((row) => [row.sku, `${row.name}（现有 ${amount(row)}）`] as const)
}

/** Goes back to the work page, and tells over it what was booked. */
export async function tellBooked(title: string, ...lines: View[]) {
  // Awaited so that the work page stands before the dialog opens. Without the wait, the message
  // could come up over the entry form that is being left.
  await show('vLineWork')
  myConfirm(title, stacked(...lines))
}

/**
 * The figures and the scarce list are fetched together, so the page is drawn once, with both at
 * hand. What a user may not do is left out by a false in place of the button. The two cost buttons
 * need the right to see prices or the demo company, not the right to edit.
 */
export async function vLineWork() {
  const [{ today, assembled, semis, outputs, assemblies }, scarce] = await ready(
    [WAREHOUSES],
    apiGet('/lineside/work'),
    apiGet('/stock/scarce'),
  )
  // Worked out once here, so that each table row needs only a lookup by its sku.
  const low = lowCodes(scarce)
  drawPage(
    {
      back: backTo('返回工单', 'vWorkOrders'),
      title: '🏭 线边仓作业',
      sub: '半成品产出录入 · 成品组装入库',
    },
    may('mes.edit') && adding('📝 录入半成品产出', to('vSemiIn')),
    heading(`线边仓半成品 · ${semis.length} 种在库`),
    kpisInLine(
      kpi('半成品总量', figuresText(together(semis))),
      kpi('今日产出', figuresText(today)),
      kpi('已组装入库', figuresText(assembled)),
    ),
    ways(
      may('mes.edit') && [button('🔧 成品组装线', to('vAsmLine')), button('🔧 成品组装入库', to('vAsmNew'))],
      button('📦 半成品线边库台账（入/出/结存）', to('vSemiLedger')),
      button('📋 组装报工', to('vAsmReport')),
      button('⚙️ 组装工艺', to('vAsmSetup')),
      (may('prices') || isDemoCompany()) && [
        button('💰 成品成本卡', to('vFgCost')),
        button('🧮 半成品成本结转', to('vSemiCost')),
      ],
    ),
    card(
      '半成品在库',
      table(
        semis,
        [
          ['半成品', ({ name, sku }) => named(name, sku)],
          ['库位', ({ loc }) => loc],
          ['数量', amount, 'n'],
          ['状态', ({ sku }) => (low.has(sku) ? tag('偏少', 'amber') : tag('正常', 'green'))],
        ],
        { none: '暂无半成品' },
      ),
    ),
    card(`半成品产出记录（${outputs.count}）`, outputTable(outputs.newest)),
    card(`成品组装记录（${assemblies.count}）`, assemblyTable(assemblies.newest)),
    notes('主管录入半成品产出后，线边仓库存随即增加', '组装消耗半成品，产出的成品记入成品仓'),
  )
}

/**
 * The column of actions is there only for users who may edit, and undoOutput then decides for each
 * row whether it offers anything. The right alone is therefore not enough to get a button.
 */
function outputTable(outputs: SemiOutput[]) {
  return table(
    outputs,
    [
      ['单号', ({ no }) => no],
      ['半成品', nameCell, 'name'],
      ['数量', amount, 'sum'],
      ['日期', ({ date }) => shortDay(date)],
      may('mes.edit') && ['操作', undoOutput, 'acts'],
    ],
    { none: '暂无记录' },
  )
}

/**
 * Taken from the parameter of mayTakeBack, so that a change in what that check needs shows up here
 * as a type error and not as a silently wrong answer.
 */
type Entered = Parameters<typeof mayTakeBack>[0] & { no: string }

/**
 * Gives false where mayTakeBack refuses the row, which leaves its cell without a button. The
 * request is wrapped in a function because building the cell must not send it. Both the work page
 * and the ledger use this.
 */
const undoOutput = ({ no, ...entered }: Entered) =>
  mayTakeBack(entered) && takeBack(() => apiPost('/lineside/output/undo', { no }), `半成品产出 ${no}`)

/**
 * The request goes by id, while no serves only the text the user reads. Callers must therefore
 * pass the id of the assembly itself, which the ledger takes from its assembly field.
 */
const undoAssembly = ({ id, no, ...entered }: Entered & { id: number }) =>
  mayTakeBack(entered) && takeBack(() => apiPost('/asm/undo', { id }), `成品组装 ${no}`)

/**
 * Two conditions stand before an undo here: the state must be marked as made in ASSEMBLY_STATES,
 * and undoAssembly must then find that mayTakeBack agrees. A state missing from ASSEMBLY_STATES
 * would break the drawing, as its tone is read without a check.
 */
function assemblyTable(assemblies: Stored<'assemblies'>[]) {
  return table(
    assemblies,
    [
      ['组装单', ({ no }) => no],
      ['半成品→成品', ({ semi, fg }) => named(`${amount(semi)} → ${amount(fg)}`, fg.name), 'name'],
      ['入库仓', ({ toWh }) => whOf(toWh).name],
      ['状态', ({ st }) => tag(st, ASSEMBLY_STATES[st].tone), 'state'],
      may('mes.edit') && ['操作', (each) => ASSEMBLY_STATES[each.st].made && undoAssembly(each), 'acts'],
    ],
    { none: '暂无组装' },
  )
}

/** Each step that puts something out, for each work order. An order without a routing of its own takes the first. */
function producingSteps(workOrders: WorkOrder[]) {
  return workOrders.flatMap((order) => {
    // Falls back in two stages: to the first routing when the product has none, and to an empty
    // list when there are no routings at all. In the last case the order simply adds nothing to
    // the result.
    const steps = (ROUTINGS.by('prod').get(order.prod) ?? ROUTINGS[0])?.steps ?? []
    return steps.filter((step) => stepOutKind(step) !== 'none').map((step) => ({ order, step }))
  })
}

/**
 * Kept outside the page function, so that how far back the user has gone outlasts a single run of
 * vSemiIn.
 */
const ordersReach = reach()

/**
 * Two forms work together here. The first, source, picks a work order's step; the second, output,
 * holds what is booked and is filled from that step. Only output is submitted, and the work order
 * is added from the chosen step on the way out.
 */
export async function vSemiIn() {
  const [{ rows: workOrders, more }, newest] = await ready(
    [WSTOCK, ROUTINGS],
    windowOf('workOrders', { newest: ordersReach.newest }),
    newestIn('semiLogs'),
  )
  const older = ordersReach.more('列出更早的工单', more)
  const steps = producingSteps(workOrders)
  // The value of a choice is its position in steps, since one order can appear several times. If
  // the first order has two producing steps and the second has one, the choices are 0, 1 and 2.
  // The list must keep its order while the page is open, because usual and chosen look the step up
  // by that position.
  const stepChoices = steps.map(
    ({ order, step }, at) =>
      [at, `${titleLine(order)} → ${step.seq}.${step.name}（${step.outName}）`] as const,
  )
  // The last choice has an empty sku and stands for goods entered by hand, which isOther tests
  // for. It also means the list is never empty, so usual can read semis[0] even when nothing lies
  // at the line.
  const semis = [...semiChoices(), ['', '＋ 其他半成品（手工填写）'] as const]
  const orders = workOrders.map((order) => [order.no, titleLine(order)] as const)
  /** What the step puts out: its row at the line, or its name where none lies there yet. */
  const usual = (at: number) => {
    const step = steps[at]?.step
    const note = step ? `${step.name}工序产出` : '生产产出'
    // Only a step that puts out semi-finished goods can name the goods to book. For other kinds
    // just the note follows the step, and the goods fall back to the first choice.
    const made = step && stepOutKind(step) === 'semi' ? step : undefined
    // Matched by code or by name, so a step whose outSku is not that of the row still finds it by
    // the name of its output.
    const row = semiOfLine(WSTOCK).find(({ sku, name }) => sku === made?.outSku || name === made?.outName)
    if (!made || row) return { note, sku: row?.sku ?? semis[0]![0], name: '', unit: '件' }
    // The step's output has no row at the line yet, so the empty sku opens the fields for name and
    // unit, already filled from the step.
    return { note, sku: '', name: made.outName, unit: made.outUnit || '件' }
  }
  // Reads output, which is declared further down, so it must not be called before that form
  // exists. It is a function because the answer changes whenever another choice is made.
  const isOther = (): boolean => !output.draft.sku

  // The goods and the note follow the step until the user has entered their own.
  const source = form(
    {
      step: field.select('工单 / 工序（只列会产出的工序）', stepChoices, {
        value: steps.length ? 0 : undefined,
        none: !steps.length && '暂无会产出的工序',
      }),
    },
    ({ step = 0 }) => {
      const { note, ...goods } = usual(step)
      const { draft } = output
      // Replaced only while it still equals the last offer. If the offered note was "印刷工序产出" and
      // the user typed something else, choosing another step leaves that text alone.
      if (draft.note === offered.note) output.set({ note })
      if ((draft.sku ?? '') === offered.sku && (draft.name ?? '') === offered.name) output.set(goods)
      // Has to come after both comparisons. Set earlier, the draft would be compared with the new
      // offer instead of the old one, and untouched fields would no longer follow the step.
      offered = { note, ...goods }
    },
  )
  // Matches the source form, which starts at step 0. With no steps it still gives a usable offer:
  // the general note and the first of the choices.
  let offered = usual(0)
  // The work order is asked for only when there are no producing steps; otherwise it is known from
  // the step chosen above. Name and unit show only for goods entered by hand.
  const output = form({
    sku: field.select('半成品', semis, { value: offered.sku, none: false }),
    name: field.text('半成品名称', { value: offered.name, hint: '如 半成品·机壳', max: 60, when: isOther }),
    unit: field.text('单位', { value: offered.unit, required: true, max: 10, when: isOther }),
    qty: quantityField('产出数量', '请填写产出数量', { hint: '0' }),
    wo: field.select('关联工单', orders, { none: '—', when: () => !steps.length }),
    note: field.text('工序 / 备注', { value: offered.note, hint: worded('如 印刷工序产出'), max: 200 }),
    by: field.text('录入人', { value: myName(), max: 40 }),
  })
  const chosen = () => steps[source.draft.step ?? 0]
  const stepHint = () => {
    const step = chosen()?.step
    return (
      step &&
      callout([
        html`本工序 <b>${step.name}</b> 产出 <b>${step.outName}</b>`,
        ` · 标准 ${fmt(step.outQty)} ${step.outUnit} · 良率 ${step.yield}%`,
      ])
    )
  }
  // The order of the chosen step goes before the one in the field, which counts only when there is
  // no step. The mark in seen comes from the records loaded with the page, not from the moment of
  // saving.
  const entry = output.view('确认录入', ({ sku = '', wo = '', ...typed }) =>
    saveOutput({ ...typed, sku, wo: chosen()?.order.no ?? wo, seen: seenOf(newest, 'newest') }),
  )
  // Given as a function so that stepHint is worked out anew at each drawing and follows the chosen
  // step.
  drawPage(() => [
    { back: toLineWork(), title: '📝 录入半成品产出', sub: '线边仓主管填报 · 产出即入线边仓' },
    section('', source.fields(), older, stepHint(), entry),
  ])
}

/**
 * The message is built from the answer and not from the form, so it shows the number that was
 * given and the stock after the booking.
 */
function saveOutput(entry: NewOutput) {
  return saved(apiPost('/lineside/output', entry), {
    next({ output, stock }) {
      const { no, name, qty, unit } = output
      return tellBooked(
        '半成品已入库',
        `单号：${no}`,
        name,
        `产出 +${fmt(qty)} ${unit}`,
        `线边仓现有 ${fmt(stock)} ${unit}`,
      )
    },
  })
}

const ledgerReach = reach(20)

/**
 * The ledger rows are limited by ledgerReach, so ledger.count can be larger than the number of
 * rows; that difference decides whether older ones are offered. The present stock comes from
 * WSTOCK instead, not from adding up the rows shown.
 */
export async function vSemiLedger() {
  const [ledger, scarce] = await ready(
    [WSTOCK],
    apiGet(`/lineside/ledger?limit=${ledgerReach.newest}`),
    apiGet('/stock/scarce'),
  )
  const low = lowCodes(scarce)
  // In the ledger, an incoming row is undone as an output by its number. Any other row is undone
  // through the assembly that caused it, and one without an assembly id gets no button.
  drawPage(
    { back: toLineWork(), title: '📦 半成品线边库', sub: '入库增加 · 组装减少 · 实时结存' },
    kpis(
      kpi('入库合计', figuresText(ledger.in), '', '累计产出'),
      kpi('出库合计', figuresText(ledger.out), '', '组装消耗'),
      kpi('当前结存', figuresText(together(semiOfLine(WSTOCK))), '', '线边仓在库'),
      kpi('流水笔数', fmt(ledger.count), '笔', '入+出'),
    ),
    card(
      '半成品结存',
      table(
        semiOfLine(WSTOCK),
        [
          ['半成品', ({ name, sku }) => named(name, sku)],
          ['库位', ({ loc }) => loc],
          ['结存', amount, 'n'],
          ['下限', ({ min }) => min, 'n'],
          ['状态', ({ sku }) => (low.has(sku) ? toned('低于下限', 'red') : toned('正常', 'green')), 'state'],
        ],
        { none: '线边仓暂无半成品' },
      ),
    ),
    card(
      `出入库流水（${ledger.count}）`,
      table(
        ledger.newest,
        [
          ['日期', ({ date }) => shortDay(date)],
          ['单号', ({ no }) => no],
          ['半成品', nameCell, 'name'],
          [
            '增减',
            ({ type, qty, unit }) => toned(`${plus(qty)} ${unit}`, type === 'in' ? 'green' : 'red'),
            'sum',
          ],
          ['说明', ({ note }) => note],
          may('mes.edit') && [
            '操作',
            ({ assembly: id, ...moved }) =>
              moved.type === 'in' ? undoOutput(moved) : !!id && undoAssembly({ ...moved, id }),
            'acts',
          ],
        ],
        { none: '暂无流水' },
      ),
      ledgerReach.more('查看更早的流水', ledger.count > ledger.newest.length),
    ),
    may('mes.edit') && [adding('＋ 录入产出', to('vSemiIn')), actions(button('🔧 去组装', to('vAsmLine')))],
  )
}
