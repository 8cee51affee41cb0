/** Whether the lines have enough: picks into the line-side store, shortages of the running jobs, and hours of cover. */
import {
  cover,
  hourlyTotals,
  materialDemand,
  pickRows,
  type PickRow,
  runsShort,
  usesOf,
} from '../../../../api/production/materials/usage/demand'
import { PLANNING } from '../../../../api/production/duties'
import { SHIFT_HOURS } from '../../../../api/production/materials/running/rules'
import type { FedLine } from '../../../../api/production/materials/running/lines'
import type { ConsumablePick } from '../../../../api/production/materials/usage/consumables'
import { bottleneckOf } from '../../../../api/production/structure/line-rules'
import { shortTime } from '../../../../api/times'
import { html, button, callout, card, panel, empty, notes } from '../../../kit/page'
import { myConfirm } from '../../../kit/dialogs'
import { fmt, kpi, kpis, toned } from '../../../kit/records'
import { table } from '../../../kit/table'
import { begunBy, may } from '../../../shell/session/user'
import { countOf, windowOf } from '../../../shell/requests/mirrors'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show, to } from '../../../shell/routing/routing'
import { kindTag } from '../../../warehouse/materials/records'
import { amount, named } from '../../../warehouse/stock/goods-and-papers'
import { chosenLine, loadFedLines, showNoLine, toMap, wayToInputs, wayToSteps } from '../lines'
import { headed, lacking, nameCell, runningOrNot, stacked, toMes } from '../figures-and-marks'
import { STEP_RUN_STATE, stepState } from '../records'

/**
 * Red under 4 hours, amber from 4 up to a full shift, green from exactly SHIFT_HOURS on. The text
 * can be replaced without touching the colour, as vMatRate does for a stock of 0.
 */
const hoursLeft = (hours: number, text = `${fmt(hours)} h`) =>
  toned(text, hours < 4 ? 'red' : hours < SHIFT_HOURS ? 'amber' : 'green')

const hourly = ({ perH, unit }: { perH: number; unit: string }) => `${fmt(perH)} ${unit}`

export async function vMatPick() {
  // The window brings ten picks for the log, so the total for the tile has to be counted
  // separately.
  const [lines, picks, count] = await ready(
    [],
    loadFedLines(),
    windowOf('consumablePicks', { newest: 10 }),
    countOf('consumablePicks'),
  )
  // A row carries the names of the lines that share its material, which the table prints under the
  // material's name.
  const rows = pickRows(lines)
  // The same test picks the rows for the tile and the advice, and in pickTable it decides which
  // buttons stand out, so the three agree.
  const short = rows.filter(runsShort)
  const advice = headed(
    '需补领（线边仓不足 8 小时用量）',
    ...short.map(
      ({ name, suggest, unit, stock, hours }) =>
        `· ${name} 建议领 ${fmt(suggest)} ${unit}（现 ${fmt(stock)}，撑 ${hours}h）`,
    ),
  )
  // Three outcomes follow the table: advice with a button for all when something is short, a green
  // callout when there are rows and none is short, and nothing when there are no rows, as the
  // empty table gives the reason itself. The shortest cover needs its own check for no rows,
  // because Math.min of nothing is Infinity.
  drawPage(
    { back: toMes(), title: '🧴 耗材领用', sub: '原料仓 → 线边仓 → 工序消耗' },
    callout(
      headed(
        '流转规则',
        html`① 油墨等耗材存放在原料仓，车间不直接取用`,
        '② 车间按需从原料仓领到线边仓（原料仓 − / 线边仓 +）',
        '③ 生产从线边仓消耗，用完再领',
      ),
    ),
    kpis(
      kpi('在用耗材', rows.length, '种', '按物料合并'),
      kpi('需补领', short.length, '种', '线边仓不足 8h', short.length ? 'wn' : ''),
      kpi('领用记录', fmt(count), '单', '累计'),
      kpi(
        '线边仓可撑',
        rows.length ? `${Math.min(...rows.map(({ hours }) => hours))} h` : '—',
        '',
        '最短物料',
      ),
    ),
    card('线边仓耗材库存', pickTable(rows, lines)),
    short.length
      ? [callout(advice, 'amber'), may('mes.edit') && button('📥 一键补领全部', pickAll, 'main')]
      : rows.length > 0 && callout('✓ 线边仓耗材均可支撑 8 小时以上', 'green'),
    !!count && card('领用记录', pickLog(picks.rows)),
    notes('领料：原料仓（WH-01）− / 线边仓（WH-05）+', '报工后按实际完成数扣减线边仓耗材'),
  )
}

