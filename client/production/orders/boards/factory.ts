/** The factory's board, as a page and for a screen on the wall. */
import { isDue, isStopped, planStatus } from '../../../../api/equipment/devices/rules'
import { sum } from '../../../../api/money'
import type { Counts } from '../../../../api/production/orders/overviews'
import { firstWord, progressOf } from '../../../../api/production/orders/rules'
import type { WorkOrder } from '../../../../api/production/orders/work-orders'
import { LINE_STATES, WORK_ORDER_STATES } from '../../../../api/production/states'
import type { Line } from '../../../../api/production/structure/lines'
import { isLow } from '../../../../api/warehouse/rules'
import type { StockLevel } from '../../../../api/warehouse/stock'
import { amountsText } from '../../../kit/amounts'
import { html, button, ways, callout, card, type View, dotted, spread, stack } from '../../../kit/page'
import { nowHM, todayHM } from '../../../kit/dates'
import { fmt, kpi, kpis, progress, tag, toned, row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { made } from '../../../shell/words/industry-words'
import { loadLists, windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, together } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawScreen, drawPage, leaving, newest, to } from '../../../shell/routing/routing'
import { BRAND } from '../../../shell/session/user'
import { simulated } from '../../../shell/session/simulated'
import { isDemoCompany } from '../../../shell/storage/lists'
import { putOffIdleEnd } from '../../../shell/ways-in/lockout'
import { deviceOf, DEVICES, MAINTENANCE_PLANS } from '../../../equipment/devices/records'
import { noLines } from '../../structure/layout'
import { LINES } from '../../structure/records'
import { ofEachState } from '../fields-and-marks'
import { loadOpenWorkOrders } from '../records'
import '../orders.css'
import './wall.css'

/**
 * Kept outside vBoard, so how far back the reader has gone survives a redraw. Its `newest` goes
 * into the request and its `more` draws the button for earlier work orders.
 */
const boardReach = reach()
/** Nobody scrolls a screen on the wall, so it shows no more work orders and exceptions than fit. */
const ON_TV = 12
/**
 * Milliseconds between two refreshes of the wall screen, here ten seconds.
 */
const TICK = 10_000

/**
 * Both boards wait for these lists before drawing, because plant, todaysOutput and the line tables
 * read them directly.
 */
const LISTS = [LINES, DEVICES, MAINTENANCE_PLANS]
const loadCounts = () => apiGet('/prod/wo/counts')
const loadScarce = () => apiGet('/stock/scarce')
/**
 * A function, so that every tick sends new requests. The order matters: vBoardTV takes the replies
 * apart by position, as newest work orders, counts, scarce stock and open work orders.
 */
const tvRequests = () =>
  [apiGet(`/prod/wos?newest=${ON_TV}`), loadCounts(), loadScarce(), loadOpenWorkOrders(ON_TV)] as const

/**
 * Draws the board once from a single round of requests. The state tiles use the server's counts
 * and not the listed work orders, since that list is just a window on the newest ones and would
 * give too low a number.
 */
