/** What a line costs to run: electricity and labour of a shift, and the material of every step. */
import { groupBy } from '../../../../api/groups'
import { percent, round, sum, yuan } from '../../../../api/money'
import { usageCosts } from '../../../../api/production/materials/usage/demand'
import {
  DAY_HOURS,
  equipmentOf,
  paceOf,
  SHIFT_HOURS,
  shiftTotals,
  stepLabel,
} from '../../../../api/production/materials/running/rules'
import type { Line } from '../../../../api/production/structure/lines'
import { stepEnergy } from '../../../../api/production/energy'
import { actions, button, callout, card, empty } from '../../../kit/page'
import { fmt, kpi, kpis } from '../../../kit/records'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show, to } from '../../../shell/routing/routing'
import { kindTag } from '../../../warehouse/materials/records'
import { named } from '../../../warehouse/stock/goods-and-papers'
import { costsLocked } from '../../orders/fields-and-marks'
import { chosenLine, loadFedLines, shiftField, shiftHours, showNoLine, toMap, wayToInputs } from '../lines'
import { headed, money, nameCell } from '../figures-and-marks'

/**
 * Two requests in a row, because the wages need the id of the line that chosenLine settles on, and
 * the id passed in may be missing.
 */
export async function vLineTotal(lineId?: string) {
  const title = '🔌 能耗与人工汇总'
  const [lines] = await ready([], loadFedLines())
  const line = chosenLine(lines, lineId)?.line
  if (!line) return showNoLine(title)
  const [reported] = await ready([], apiGet(`/mat/line-wages?${new URLSearchParams({ line: line.id })}`))
  const hoursField = shiftField()
  // The shift hours are read on each drawing, so a change recalculates the costs. The reported
  // wages were fetched once and don't vary with the hours chosen.
  drawPage(() => [
    { back: toMap(line.id), title, sub: `${line.name} · 装机功率 · 风量 · 人工` },
    hoursField(),
    ...shiftCosts(line, shiftHours(), reported),
    actions(
      may('prices') && button('💰 原料成本', () => show('vMatCost', line.id)),
      button('⏱️ 用料重量', () => show('vMatTime', line.id)),
    ),
  ])
}

/**
 * Puts two kinds of figures side by side: the equipment of the steps, which doesn't depend on the
 * shift, and power, labour and output, which are worked out for the given hours.
 */
function shiftCosts(line: Line, hours: number, { reports, wage }: { reports: number; wage: number }) {
  const { rows, kw, fan, head } = equipmentOf(line)
  const { kwh, personHours, powerCost, laborCost, speed, unit, output, powerUnit, laborUnit } = shiftTotals(
    line,
    hours,
  )
  // The prices are mere text for the table; the costs come finished from shiftTotals. A change of
  // rate there has to be carried over to these labels.
  const costs = [
    { item: '⚡ 电耗', qty: `${fmt(kwh)} 度`, price: '¥0.82', cost: powerCost },
    { item: '👷 人工', qty: `${fmt(personHours)} 人时`, price: '¥32/时', cost: laborCost },
  ]
  // Compares all wages reported so far with the labour cost of a single shift. Wages of 1,500
  // against 1,280 read 超 with 220; wages of 1,000 read 低 with 280.
  const wages = headed(
    '报工实际工资',
    `· 已报工 ${fmt(reports)} 笔，累计工资 ${money(wage)}`,
    `· 与定额人工成本 ${money(laborCost)} 对比：${wage > laborCost ? '超' : '低'} ${money(Math.abs(wage - laborCost), 0)}`,
  )
  const perPiece = headed(
    '单件成本',
    `· 本班产出 ${fmt(output)} ${unit}（瓶颈 ${fmt(speed)}/小时）`,
    `· 电耗单件 ${money(powerUnit, 4)} ｜ 人工单件 ${money(laborUnit, 4)}`,
    `· 合计单件 ${money(powerUnit + laborUnit, 4)}`,
  )
  // Zeros in the equipment table are left blank, so that steps without a motor, fan or crew stand
  // out less. The wage comparison appears only once work has been reported; the double negation
  // keeps a count of 0 from being handed on as content.
  return [
    kpis(
      kpi('装机功率', fmt(kw), 'kW', `${rows.length} 道工序合计`),
      kpi('本班电耗', fmt(kwh), '度', '负载率 85%'),
      kpi('本班人工', fmt(personHours), '人时', `定员 ${head} 人`),
      kpi('风机总风量', fmt(fan), 'm³/h', '通风/烘干'),
    ),
    card(
      '按工序设备参数',
      table(
        rows,
        [
          ['工序', stepLabel],
          ['电机功率', ({ kwUnit }) => (kwUnit ? `${kwUnit} kW` : ''), 'n'],
          ['台数', ({ n }) => n || '', 'n'],
          ['合计kW', (row) => row.kw || '', 'n'],
          ['风量m³/h', (row) => row.fan || '', 'n'],
          ['定员', ({ labor }) => (labor ? `${labor} 人` : ''), 'n'],
        ],
        {
          total: ['合计', '', '', kw, fan, `${head} 人`],
          none: empty('该产线还没有工序', wayToInputs(line)),
        },
      ),
    ),
    card(
      `本班（${hours} 小时）成本`,
      table(
        costs,
        [
          ['项目', ({ item }) => item],
          ['数量', ({ qty }) => qty, 'n'],
          ['单价', ({ price }) => price, 'n'],
          ['金额', ({ cost }) => money(cost), 'n'],
        ],
        { total: ['合计', '', '', money(powerCost + laborCost)] },
      ),
    ),
    !!reports && callout(wages, 'amber'),
    callout(perPiece, 'green'),
  ]
}