/** What is used up is reckoned from what the lines make, so a line at work lacks steps with a speed, or their materials. */
function nothingUsed(lines: readonly FedLine[], text: string, idle = text) {
  // A job whose done has reached its qty no longer counts, so a line at 500 of 500 is idle here.
  // The first line found at work decides which way out is offered.
  const atWork = lines.find(({ line: { cur } }) => cur && cur.done < cur.qty)
  if (!atWork)
    return empty(idle, begunBy(PLANNING, button('生产线派工', to('vLineDispatch'), 'small main'), '派工'))
  const { line } = atWork
  // With a bottleneck there is a speed to reckon from, so the materials are what is lacking and
  // the way leads to the inputs; without one it leads to the steps.
  return empty(text, bottleneckOf(line.steps) ? wayToInputs(line) : wayToSteps(line))
}

/**
 * A button appears wherever an amount is suggested, even if the row isn't short yet; being short
 * just makes it prominent.
 */
function pickTable(rows: PickRow[], lines: readonly FedLine[]) {
  return table(
    rows,
    [
      ['类型', ({ kind }) => kindTag(kind), 'state'],
      ['耗材', ({ name, lines }) => named(name, lines.join('、')), 'name'],
      ['线边仓', ({ stock, unit }) => `${fmt(stock)} ${unit}`, 'n'],
      ['每小时', hourly, 'n'],
      ['可撑', ({ hours }) => hoursLeft(hours), 'n'],
      may('mes.edit') && [
        '操作',
        (row) => !!row.suggest && button('领料', () => pickOne(row), runsShort(row) ? 'small main' : 'small'),
      ],
    ],
    { none: nothingUsed(lines, '当前无在产工序耗材') },
  )
}

function pickLog(picks: ConsumablePick[]) {
  // A pick may hold several items. Names and amounts are joined in the same order, so the second
  // amount belongs to the second name.
  return table(picks, [
    ['单号', ({ no }) => no],
    ['耗材', ({ items }) => items.map(({ name }) => name).join('、'), 'name'],
    ['数量', ({ items }) => items.map(amount).join('、'), 'sum'],
    ['时间', ({ at }) => shortTime(at)],
  ])
}

/**
 * Sends the material and its unit but no quantity. The amount in the message is the one in the
 * reply, which need not equal the row's suggestion.
 */
async function pickOne({ mat, name, unit }: PickRow) {
  const done = ({ qty }: { qty: number }) => `已领用：${name} ${qty}${unit}（原料仓 −，线边仓 +）`
  await saved(apiPost('/mat/pick', { mat, unit }), { done })
}

const pickAll = () =>
  saved(apiPost('/mat/pick-all'), {
    // Materials the raw store couldn't cover are counted in skipped and mentioned if there are
    // any, so a partly filled request still ends with a message.
    done: ({ moved, skipped }) => `已补领 ${moved} 种${skipped ? `，${skipped} 种原料仓不足` : ''}`,
  })

type Demand = ReturnType<typeof materialDemand>

export async function vMatAlert() {
  const [lines] = await ready([], loadFedLines())
  // The merged list has one entry per material and feeds the tiles, the first table and the
  // advice; the detail keeps line and step apart and feeds the breakdown alone.
  const { merged, detail } = materialDemand(lines)
  // A gap is measured against the running jobs, the next filter against a shift, so neither
  // implies the other. At 10 an hour with 2 hours of work left, a stock of 30 covers the need of
  // 20 but lasts 3 hours: no gap, yet it runs out within the shift.
  const short = merged.filter(({ gap }) => gap)
  const soon = merged.filter(({ runOut }) => runOut < SHIFT_HOURS)
  drawPage(
    { back: toMes(), title: '⚠️ 缺料预警', sub: '按在产工单推算 · 断料时间 · 补料建议' },
    kpis(
      kpi('在产产线', lines.filter(({ line }) => line.cur).length, '条', '已派工未完工'),
      kpi('用料种类', merged.length, '种', '按物料合并'),
      kpi('缺口物料', short.length, '种', '不足本次工单', short.length ? 'wn' : ''),
      kpi('8h内断料', soon.length, '种', '需立即补', soon.length ? 'wn' : ''),
    ),
    merged.length
      ? [
          card('本次工单用料需求', demandTable(merged)),
          advise(short),
          card('按产线明细', detailTable(detail)),
        ]
      : nothingUsed(lines, '暂无用料需求', '当前无在产工单，暂无用料需求'),
    notes('需求 = 每小时耗量 × 剩余工时（剩余量 ÷ 瓶颈速度）', '可撑时长 = 现有库存 ÷ 每小时耗量'),
  )
}

function demandTable(merged: Demand['merged']) {
  // Stock in other stores is printed beside the figure and not added to it, so the reader can see
  // that a transfer might help.
  return table(merged, [
    ['类型', ({ kind }) => kindTag(kind), 'state'],
    ['物料', ({ name, wh, lines }) => named(name, `${wh} ｜ ${lines.join('、')}`), 'name'],
    ['需求', ({ need, unit }) => `${fmt(need)} ${unit}`, 'n'],
    [
      '现有',
      ({ stock, elsewhere, unit }) =>
        named(`${fmt(stock)} ${unit}`, elsewhere ? `其他仓库另有 ${fmt(elsewhere)}` : ''),
      'n',
    ],
    ['缺口', ({ gap }) => lacking(gap), 'state'],
    ['可撑', ({ runOut }) => hoursLeft(runOut), 'n'],
  ])
}

