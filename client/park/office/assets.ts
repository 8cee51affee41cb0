/** The tabs 台账 and 看板 of the smart-office screen. */
import { percent, yuan } from '../../../api/money'
import type { Asset, Board, Ledger } from '../../../api/park/office'
import {
  html,
  link,
  callout,
  card,
  panel,
  empty,
  sideBySide,
  note,
  spread,
  twoLines,
  dotted,
} from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { barRow, kpi, kpisInLine, progress, rateText, tag, row, rows, toned, kpis } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { dialog } from '../park-screens'

/**
 * Draws the ledger of office devices with their warranties, and the board that sums up connection,
 * rooms, tickets and warranties. Both views get their totals ready from the server and only format
 * them. An edit in the ledger opens a form that posts the changes for one asset, while the board
 * changes nothing and uses goTo to lead to the ledger or the tickets.
 */
const WARRANTY_COLOURS = { 保修中: 'green', 即将到期: 'amber', 已过保: 'red', 未登记: 'gray' } as const

const PROTOCOL_NAMES: Record<string, string> = {
  tuya: '涂鸦云',
  ewelink: '易微联',
  hass: 'Home Assistant',
  mqtt: 'MQTT',
  modbus_tcp: 'Modbus',
  http_gw: 'HTTP网关',
  demo: '演示',
}

export function assetsView({ stats, list }: Ledger) {
  const { total, totalValue, expiring, expired } = stats
  // Each part brings its own trailing space, so a missing one leaves no gap. With 2 expired and 3
  // expiring it reads "⚠ 2 台已过保 3 台 30 天内到期 — 建议尽快续保或更换". With neither, the text is built but not
  // shown.
  const warning = `⚠ ${expired ? `${expired} 台已过保 ` : ''}${expiring ? `${expiring} 台 30 天内到期 ` : ''}— 建议尽快续保或更换`
  const ledger = table(list, [
    ['设备', ({ name, room, location }) => twoLines(name, dotted(room, location))],
    ['购买', ({ buy_date }) => buy_date],
    ['保修', warrantyCell],
    ['价格', ({ price }) => (price > 0 ? yuan(price) : '—'), 'sum'],
    may('office.edit') && ['操作', (asset) => link('编辑', () => editAsset(asset))],
  ])
  return [
    kpisInLine(
      kpi('在册设备', total, '', '台'),
      kpi('设备总值', yuan(totalValue), '', '已登记金额'),
      kpi('临期 / 过保', `${expiring} / ${expired}`, '', '需关注'),
    ),
    !!(expiring || expired) && callout(warning, 'amber'),
    list.length
      ? card(`设备台账（${list.length}）`, ledger)
      : panel(empty('还没有设备，先去「📱 设备」添加')),
  ]
}

function warrantyCell({ warranty_status, warranty_end, days_left }: Asset) {
  // The last day still counts and reads 剩0天. A negative number or null adds nothing, as the tag
  // already tells the state.
  const left = days_left !== null && days_left >= 0 ? `（剩${days_left}天）` : ''
  const state = tag(warranty_status, WARRANTY_COLOURS[warranty_status])
  // Without an end date there is no second line to show, so the tag stands alone.
  return warranty_end ? twoLines(state, `至 ${warranty_end}${left}`) : state
}

function editAsset(asset: Asset) {
  // Months and price that are stored as 0 become undefined, so their fields open empty with a hint
  // and not with a 0 that somebody has to delete.
  const edit = form({
    buy_date: field.date('购买日期', { value: asset.buy_date }),
    warranty_months: field.number('保修月数', {
      value: asset.warranty_months || undefined,
      hint: '12',
      whole: true,
      min: 0,
    }),
    price: field.number('单价（元）', { value: asset.price || undefined, hint: '0', min: 0 }),
    vendor: field.text('供应商', { value: asset.vendor, hint: '如：办公商行' }),
    sn: field.text('序列号 / SN', { value: asset.sn, hint: '设备序列号' }),
    location: field.text('安装位置', { value: asset.location, hint: '如：3楼东侧办公室' }),
    remark: field.text('备注', { value: asset.remark, hint: '其他信息' }),
  })
  // The two numbers are sent as text like the other fields: 12 becomes '12', and one without a
  // value becomes an empty string, where String(undefined) would send the word undefined.
  const changes = () =>
    edit.edit(({ warranty_months = '', price = '', ...texts }) => ({
      ...texts,
      warranty_months: String(warranty_months),
      price: String(price),
    }))
  const save = () =>
    saved(apiPost('/home/asset/save', { id: asset.id, ...changes() }), { done: '台账已保存' })
  dialog(`📋 台账登记 · ${asset.name}`, () =>
    edit.view('保存', save, {
      laidOut: () => [
        sideBySide(edit.fields('buy_date', 'warranty_months', 'price', 'vendor')),
        edit.fields('sn', 'location', 'remark'),
        note('保修到期日按「购买日期 + 保修月数」自动计算，到期前 30 天在台账里标黄提醒。'),
      ],
    }),
  )
}

export function boardView(board: Board, goTo: (tab: 'asset' | 'ticket') => unknown) {
  const { rate, real, demo, total, tickets, assets } = board
  // A protocol without an entry in PROTOCOL_NAMES is shown under its own key. Demo devices are
  // gray to set them apart from connected ones.
  const protocols = Object.entries(board.byProto).map(([key, count]) =>
    barRow(
      PROTOCOL_NAMES[key] ?? key,
      count,
      total,
      key === 'demo' ? 'gray' : 'blue',
      `${count} 台 · ${percent(count, total)}%`,
    ),
  )
  // Rooms with the most devices come first: 2 in one and 5 in another puts the 5 in front.
  const rooms = Object.entries(board.byRoom).sort(([, a], [, b]) => b - a)
  // A count of 0 gets no colour, so only lines with something in them stand out. Rows that are
  // given no open function lead nowhere.
  const counted = (title: string, count: number, colour?: Colour, open?: () => unknown) =>
    row({ title, end: toned(String(count), count > 0 && colour), open })
  return [
    card('真实设备接入率', [
      spread(toned(rateText(rate, total), 'blue'), `已接入 ${real} 台`, `演示/未配 ${demo} 台`),
      progress(rate),
    ]),
    kpisInLine(
      kpi('在线', board.online, '', `离线 ${board.offline}`, 'ok'),
      kpi('待认领', board.claimable, '', '已发绑定码', 'wn'),
      kpi('个人设备', board.personal, '', '员工自有'),
    ),
    card(
      '按接入协议',
      protocols.length ? html`<div class="park-bars">${protocols}</div>` : empty('暂无数据'),
    ),
    card('按区域', kpis(rooms.map(([room, count]) => kpi(room, count)))),
    card(
      '工单与保修',
      rows([
        counted('待处理工单', tickets.待处理, 'red', () => goTo('ticket')),
        counted('处理中', tickets.处理中, 'amber'),
        counted('已解决', tickets.已解决, 'green'),
        counted('临期保修', assets.expiring, 'amber', () => goTo('asset')),
        counted('已过保', assets.expired, 'red', () => goTo('asset')),
        row({ title: '设备总值', end: yuan(assets.value) }),
      ]),
    ),
  ]
}
