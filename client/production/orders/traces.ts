/** One work order followed through the records about it: its material and output, or where both came from. */
import { yuan } from '../../../api/money'
import type { Batch, NamedOrders } from '../../../api/production/orders/overviews'
import { percentDone } from '../../../api/production/orders/rules'
import { shortDay, shortTime } from '../../../api/times'
import { shortName } from '../../../api/warehouse/vendors'
import { search } from '../../kit/choices'
import { part } from '../../kit/drawing'
import { dropDown } from '../../kit/drop-down'
import { fieldStack } from '../../kit/form'
import { fmt, row, rows, timeline } from '../../kit/records'
import { html, callout, card, panel, empty, note, notes, type View, toast } from '../../kit/page'
import { table } from '../../kit/table'
import { worded } from '../../shell/words/industry-words'
import { windowOf } from '../../shell/requests/mirrors'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, newest, redraw, show } from '../../shell/routing/routing'
import { amount, named } from '../../warehouse/stock/goods-and-papers'
import { WAREHOUSES, whOf } from '../../warehouse/stock/records'
import { stepText } from '../structure/routings/log-columns'
import { firstStep, titleLine, toList } from './fields-and-marks'

/**
 * `no` and `sku` default to '' because URLSearchParams would turn undefined into the word
 * "undefined". So vTrace may pass `traced` before anything has been chosen.
 */
const findOrders = (kw: string, no = '', sku = '') =>
  apiGet(`/prod/wo/names?${new URLSearchParams({ kw, no, sku })}`)
/**
 * Both screens start from this answer: the full chain takes the picks and reports from it, the
 * quality trace the sales order and the batches.
 */
const loadOrigin = (no: string) => apiGet(`/prod/wo/origin?${new URLSearchParams({ no })}`)
const tight = ({ qty, unit }: { qty: number; unit: string }) => `${fmt(qty)}${unit}`

/** The work order that was chosen, or else the newest. */
const chosenOf = ({ rows }: NamedOrders, no?: string) => (rows.find((each) => each.no === no) ?? rows[0])?.no

/** A choice among all work orders. There may be tens of thousands, so the back end searches them. */
function chooser(
  found: NamedOrders,
  chosen: string,
  textOf: (order: NamedOrders['rows'][number]) => string,
  choose: (no: string) => unknown,
) {
  // Taken once, from the list as it was before any search. `find` later replaces `found`, whose
  // count then covers the matches only, while the search box goes on naming the whole number.
  const all = found.count
  // These belong to this one chooser: a screen that builds a new chooser starts again with an
  // empty query and no part.
  let [query, sku] = ['', '']
  // A new text from the search box arrives without `meant`, which sets the part back to all of
  // them; the part choice passes the old query along and changes the part alone. If the request
  // fails, the rows found before stay and a message appears.
  async function find(text: string, meant = '') {
    query = text
    sku = meant
    const reply = await newest('work orders', findOrders(text, chosen, meant))
    if (reply.ok) found = reply.data
    else toast(reply.msg ?? '加载失败', false)
  }
  const choice = () => {
    // Read afresh at each drawing, since `find` puts another object into `found`. With a count of
    // 300 and 50 rows, the note below asks for a keyword; with 50 and 50 it stays away.
    const { rows, count } = found
    const choices = rows.map((each) => [each.no, textOf(each)] as const)
    return html`<div class="field">
      <label for="traced">选择工单</label>
      ${(all > 1 || query) && search(query, `在 ${fmt(all)} 项中搜索订单、客户、发货单、采购单、批次`, (text) => find(text))}
      ${dropDown({ id: 'traced', choices, chosen, choose: (no) => no && choose(no), none: false })}
      ${count > rows.length && note('这里是最新的工单，其余的请输入关键字搜索')}
      ${found.parts && partMeant(found.parts)} ${!!found.sent?.length && recipients(query, found.sent)}
    </div>`
  }
  /** Only one of the parts that came together may be bad. */
  const partMeant = (all: NonNullable<NamedOrders['parts']>) =>
    dropDown({
      id: 'part',
      choices: [['', '这张单的全部物料'], ...all.map(({ sku, name }) => [sku, `只查 ${name}`] as const)],
      chosen: sku,
      // Repeats the search with the same text, so that the purchase or batch under suspicion is
      // kept and only the part narrows. The first choice has the value '', which stands for all
      // parts.
      choose: (meant) => find(query, meant),
      none: false,
    })
  // `choice` is handed over as a function, not as a finished view, because it must read `query`,
  // `sku` and `found` again after a search.
  return panel(fieldStack(part(choice)))
}

