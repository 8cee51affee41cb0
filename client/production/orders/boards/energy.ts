/** A week's electricity, water and gas, with its alerts. Only the demonstration company has such a week. */
import { yuan, round } from '../../../../api/money'
import { html, button, callout, card, panel, empty, notes, stack } from '../../../kit/page'
import { barRow, fmt, kpi, kpis, tag } from '../../../kit/records'
import { table } from '../../../kit/table'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { change, costPerPrint, dayCost, ENERGY, energyAlerts, type EnergyDay, withSign } from './energy-week'
import { wholeYuan } from '../fields-and-marks'

/**
 * The four savings add up to 1,100 + 860 + 420 + 1,500 = 3,880 yuan a month. vEnergyAlert shows
 * that total as fixed text, so a change here has to be made there too.
 */
const MEASURES = [
  ['空压机群控', '空压机加装群控联机，避免多台同时空载运行，预计节电 8%-12%', '约 ¥1,100/月'],
  ['烘干设备保温', '烫金与烘干段加装保温层，减少热损失', '约 ¥860/月'],
  ['照明分区控制', '车间照明按区域加装感应开关，非作业区自动关灯', '约 ¥420/月'],
  ['错峰用电', '大功率设备避峰运行（峰段电价上浮 50%）', '约 ¥1,500/月'],
] as const

/**
 * Takes the place of the figures on both pages below and leads on to the `vEnergy` page.
 */
const noFigures = () =>
  panel(
    empty(
      '本页只有演示企业的示例数据，本企业的能耗请看能耗看板',
      button('能耗看板', to('vEnergy'), 'small main'),
    ),
  )

export function vEnergyAlert() {
  const head = {
    back: backTo('返回能耗', 'vEnergy'),
    title: '🔔 能耗告警与节能建议',
    sub: '异常识别 · 可执行节能措施',
  }
  // Returns before ENERGY is read, so a real company never sees the sample figures as its own.
  if (!isDemoCompany()) return drawPage(head, noFigures())
  // With the sample week, the six days before today average 4,311.67 kWh. Today's 4,760 is above
  // 1.05 times that (4,527.25) and deviates by 10.4%. Water stays below its limit (43 against
  // 43.45), and one line's share of 38.6 is above 35, so two alerts result.
  const { today, mean, deviation, alerts } = energyAlerts(ENERGY)
  const panels = alerts.map(({ level, title, detail, advice }) => {
    const colour = level === '高' ? 'red' : 'amber'
    return callout([html`<b>⚠ ${title}</b> `, tag(level, colour), `\n${detail}\n建议：${advice}`], colour)
  })
  // The deviation tile looks at the absolute value, so it is also marked when use falls by more
  // than 5%, although a fall raises no alert.
  return drawPage(
    head,
    kpis(
      kpi('告警条数', alerts.length, '条', '当前异常', alerts.length ? 'wn' : ''),
      kpi('今日用电', fmt(today.ele), 'kWh', `7日均 ${fmt(mean)}`),
      kpi('偏离均值', withSign(deviation), '%', '用电波动', Math.abs(deviation) > 5 ? 'wn' : ''),
      kpi('预计可省', '¥3,880', '/月', '节能措施合计'),
    ),
    card('当前告警', stack(alerts.length ? panels : callout('✅ 当前能耗正常，无异常告警', 'green'))),
    card(
      '节能建议',
      table(MEASURES, [
        ['措施', ([name]) => name],
        ['说明', ([, about]) => html`<span class="wraps">${about}</span>`],
        ['预计节省', ([, , saving]) => saving, 'sum'],
      ]),
    ),
    notes(
      '告警规则：用电超 7 日均值 5% / 用水超 10% / 单产线占比超 35%',
      '节能措施按投入产出排序，建议先做空压机群控与错峰用电',
    ),
  )
}

export function vEnergyLegacy() {
  const head = {
    back: backTo('返回看板', 'vBoard'),
    title: '⚡ 能耗管理',
    sub: '电 / 水 / 气 · 单位产值能耗',
  }
  if (!isDemoCompany()) return drawPage(head, noFigures())
  const { day, price, byLine } = ENERGY
  const today = day.at(-1)!
  // Needs at least two days in the week. The sample gives (4,760 − 4,490) / 4,490, shown as +6.0%.
  const rise = change(today.ele, day.at(-2)!.ele)
  const highest = Math.max(...day.map(({ ele }) => ele))
  // Rounds to four decimals and pads with zeros, as a print costs a fraction of a cent. Today:
  // 8,202.4 yuan / 158,000 prints = ¥0.0519. A day without output shows ¥0.0000.
  const perPrint = (each: EnergyDay) => `¥${round(costPerPrint(each), 4).toFixed(4)}`
  // The daily bars are scaled to the week's highest day, but the shares to 40 instead of 100, so
  // that 38.6% nearly fills its bar. The limit of 4,600 kWh for a red bar is repeated in the notes
  // at the bottom.
  return drawPage(
    head,
    kpis(
      kpi('今日用电', fmt(today.ele), 'kWh', `较昨日 ${withSign(rise)}%`, rise > 0 ? 'wn' : ''),
      kpi('今日用水', today.water, '吨', '生产与生活'),
      kpi('今日用气', fmt(today.gas), 'm³', '烘干与锅炉'),
      kpi('能耗成本', wholeYuan(dayCost(today)), '', '电水气合计'),
    ),
    callout(`单位产值能耗：${perPrint(today)} / 印（今日产量 ${today.out} 万印）`),
    button('🔔 能耗告警与节能建议', () => show('vEnergyAlert')),
    html`<div class="two">
      ${card(
        '近 7 日用电趋势（kWh）',
        day.map(({ d, ele }) => barRow(d, ele, highest, ele > 4600 ? 'red' : 'blue')),
      )}
      ${card(
        '用电分项（按产线）',
        byLine.map(({ line, share }) => barRow(line, share, 40, 'blue', `${share}%`)),
      )}
    </div>`,
    card(
      '明细',
      table(day, [
        ['日期', ({ d }) => d],
        ['用电 kWh', ({ ele }) => ele, 'n'],
        ['用水 吨', ({ water }) => water, 'n'],
        ['用气 m³', ({ gas }) => gas, 'n'],
        ['产量 万印', ({ out }) => out, 'n'],
        ['能耗成本', (each) => wholeYuan(dayCost(each)), 'sum'],
        ['单位能耗', perPrint, 'n'],
      ]),
    ),
    notes(
      `电价 ${yuan(price.ele)}/kWh　水价 ${yuan(price.water)}/吨　气价 ${yuan(price.gas)}/m³`,
      '用电超过 4,600 kWh 的日期标红，建议核查空压机与烘干设备',
    ),
  )
}