type UsageCost = ReturnType<typeof usageCosts>[number]
/**
 * Taken from the function's own result, so the energy table follows when a field is added or
 * renamed there.
 */
type EnergyCost = ReturnType<typeof energyCosts>[number]

/**
 * Steps without energy drop out, but the label is still made from the step's place in the whole
 * line. If only the first and third step use energy, they are labelled as first and third;
 * filtering beforehand would number them anew.
 */
function energyCosts({ steps }: Line) {
  return steps.flatMap((step, at) => {
    const energy = stepEnergy(step)
    return energy ? { ...energy, label: stepLabel(step, at) } : []
  })
}

/**
 * Works out what a line uses up for each hour and for each 10,000 pieces. Everything is derived
 * here from the loaded line, with no further request.
 */
export async function vMatCost(lineId?: string) {
  const title = '💰 原料消耗核算'
  const [lines] = await ready([], loadFedLines())
  const fed = chosenLine(lines, lineId)
  if (!fed) return showNoLine(title)
  const { id, name } = fed.line
  // Checked before any cost is worked out. The line is already known at this point, so the locked
  // page can still show its name and the way back.
  if (!may('prices')) {
    const head = { back: toMap(id), title: '原料消耗核算', sub: name }
    return drawPage(head, costsLocked('物料单价、小时成本、万件成本属于敏感数据。'))
  }

  const [uses, energies] = [usageCosts(fed), energyCosts(fed.line)]
  // Hourly costs of material and energy share one basis and may be added. The cost for 10,000
  // pieces below has another basis and holds material only, so it must not be mixed with them.
  const [materialH, energyH] = [sum(uses, ({ costH }) => costH), sum(energies, ({ costH }) => costH)]
  const per10k = sum(uses, ({ cost10k }) => cost10k)
  const { speed, unit } = paceOf(fed.line)
  // Each type of energy is named once. If no step uses energy, this text is empty, and both energy
  // parts of the conclusion fall away with it.
  const kinds = [...new Set(energies.map(({ type }) => type))].join('、')
  // The last item scales one hour to a working day: with 16 hours, 5,000 pieces an hour become
  // 80,000 a day, and 300 of material an hour becomes 4,800.
  const conclusion = headed(
    '核算结论',
    `· 每小时原料成本 ${money(materialH, 0)}`,
    kinds && `· 每小时能耗成本 ${money(energyH, 0)}（${kinds}）`,
    `· 每小时总成本 ${money(materialH + energyH, 0)}`,
    `· 每万件原料成本 ${money(per10k, 0)}`,
    `· 若按 16 小时两班满产：日产 ${fmt(speed * DAY_HOURS)} ${unit}，原料成本约 ${money(materialH * DAY_HOURS, 0)}` +
      (kinds && `，能耗成本约 ${money(energyH * DAY_HOURS, 0)}`),
  )
  // The main figures and the usage table appear even for a line without materials, where the table
  // offers the way to the inputs. The summary by kind and the conclusion need at least one
  // material.
  drawPage(
    { back: toMap(id), title, sub: `${name} · 单耗 · 消耗速度 · 成本` },
    callout('单耗 = 每万件用量 ｜ 每小时 = 速度 ÷ 基准 × 单耗\n每班 8 小时 · 每日按 16 小时（两班）核算'),
    kpis(
      kpi('整线小时成本', money(materialH + energyH, 0), '', '原料+能耗'),
      kpi('万件原料成本', money(per10k, 0), '', '含全部工序'),
      kpi('核算物料', uses.length, '种', '原料+辅料+半成品'),
      kpi('瓶颈速度', fmt(speed), `${unit}/时`, '决定产出节奏'),
    ),
    card('消耗速度与成本明细', usageTable(uses, fed.line)),
    energies.length > 0 && card('能耗成本', energyTable(energies, energyH)),
    uses.length > 0 && card('按类型汇总（万件成本）', kindTable(uses, per10k)),
    uses.length > 0 && callout(conclusion, 'green'),
    actions(
      button('📊 库存可撑时长', () => show('vMatRate', id)),
      button('⚠️ 缺料预警', to('vMatAlert')),
    ),
  )
}