/** Whom to call back, once a purchase or a batch has turned out to be bad. */
function recipients(lot: string, sent: NonNullable<NamedOrders['sent']>) {
  // A customer with several deliveries counts once: three rows for customers A, A and B give 2.
  // The table below still lists all three.
  const customers = new Set(sent.map(({ cus }) => cus)).size
  return card(
    `${lot.trim()} 的去向：${customers} 家客户`,
    table(sent, [
      ['客户', ({ cus }) => cus, 'name'],
      ['货物', ({ item }) => item],
      ['数量', ({ qty }) => qty, 'sum'],
      ['发货', ({ no, at }) => `${no} · ${shortDay(at)}`],
    ]),
  )
}

/** The number of the work order that the full-chain trace shows. It outlives the screen. */
let traced: string | undefined

/**
 * Choosing an order stores its number in `traced` before the redraw, and the order matters: the
 * redrawn screen reads that variable to learn what to load.
 */
export async function vTrace() {
  // WAREHOUSES is waited for here because `fullChain` looks up warehouse names through `whOf` and
  // itself asks for no lists.
  const [found] = await ready([WAREHOUSES], findOrders('', traced))
  // Without any work orders this is '', and then neither the origin nor the later records are
  // requested. A remembered number that is not among the rows gives way to the first row.
  const no = chosenOf(found, traced) ?? ''
  const chain = no ? await fullChain(no) : panel(empty('暂无工单', firstStep()))
  drawPage(
    {
      back: backTo('返回 MES 生产', 'vMes'),
      title: '🔍 全链路追溯',
      sub: '工单 → 领料 → 工序 → 半成品 → 成品 → 发货',
    },
    chooser(
      found,
      no,
      (each) => `${each.no} · ${each.prod}`,
      (chosen) => ((traced = chosen), redraw()),
    ),
    chain,
  )
}

/**
 * Loads in two rounds and returns the cards from top to bottom. It needs a real number; `vTrace`
 * keeps the empty one away.
 */
async function fullChain(no: string) {
  const [{ workOrder, picks, reports, recipe }, { rows: outputs }, { rows: assemblies }] = await ready(
    [],
    loadOrigin(no),
    windowOf('semiLogs', { of: no }),
    windowOf('assemblies', { of: no }),
  )
  // This cannot join the requests above, as the sales order's number is known only once the work
  // order has come.
  const [shipped] = await ready(
    [],
    apiGet(`/sales/shipped?${new URLSearchParams({ order: workOrder.order, wo: no })}`),
  )
  // The defaults step in for undefined alone. The process is the work order's own `rt`, else the
  // recipe that came with the origin, else a dash.
  const { st, due, done, ops, cus = '—', rt = recipe ?? '—' } = workOrder
  // The keys are the words of the closing summary, in the order they are shown, and only the
  // length of each list counts. Finished pieces prove reporting even without report rows: `done`
  // 60 with no reports gives [60] and so a tick, while `done` 0 falls back to the reports
  // themselves.
  const found = {
    领料: picks,
    报工: done ? [done] : reports,
    半成品: outputs,
    组装: assemblies,
    发货: shipped,
  }
  // One picking and no output, for instance, become "领料 ✓" and "半成品 —".
  const marks = Object.entries(found).map(([name, records]) => `${name} ${records.length ? '✓' : '—'}`)
  return [
    rows([
      row({
        title: titleLine(workOrder),
        text: [
          `数量 ${amount(workOrder)} ｜ 已完成 ${fmt(done)} ｜ 状态 ${st} ｜ 交期 ${shortDay(due) || '—'}`,
          `客户 ${cus} ｜ 工艺 ${rt}`,
        ],
      }),
    ]),
    section('① 领料', picks, '暂无领料记录', (pick) => [
      `${pick.no} ｜ ${shortTime(pick.at)}`,
      ...pick.items.map((item) => `${item.name} ${tight(item)}${item.from ? `（${item.from}→线边仓）` : ''}`),
    ]),
    card(`② 工序报工（${reports.length}）`, [
      ops.length > 0 &&
        note(ops.map((op) => `${op.seq}.${op.name} ${fmt(op.done)}/${fmt(op.qty)}`).join(' → ')),
      table(
        reports,
        [
          ['工序', stepText],
          ['完成', amount, 'n'],
          ['工资', ({ wage }) => (wage === undefined ? '—' : yuan(wage)), 'n'],
          ['人', ({ by }) => by],
        ],
        { none: '暂无报工' },
      ),
    ]),
    section('③ 半成品产出', outputs, '暂无半成品产出', (output) => [
      `${output.no} ｜ ${output.name} +${amount(output)}`,
      `${output.date} ${output.by}${output.note && ` ｜ ${output.note}`}`,
    ]),
    section('④ 成品组装入库', assemblies, '暂无组装记录', (each) => [
      `${each.no} ｜ ${tight(each.semi)} → ${tight(each.fg)} ${each.fg.name}`,
      `${each.date} ｜ 入库 ${whOf(each.toWh).name} ｜ ${each.st}`,
    ]),
    section('⑤ 销售发货', shipped, '暂无发货', (each) => [
      `${each.no} ｜ ${each.cus} ｜ ${each.qty}`,
      `${each.at} ｜ 出货 ${each.wh ?? '—'} ${each.loc ?? ''}`,
    ]),
    callout(`链路完整性：${marks.join(' ｜ ')}`),
  ]
}