export async function vBoard() {
  const [{ rows: workOrders, more }, counts, scarce] = await ready(
    LISTS,
    windowOf('workOrders', { newest: boardReach.newest }),
    loadCounts(),
    loadScarce(),
  )
  // Must come after `ready`, since plant reads the lists that were loaded there.
  const { faulty, due, low, running } = plant(scarce)
  const output = todaysOutput(counts)
  const exceptions = [
    [`设备故障 ${faulty.length} 台`, faulty, 'red'],
    [`保养逾期/临期 ${due.length} 项`, due, 'amber'],
    [`物料低于安全线 ${low.length} 项`, low, 'amber'],
  ] as const
  // Kinds of exception with nothing found are dropped here. If none is left, the whole card is
  // omitted further down.
  const panels = exceptions
    .filter(([, found]) => found.length)
    .map(([title, found, colour]) =>
      callout(html`<b>${title}</b><br />${found.map(({ name }) => name).join('、')}`, colour),
    )
  drawPage(
    { title: '📺 全厂生产看板', sub: `实时汇总 · ${todayHM()}` },
    kpis(
      kpi('今日产量', output.value, output.unit, dotted(output.others, output.note)),
      ...ofEachState({
        生产中: kpi('在产工单', fmt(counts.running), '', '生产中'),
        待开工: kpi('待开工', fmt(counts.待开工), '', '已派工'),
        已完工: kpi('已完工', fmt(counts.已完工), '', '待入库/已入库'),
      }),
    ),
    kpis(
      kpi('运行产线', `${running}/${LINES.length}`, '', '产线状态', running < LINES.length ? 'wn' : ''),
      kpi('设备故障', faulty.length, '', '故障+维修中', faulty.length ? 'dn' : ''),
      kpi('未结订单', fmt(counts.openOrders), '', '在制/待交付'),
      kpi('低库存', fmt(low.length), '', '低于安全线', low.length ? 'wn' : ''),
    ),
    panels.length > 0 && card('异常提醒', stack(...panels)),
    card(
      '产线实时状态',
      table(
        LINES,
        [
          ['产线', ({ name }) => name],
          ['状态', lineTag],
          [
            '利用率',
            ({ util }) => toned(simulated(`${util}%`), util >= 80 ? 'green' : util >= 50 ? 'blue' : 'gray'),
            'n',
          ],
          ['今日产出', outputOf, 'n'],
          ['当前工单', ({ wo }) => wo],
        ],
        { none: noLines() },
      ),
    ),
    card('工单进度', rows(workOrders, progressBar, '暂无工单')),
    boardReach.more('查看更早的工单', more),
    ways(
      button('生产工单', to('vWorkOrders')),
      button('产线管理', to('vLines')),
      button('📺 大屏模式', to('vBoardTV')),
      button('⚡ 能耗管理', to('vEnergy')),
    ),
  )
}

function progressBar(workOrder: WorkOrder) {
  const percent = progressOf(workOrder)
  return row({
    title: shortName(workOrder),
    text: progress(percent, 100, barColour(workOrder)),
    end: `${percent}%`,
  })
}

/**
 * Loads everything once, then asks again every ten seconds. The timer and the drawing share
 * `shown`, `heardAt` and `isCutOff`: tick writes them and the function given to drawScreen reads
 * them.
 */
export async function vBoardTV() {
  // A wall screen is left alone for days, so a reload has to find its way back here.
  history.replaceState(history.state, '', '?fn=vBoardTV')
  // Removes the query when the screen is left. Otherwise a reload on another page would end up on
  // the wall screen.
  leaving(() => history.replaceState(history.state, '', location.pathname))
  let shown = await ready(LISTS, ...tvRequests())
  let heardAt = nowHM()
  let isCutOff = false

  async function tick() {
    const reply = await newest('tv', together(loadLists(...LISTS), ...tvRequests()))
    // A failed refresh sets just this flag. `shown` and `heardAt` keep their last good values, so
    // the wall goes on showing the older figures, with a red tag telling the time they date from.
    isCutOff = !reply.ok
    if (reply.ok) {
      // The first entry belongs to loadLists and is skipped, because the drawing reads those lists
      // from LINES, DEVICES and MAINTENANCE_PLANS. The rest has the same order as tvRequests.
      const [, ...now] = reply.data
      shown = now
      heardAt = nowHM()
    }
  }
  const timer = setInterval(tick, TICK)
  // Without this the requests would go on every ten seconds after the screen is left.
  leaving(() => clearInterval(timer))
  // putOffIdleEnd is called right away. What it returns is run when the screen is left.
  leaving(putOffIdleEnd())
  // The bars are hidden by a rule that looks for this board, so they are back as soon as anything else is drawn.
  drawScreen(() => {
    // Read inside the function and not before it, so that a later drawing gets what the last
    // successful tick stored.
    const [latest, counts, scarce, open] = shown
    // Once there are more than fit, those in production come first, and finished ones are left out.
    const workOrders = counts.total > ON_TV ? open : latest
    const { faulty, due, low, running } = plant(scarce)
    const output = todaysOutput(counts)
    // Faults come first, then maintenance, then stock, because the panel cuts the list from the
    // end. With 15 exceptions it shows the first 12 and a closing line giving the total of 15;
    // with 12 or fewer there is no closing line.
    const exceptions = [
      ...faulty.map(({ name, st }) => `⚠ ${name} ${st}`),
      ...due.map(({ name, st }) => `🗓 ${name} 保养${st}`),
      ...low.map(({ name }) => `📦 ${name} 低于安全线`),
    ]
    return html`<main class="page wo-tv always-dark">
      <header>
        <h1>${BRAND} · 生产看板 <small>${BRAND}</small></h1>
        ${isCutOff && tag(`连接中断，数据截至 ${heardAt}`, 'red')}
        <time class="num">${nowHM()}</time>
        ${button('退出大屏', to('vBoard'), 'small')}
      </header>
      ${kpis(
        kpi(`今日产量（${output.unit}）`, output.value, '', output.others),
        kpi('在产工单', fmt(counts.running)),
        kpi('运行产线', `${running}/${LINES.length}`),
        kpi('设备故障', faulty.length, '', '', faulty.length ? 'dn' : ''),
      )}
      <div class="wo-panels">
        ${panel('产线状态', LINES.map(tvLine), '暂无产线')}
        ${panel('工单进度', workOrders.map(tvProgress), '暂无工单')}
        ${panel('异常提醒', [...exceptions.slice(0, ON_TV), ...(exceptions.length > ON_TV ? [`… 共 ${exceptions.length} 项`] : [])], '✅ 全部正常')}
      </div>
    </main>`
  })
}

