/** Turning semi-finished goods into finished ones: by a routing on the assembly line, or one into one. */
import { round } from '../../../../api/money'
import type { AssemblyRouting, FinishedGood } from '../../../../api/production/materials/assembly/routings'
import {
  routingOf,
  hourlyFigures,
  assemblyNeeds,
  isFinishedGood,
  isSemi,
  LABOUR_RATE,
  type PartNeed,
  partsOf,
  semiOfLine,
} from '../../../../api/production/materials/assembly/rules'
import type {
  Amount,
  LineAssembly,
  SimpleAssembly,
} from '../../../../api/production/materials/assembly/line-side'
import { html, button, callout, notes } from '../../../kit/page'
import { fmt, toned } from '../../../kit/records'
import { field, form, section } from '../../../kit/form'
import { table } from '../../../kit/table'
import { loadLists, newestIn } from '../../../shell/requests/mirrors'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, here, to } from '../../../shell/routing/routing'
import { kindTag } from '../../../warehouse/materials/records'
import { amount } from '../../../warehouse/stock/goods-and-papers'
import {
  goodsStores,
  stockByKey,
  stockChoices,
  WAREHOUSES,
  whOf,
  WSTOCK,
  usableStock,
} from '../../../warehouse/stock/records'
import { WEIGHTS } from '../../goods'
import { firstOf, quantityField } from '../../orders/fields-and-marks'
import { semiChoices, tellBooked } from './line-side'
import {
  fixed,
  goodsChoices,
  headed,
  hourly,
  money,
  nameCell,
  noRegister,
  stacked,
  toLineWork,
} from '../figures-and-marks'
import { ASSEMBLY_ROUTINGS } from '../records'
import { seenOf } from '../../../kit/edits'

/**
 * The first store for finished goods is filled in. If there is none, the field begins without a
 * value, and the forms send an empty text for it.
 */
function storeField() {
  const stores = goodsStores()
  return field.select('入库仓库', stores, { value: stores[0]?.id, none: false })
}

/** A refusal may mean that the stock has changed since the form was opened: the form stays, with fresh figures. */
async function freshOnRefusal(booked: Promise<boolean>) {
  // `booked` comes out false when the booking was refused. After a success nothing is loaded here,
  // as the message about the booking follows by its own way.
  if (!(await booked)) await here(loadLists(WSTOCK))
}

/**
 * Lets the user choose a finished good and a quantity, and works out the parts on each change from
 * the stock loaded here. The assembly is booked by the server; the needs shown are a preview and
 * aren't sent along.
 */
export async function vAsmLine() {
  const [goods, newest] = await ready(
    [WSTOCK, WEIGHTS, WAREHOUSES, ASSEMBLY_ROUTINGS],
    apiGet('/asm/goods'),
    newestIn('assemblies'),
  )
  const head = { back: toLineWork(), title: '🔧 成品组装线', sub: '用半成品组装成品 · 多料配比 · 自动扣减' }
  // Leaves before the form is made, as without finished goods there is nothing to choose in its
  // first field.
  if (!goods.length) return drawPage(head, noRegister())
  const entry = form({
    fg: firstOf('组装哪个成品', goodsChoices(goods)),
    qty: quantityField('组装数量', '请填写组装数量', { hint: '0' }),
    wh: storeField(),
  })
  drawPage(
    head,
    entry.panel(
      '确认组装并入库',
      ({ fg, qty, wh = '' }) =>
        freshOnRefusal(saveLineAssembly({ fg, qty, wh, seen: seenOf(newest, 'newest') })),
      {
        // A negative quantity is previewed as 0, which leads to the request to fill one in rather
        // than to negative needs.
        live: ({ fg, qty = 0 }) =>
          needsOf(
            goods.find(({ sku }) => sku === fg),
            Math.max(qty, 0),
          ),
      },
    ),
    button('⚙️ 配置组装工艺（工序·用料）', to('vAsmSetup')),
    notes(
      '半成品从线边仓（WH-05）领，辅料/耗材从原料仓（WH-01）领',
      '按组装工艺自动汇总各半成品与辅料用量',
      '组装完成：线边仓半成品 − ，成品仓成品 +',
      '库存不足会阻止组装',
    ),
  )
}

/**
 * Joins the parts of the good, the usable stock and the weights into one list of needs, then shows
 * it in two tables, split by isSemi, so no part is lost or shown twice. A good without a routing
 * still gets its needs, but no routing panels.
 */
