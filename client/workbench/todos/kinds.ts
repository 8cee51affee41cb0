/** What each kind of waiting thing says on the board, and where it is settled. */
import { DISPATCHING } from '../../../api/production/duties'
import { roundedYuan } from '../../../api/money'
import { shortTime } from '../../../api/times'
import type { TodoGroup, TodoItems } from '../../../api/workbench/todos'
import type { Colour } from '../../kit/colours'
import { jobKey, waitingKey } from '../../production/floor/record-keys'
import { $ } from '../../kit/dom'
import { fmt } from '../../kit/records'
import { bringIntoSight } from '../../shell/routing/in-sight'
import { may } from '../../shell/session/user'
import { show, showTab } from '../../shell/routing/routing'
import { mayOpen } from '../../shell/routing/screen-rights'

/** Opens the screen where such things are settled. */
export const openKind = (type: string) => kindOf(type).open()

/**
 * The kind is picked at run time, so the compiler can't match it with the item, hence the casts to
 * never here and in `itemText`. The caller must pass an item from a group of that same type.
 */
export const openItem = (type: string, item: TodoGroup['items'][number]) => kindOf(type).open(item as never)

export const colourOf = (type: string) => kindOf(type).colour

/**
 * Empty parts go before the rest is joined, so no stray dots remain. A qc item with no name and no
 * batch, numbered Q7, with 5 件, gives the main line 'Q7' and under it 'Q7 · 5件'.
 */
export function itemText(type: string, item: TodoGroup['items'][number]) {
  const [main, ...sub] = kindOf(type).text(item as never)
  return { main: main ?? '', sub: sub.filter(Boolean).join(' · ') }
}

interface Kind<Item> {
  colour: Colour
  /** Opens the item itself, or without one the list in which such things stand. */
  open(item?: Item): unknown
  /** The main line, then the parts of the line under it, of which those without a text are left out. */
  text(item: Item): (string | undefined)[]
}

/** On these screens, what waits stands below the form for one's own records. */
async function toWaiting(screen: 'vReport' | 'vFieldOps', id?: number) {
  // The waiting records can be looked for only once the screen stands, hence the await;
  // `bringIntoSight` then gets undefined where other kinds hand it the screen.
  await show(screen)
  if (id) return bringIntoSight(undefined, waitingKey(id))
  // Without an id the whole block moves to the middle of the view; if the page has no such block,
  // nothing happens.
  $('.floor-waiting')?.scrollIntoView({ block: 'center' })
}

/**
 * Undefined, an empty text and 0 all give '', which `itemText` drops, so a label never stands
 * without its value.
 */
const labelled = (label: string, value: unknown) => (value ? `${label} ${value}` : '')