/**
 * An empty list still gets one line, holding the text in `none`, so a panel is not left blank.
 */
function panel(title: string, lines: View[], none: string) {
  return card(
    title,
    (lines.length ? lines : [none]).map((line) => html`<div class="wo-tv-line">${line}</div>`),
  )
}

const tvLine = (line: Line) =>
  spread(html`<b>${line.name}</b>`, lineTag(line), simulated(`${line.util}%`), outputOf(line))

function tvProgress(workOrder: WorkOrder) {
  const percent = progressOf(workOrder)
  return [
    spread(html`<b>${shortName(workOrder)}</b>`, `${percent}%`),
    progress(percent, 100, barColour(workOrder)),
  ]
}

/** Only the demonstration's lines have an output of their own. A real company's is what was reported. */
function todaysOutput({ output }: Counts) {
  // The demonstration adds up the output of its lines and keeps one decimal, in ten thousands of
  // prints.
  if (isDemoCompany())
    return { value: sum(LINES, ({ out }) => out).toFixed(1), unit: '万印', others: '', note: '产线合计' }
  // Output in different units can't be added up, so the first entry becomes the main figure and
  // the others are listed beside it as text. This needs `made` to return at least one entry, even
  // on a day without output.
  const [first, ...rest] = made(output)
  const others = rest.length ? `另有 ${amountsText(rest)}` : ''
  return { value: fmt(first!.qty), unit: first!.unit, others, note: '末道工序完成数' }
}

/** How the plant stands. */
function plant(scarce: StockLevel[]) {
  // Combines the loaded lists with the scarce stock passed in. Due plans are reduced to a device
  // name and a status, so that both boards can read `name` from the three kinds of exception
  // alike. Running lines are counted by the `runs` flag of their state, so a new state has to set
  // it correctly to be counted.
  return {
    faulty: DEVICES.filter(isStopped),
    due: MAINTENANCE_PLANS.filter(isDue).map((plan) => ({
      name: deviceOf(plan.dev).name,
      st: planStatus(plan),
    })),
    low: scarce.filter(isLow),
    running: LINES.filter(({ st }) => LINE_STATES[st].runs).length,
  }
}

const outputOf = ({ out }: Line) => simulated(`${out} 万`)
const lineTag = ({ st }: Line) => tag(st, LINE_STATES[st].tone)
const shortName = ({ no, prod }: WorkOrder) => `${no} ${firstWord(prod)}`
/**
 * Gray until the work order's state counts as begun, then the colour of that state.
 */
const barColour = ({ st }: WorkOrder) => (WORK_ORDER_STATES[st].begun ? WORK_ORDER_STATES[st].tone : 'gray')
