/** Semi-finished output into the line-side store, and its assembly into finished goods. */
import {
  routingOf,
  hourlyFigures,
  assemblyNeeds,
  isFinishedGood,
  isSemi,
  outflowsOf,
  type PartNeed,
  partsOf,
  semiLedger,
  semiOfLine,
} from '../../../../api/production/materials/assembly/rules'
import {
  LineAssembly,
  type LineSideApi,
  NewOutput,
  SimpleAssembly,
} from '../../../../api/production/materials/assembly/line-side'
import { PLANNING } from '../../../../api/production/duties'
import { isOwnOfToday } from '../../../../api/production/structure/log-rules'
import { MOST_IN_WINDOW } from '../../../../api/lists'
import { ById, ByNumber } from '../../../../api/schemas'
import { dayText } from '../../../../api/times'
import { GOODS_STORE, holdsGoods, LINE_STORE } from '../../../../api/warehouse/rules'
import { inUnit, together } from '../../../../api/warehouse/units'
import { demand, type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { newId } from '../../../base/database'
import { limitOf } from '../../../base/input'
import { monthly, nextCount, padded } from '../../../base/numbers'
import { theOneNamed } from '../../../base/references'
import { dayOf, momentOf } from '../../../base/same-event'
import { checkedName } from '../../../org/people'
import { bookStock, madeUpLine } from '../../../warehouse/stock/stock'
import { lineStock, rowsOf, stockAt, stockRowOf } from '../../../warehouse/stock/rows'
import { inStockUnit } from '../../../warehouse/stock/units'
import { usableStock } from '../../../warehouse/stock/usable'
import { type Costing, NO_COST, type Papers, papersOf } from '../../../warehouse/costs/document-costs'
import { mistakeIn, moveBack, onWholeUndo } from '../../../warehouse/documents/undoing'
import { warehouseOf } from '../../../warehouse/masters/warehouses'
import { WEIGHTS } from '../../../warehouse/stock/weights'
import { workOrderOf } from '../../orders/records'
import { ROUTINGS } from '../../structure/records'
import { goodsNamed } from '../goods'
import { finishedGoods } from '../recipes/products'
import {
  ASSEMBLY_ROUTINGS,
  ASSEMBLIES,
  edit,
  lineSideTotals,
  logAssembly,
  read,
  SEMI_COST,
  SEMI_OUTPUTS,
} from '../records'

export const lineSide: Endpoints<LineSideApi> = {
  'GET /lineside/work': {
    right: read,
    run: async (reading) => ({
      today: together(await SEMI_OUTPUTS.all(reading, { during: dayText() })),
      assembled: (await lineSideTotals(reading)).assembled,
      semis: semiOfLine(await lineStock(reading)),
      outputs: {
        count: await SEMI_OUTPUTS.count(reading),
        newest: (await SEMI_OUTPUTS.all(reading, { newest: 6 })).toReversed(),
      },
      assemblies: {
        count: await ASSEMBLIES.count(reading),
        newest: (await ASSEMBLIES.all(reading, { newest: 6 })).toReversed(),
      },
    }),
  },

  'GET /lineside/ledger': {
    right: read,
    async run(reading, { limit }) {
      const newest = limitOf(limit, MOST_IN_WINDOW, 20)
      const outputs = await SEMI_OUTPUTS.all(reading, { newest })
      // An assembly without semi-finished parts leaves no row, so more of them are read than are shown.
      const assemblies = await ASSEMBLIES.all(reading, { newest: 5 * newest })
      // `assembled` is taken out of the totals, as this answer has no place for it.
      const { assembled: _, ...totals } = await lineSideTotals(reading)
      return {
        ...totals,
        newest: semiLedger(outputs.toReversed(), assemblies.toReversed()).slice(0, newest),
      }
    },
  },

  'POST /lineside/output': {
    right: edit,
    body: NewOutput,
    // Gives the words of a warning when a like output has been entered already, and otherwise
    // something falsy. An output without a work order or a name is stored with "—", so the form's
    // empty fields are compared as "—" too.
    stands: (change) =>
      SEMI_OUTPUTS.sameSince(change, ({ no, sku, name, qty, unit, wo, by }) => {
        const { body } = change
        const isSame = sku === body.sku || (!body.sku && name === body.name.trim())
        // Colleagues who each enter their own don't stop each other.
        const isTheirs = by === (body.by.trim() || '—')
        // Outputs are stored in the unit of the stock row. A good picked by its code is entered in
        // that unit already, while the quantity of a typed one is converted before it is compared.
        const entered = body.sku ? body.qty : inUnit(body.qty, body.unit.trim(), unit)
        const isAlike = isSame && isTheirs && qty === entered && wo === (body.wo || '—')
        return isAlike && `${by} 刚录入过 ${name} ${qty} ${unit}（${no}）`
      }),
    async run(change, body) {
      const { session } = change
      if (body.qty <= 0) refuse('请填写产出数量')
      // A picked good must have a row in the line-side store. A typed one may get its row here, by
      // `semiNamed`, so the quantity is checked before that happens.
      const held = body.sku ? await stockAt(change, body.sku, LINE_STORE) : await semiNamed(change, body)
      const { sku, name, unit } = held ?? refuse('请选择有效半成品')
      const wo = body.wo ? (await workOrderOf(change, body.wo)).no : '—'
      // For a picked good the unit in the form is ignored and the row's own is taken.
      const typedUnit = body.sku ? unit : body.unit.trim()
      const qty = await inStockUnit(change, { qty: body.qty, unit: typedUnit }, { sku, name, unit })
      // The number is needed before the booking, because the stock document carries it too. The
      // undo finds the document's costs by this number.
      const no = await SEMI_OUTPUTS.newKey(change, monthly('SP'))
      const { lines } = await bookStock(change, [{ sku, wh: LINE_STORE, qty, unit, paid: 0 }], {
        as: 'line',
        no,
        rel: madeText(name),
        serves: { kind: 'made', party: body.by.trim() },
      })
      const output = await SEMI_OUTPUTS.put(change, {
        no,
        wo,
        sku,
        name,
        qty,
        unit,
        date: dayOf(change),
        at: momentOf(change),
        by: body.by.trim() ? checkedName(body.by, '录入人') : '—',
        filedBy: session.user,
        note: body.note.trim(),
      })
      await audit(change, '半成品产出', `${name} +${qty} ${unit}`)
      // The stock after the booking, read from the booked row and not worked out from `held`,
      // which is older.
      return { output, stock: lines[0]!.row!.qty }
    },
  },

  'POST /asm/line': {
    right: edit,
    body: LineAssembly,
    stands: (change) => sameAssembly(change, change.body.fg, change.body.qty),
    // The checks come first: quantity, good, store, parts, units and shortages. Only then is a
    // number drawn, the stock moved and the assembly logged, so an ordinary mistake in the form
    // leaves no trace.
    async run(change, body) {
      const { qty } = body
      if (qty <= 0) refuse('请填写组装数量')
      const { fg } = body
      const good = (await finishedGoods(change)).find((each) => each.sku === fg) ?? refuse('请选择成品')
      const { id: wh } = await goodsStore(change, body.wh)
      const routing = routingOf(await ASSEMBLY_ROUTINGS.all(change), good.sku)
      const stock = await usableStock(change)
      const needs = assemblyNeeds(partsOf(good, routing), stock, await WEIGHTS.all(change), qty)
      if (!needs.length) refuse('该成品的组装工艺没有配置用料')
      // The converted quantity isn't kept, and the booking below passes on each need in its own
      // unit. A need without a row is left to `refuseShort`.
      for (const { row, need, unit } of needs) if (row) await inStockUnit(change, { qty: need, unit }, row)
      // The two groups get separate messages, and the log lists them apart as `pickSemi` and
      // `pickAux`. After both checks every need is taken to have a row, which the `row!` below
      // relies on: `ok` must be false where there is none.
      const [semis, others] = [needs.filter(isSemi), needs.filter((each) => !isSemi(each))]
      refuseShort('线边仓半成品不足', semis)
      refuseShort('原料仓辅料不足', others)

      const { sku, name } = good
      const held = await stockAt(change, sku, wh)
      // The row in the chosen store decides the unit, then any usable row of the good, and the
      // register only for a good that isn't in stock.
      const { unit } = held ?? stock.find((row) => row.sku === sku) ?? good
      const made = await newAssembly(change, wh)
      // Parts go out with a minus, so a need of 20 is booked as −20. The finished good must stay
      // last, since the answer reads its stock with `at(-1)`. Its cost is made up of the parts
      // booked with it, which is why all the lines go into one booking.
      const lines = [
        ...needs.map(({ row, need, unit }) => ({ sku: row!.sku, wh: row!.wh, qty: -need, unit })),
        {
          sku,
          wh,
          qty,
          unit,
          loc: held?.loc ?? 'C-01',
          fresh: { name, cat: '成品', unit, ...madeUpLine(change, 100) },
          paid: 'parts' as const,
          batch: { prod_date: dayOf(change) },
        },
      ]
      // `undo` ties the stock documents to the assembly by its id. `/asm/undo` looks them up by
      // exactly this text, so the two must change together.
      const booked = await bookStock(change, lines, {
        as: 'other',
        rel: `成品组装 ${made.no}`,
        serves: { kind: 'made', party: made.by },
        undo: `assembled ${made.id}`,
      })
      const amount = ({ name, need, unit }: PartNeed) => ({ name, qty: need, unit })
      // Logged once the stock has moved. Without a routing, `artCode` is empty and `energy`
      // undefined.
      const assembly = await logAssembly(change, {
        ...made,
        semi: { sku: needs[0]!.row!.sku, ...amount(needs[0]!) },
        fg: { sku, name, qty, unit },
        items: needs.map((each) => ({ sku: each.row!.sku, ...amount(each), from: each.row!.wh })),
        artCode: routing?.code ?? '',
        energy: routing && hourlyFigures(routing),
        pickSemi: semis.map(amount),
        pickAux: others.map(amount),
      })
      const used = needs.map(({ name, need, unit }) => `${name} ${need}${unit}`).join('、')
      await audit(change, '成品组装', `${name} ${qty} ${unit}，用料 ${used}`)
      return { assembly, stock: booked.lines.at(-1)!.row!.qty }
    },
  },

  'POST /asm/simple': {
    right: edit,
    body: SimpleAssembly,
    // The quantity made is compared, not the quantity used, as that is what both ways of
    // assembling log for the finished good.
    stands: (change) => sameAssembly(change, change.body.fg, change.body.made),
    // One semi-finished good is turned into one finished good in quantities that are both typed
    // in. Neither the routing nor the register's parts are consulted, so 105 used for 100 made is
    // accepted as long as the line side holds 105.
    async run(change, body) {
      const { used, made, fg: sku } = body
      if (used <= 0) refuse('请填写半成品消耗数量')
      if (made <= 0) refuse('请填写成品产出数量')
      const semi = (await stockAt(change, body.semi, LINE_STORE)) ?? refuse('线边仓无该半成品')
      if (used > semi.qty) refuse(`半成品不足：现有 ${semi.qty} ${semi.unit}`)
      const rows = await rowsOf(change, sku)
      // The good must have a row in some store, though not in the chosen one. Without any row its
      // name and unit would be unknown.
      if (!rows.some(isFinishedGood)) refuse('请选择成品')
      const { id: wh, name: store } = await goodsStore(change, body.wh)
      const { name } = rows[0]!
      const { unit } = rows.find((row) => row.wh === wh) ?? rows[0]!

      // Made before the booking, whose documents refer to its number and id, and completed with
      // the goods when it is logged.
      const assembly = await newAssembly(change, wh)
      await bookStock(
        change,
        [
          { sku: semi.sku, wh: LINE_STORE, qty: -used, unit: semi.unit },
          {
            sku,
            wh,
            qty: made,
            unit,
            fresh: { cat: '成品', min: 0 },
            paid: 'parts',
            batch: { prod_date: dayOf(change) },
          },
        ],
        {
          as: 'other',
          no: `ASM-IN-${padded(await nextCount(change, 'stock ASM-IN'))}`,
          loc: `${store} 待分配`,
          rel: `成品组装入库 ${assembly.no}`,
          serves: { kind: 'made', party: assembly.by },
          undo: `assembled ${assembly.id}`,
        },
      )
      await audit(change, '成品组装入库', `${semi.name} −${used} → ${name} +${made}`)
      return logAssembly(change, {
        ...assembly,
        semi: { sku: semi.sku, name: semi.name, qty: used, unit: semi.unit },
        fg: { sku, name, qty: made, unit },
      })
    },
  },

  'POST /lineside/output/undo': {
    right: edit,
    body: ByNumber,
    // The person who entered it may take it back on the same day. Anybody else, or a later day,
    // needs the planning duty.
    async run(change, body) {
      const output = (await SEMI_OUTPUTS.get(change, body.no)) ?? refuse('产出记录不存在，可能已撤回')
      if (!isOwnOfToday(output, change.session.user)) demand(change.session, PLANNING)
      // An output that has no time stored goes by its date.
      const { no, sku, name, qty, unit, date, at = date } = output
      const goods = { no, kind: '入库', mat: name, sku, wh: LINE_STORE, qty, unit } as const
      // The costs of the original booking, so that what is moved back carries them. Where no
      // document is found, the undo goes on with no cost and the id 0.
      const [costing = { ...NO_COST, id: 0 }] = await change.sql<Costing>`select * from stock_docs
        where company = ${change.session.company} and sku = ${sku} and no = ${no}`
      // The order of the spreads matters: what the output says about goods and quantity replaces
      // the document's columns, and the fields after them replace both.
      const paper = { ...costing, ...goods, rel: madeText(name), at, st: '', vid: '', undo: '' }
      // Nobody is asked whether it is the same as what a colleague has entered.
      const own = { ...change, entry: undefined }
      // Stock goes back before the output is removed, so a refusal here leaves the output in its
      // place.
      await moveBack(own, [paper], { as: 'line' })
      await SEMI_OUTPUTS.remove(change, no)
      await audit(change, '撤回半成品产出', `${no} ${name} ${qty} ${unit}`, {
        day: date,
        named: [sku, name, qty],
      })
    },
  },

  'POST /asm/undo': {
    right: edit,
    body: ById,
    // Taking back needs the documents of the booking, found by the text that was stored as their
    // `undo`. An assembly without them is refused, and the message tells the user to book the
    // difference instead.
    async run(change, body) {
      const assembly = await assemblyOf(change, body.id)
      if (!isOwnOfToday(assembly, change.session.user)) demand(change.session, PLANNING)
      const { id, no, date, fg } = assembly
      const papers = await papersOf(change, `assembled ${id}`, date)
      if (!papers) return refuse(`${no} 登记较早，不能撤回\n数量有误的，请按差额补一张入库单或出库单`)
      const own = { ...change, entry: undefined }
      await takeBackAssembly(own, id, papers)
      const what = `${no} ${fg.name} ${fg.qty} ${fg.unit}`
      await audit(change, '撤回成品组装', what, await mistakeIn(change, papers))
    },
  },
}

/**
 * Shared by the booking and its undo, so that both name the same reason.
 */
const madeText = (name: string) => `${name} 产出`

/**
 * A second undo of the same assembly ends here, since the first one has removed it.
 */
const assemblyOf = async (change: Acting, id: number) =>
  (await ASSEMBLIES.get(change, id)) ?? refuse('组装单不存在，可能已撤回')

/** What it has used lies where it did. */
async function takeBackAssembly(change: Acting, id: number, papers: Papers) {
  // Read anew by its id, because an undo that starts from the stock documents knows nothing else.
  // The semi-finished parts are listed from the log and returned to the line-side store, together
  // with what the documents moved.
  const assembly = await assemblyOf(change, id)
  const semis = outflowsOf(assembly).map(({ sku, qty, unit }) => ({ sku, wh: LINE_STORE, qty, unit }))
  await moveBack(change, papers, { as: 'other' }, semis)
  await ASSEMBLIES.remove(change, id)
}
/**
 * The other way in: when the documents tagged `assembled` are undone as a whole, the assembly goes
 * with them. The id comes out of the tag as text and is made a number again.
 */
export const assemblyUndo = onWholeUndo('assembled', (change, id, papers) =>
  takeBackAssembly(change, Number(id), papers),
)

/**
 * The change as `sameSince` wants it, with the session that gives the caller's name.
 */
type Adding = Acting & Parameters<typeof ASSEMBLIES.sameSince>[0]

/**
 * Both ways of assembling ask this, so an assembly entered by one is also noticed when it is
 * entered again by the other. `by` can be compared with the session's name because `newAssembly`
 * stores just that.
 */
const sameAssembly = (change: Adding, sku: string, made: number) =>
  ASSEMBLIES.sameSince(change, ({ no, fg, by }) => {
    // Colleagues who each assemble their own don't stop each other.
    const isSame = fg.sku === sku && fg.qty === made && by === change.session.name
    return isSame && `${by} 刚组装入库过 ${fg.name} ${made} ${fg.unit}（${no}）`
  })

/**
 * Names all the short parts in one message, so that nobody has to submit again to learn of the
 * next. An empty list passes.
 */
function refuseShort(words: string, needs: PartNeed[]) {
  const names = needs.filter(({ ok }) => !ok).map(({ name }) => name)
  if (names.length) refuse(`${words}：${names.join('、')}`)
}

/**
 * No store in the form means the usual goods store. A store that isn't meant for goods is refused,
 * even if it exists.
 */
async function goodsStore(change: InCompany, id: string) {
  const warehouse = await warehouseOf(change, id || GOODS_STORE)
  return holdsGoods(warehouse) ? warehouse : refuse('请选择成品仓')
}

/**
 * What both ways of assembling log alike. The id is made here and not when logging, since the
 * stock documents need it earlier.
 */
async function newAssembly(change: Acting, toWh: string) {
  const no = monthly('ASM')(
    await nextCount(change, 'assemblies', async () => (await ASSEMBLIES.count(change)) + 1),
  )
  return {
    id: newId(),
    no,
    wo: '—',
    toWh,
    by: change.session.name,
    filedBy: change.session.user,
    st: '已入库' as const,
  }
}

/** The line-side row of a good that was typed in. A new good gets a row, and a place in the register of costs. */
async function semiNamed(change: Acting, typed: NewOutput) {
  // An empty name gives nothing, and the caller then refuses the form.
  if (!typed.name.trim()) return undefined
  const name = checkedName(typed.name, '半成品名称')
  const held = theOneNamed(semiOfLine(await lineStock(change)), name, '种半成品')
  if (held) return held
  // What the company knows keeps its code, by which the next step of a routing takes it.
  const goods = (await goodsNamed(change))(name)
  const sku = goods.sku || (await freeSemiCode(change))
  // A good that is in the register already keeps its cost. Only a new one starts at 0.
  if (!(await SEMI_COST.get(change, sku))) await SEMI_COST.put(change, { sku, name: goods.name, cost: 0 })
  // A unit already used for this good in stock wins over the typed one, and the caller converts
  // the quantity into it. The typed unit counts only for a good without a stock row.
  const unit = (await stockRowOf(change, sku))?.unit ?? (typed.unit.trim() || '件')
  const fresh = { name: goods.name, unit, cat: '半成品', min: 0 }
  // Books a quantity of 0, which only creates the row. The caller books the output itself
  // afterwards, so a quantity here would count twice.
  const { lines } = await bookStock(change, [{ sku, wh: LINE_STORE, qty: 0, fresh }], { as: 'line', rel: '' })
  return lines[0]!.row
}

/**
 * A code is free when the register of costs, the stock and the outputs of all routings don't use
 * it. A code that a routing has set aside may have no stock yet, and giving it to another good
 * would let the next step take the wrong one.
 */
async function freeSemiCode(change: InCompany) {
  const outputs = (await ROUTINGS.all(change)).flatMap(({ steps }) => steps.map(({ outSku }) => outSku))
  for (;;) {
    // The loop ends only because each call offers another code than the one just turned down.
    const sku = await SEMI_COST.newKey(change, (count) => `S-${padded(count)}`)
    if (!outputs.includes(sku) && !(await stockRowOf(change, sku))) return sku
  }
}