/**
 * The first text that `lines` returns becomes the row's title and the others go below it, so
 * `lines` has to return at least one. With no records the heading says 0 and `none` takes the
 * place of the rows.
 */
function section<Row>(title: string, records: Row[], none: string, lines: (record: Row) => string[]) {
  const draw = (record: Row) => {
    const [first, ...text] = lines(record)
    return row({ title: first, text })
  }
  return card(`${title}（${records.length}）`, records.length ? rows(records, draw) : note(none))
}

/**
 * The number comes with the route and not from `traced`, so this screen and the full chain can
 * stand at different orders. Choosing another opens the screen anew with that number.
 */
export async function vQTrace(woNo?: string) {
  const [found] = await ready([], findOrders('', woNo))
  const no = chosenOf(found, woNo)
  const head = { back: toList(), title: '🔎 质量追溯', sub: '订单 → 工单 → 工序 → 原料批次 → 入库' }
  // Leaves before the origin is requested, as there is no number to ask for.
  if (!no) return drawPage(head, panel(empty('无工单', firstStep())))
  const [{ workOrder, order, batches }] = await ready([], loadOrigin(no))
  const { ops, receipt, machine, st } = workOrder
  // A rate of 0 is shown as "0%"; only an undefined one becomes a dash, so that "not known" is not
  // mistaken for "all bad".
  const rateOf = ({ rate }: Batch) => (rate === undefined ? '—' : `${rate}%`)
  // Without batches this gives '', which `step` takes as nothing to show and replaces by its
  // `none` text.
  const listed = (text: (batch: Batch) => string) => batches.map(text).join('、')
  // An empty or missing `main` shows `none` and leaves the step without colour; anything else
  // turns it blue. A work order without operations thus joins to '' and reads "未设置", uncoloured.
  const step = (title: string, main: View, none: string, below: View) => ({
    title,
    text: html`${main || none}<br />${below}`,
    colour: main ? ('blue' as const) : undefined,
  })
  return drawPage(
    head,
    chooser(
      found,
      no,
      (each) => each.no,
      (chosen) => show('vQTrace', chosen),
    ),
    card(
      '追溯链路',
      timeline([
        step(
          '① 销售订单',
          order &&
            `${order.id} · ${order.prod} · ${order.cus}${order.del && ` · 交期 ${shortDay(order.del)}`}`,
          '—',
          order?.st ?? '—',
        ),
        step(
          '② 生产工单',
          `${titleLine(workOrder)} · 计划 ${tight(workOrder)} · ${worded('机台')} ${machine}`,
          '',
          `状态 ${st}`,
        ),
        step(
          '③ 工序流转',
          ops.map((op) => `${op.seq}.${op.name}(${op.st} ${percentDone(op)}%)`).join(' → '),
          '未设置',
          `共 ${ops.length} 道`,
        ),
        step(
          '④ 原料批次',
          listed(({ name, qty, unit }) => `${name} ${qty}${unit}`),
          '尚未领料',
          [...new Set(batches.flatMap(({ vendors }) => vendors))].join('、') || '—',
        ),
        step(
          '⑤ 来料质检',
          listed((batch) => `${batch.name} 合格率 ${rateOf(batch)}`),
          '—',
          '按批次检验',
        ),
        step(
          '⑥ 成品入库',
          receipt && `${receipt.no} · ${receipt.mat} ${tight(receipt)} · ${receipt.loc}`,
          '尚未入库',
          receipt ? '已入库' : '待入库',
        ),
      ]),
    ),
    card(
      '原料批次明细',
      table(
        batches,
        [
          ['物料', ({ name, nos }) => (nos.length ? named(name, `批次 ${nos.join('、')}`) : name)],
          ['领用', ({ qty, unit }) => `${qty} ${unit}`, 'n'],
          ['供应商', ({ vendors }) => vendors.map(shortName).join('、')],
          ['来料合格率', rateOf, 'n'],
          ['领料时间', ({ at }) => shortTime(at)],
        ],
        { none: '暂无领料记录' },
      ),
    ),
    notes(
      '追溯链完整覆盖：客户订单 → 生产工单 → 工序 → 原料批次 → 来料质检 → 成品入库',
      '出现质量投诉时，可据此定位到具体供应商批次与工序责任人',
    ),
  )
}
