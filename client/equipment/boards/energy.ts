/** The plant's electricity, as the back end adds it up from shifts and meter readings. */
import type { EnergyBoard } from '../../../api/equipment/boards'
import { yuan, roundedYuan } from '../../../api/money'
import { amountsText } from '../../kit/amounts'
import { adding, callout, card, empty } from '../../kit/page'
import { barRow, fmt, kpi, kpis, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { made, worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { saved, service } from '../../shell/requests/service'
import { takeBack } from '../../shell/requests/taking-back'
import { bars, RECORDING, small } from '../actions-and-people'

/**
 * The back end does the adding up, so this screen only asks for the board and lays it out. The
 * label for the recent days takes its count from the `days` of the reply, not from the 14 in the
 * request.
 */
export function vEnergy() {
  return service({
    head: { title: '⚡ 能耗管理', sub: '用电统计 · 分项核算 · 异常预警' },
    load: () => apiGet('/energy/board?days=14'),
    content: (board) => boardContent(board),
  })
}

/**
 * The largest use, as the scale for a set of bars. The 0 keeps Math.max from giving -Infinity for
 * an empty list, and `|| 1` keeps the scale above zero where nothing was used: uses of 30 and 50
 * give 50, uses of 0 and 0 give 1.
 */
const mostOf = (uses: { kwh: number }[]) => Math.max(0, ...uses.map(({ kwh }) => kwh)) || 1
const used = ({ kwh, cost }: { kwh: number; cost: number }) => `${fmt(kwh)} kWh · ${roundedYuan(cost)}`

function boardContent({ days, price, total, by_op, trend, meters, manual }: EnergyBoard) {
  const { mom } = total
  // Output comes as one amount per unit. A second amount means that energy per unit can't be given
  // as one figure, so the tile shows a dash. Below, `one!` relies on at least one amount being
  // there, even with a quantity of 0.
  const [one, others] = made(total.output)
  // More use than before is red; less, or the same, is green. The arrow replaces the sign, so -5
  // reads "↓5%".
  const change = toned(mom > 0 ? `↑${mom}%` : mom < 0 ? `↓${-mom}%` : '持平', mom > 0 ? 'red' : 'green')
  // A part whose condition fails leaves false in this list instead of a card. The daily bars show
  // the last 10 entries but are scaled to the highest of the whole trend, so an earlier peak of
  // 200 still leaves a day of 100 at half length.
  return [
    kpis(
      kpi('本月用电', fmt(total.month_kwh), '', 'kWh'),
      kpi('本月电费', roundedYuan(total.month_cost), '', [change, ' 环比']),
      kpi(`近${days}天用电`, fmt(total.kwh), '', `kWh · ${roundedYuan(total.cost)}`),
      others
        ? kpi('单位产品能耗', '—', '', '产量有多种单位')
        : kpi('单位产品能耗', one!.qty ? total.per_pcs : '—', '', `kWh/${one!.unit}`),
    ),
    callout(`电价 ${yuan(price)}/kWh · 总运行 ${total.run_h} h · 产量 ${amountsText(made(total.output))}`),
    card(
      '分项能耗（按工序）',
      by_op.length
        ? bars(
            by_op.map((each) => barRow(each.op, each.kwh, mostOf(by_op), 'amber', used(each))),
            true,
          )
        : empty('暂无能耗数据', small('报工时会按设备功率×运行时长自动计算')),
    ),
    trend.length > 0 &&
      card(
        '日用电趋势',
        bars(trend.slice(-10).map(({ d, kwh }) => barRow(d, kwh, mostOf(trend), 'blue', `${fmt(kwh)} kWh`))),
      ),
    may(RECORDING) && adding('＋ 录入抄表数据（车间总表）', () => enterReading(meters)),
    manual.length > 0 &&
      card(
        '抄表记录',
        rows(manual, (each) =>
          row({
            title: `${each.date} · ${each.area}`,
            text: used(each),
            end: each.mayUndo && may(RECORDING) && takeBack(() => apiPost('/energy/undo', { id: each.id })),
          }),
        ),
      ),
  ]
}

/**
 * Both the text of the option and the value that the draft holds once it's chosen, so isNew has to
 * compare with this same constant.
 */
const NEW_METER = '＋ 新的表位'

function enterReading(meters: readonly string[]) {
  // Names `reading` before it is declared, which works only as long as nothing calls this until
  // form has returned. Without known meters the first test settles it, and the draft isn't read.
  const isNew = (): boolean => !meters.length || reading.draft.meter === NEW_METER
  const reading = form({
    meter: field.select('区域 / 表位', [...meters, NEW_METER], {
      value: meters[0],
      required: true,
      note: '用电量填上次抄表以来的度数',
      when: () => meters.length > 0,
    }),
    area: field.text(meters.length ? '新表位的名称' : '区域 / 表位', {
      hint: worded('如：印刷车间总表'),
      required: '请填区域',
      max: 40,
      when: isNew,
    }),
    kwh: field.number('用电量 kWh', { value: 0, min: 0 }),
    cost: field.amount('电费 元', { value: 0, min: 0, note: '填 0 则按电价计算' }),
    note: field.text('备注', { hint: '选填', max: 200 }),
  })
  // Asks isNew again at the moment of saving, so a name typed for a new meter counts only while
  // that option is still chosen. A cost of 0 is sent as it is: the form itself doesn't work out
  // the price that the field's note promises.
  reading.sheet('⚡ 抄表录入', '保存', ({ meter, area, kwh = 0, cost = 0, note }) =>
    saved(apiPost('/energy/save', { area: isNew() ? area : meter!, kwh, cost, note }), { done: '已保存' }),
  )
}