/**
 * A material without a price leaves both money columns blank, so that it doesn't look as if it
 * cost nothing.
 */
function usageTable(uses: UsageCost[], line: Line) {
  return table(
    uses,
    [
      ['工序', ({ label }) => label],
      ['类型', ({ kind }) => kindTag(kind), 'state'],
      ['物料', nameCell, 'name'],
      ['单耗/万件', ({ per10k, unit }) => `${fmt(per10k)} ${unit}`, 'n'],
      ['每小时', ({ perH, unit }) => `${fmt(perH)} ${unit}`, 'n'],
      ['每班8h', ({ perShift }) => perShift, 'n'],
      ['每日16h', ({ perDay }) => perDay, 'n'],
      ['单价', ({ price }) => (price ? yuan(price) : ''), 'n'],
      ['小时成本', ({ price, costH }) => (price ? money(costH) : ''), 'sum'],
    ],
    { none: empty('该产线工序未匹配工艺路线用料', wayToInputs(line)) },
  )
}

function energyTable(energies: EnergyCost[], total: number) {
  // The rate is per hour, so after multiplying by the shift the hourly part has to leave the unit
  // as well: 12.5 度/小时 over 8 hours becomes 100 度, with the cost scaled in the same way.
  const shift = ({ rate, unit, costH }: EnergyCost) =>
    named(`${fmt(round(rate * SHIFT_HOURS, 1))} ${unit.replace('/小时', '')}`, money(costH * SHIFT_HOURS))
  // The total is the hourly sum handed in by vMatCost; the shift column has no total, since its
  // quantities may be in different units.
  return table(
    energies,
    [
      ['工序', ({ label }) => label],
      ['能耗类型', ({ type }) => `⚡${type}`],
      ['每小时耗量', ({ rate, unit }) => `${fmt(rate)} ${unit}`, 'n'],
      ['单价', ({ price }) => yuan(price), 'n'],
      ['小时成本', ({ costH }) => money(costH), 'sum'],
      ['每班8h', shift, 'n'],
    ],
    { total: ['能耗合计', '', '', '', money(total), ''] },
  )
}

/**
 * Adds up the cost for 10,000 pieces by kind of material. With 300 and 150 for one kind and 150
 * for another, the rows show 450 and 150, or 75% and 25% of 600.
 */
function kindTable(uses: UsageCost[], total: number) {
  const kinds = [...groupBy(uses, ({ kind }) => kind)].map(([kind, own]) => {
    return { kind, cost: sum(own, ({ cost10k }) => cost10k) }
  })
  // The share in the total row goes through percent too, so that a total of 0 is treated there
  // just as it is in the rows.
  return table(
    kinds,
    [
      ['类型', ({ kind }) => kindTag(kind)],
      ['万件成本', ({ cost }) => money(cost, 0), 'n'],
      ['占比', ({ cost }) => `${percent(cost, total)}%`, 'n'],
    ],
    { total: ['合计', money(total, 0), `${percent(total, total)}%`] },
  )
}
