/** The demonstration company's three orders of the hub with what followed them, oldest first. */
import { DEMO_PEOPLE, DEMO_STAFF, DEMO_SUPPLIERS } from '../../../api/demo'
import { sum } from '../../../api/money'
import type {
  InboundNote,
  Order,
  OrderFile,
  Payment,
  Prepayment,
  Receipt,
} from '../../../api/purchasing/hub/records'
import { dayText } from '../../../api/times'
import { RAW_STORE } from '../../../api/warehouse/rules'
import type { InvoiceUse } from '../../approval/documents/invoices'
import { monthly, padded } from '../../base/numbers'

const buyer = DEMO_PEOPLE[1]!.name
const keeper = DEMO_PEOPLE[2]!.name
const { accountant } = DEMO_STAFF
/**
 * Orders, receipts, payments and prepayments build their order numbers with this one function, so
 * that they refer to each other correctly.
 */
const PO = monthly('PO')

const [COATED, RED, BOX] = ['铜版纸 250g', '大红联纸 128g', '春联礼盒']

/**
 * Each row holds the supplier's index from 0, the state, the days from today of the order and of
 * the expected arrival, the lines and the shipments. The states are written by hand and must fit
 * demoReceipts: the first order has 400 of 700 received, the second nothing, the third all 38,000.
 */
function demoOrders(): Order[] {
  // The count runs on across the orders, and the item names must be those of the order's lines.
  // Count 1 gives the tracking number SD88120451; the supplier's own delivery has none.
  const shipment = (count: number, days: number, carrier: string, items: Record<string, number>) => ({
    no: monthly('SH')(count),
    date: dayText(days),
    carrier,
    tracking: carrier === '供应商自送' ? '—' : `SD${88_120_450 + count}`,
    eta: dayText(days + 4),
    by: buyer,
    items: Object.entries(items).map(([name, qty]) => ({ name, qty })),
  })
  // prettier-ignore
  const all = [
    [0, '部分验收', -10, 3, [['', COATED, 500, '令', 78], ['', RED, 200, '令', 56]], [
      shipment(1, -8, '顺达物流', { [COATED]: 300, [RED]: 100 }),
      shipment(2, -2, '顺达物流', { [COATED]: 200, [RED]: 100 }),
    ]],
    [1, '待验收', -5, 4, [['P-009', '红色专用油墨', 40, 'kg', 120], ['P-010', '金色油墨', 40, 'kg', 120]], [
      shipment(3, -1, '供应商自送', { 红色专用油墨: 40 }),
    ]],
    [4, '已验收', -20, -12, [['', BOX, 38_000, '个', 1.2]], []],
  ] as const
  return all.map(([supplier, st, ordered, expected, lines, shipments], at) => {
    // The contract price below is the sum over these lines. For the first order that is 500 × 78 +
    // 200 × 56 = 50,200.
    const items = lines.map(([sku, name, qty, unit, price]) => ({ sku, name, qty, unit, price }))
    const date = dayText(ordered)
    // Index 4 gives S005, which demoPayments repeats by hand. The pattern holds for one-digit
    // supplier numbers.
    return {
      no: PO(at + 1),
      supId: `S00${supplier + 1}`,
      sup: DEMO_SUPPLIERS[supplier],
      date,
      createdAt: `${date} 09:30`,
      expectDate: dayText(expected),
      by: buyer,
      st,
      items,
      shipments: [...shipments],
      contract: {
        no: `HT-${date.slice(0, 4)}-${padded(at + 1)}`,
        signDate: date,
        price: sum(items, ({ qty, price }) => qty * price),
        payTerm: '月结 30 天',
        terms: '验收合格后按合同约定付款',
      },
      pays: at === 2 ? [monthly('PAY')(1)] : [],
    }
  })
}

/**
 * A row starts with the order's number counted from 1, unlike the supplier index in demoOrders,
 * followed by the expected day, which must repeat that of the order. Then come the day of receipt,
 * the driver and the lines with accepted and rejected units.
 */
export function demoReceipts(): Receipt[] {
  // prettier-ignore
  const all = [
    [1, 3, -5, '王海峰', [[COATED, 298, 2], [RED, 100, 0]]],
    [3, -12, -11, '钱永亮', [[BOX, 37_920, 80]]],
  ] as const
  const signed = (name: string) => ({ name, img: demoSign(name) })
  return all.map(([order, expected, days, driver, lines], at) => ({
    no: monthly('GRN')(at + 1),
    po: PO(order),
    expectDate: dayText(expected),
    date: dayText(days),
    by: keeper,
    lines: lines.map(([name, ok, bad]) => ({ name, qty: ok + bad, ok, bad })),
    whId: RAW_STORE,
    wh: '原料仓',
    bin: `A-0${at + 1}`,
    photos: {
      delivery: [demoPicture('送货单', PO(order), '#2563eb')],
      receipt: [demoPicture('收货现场', PO(order), '#16a34a')],
    },
    signs: { delivery: signed(driver), receiver: signed(keeper), reviewer: signed(buyer) },
  }))
}

/**
 * Derived from the receipts, so numbers, days and places agree with them, and rejected units are
 * left out: 298 of 300 go in.
 */
