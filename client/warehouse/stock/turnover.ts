/** How fast the stock turns over. */
import { sum } from '../../../api/money'
import { turnover } from '../../../api/warehouse/rules'
import { button, card, empty, notes } from '../../kit/page'
import { barRow, fmt, kpi, kpis, tag, tinted } from '../../kit/records'
import { table } from '../../kit/table'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, to } from '../../shell/routing/routing'
import { categoryName, WSTOCK } from './records'
import '../warehouse.css'

export async function vStockTurn() {
  // `ready` is handed WSTOCK to load, but only the reply of the request is unpacked. The stock
  // itself is read straight from WSTOCK, so this has to be awaited before `turnover` runs.
  const [moved] = await ready([WSTOCK], apiGet('/wms/docs/month'))
  const categories = turnover(WSTOCK, moved, categoryName)
  // The longest bar stands for this value. The floor keeps the scale above zero: without
  // categories `Math.max` would give -Infinity, and with nothing moved it would give 0. Turns of
  // 0.4 and 1.2 give 1.2, turns of 0 and 0 give 0.01.
  const fastest = Math.max(0.01, ...categories.map(({ turn }) => turn))
  // Figures, bars and table all read the same `categories`, and the limit of 60 days has to agree
  // in all three. A category at 45 days has a blue bar and an amber tag, one at 61 is red in both
  // and counts as slow.
  drawPage(
    {
      back: backTo('返回多仓库', 'vWarehouses'),
      title: '📈 库存周转分析',
      sub: '按类别 · 出库量 / 平均库存',
    },
    kpis(
      kpi('库存类别', categories.length, '类', `${fmt(WSTOCK.length)} 项物料`),
      kpi('本月出库', fmt(sum(categories, (each) => each.out)), '单位', '含发货与领料'),
      kpi('本月入库', fmt(sum(categories, (each) => each.in)), '单位', '采购与退料'),
      kpi('呆滞类别', categories.filter(({ days }) => days > 60).length, '类', '周转 > 60 天', 'wn'),
    ),
    card(
      '周转率（越高越好）',
      categories.length
        ? categories.map(({ cat, turn, days }) =>
            barRow(cat, turn, fastest, days > 60 ? 'red' : 'blue', `${turn} 次`),
          )
        : empty('暂无库存', button('出入库管理', to('vWInOut'), 'small main')),
    ),
    card(
      '类别明细',
      table(categories, [
        ['类别', ({ cat }) => cat],
        ['物料数', (each) => each.rows, 'n'],
        ['库存', ({ stock }) => fmt(stock), 'n'],
        ['入库', (each) => (each.in ? tinted(`+${fmt(each.in)}`, 'green') : 0), 'n'],
        ['出库', ({ out }) => (out ? tinted(`-${fmt(out)}`, 'red') : 0), 'n'],
        ['周转率', ({ turn }) => `${turn} 次`, 'n'],
        [
          '周转天数',
          ({ days }) =>
            days > 900 ? '—' : tag(`${days} 天`, days > 60 ? 'red' : days > 30 ? 'amber' : 'green'),
          'n',
        ],
      ]),
    ),
    notes('周转率 = 本月出库量 / 平均库存（(期初+入库)/2）', '周转天数 > 60 天视为呆滞，建议促销或减少采购'),
  )
}