const KINDS: { [Type in keyof TodoItems]: Kind<TodoItems[Type]> } = {
  qc: {
    colour: 'blue',
    // Many kinds share this shape: what `show` returns is handed on together with the key of the
    // item to find there. When the kind is opened as a whole there is no item, and the key is
    // undefined.
    open: (item) => bringIntoSight(show('vQCInsp', true), item?.no),
    text: ({ name, no, batch, qty = '', unit = '' }) => [
      name || no,
      no,
      labelled('批次', batch),
      `${qty}${unit}`,
    ],
  },
  stock: {
    colour: 'red',
    // Sought by its sku; the key has to be the one that the target screen marks its rows with, so
    // it differs from kind to kind.
    open: (item) => bringIntoSight(show('vReplenish'), item?.sku),
    text: ({ name, qty = '', unit = '', safe = '', loc }) => [
      name,
      `当前 ${qty}${unit} / 安全线 ${safe}`,
      labelled('库位', loc),
    ],
  },
  wo: {
    colour: 'pur',
    // A chained work order is found on the chain's screen, under 'wo'; any other, or none, leads
    // to the plain list.
    open: (item) => bringIntoSight(item?.chained ? show('vChain', 'wo') : show('vWorkOrders'), item?.no),
    // The defaults replace undefined only, so a quantity of 0 still shows as 0.
    text: ({ no = '', name = '', qty = 0, unit = '件', due, status }) => [
      `${no} · ${name}`,
      `数量 ${fmt(qty)} ${unit}`,
      labelled('交期', due),
      status === 0 ? '待开工' : '已派工',
    ],
  },
  order: {
    colour: 'blue',
    // Three ways: whoever may not dispatch goes to the chain, with or without an item, and so does
    // a chained order. Otherwise an order opens its own dispatching page, and the kind as a whole
    // the work orders.
    open(item) {
      if (!may(DISPATCHING) || item?.chained) return bringIntoSight(show('vChain', 'so'), item?.no)
      return item ? show('vDispatch', item.no) : show('vWorkOrders')
    },
    text: ({ no, customer, due }) => [`${customer || '—'} · ${no}`, labelled('交期', due)],
  },
  ship: {
    colour: 'green',
    open: (item) => bringIntoSight(show('vChain', 'so'), item?.no),
    text: ({ no, customer, due }) => [`${customer || '—'} · ${no}`, labelled('交期', due)],
  },
  receive: {
    colour: 'green',
    // The other common shape: the item has a page of its own, and the list serves only when no
    // item is given.
    open: (item) => (item ? show('vFinishIn', item.no) : show('vWorkOrders')),
    text: ({ no, name, qty, unit }) => [name, no, `待入库 ${fmt(qty)} ${unit}`],
  },
  transit: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vWMove'), item?.no),
    text: ({ no, name, qty, unit, to }) => [`${name} ${fmt(qty)} ${unit}`, no, `发往 ${to}`],
  },
  lot: {
    colour: 'amber',
    open: (item) => (item ? show('vLotDeal', item.id) : show('vLotExpiry')),
    // `left` counts days and turns negative after expiry: -3 reads as 3 days past, 0 as 0 days
    // left.
    text: ({ no, name, left }) => [name, no, left < 0 ? `已过期 ${-left} 天` : `还剩 ${left} 天`],
  },
  return: {
    colour: 'red',
    open: (item) => (item ? show('vReturnDeal', item.no) : show('vPurchases')),
    text: ({ no, name, qty, unit, vendor }) => [`${name} ${fmt(qty)} ${unit}`, no, vendor],
  },
  payable: {
    colour: 'amber',
    open: (item) => (item ? show('vPoDetail', item.no) : show('vPurchase')),
    text: ({ no, sup, amt }) => [`${sup} · ${roundedYuan(amt)}`, no],
  },
  overdue: {
    colour: 'red',
    // Who may edit finance, or may not open vAging, gets the receivables, where the entry is
    // sought by its id. Everybody else gets vAging, where it is sought by the customer's `party`,
    // so the key must change together with the screen.
    open: (item) =>
      may('fin.edit') || !mayOpen('vAging')
        ? bringIntoSight(show('vAR', 300), item?.id)
        : bringIntoSight(show('vAging'), item?.party),
    text: ({ no, customer, amt, due }) => [`${customer} · ${roundedYuan(amt)}`, no, `${due} 到期`],
  },
  appr: {
    colour: 'amber',
    open: (item) => (item ? show('vTodoDetail', item.no) : show('vApprovalCenter')),
    // The urgency stands ahead of the number in the second line; without one, the number moves up.
    text: ({ type = '', by = '', no, urgency, dept, date }) => [`${type} · ${by}`, urgency, no, dept, date],
  },
  camera: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vParkCam', 'alm'), item?.id),
    text: ({ name }) => [name],
  },
  alarm: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vParkFire', 'alm'), item?.id),
    text: ({ name }) => [name],
  },
  ticket: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vHome', 'ticket'), item?.id),
    text: ({ title, level, dev, by }) => [title, dev, `${level}级`, labelled('报修人', by)],
  },
  rectify: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vRectify'), item?.no),
    // `item` here is a field of the record, not the record itself; the same holds for expense and
    // budget.
    text: ({ no, point, item, owner, due }) => [`${point} · ${item}`, no, owner, labelled('期限', due)],
  },
  task: {
    colour: 'pur',
    // The step's page takes both a code and the right to see production. Without either, the
    // reporting screen opens and the job is sought by number and operation together; with no
    // operation there is no key.
    open: (item) =>
      item?.code && may('mes.view')
        ? show('vStepScan', item.code)
        : bringIntoSight(show('vReport'), item?.op && jobKey(item.no, item.op)),
    // Nothing left to make doesn't end the task: the line then says that the clocking out is still
    // to come.
    text: ({ no, prod, step, left, unit }) => [
      `${prod} · ${step}`,
      no,
      left ? `还要做 ${fmt(left)} ${unit}` : '已报完，还没下班打卡',
    ],
  },
  mend: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vDevices'), item?.no),
    text: ({ no, dev, fault }) => [`${dev} · ${fault}`, no],
  },
  check: {
    colour: 'amber',
    open: (item) => (item ? show('vDevCheck', item.id) : show('vDevices')),
    text: ({ dev, next }) => [dev, labelled('应点检', next)],
  },
  upkeep: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vMaintPlans'), item?.id),
    text: ({ dev, type, next }) => [`${dev} · ${type}`, labelled('应保养', next)],
  },
  patrol: {
    colour: 'blue',
    open: (item) => (item ? show('vInspectDetail', item.id) : show('vInspect')),
    text: ({ point, time }) => [point, time],
  },
  ann: {
    colour: 'amber',
    open: (item) => (item ? show('vAnnDetail', item.id) : show('vAnnList')),
    text: ({ title, date }) => [title, date],
  },
  guest: {
    colour: 'blue',
    // Leads to the meeting to which the guest is invited, so the argument is the meeting and not
    // the guest's own entry.
    open: (item) => (item ? show('vMeet', item.meeting) : show('vMeet')),
    text: ({ title, name, by }) => [`${title} · ${name}`, labelled('邀请人', by)],
  },
  request: {
    colour: 'amber',
    open: (item) => (item ? show('vDocTrace', item.no) : show('vPurchases')),
    // `goods` is a list here. An empty one joins to '', and the number then takes the main line.
    text: ({ no, by, at, goods }) => [goods.join('、') || no, no, by, at],
  },
  late: {
    colour: 'red',
    // Only an item with `hub` set has the detail page; the others are sought in the list of
    // purchases.
    open: (item) => (item?.hub ? show('vPoDetail', item.no) : bringIntoSight(show('vPurchases'), item?.no)),
    // For an undated order `due` holds the day on which it was placed, not a day of delivery, so
    // the wording has to change with the flag.
    text: ({ no, vendor, goods, due, undated }) => [
      goods,
      no,
      vendor,
      undated ? `${due} 下单，未约定交期` : `应于 ${due} 到货`,
    ],
  },
  purchase: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vPurchases'), item?.no),
    // An amount of 0 or none is worded as goods without a price, so ¥0 never appears as if it were
    // the sum.
    text: ({ no, vendor, amt, date }) => [
      `${vendor || '未指定供应商'} · ${amt ? roundedYuan(amt) : '有物料未定价'}`,
      no,
      date,
    ],
  },
  payment: {
    colour: 'amber',
    // Opens the same screen as an unspecified payable, but with '付款单' as argument.
    open: (item) => bringIntoSight(show('vPurchase', '付款单'), item?.no),
    text: ({ no, sup, amt, due }) => [`${sup} · ${roundedYuan(amt)}`, no, labelled('计划付款', due)],
  },
  invoice: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vInvoices'), item?.no),
    text: ({ no, customer, total }) => [`${customer} · ${roundedYuan(total)}`, no],
  },
  count: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vWhCheck'), item?.no),
    text: ({ no, store, items, by }) => [`${store} · ${items} 项差异`, no, by],
  },
  report: {
    colour: 'pur',
    // Goes through `toWaiting`, as `record` does, because the entries stand below a form on these
    // two screens.
    open: (item) => toWaiting('vReport', item?.id),
    // A report without an operation is headed by its number alone. The request to check comes
    // first in the second line, and drops out when there is no doubt.
    text: ({ no, op, qty, unit, by, doubt }) => [
      op ? `${no} · ${op}` : no,
      doubt && '⚠ 请核对',
      `完成 ${fmt(qty)} ${unit}`,
      by,
    ],
  },
  record: {
    colour: 'pur',
    open: (item) => toWaiting('vFieldOps', item?.id),
    text: ({ kind, name, qty, unit, by }) => [`${kind} · ${name}`, `${qty}${unit}`, by],
  },
  follow: {
    colour: 'blue',
    // Brings the customer's section 'follows' into sight, not the single entry: the key is fixed,
    // and the item only tells which customer.
    open: (item) =>
      item
        ? bringIntoSight(show('vEntityDetail', 'customer', item.party), 'follows')
        : show('vEntityAdmin', 'customer'),
    text: ({ customer, contact, due }) => [customer, contact, labelled('约定跟进', due)],
  },
  contract: {
    colour: 'amber',
    // Two keys at work: party and number open the contract, then `node` finds the place within it.
    open: (item) =>
      item
        ? bringIntoSight(show('vContractDetail', item.party, item.no, 'contracts'), item.node)
        : show('vContractsDue'),
    // With a step, that step is what falls due and leads the text, the contract's name moving to
    // the second line. Without one, the date is the end of the contract itself.
    text: ({ no, name, partyName, due, step }) =>
      step ? [step, `${name} · ${no}`, partyName, `应于 ${due} 完成`] : [name, no, partyName, `${due} 到期`],
  },
  review: {
    colour: 'amber',
    open: (item) => (item ? show('vCtrReviewDetail', item.id) : show('vCtrReviewList')),
    text: ({ title, by }) => [title, by],
  },
  pick: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vPickAdmin'), item?.no),
    text: ({ no, step, by, time }) => [`${step} · ${by}`, no, time],
  },
  field: {
    colour: 'amber',
    // Without an item this leads to the approval centre, as `appr` does.
    open: (item) => (item ? show('vFieldConfirm', item.no) : show('vApprovalCenter')),
    text: ({ no, name, reason, time }) => [`${name} · ${reason}`, no, time],
  },
  fix: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vFixApprove'), item?.id),
    text: ({ name, reason, date, period }) => [`${name} · ${reason}`, date, period],
  },
  move: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vTransfer'), item?.no),
    text: ({ no, name, from, to, date }) => [`${name}：${from} → ${to}`, no, `${date} 生效`],
  },
  labour: {
    colour: 'amber',
    // The employee's card is opened by `emp`, the person, since the contract has no screen of its
    // own here.
    open: (item) => (item ? show('openEmp', item.emp) : show('vContractsHub')),
    text: ({ name, dept, due }) => [name, dept, `${due} 到期`],
  },
  lent: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vArchive'), item?.no),
    text: ({ no, name, file, due }) => [`${name} · ${file}`, no, labelled('应归还', due)],
  },
  visitor: {
    colour: 'green',
    open: (item) => bringIntoSight(show('vVisitorApprove'), item?.id),
    text: ({ name, org, time }) => [name, org, time],
  },
  inside: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vAccess', 'vis'), item?.id),
    text: ({ name, org, time }) => [name, org, labelled('入厂', shortTime(time))],
  },
  release: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vReleases'), item?.id),
    text: ({ by, time }) => [by, time],
  },
  join: {
    colour: 'green',
    open: (item) => bringIntoSight(show('vPendingPage'), item?.id),
    text: ({ name, dept, date }) => [name, dept, date],
  },
  booking: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vMeet', 'bookings'), item?.id),
    text: ({ name, room, time, by }) => [name, room, time, by],
  },
  repair: {
    colour: 'red',
    // A repair that nobody has taken goes to the assigning page. One with an assignee is sought
    // among the devices, where the kind as a whole leads too; the check for a missing item must
    // come first, as `item.assignee` would throw.
    open: (item) =>
      !item || item.assignee ? bringIntoSight(show('vDevices'), item?.no) : show('vFixAssign', item.no),
    text: ({ no, dev, fault, level, assignee }) => [
      no,
      dev,
      fault,
      `${level}级`,
      labelled('维修人', assignee),
    ],
  },
  expense: {
    colour: 'amber',
    // The argument '待审批' is the same as for budgets, but expenses are sought by number and budgets
    // by id.
    open: (item) => bringIntoSight(show('vCost', '待审批'), item?.no),
    text: ({ no, dept, item, amt, by }) => [`${item} · ${roundedYuan(amt)}`, no, dept, by],
  },
  budget: {
    colour: 'pur',
    open: (item) => bringIntoSight(show('vBudgetReq', '待审批'), item?.id),
    text: ({ dept, item, oldV, newV, by }) => [
      `${dept} · ${item}`,
      `${roundedYuan(oldV)} → ${roundedYuan(newV)}`,
      by,
    ],
  },
  shop: {
    colour: 'red',
    open: (item) => bringIntoSight(show('vShop', 'orders'), item?.no),
    text: ({ customer, items, no, time }) => [`${customer} · ${items}`, no, time],
  },
  inquiry: {
    colour: 'blue',
    open: (item) => bringIntoSight(show('vPortal'), item?.id),
    // Once a price has been quoted, the customer's phone takes the place of the time. A quote of 0
    // counts as none, so the time stays.
    text: ({ customer, phone, product, qty, quote, time }) => [
      `${customer} · ${product}`,
      qty,
      quote ? `已报 ${roundedYuan(quote)}，请联系客户 ${phone}` : time,
    ],
  },
  case: {
    colour: 'amber',
    open: (item) => bringIntoSight(show('vDecisions'), item?.key),
    text: ({ kind, name, time }) => [`${kind} · ${name}`, time],
  },
}

/** A kind that this client doesn't know yet. */
const OTHER: Kind<{ name: string }> = {
  colour: 'gray',
  // Ignores the item, as nothing is known of where it could be settled, and opens the tab 'wk'
  // instead.
  open: () => showTab('wk'),
  text: ({ name }) => [name],
}

function kindOf(type: string): Kind<never> {
  // Without this check an unknown type would give undefined, and reading its colour or text would
  // throw. Falling back to OTHER lets the board still show the item by its name, in gray.
  return type in KINDS ? KINDS[type as keyof TodoItems] : OTHER
}