function detailTable(detail: Demand['detail']) {
  return table(detail, [
    ['产线/工序', ({ line, step }) => named(line, step)],
    ['类型', ({ kind }) => kindTag(kind), 'state'],
    ['物料', nameCell, 'name'],
    ['每小时', hourly, 'n'],
    ['本单需求', ({ need, unit }) => `${fmt(need)} ${unit}`, 'n'],
  ])
}

function advise(short: Demand['merged']) {
  if (!short.length) return callout('✓ 现有库存可覆盖本次工单全部用料', 'green')
  // The order of the two kinds fixes which list is which: raw materials can be bought,
  // semi-finished goods have to be made by an earlier step.
  const [toBuy = [], toMake = []] = ['原料', '半成品'].map((wanted) =>
    short.filter(({ kind }) => kind === wanted),
  )
  const advice = headed(
    '补料建议',
    toBuy.length > 0 && html`<b>原料（需采购）</b>`,
    ...toBuy.map(({ name, gap, unit }) => `· ${name} 补 ${fmt(gap)} ${unit}`),
    toMake.length > 0 && html`<b>半成品（需上道工序补产）</b>`,
    ...toMake.map(({ name, gap, unit }) => `· ${name} 缺 ${fmt(gap)} ${unit}（排前道工序）`),
  )
  // The purchase request is offered when a raw material is short; a shortage of semi-finished
  // goods alone gets the advice without the button.
  return [
    callout(advice, 'red'),
    toBuy.length > 0 && may('mes.edit') && button('📝 生成原料采购申请', requestPurchase, 'main'),
  ]
}

function requestPurchase() {
  return saved(apiPost('/mat/shortage'), {
    // The reply lists what was put into the draft, and the dialog shows that rather than the gaps
    // on the page. The purchase page opens from the dialog's button, so closing it leaves the user
    // here.
    next(wanted) {
      const lines = wanted.map((each) => html`· ${each.name} <b>${amount(each)}</b>`)
      const text = stacked(...lines, '可到「采购付款」创建正式采购单')
      myConfirm('已生成采购申请草稿', text, '去采购', () => show('vPurchase', '采购单'), 'onward')
    },
  })
}

export async function vMatRate(lineId?: string) {
  const title = '📊 原料小时消耗测算'
  const [lines] = await ready([STEP_RUN_STATE], loadFedLines())
  const fed = chosenLine(lines, lineId)
  if (!fed) return showNoLine(title)
  const { id } = fed.line
  // One row per use at a step, with its own hours of cover. The totals by name for the summary are
  // made from these rows by hourlyTotals.
  const rows = usesOf(fed).map((use) => ({ ...use, hours: cover(use.stock, use.perH) }))
  // Takes the same limit at which hoursLeft turns green, so the materials named here are the red
  // and amber ones in the table. Whether there are any also sets the summary's last line and its
  // colour.
  const tight = rows
    .filter(({ hours }) => hours < SHIFT_HOURS)
    .map(({ name, hours }) => `${name}（够 ${hours} 小时）`)
  const summary = headed(
    '整线小时耗料',
    ...hourlyTotals(rows).map((total) => `· ${total.name} ${hourly(total)}/小时`),
    tight.length ? `⚠ 库存偏紧：${tight.join('、')}` : '库存充足，可支撑 8 小时以上',
  )
  // The at of a use is an index into the steps of this same line, which the lookup of the step's
  // state relies on.
  drawPage(
    { back: toMap(id), title, sub: `${fed.line.name} · 按工序速度推算` },
    callout('每小时耗量 = 工序速度 ÷ 基准量 × 单耗\n可支撑时长 = 现有库存 ÷ 每小时耗量'),
    panel(
      table(
        rows,
        [
          ['工序', ({ label, at }) => named(label, runningOrNot(stepState(id, fed.line.steps[at]!)))],
          ['类型', ({ kind }) => kindTag(kind), 'state'],
          ['物料', nameCell, 'name'],
          ['每小时', hourly, 'n'],
          ['现有库存', ({ stock, unit, wh }) => named(`${fmt(stock)} ${unit}`, wh), 'n'],
          ['可支撑', ({ hours }) => hoursLeft(hours, hours ? `${fmt(hours)} 小时` : '库存为 0'), 'n'],
        ],
        {
          none: empty(
            stacked('该产线工序未匹配到工艺路线用料', '请先在工艺路线中配置同名工序的投入用料'),
            wayToInputs(fed.line),
          ),
        },
      ),
    ),
    rows.length > 0 && callout(summary, tight.length ? 'amber' : 'green'),
    button('‹ 返回模拟图', () => show('vLineMap', id)),
  )
}