export function demoNotes(): InboundNote[] {
  return demoReceipts().map(({ no: grn, po, date, by, whId, wh, bin, lines }, at) => {
    const { sup, items } = demoOrders().find(({ no }) => no === po)!
    // Takes the unit of the order's first item for every line, which holds as long as the goods of
    // a received order share one unit.
    const accepted = lines.map(({ name, ok }) => ({ sku: '', name, qty: ok, unit: items[0]!.unit }))
    return {
      no: monthly('INB')(at + 1),
      po,
      sup,
      grn,
      date,
      by,
      whId,
      wh,
      bin,
      lines: accepted,
    }
  })
}

/**
 * The amount pays for accepted goods alone: 37,920 × 1.2 = 45,504, not the contract's 45,600. The
 * receipt, the invoice and the pictures have to change with it.
 */
export function demoPayments(): Payment[] {
  return [
    {
      no: monthly('PAY')(1),
      po: PO(3),
      supId: 'S005',
      sup: DEMO_SUPPLIERS[4],
      date: dayText(-9),
      planDate: dayText(-6),
      amt: 45_504,
      st: '已付款',
      by: buyer,
      grns: [monthly('GRN')(2)],
      budgetItem: '原辅材料',
      memo: '到货验收合格，按期付款',
      invoice: {
        type: '增值税专用发票',
        code: '',
        no: '25337000000012345678',
        date: dayText(-10),
        amt: 45_504,
        img: [demoPicture('增值税发票', '¥45,504', '#b45309')],
      },
      offset: 0,
      paidDate: dayText(-6),
      paidWay: '银行转账',
      paidBy: accountant,
      serial: '0012 3456 7890',
      proof: [demoPicture('银行回单', '¥45,504', '#7c3aed')],
    },
  ]
}

export function demoPrepayments(): Prepayment[] {
  const all = [
    [20_000, 0, -9, '合同约定预付 40%'],
    [5000, 2000, -4, '备货定金'],
  ] as const
  // One index gives the supplier and the order, which fits because the first two orders belong to
  // the first two suppliers. The second prepayment has 3,000 of its 5,000 left.
  return all.map(([amt, used, days, memo], at) => ({
    no: monthly('PRE')(at + 1),
    supId: `S00${at + 1}`,
    sup: DEMO_SUPPLIERS[at]!,
    po: PO(at + 1),
    date: dayText(days),
    amt,
    used,
    way: '银行转账',
    by: accountant,
    memo,
    serial: '',
    proof: [demoPicture('银行回单', `预付 ¥${amt}`, '#7c3aed')],
  }))
}

/** The last one is stored first, so that the hub lists them by their numbers. */
export function demoFiles(): OrderFile[] {
  // Receipts and payments are joined to their order by its number. They are built afresh for each
  // order, so the files share no objects.
  return demoOrders()
    .toReversed()
    .map((order) => ({
      order,
      receipts: demoReceipts().filter(({ po }) => po === order.no),
      payments: demoPayments().filter(({ po }) => po === order.no),
    }))
}

/** The payment's invoice, and two that expense claims have used. */
export function demoInvoices(): InvoiceUse[] {
  const claimed = { type: '电子发票', date: dayText(-8), sup: DEMO_STAFF.sales }
  // A payment's invoice doesn't name the supplier, so that is added from the payment. The field
  // used holds the number of the payment or claim that took the invoice.
  return [
    ...demoPayments().map(({ no, sup, invoice }) => ({ ...invoice, sup, used: no })),
    { ...claimed, no: '25337000000011112222', amt: 1200, used: monthly('C')(30) },
    { ...claimed, no: '25337000000033334444', amt: 3500, used: monthly('C')(31) },
  ]
}

function demoPicture(title: string, sub: string, colour: string) {
  // Six grey bars stand in for text, 28 apart from y 170 to 310, which keeps them above the stamp
  // box at 350.
  const bars = [0, 1, 2, 3, 4, 5].map(
    (at) =>
      `<rect x="48" y="${170 + at * 28}" width="${at % 2 ? 200 : 264}" height="10" rx="5" fill="#e2e8f0"/>`,
  )
  // Title and subtitle go into the markup unescaped, so they must not contain characters such as &
  // or <.
  return picture(
    360,
    480,
    `<rect width="360" height="480" fill="${colour}"/>
    <rect x="18" y="18" width="324" height="444" rx="12" fill="#fff" opacity=".94"/>
    <text x="180" y="80" font-size="26" font-weight="bold">${title}</text>
    <path d="M48 100H312" stroke="${colour}" stroke-width="2"/><text x="180" y="134" font-size="15">${sub}</text>
    ${bars.join('')}<rect x="202" y="350" width="110" height="56" fill="none" stroke="${colour}"/>
    <text x="257" y="383" font-size="15">签收盖章</text><text x="180" y="444" font-size="13">示例凭证</text>`,
  )
}

function demoSign(name: string) {
  return picture(
    260,
    96,
    `<text x="130" y="60" font-size="42" font-family="Kaiti,STKaiti,cursive" transform="rotate(-5 130 48)">${name}</text>
    <path d="M40 80Q130 66 220 76" fill="none" stroke="#94a3b8" stroke-width="2"/>`,
  )
}

function picture(width: number, height: number, content: string) {
  // The anchor is inherited by the texts inside, so their x is the middle of the text and not its
  // start.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" text-anchor="middle" fill="#1e293b">${content}</svg>`
  // Line breaks and indents are removed, which is harmless while they stand between tags and not
  // inside one. The encoding is needed because the # of a colour would otherwise end the data
  // address and begin a fragment.
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg.replace(/\n */g, ''))}`
}