function needsOf(good: FinishedGood | undefined, qty: number) {
  if (!good) return false
  const { sku: fg } = good
  const routing = routingOf(ASSEMBLY_ROUTINGS, fg)
  const needs = assemblyNeeds(partsOf(good, routing), usableStock(), WEIGHTS, qty)
  // The empty list has to come first: `every` is true for no parts at all, so a good without parts
  // would be told to be ready. A quantity of 0 comes next, since needs of nothing say nothing
  // about the stock.
  const verdict = () => {
    if (!needs.length) return callout('该成品的组装工艺没有配置用料', 'red')
    if (!qty) return callout('填写组装数量后自动计算用料', 'gray')
    if (needs.every(({ ok }) => ok))
      return callout(html`✓ 用料齐备，可组装 ${fmt(qty)} ${good.name}`, 'green')
    return callout('⚠ 用料不足，无法组装', 'red')
  }
  return html`<b>组装领料（按 ${fmt(qty)} ${good.unit} · 半成品←线边仓 / 辅料←原料仓）</b>
    ${needsTable('① 半成品 ← 线边仓（WH-05）领', needs.filter(isSemi))}
    ${needsTable(
      '② 辅料/耗材 ← 原料仓（WH-01）领',
      needs.filter((each) => !isSemi(each)),
    )}
    ${routing && routingPanels(routing, good)} ${verdict()}`
}

/**
 * Draws one of the two groups, or nothing when the good has no parts of that kind.
 */
function needsTable(title: string, needs: PartNeed[]) {
  if (!needs.length) return false
  // From the broadest reason to the narrowest. Without stock in the wanted store nothing else
  // matters, and with a stock unit that doesn't fit, a missing quantity would mean little, so
  // `short` is shown last.
  const lacks = ({ okWh, unfit, short }: PartNeed) =>
    !okWh ? '该仓无货' : unfit ? `库存按「${unfit}」计量` : `缺 ${fmt(short)}`
  // Called only for needs that are ok, and it relies on those having a stock row. If that row lies
  // in another store than the wanted one, the store is named.
  const enough = ({ row, wantWh }: PartNeed) => (row!.wh === wantWh ? '够' : `够（${whOf(row!.wh).name}）`)
  const status = (need: PartNeed) => (need.ok ? toned(enough(need), 'green') : toned(lacks(need), 'red'))
  return [
    html`<b>${title}</b>`,
    table(needs, [
      ['类型', ({ kind }) => kindTag(kind), 'state'],
      ['物料', nameCell, 'name'],
      ['单件', ({ per, unit }) => `${per}${unit}`, 'n'],
      ['需求', ({ need }) => need, 'n'],
      ['库存', ({ stock }) => stock, 'n'],
      ['状态', status, 'state'],
    ]),
  ]
}

/**
 * Everything here is per hour until perPiece divides it by the hourly output. Labour is the crew
 * of the routing times LABOUR_RATE.
 */
function routingPanels(routing: AssemblyRouting, good: FinishedGood) {
  const { code, steps, speed } = routing
  const { kwh, costH, kw, flow, labor } = hourlyFigures(routing)
  // At a cost of 30 an hour and 1200 pieces an hour a piece costs 0.025, hence four decimals.
  // Without a speed a dash is shown, which also avoids dividing by 0.
  const perPiece = (perHour: number) => (speed ? money(perHour / speed, 4) : '—')
  // Step 2 named 贴合, with 3 people and 5 kWh, reads 2.贴合（3人） ⚡5kWh. Labour and energy are each
  // left out where the step has none.
  const chain = steps.map(
    ({ seq, name, labor, energy }) =>
      `${seq}.${name}${labor ? `（${labor.n}人）` : ''}${energy ? ` ⚡${energy.rate}${energy.unit}` : ''}`,
  )
  const costs = headed(
    '能耗与人工（每小时）',
    `· 能耗成本 ${money(costH)}/小时${kwh ? `（其中电 ${fmt(kwh)} kWh）` : ''}`,
    `· 装机功率 ${fixed(kw, 1)} kW ｜ 风量 ${fmt(flow)} m³/h`,
    `· 定员 ${labor} 人 ｜ 人工 ${money(labor * LABOUR_RATE, 0)}/小时`,
    `· 单件能耗 ${perPiece(costH)} ｜ 单件人工 ${perPiece(labor * LABOUR_RATE)}（按产能 ${fmt(speed)}/小时）`,
  )
  return [
    callout(
      headed(`组装工艺 ${code} · ${steps.length} 道工序 · ${hourly(routing, [good])}`, chain.join(' → ')),
    ),
    callout(costs, 'amber'),
  ]
}

/**
 * Hands back what `saved` returns, so that freshOnRefusal can wait for it. The message is built
 * from the answer and thus shows what was really booked, not what the preview said.
 */
