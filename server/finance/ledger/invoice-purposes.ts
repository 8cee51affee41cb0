/**
 * What a received invoice is for: goods, an asset, an expense, or a payment that the books have already. The records
 * propose it, the accountant may choose another, and the choice says what is booked.
 */
import { deductible, type FinanceInvoice } from '../../../api/finance/ledger/invoices'
import { FIXED_ASSET, LENT, PAYABLE, PREPAID, type SubjectCode } from '../../../api/finance/ledger/subjects'
import { roundedYuan, sum, toCents, toYuan, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { DAY, instantOf } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import type { VoucherLine } from './vouchers'

/** By which share an invoice may differ from its order. Whatever is more than that belongs to other goods. */
const LITTLE = 0.05

/** Days between an invoice and the payment or the asset that it is for; where nothing but the amount is alike, fewer. */
export const NEAR = 93
const VERY_NEAR = 31

/** How the company stands with a supplier, in cents. Goods of an order that names none are owed to nobody by name. */
export interface Account {
  name: string
  ids: readonly string[]
  /** Below 0, more was paid than is owed. */
  owed: number
  /** A part of it, which 采购付款 pays. */
  atHub: number
  /** What somebody has paid ahead by hand, on the account for that. */
  ahead: number
  /** The cost of accepted goods whose invoice hasn't come. */
  arrived: number
  /** What each delivery was to cost, one after the other. */
  deliveries: readonly number[]
}

/** What the books have paid, and no invoice has claimed yet. */
export interface Paid extends Required<Pick<VoucherLine, 'code' | 'dept' | 'memo' | 'party' | 'who'>> {
  voucher: number
  vno: string
  vdate: string
  summary: string
  cents: number
  /** Its tax was booked with it. */
  taxed: boolean
  /** A payment order or a claim has paid it for an invoice of another number. */
  isOthers: boolean
  /** 采购付款 has paid it ahead, and settles it with the order. */
  atHub: boolean
}

export interface Known {
  accounts: ReadonlyMap<string, Account>
  paid: Paid[]
  /** Debts that were written down by hand, with the account on which their price stands. */
  noted: (Pick<Paid, 'code' | 'dept' | 'memo' | 'cents'> & { to: string })[]
  assets: { id: number; code: string; name: string; origin_value: number; buy_date: string }[]
  /** By supplier: what ordered goods cost that are still to come. */
  awaited: ReadonlyMap<string, number>
  /** The same of what was given up lately. */
  givenUp: ReadonlyMap<string, number>
  /** Where a reimbursement stands that an invoice came with. */
  claims: ReadonlyMap<string, VoucherLine>
  /** By the number of an invoice that 采购付款 pays: what is left of it. */
  unpaid: ReadonlyMap<string, number>
  expenseOn(invoice: FinanceInvoice): SubjectCode
}

/**
 * Of the price, in cents, `settles` lowers a debt, and `pays` leaves the bank or was paid ahead. The tax and the account
 * `on` bear the rest.
 */
export interface Purpose {
  key: string
  text: string
  settles: number
  pays: number
  tax: number
  ahead?: VoucherLine & { cents: number }
  /** Whoever holds the goods bears it, where no account does. */
  on?: VoucherLine
  account?: Account
  paid?: Paid
  /** It is booked later. */
  waits?: true
}

const inYuan = (cents: number) => roundedYuan(toYuan(Math.abs(cents)))

const LATER = { settles: 0, pays: 0, tax: 0, waits: true } as const
const waiting = (key: string, text: string): Purpose => ({ ...LATER, key, text })
const tooMuchFor = (cents: number) => waiting('tooMuch', `等供应商换票：${inYuan(cents)} 的货不再到`)

const NO_ACCOUNT: Account = { name: '', ids: [], owed: 0, atHub: 0, ahead: 0, arrived: 0, deliveries: [] }

/** Everything that an invoice may be for, the likeliest first. */
function purposesOf(invoice: FinanceInvoice, known: Known): Purpose[] {
  const { payment, claim } = invoice
  const facts = factsOf(invoice, known)
  if (payment || claim) return withItsPayment(invoice, known, facts)
  const { seller, total, tax, own, open, isSellers, toSeller, paidToSeller, daysTo } = facts
  const spendings = spendingsOf(invoice, known, facts)
  const { goods, assets, unnamed, expense } = spendings
  const { tooMuch, awaited, isLikely } = waitsOf(facts, spendings)
  const paidBy = (paid: Paid) => purposesPaid(paid, facts, spendings)

  // 数据体检 proposes an asset's voucher without knowing of its tax.
  const same = known.paid.filter(
    ({ code, cents, who, atHub }) =>
      (cents === total || (code === FIXED_ASSET && cents === total - tax)) &&
      !(code === PREPAID && isSellers(who) && !atHub),
  )
  const named = same.filter(({ who, isOthers }) => isSellers(who) && !isOthers)
  const others = same.filter(
    (each) =>
      !named.includes(each) &&
      each.code !== LENT &&
      (!each.who || !seller || isSellers(each.who)) &&
      daysTo(each.vdate) <= VERY_NEAR,
  )
  const isOnDebts = ({ code }: Paid) => code === PAYABLE || code === PREPAID
  const paidWhole = toSeller.find(({ cents }) => cents >= total)
  const covering =
    paidToSeller >= total ? [paidWhole ?? toSeller[0]!] : expenseInParts(known.paid, seller, total)
  const all: Purpose[] = [
    ...tooMuch,
    ...named.filter(({ code }) => !facts.isPaidAhead || code !== PAYABLE).flatMap(paidBy),
    ...(facts.isAtHub ? [waiting('hub', '等「采购付款」付款后入账')] : []),
    ...others.filter(isOnDebts).flatMap(paidBy),
    ...(isLikely ? awaited : []),
    ...(own.ahead > 0 ? against(spendings, PREPAID, own, own.ahead) : []),
    ...(facts.isPaidAhead ? against(spendings, PAYABLE, own, -open, paidWhole) : []),
    ...goods,
    ...covering.flatMap(paidBy),
    ...others.flatMap(paidBy),
    ...(facts.toCome === undefined ? [] : awaited),
    ...assets,
    ...unnamed,
    expense,
    ...same.filter(({ code, vdate }) => code === LENT && daysTo(vdate) <= VERY_NEAR).flatMap(paidBy),
    waiting('later', '暂不入账'),
  ]
  return all.filter(({ key }, at) => all.findIndex((each) => each.key === key) === at)
}

type Facts = ReturnType<typeof factsOf>

/** An invoice beside what the records know of its seller. */
function factsOf(invoice: FinanceInvoice, known: Known) {
  const { seller, category, idate } = invoice
  const [total, tax] = [toCents(invoice.total), deductible(invoice)]
  const little = total * LITTLE
  const folded = foldedName(seller)
  const own = (seller && known.accounts.get(folded)) || { ...NO_ACCOUNT }
  const open = own.owed - own.atHub
  const isSellers = (who: string) => who !== '' && foldedName(who) === folded
  const toSeller = known.paid.filter(
    ({ code, who, isOthers }) => code === PAYABLE && isSellers(who) && !isOthers,
  )
  const noted = known.noted.find(({ to, cents }) => isSellers(to) && cents === total)
  return {
    seller,
    category,
    total,
    tax,
    little,
    own,
    open,
    nobody: known.accounts.get('')!,
    isAtHub: own.atHub > 0 && total > open,
    isPaidAhead: own.arrived < total - little && -open > little,
    toCome: known.awaited.get(folded),
    givenUp: known.givenUp.get(folded) ?? 0,
    /** The account that bears the price, where somebody has written down the debt. */
    on: noted && { code: noted.code, dept: noted.dept, memo: noted.memo },
    toSeller,
    paidToSeller: sum(toSeller, ({ cents }) => cents),
    isSellers,
    daysTo: (day: string) => Math.abs(instantOf(day) - (instantOf(idate) || Date.now())) / DAY,
  }
}

/** A payment order or a claim books it. */
function withItsPayment({ number, payment, claim }: FinanceInvoice, known: Known, facts: Facts): Purpose[] {
  const { total, tax, little, own, toCome } = facts
  const on = known.claims.get(claim ?? '')
  const text = `随 ${payment ?? claim} 记账`
  const booked = { key: 'booked', text, settles: 0, pays: 0, tax, on, account: own }
  const unpaid = known.unpaid.get(number) ?? 0
  // A month's invoice may also be for goods that the warehouse has bought, and nobody has paid yet.
  const others = Math.min(own.owed, own.arrived - (total - unpaid))
  const left = unpaid - Math.max(0, others)
  return left > little && !toCome && !own.atHub ? [tooMuchFor(left), booked] : [booked]
}

type Spendings = ReturnType<typeof spendingsOf>

/** What the price buys, where the books don't hold it yet. */
function spendingsOf(invoice: FinanceInvoice, known: Known, facts: Facts) {
  const { category, total, tax, own, on, nobody, isAtHub, toSeller, daysTo } = facts
  const spent = { settles: 0, pays: total, tax }
  const assets = known.assets.filter(
    ({ origin_value, buy_date }) =>
      [total - tax, total].includes(toCents(origin_value)) && !(daysTo(buy_date) > NEAR),
  )
  return {
    goods: isAtHub ? [] : forGoods(total, tax, own, toSeller).map((each) => ({ ...each, on })),
    assets: assets.map(({ id, code, name, origin_value }) => ({
      ...spent,
      key: `asset ${id}`,
      text: `固定资产 ${code} ${name}（原值 ${yuan(origin_value)}）`,
      on: { code: FIXED_ASSET, memo: code },
    })),
    // An invoice with a category isn't for goods of nobody.
    unnamed: category ? [] : forGoods(total, tax, nobody, []),
    expense: {
      ...spent,
      key: 'expense',
      text: `费用 ${category}`.trim(),
      on: { code: known.expenseOn(invoice) },
    },
  }
}

/** What was paid ahead bears the price as far as it goes. */
function against(
  { goods, assets, unnamed, expense }: Spendings,
  code: SubjectCode,
  { name: who, ids: [party] }: Pick<Account, 'name' | 'ids'>,
  most: number,
  paid?: Paid,
) {
  const from = paid ? `（${paid.vno}）` : ''
  return [...goods.slice(0, 1), ...assets, ...unnamed.slice(0, 1), expense].map((each): Purpose => {
    const cents = Math.min(most, each.pays)
    const text = `${each.text}，已预付${cents < each.pays ? ` ${inYuan(cents)}` : ''}${from}`
    const key = `${each.key} by ${paid?.voucher ?? code}`
    return { ...each, key, text, ahead: { code, party, who, cents }, paid }
  })
}

/** The books hold the price already, but for its tax. */
function purposesPaid(paid: Paid, facts: Facts, spendings: Spendings): Purpose[] {
  const { total, tax, little, own, open, on, nobody } = facts
  const { voucher, vno, summary, code, dept, memo, taxed, cents, party, who, atHub } = paid
  const text = `已付：${summary || '凭证'} ${vno}`
  const key = `paid ${voucher}`
  if (atHub) return [waiting(key, `等「采购付款」冲抵：${summary} ${vno}`)]
  const isAhead = code === PREPAID || code === LENT || (code === PAYABLE && !who && nobody.owed <= -total)
  if (isAhead) return against(spendings, code, { name: who, ids: [party] }, total, paid)
  const isDebt = code === PAYABLE
  const pays = code === FIXED_ASSET ? total - cents : 0
  const parts = { settles: 0, pays, tax: taxed ? 0 : tax }
  const purpose = { ...parts, key, text, on: isDebt ? on : { code, dept, memo }, account: own, paid }
  if (!isDebt || !open || Math.abs(open) > little) return [purpose]
  const whole = `${text}，${open > 0 ? `差额 ${inYuan(open)} 不用再付` : `涨价 ${inYuan(open)}`}`
  const both = [{ ...purpose, key: `whole ${voucher}`, text: whole, settles: open }, purpose]
  return isAsOrdered(total, own) ? both.toReversed() : both
}

/** An invoice for a whole order may come with its first goods. Only what is beyond the order is a rise in price. */
function waitsOf(facts: Facts, { goods, assets }: Spendings) {
  const { category, total, little, own, open, isPaidAhead, toCome, givenUp, paidToSeller } = facts
  const unexplained = total - open - paidToSeller
  const isPartHere =
    goods.length > 0 &&
    toCome !== undefined &&
    (Math.min(unexplained, toCome) > little || (toCome > 0 && unexplained === toCome))
  const isTooMuch =
    toCome === undefined &&
    unexplained > 0 &&
    open + paidToSeller > 0 &&
    (unexplained === givenUp || (unexplained > little && unexplained < givenUp))
  const hasAhead = own.ids.length > 0 && (own.ahead > 0 || isPaidAhead)
  const text = `${hasAhead ? '已预付，' : ''}等${isPartHere ? '其余的' : ''}货入库后入账`
  const isForGoods = !assets.length && (isPartHere || (!category && !goods.length))
  return {
    tooMuch: isTooMuch ? [tooMuchFor(unexplained)] : [],
    awaited: isForGoods ? [waiting('awaited', text)] : [],
    isLikely: hasAhead || isPartHere,
  }
}

/** What is unpaid may be a little more than the invoice, or less: the price was another one, or a part is settled by itself. */
function forGoods(total: number, tax: number, account: Account, before: readonly Paid[]): Purpose[] {
  const open = account.owed - account.atHub
  if (open <= 0) return []
  const more = total - open
  const difference = inYuan(more)
  const goods = (key: string, how: string, settles: number, pays: number) => {
    const text = `${account.name || '没有写明供应商'} 的货款${how}`
    return { key: account.name ? key : `${key} of nobody`, text, settles, pays, tax, account }
  }
  const dearer = goods('goods', `，涨价 ${difference}`, open, total)
  const little = total * LITTLE
  if (more > 0 && before.length) {
    const exact = before.find(({ cents }) => cents === more)
    const paid = exact ?? before.find(({ cents }) => cents > more) ?? before[0]!
    const earlier = sum(before, ({ cents }) => cents)
    const part = exact || earlier > more + little ? more : earlier
    const gap = inYuan(more - part)
    const price = part === more ? '' : part < more ? `，涨价 ${gap}` : `，差额 ${gap} 不用再付`
    const how = `，其余 ${inYuan(part)} 已付过或折让（${paid.vno}）${price}`
    const rest = { ...goods('rest', how, open, total - part), paid }
    return exact || more > little || isAsOrdered(total, account) ? [rest, dearer] : [dearer, rest]
  }
  if (more > 0) return [dearer]
  const part = goods('goods', more ? `，其余 ${difference} 另付` : '', total, total)
  // An earlier payment without its invoice may be a deposit for what is left.
  const isLittle = more && -more <= little && !before.length
  return isLittle ? [goods('whole', `，差额 ${difference} 不用再付`, open, total), part] : [part]
}

/** Goods that cost what their order said: the invoice is for one delivery, or for several that came one after the other. */
const isAsOrdered = (total: number, { deliveries }: Account) => startOf(deliveries, total) >= 0

/** The newest of several payments by hand that make up an expense. No account names its seller, but their summaries do. */
function expenseInParts(paid: readonly Paid[], seller: string, total: number) {
  const toSeller = paid.filter(
    ({ code, who, summary, cents, taxed, isOthers }) =>
      !who && cents && !taxed && !isOthers && /^[56]/.test(code) && seller && summary.includes(seller),
  )
  const parts = toSeller.filter(({ code }) => code === toSeller[0]!.code)
  const amounts = parts.map(({ cents }) => cents)
  const newest = parts[amounts.indexOf(total)] ?? parts[startOf(amounts, total)]
  return newest ? [newest] : []
}

/** Where neighbours begin that make up just this sum, or -1. */
function startOf(amounts: readonly number[], total: number) {
  const starts = new Map([[0, 0]])
  let before = 0
  for (const [at, cents] of amounts.entries()) {
    before += cents
    const start = starts.get(before - total)
    if (start !== undefined) return start
    starts.set(before, at + 1)
  }
  return -1
}

/**
 * What each invoice may be for, and the purpose that was chosen for it, or else is proposed. What one takes, the next can't be
 * for, so those with a choice come first.
 */
export function withPurposes(
  invoices: readonly FinanceInvoice[],
  known: Known,
  uses: Readonly<Record<string, string>> = {},
) {
  const all = new Map(invoices.map((invoice) => [invoice, purposesOf(invoice, known)]))
  const isChosen = ({ id }: FinanceInvoice) => Object.hasOwn(uses, id)
  const inTurn = [...invoices.filter(isChosen), ...invoices.filter((invoice) => !isChosen(invoice))]
  const found = inTurn.map((invoice) => {
    const left = purposesOf(invoice, known)
    const taken = all.get(invoice)!.filter(({ key }) => left.every((each) => each.key !== key))
    const wanted = left.find(({ key }) => isChosen(invoice) && key === uses[invoice.id])
    const purpose = wanted ?? left[0]!
    take(purpose, invoice, known)
    return { invoice, purposes: [...left, ...taken], purpose, isGone: isChosen(invoice) && !wanted }
  })
  return found.toSorted((one, other) => invoices.indexOf(one.invoice) - invoices.indexOf(other.invoice))
}

/** Two people may have chosen one payment for two invoices, or somebody has deleted it since. */
export function refuseGone(found: ReturnType<typeof withPurposes>) {
  const gone = found.find(({ isGone }) => isGone)
  if (gone) refuse(`发票 ${gone.invoice.number} 所选的用途已由另一张发票占用，请另选`)
}

/** How much of an invoice had left the bank before it is booked, in cents. */
export const paidBefore = ({ total }: FinanceInvoice, { pays, ahead }: Purpose) =>
  toCents(total) - pays + (ahead?.cents ?? 0)

function take(purpose: Purpose, invoice: FinanceInvoice, known: Known) {
  const { account, settles, ahead, paid, on, key } = purpose
  if (account) account.owed -= settles
  if (account && !on) account.arrived -= toCents(invoice.total)
  const payee = ahead && known.accounts.get(foldedName(ahead.who ?? ''))
  if (payee && ahead.code === PAYABLE) payee.owed += ahead.cents
  if (payee && ahead.code === PREPAID) payee.ahead -= ahead.cents
  if (paid) draw(known.paid, paid, paidBefore(invoice, purpose), invoice.seller)
  known.assets = known.assets.filter(({ id }) => key.split(' by ')[0] !== `asset ${id}`)
}

/** One transfer may have paid several invoices, and several transfers one. */
export function draw(all: Paid[], first: Paid, cents: number, seller: string) {
  const at = all.indexOf(first)
  // Older payments come first: what was paid since is rather for another invoice.
  const others = [...all.slice(at + 1), ...all.slice(0, at)].filter(
    ({ who, code, summary }) =>
      who === first.who && code === first.code && (who || (seller && summary.includes(seller))),
  )
  for (const each of [first, ...others]) {
    const taken = Math.min(each.cents, cents)
    each.cents -= taken
    cents -= taken
  }
}