function saveLineAssembly(entry: LineAssembly) {
  // Either list may be missing from the answer. An empty or missing one gives no lines, not even
  // its title.
  const taken = (title: string, parts: Amount[] = []) =>
    parts.length ? [title, ...parts.map((part) => `· ${part.name} −${amount(part)}`)] : []
  return saved(apiPost('/asm/line', entry), {
    next({ assembly, stock }) {
      const { no, fg, toWh, pickSemi, pickAux } = assembly
      return tellBooked(
        '组装完成，已入库',
        `单号：${no}`,
        html`<b>${fg.name}</b> +${fmt(fg.qty)} ${fg.unit} → ${whOf(toWh).name}`,
        ...taken('线边仓领半成品：', pickSemi),
        ...taken('原料仓领辅料：', pickAux),
        `成品仓现有 ${fmt(stock)} ${fg.unit}`,
      )
    },
  })
}

/**
 * The simple way: one semi-finished good into one finished good, with both quantities typed by the
 * user and no routing involved.
 */
export async function vAsmNew() {
  const [newest] = await ready([WSTOCK, WAREHOUSES], newestIn('assemblies'))
  // This reading only picks the first value and the hints. The field itself gets the function
  // semiChoices, so its choices can follow the stock when that is loaded again after a refusal.
  const semis = semiChoices()
  const goods = stockChoices(WSTOCK.filter(isFinishedGood))
  const entry = form({
    semi: field.select('半成品', semiChoices, {
      value: semis[0]?.[0],
      none: !semis.length && '线边仓暂无半成品',
      note: semis.length ? undefined : button('📝 录入半成品产出', to('vSemiIn'), 'small main'),
    }),
    used: quantityField('消耗数量', '请填写半成品消耗数量', { hint: '0' }),
    fg: field.select('成品', goods, { value: goods[0]?.[0], none: !goods.length && '库存中还没有成品' }),
    made: quantityField('产出数量', '请填写成品产出数量', {}),
    wh: storeField(),
  })
  // The finished good is chosen by the key of its stock row, while the server is sent its sku, so
  // it is translated here. A key that no longer finds a row is sent as an empty text.
  const submit = () =>
    entry.submit(({ semi = '', used, fg, made, wh = '' }) =>
      freshOnRefusal(
        saveAssembly({
          semi,
          used,
          fg: stockByKey(fg)?.sku ?? '',
          made,
          wh,
          seen: seenOf(newest, 'newest'),
        }),
      ),
    )
  // Drawn through a function so that the hint is worked out anew from the draft each time.
  drawPage(() => [
    { back: toLineWork(), title: '🔧 成品组装入库', sub: '消耗半成品 · 产出成品 · 转入成品仓' },
    section('① 消耗半成品', entry.fields('semi', 'used')),
    section('② 产出成品', entry.fields('fg', 'made', 'wh')),
    hint(entry.draft),
    notes('组装完成自动扣线边仓半成品、增加目标成品仓库存', '生成组装单，可在成品仓台账查到入库记录'),
    button('确认组装并入库', submit, 'main'),
  ])
}

/**
 * Foretells the result from the loaded stock. It only informs: the button below stays usable even
 * when the stock would fall below zero.
 */
function hint({ semi, used, made }: { semi?: string; used?: number; made?: number }) {
  // Tests for undefined, so a typed 0 already counts as filled in, and one of the two quantities
  // is enough.
  if (used === undefined && made === undefined) return callout('填写数量后显示组装结果')
  const row = semiOfLine(WSTOCK).find(({ sku }) => sku === semi)
  if (!row) return callout('线边仓无该半成品', 'red')
  // Rounded because decimal fractions aren't exact: 0.3 − 0.1 gives 0.19999999999999998, which
  // becomes 0.2. A tiny negative remainder would otherwise set off the warning below.
  const left = round(row.qty - (used ?? 0), 6)
  // With 10 in stock and 12 used up, −2 is left: the warning is added and the box turns red. Using
  // exactly 10 leaves 0 and stays blue.
  const lines = stacked(
    `${row.name} 现有 ${amount(row)}${used ? ` ｜ 消耗后剩余 ${fmt(left)} ${row.unit}` : ''}`,
    !!made && `产出成品 ${fmt(made)} → 入库成品仓`,
    left < 0 && '⚠ 消耗数量超过半成品库存',
  )
  return callout(lines, left < 0 ? 'red' : 'blue')
}

/**
 * As with the line assembly, the message takes its quantities from the answer, and the result goes
 * back to freshOnRefusal.
 */
function saveAssembly(entry: SimpleAssembly) {
  return saved(apiPost('/asm/simple', entry), {
    next: ({ no, semi, fg, toWh }) =>
      tellBooked(
        '组装完成并入库',
        `单号：${no}`,
        `${semi.name} −${amount(semi)}`,
        `${fg.name} +${fmt(fg.qty)} → ${whOf(toWh).name}`,
      ),
  })
}
