/** The same payment, or the same debt, that was booked already: by somebody else, or on another screen. */
import { VOUCHER_SOURCES } from '../../../api/finance/ledger/sources'
import {
  CASH_SUBJECTS,
  DEBTS,
  FIXED_ASSET,
  LOSS,
  PAYABLE,
  PREPAID,
  RECEIVABLE,
  RECEIVED_AHEAD,
  type SubjectCode,
  TAX_PAYABLE,
  WAGES_OWED,
} from '../../../api/finance/ledger/subjects'
import type { Voucher } from '../../../api/finance/ledger/vouchers'
import { sum, toYuan, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { dayText, instantOf, shortTime, timeText } from '../../../api/times'
import { Names, timeOfId } from '../../base/database'
import { type Caller, mayUse } from '../../base/caller'
import { isSame, isToldApart } from '../../base/same-event'
import { whoIsOn } from './names'
import { READ } from './requests'
import type { Posting, StoredLine, VoucherDraft, VoucherLine } from './voucher-draft'

/** Accounts on which one event stands by the same amount. An advance is a part of the debt. */
const ALIKE: SubjectCode[][] = [
  CASH_SUBJECTS,
  [RECEIVABLE, RECEIVED_AHEAD],
  [PAYABLE, PREPAID],
  [WAGES_OWED],
  [TAX_PAYABLE],
  [FIXED_ASSET],
]

/** Days within which the same amount may be the same event. */
const NEAR = 31

export interface Booked extends Pick<Voucher, 'id' | 'vno' | 'vdate' | 'summary' | 'source'> {
  source_key: string | null
  names: string
  by_id: number
  by_name: string
  road: string
}

export const twinKey = (id: number) => `voucher ${id}`

/** The records that a voucher names, and its party: one firm may stand in several lists, but under one name. */
export function namesIn({ names, party, lines }: VoucherDraft) {
  const named = new Set([party?.name, ...lines.map(({ who }) => who)].filter(Boolean))
  const [name] = named
  return { ...names, ...(named.size === 1 && { party: foldedName(name!) }) }
}

/** A voucher that books the same event. */
export interface Twin extends Booked {
  /** No record depends on it, and the other one replaces it. */
  givesWay: boolean
  /** The amount that both have in common, in cents. */
  paid: number
  /** What it holds beside that. */
  restOf(lines: StoredLine[]): VoucherLine[]
  /** Whoever enters the other one may not read vouchers. They are asked nothing, and both stand until the accountant looks. */
  isClosed: boolean
}

/** What was written by hand, or posted from the register of invoices. */
export const givesWay = ({ source, source_key }: Pick<Booked, 'source' | 'source_key'>) =>
  source === 'manual' || (source === 'expense' && !source_key)

/**
 * Finds a voucher that books the same event, by asking the user about those of the same amount. Money seldom moves by
 * the same amount, so that is always asked about; two deliveries may well cost the same, so a debt only where one of
 * the two was written by hand. Unless the found one gives way, the new one isn't posted, or joins it. `only` is the one
 * that is meant, where that is known.
 */
export async function twinOf(change: Posting, draft: VoucherDraft, only?: number): Promise<Twin | undefined> {
  const { entry } = change
  if (!entry) return undefined
  const mayRead = mayUse(change.session as Caller, READ)
  for (const codes of ALIKE) {
    const net = sum(draft.lines, ({ code, debit = 0, credit = 0 }) =>
      codes.includes(code) ? debit - credit : 0,
    )
    if (draft.source === 'manual' && codes === CASH_SUBJECTS) await askOfSlips(change, draft, net)
    for (const booked of net ? await bookedAlike(change, draft, codes, net) : []) {
      if (only ? booked.id !== only : await isOther(change, draft, booked)) continue
      const id = twinKey(booked.id)
      const twin: Twin = { ...asTwin(draft, booked, codes, net), isClosed: !mayRead }
      if (!mayRead) {
        if (entry.own.has(id) || (await isToldApart(change, id))) continue
        return twin
      }
      const drops = twin.givesWay || draft.joins ? undefined : true
      if (await isSame(change, { id, ...questionAbout(booked, net), drops })) return twin
      // Somebody who has called one of them another event isn't asked about older ones, too.
      if (Object.hasOwn(entry.answers, id)) return undefined
    }
  }
  return undefined
}

function asTwin(draft: VoucherDraft, booked: BookedAlike, codes: readonly string[], net: number) {
  const isManual = booked.source === 'manual'
  return {
    ...booked,
    givesWay: draft.source !== 'manual' && givesWay(booked) && (isManual || !draft.joins),
    paid: Math.abs(net),
    restOf: (lines: StoredLine[]) =>
      isManual
        ? beyond(lines, codes, net)
        : lines.filter(({ invoice }) => invoice && invoice !== booked.invoice),
  }
}

/** Wages of one person may be a part of what somebody has booked in one sum. */
function questionAbout({ id, vno, summary, by_name, held }: BookedAlike, net: number) {
  const label = [summary, vno, shortTime(timeText(timeOfId(id)))].filter(Boolean).join('，')
  const [amount, whole] = [yuan(toYuan(Math.abs(net))), yuan(toYuan(Math.abs(held)))]
  const who = by_name || '有人'
  return held === net
    ? { question: `${who} 已登记过 ${amount}（${label}）。是同一笔吗？`, same: '同一笔' }
    : { question: `${who} 已登记过工资 ${whole}（${label}）。其中包括这 ${amount} 吗？`, same: '包括' }
}

/** A month's slips may have been paid one by one. Asks whether a voucher by hand books the sum of them. */
async function askOfSlips(change: Posting, { date = dayText() }: VoucherDraft, net: number) {
  const { sql, session } = change
  const [first, last] = [dayText(-NEAR, instantOf(date)), dayText(NEAR, instantOf(date))]
  const months = await sql<{ id: number; summary: string; count: number }>`
    select max(voucher.id) as id, summary, count(distinct voucher.id) as count
    from fin_vouchers as voucher join fin_lines as line
      on line.company = voucher.company and line.voucher = voucher.id
    where voucher.company = ${session.company} and voucher.period >= ${first.slice(0, 7)}
      and voucher.period <= ${last.slice(0, 7)} and source = 'salary_pay' and vdate >= ${first} and vdate <= ${last}
      and code in ${new Names(CASH_SUBJECTS)}
    group by summary having sum(debit - credit) = ${net} and count(distinct voucher.id) > 1`
  for (const { id, summary, count } of months) {
    const question = `已逐张登记过 ${yuan(toYuan(Math.abs(net)))}（${summary}，${count} 张凭证）。是同一笔吗？`
    await isSame(change, { id: twinKey(id), question, same: '同一笔', drops: true })
  }
}

/** A voucher by hand may book several events, as a day's bank statement does: what it holds beside this one. */
function beyond(lines: StoredLine[], codes: readonly string[], net: number) {
  const amountOf = ({ code, debit, credit }: StoredLine) => (codes.includes(code) ? debit - credit : 0)
  const own = lines.find((line) => amountOf(line) === net) ?? lines.find((line) => amountOf(line) / net > 1)
  const others = lines.flatMap((line) => (line === own ? less(line, net) : line))
  const exact = others.find(({ debit, credit }) => credit - debit === net)
  let left = net
  return others.flatMap((line) => {
    const against = line.credit - line.debit
    if ((exact && line !== exact) || against * net <= 0) return line
    const taken = Math.sign(net) * Math.min(Math.abs(left), Math.abs(against))
    left -= taken
    return less(line, -taken)
  })
}

/** What the line holds beside so much on its debit side. */
function less(line: StoredLine, cents: number) {
  const rest = line.debit - line.credit - cents
  return rest ? { ...line, debit: line.debit && rest, credit: line.credit && -rest } : []
}

/** A voucher with the line that `held` the amount, and the invoice of that line. */
type BookedAlike = Booked & { held: number; invoice: number }

/** The vouchers with a line of this amount on one of the accounts, newest first. */
function bookedAlike({ sql, session }: Posting, draft: VoucherDraft, codes: string[], net: number) {
  const { date = dayText(), source } = draft
  const dayAt = (days: number) => dayText(days, instantOf(date))
  const [first, last] = [dayAt(-NEAR), dayAt(NEAR)]
  // Named one by one, the months and accounts are found by the index of the lines.
  const monthAt = (days: number) => dayAt(days).slice(0, 7)
  const [one = '', two = one, three = one] = codes
  const always = codes === CASH_SUBJECTS || source === 'manual' ? 1 : 0
  // A slip may be a part of what somebody has booked in one sum. Only their own words tell that it pays wages.
  const isWages = VOUCHER_SOURCES[source].isWages ? 1 : 0
  const side = Math.sign(net)
  // A debt that is written off isn't paid by that.
  const isLoss = draft.lines.some(({ code }) => code === LOSS) ? 1 : 0
  return sql<BookedAlike>`
    select voucher.id, vno, vdate, summary, source, source_key, names, by_id, by_name, road,
      debit - credit as held, line.invoice
    from fin_lines as line join fin_vouchers as voucher
      on voucher.company = line.company and voucher.id = line.voucher
    where line.company = ${session.company} and line.period in (
        ${monthAt(-NEAR)}, ${monthAt(-15)}, ${monthAt(0)}, ${monthAt(15)}, ${monthAt(NEAR)})
      and code in (${one}, ${two}, ${three}) and (debit - credit = ${net} or (
        ${isWages} = 1 and source = 'manual' and (summary like '%工资%' or summary like '%薪%')
        and (debit - credit) * ${side} > ${Math.abs(net)}))
      and vdate >= ${first} and vdate <= ${last} and undone = 0 and (${always} = 1 or source = 'manual')
      and ${isLoss} = (select count(*) from (select 1 from fin_lines as loss
        where loss.company = line.company and loss.voucher = line.voucher and loss.code = ${LOSS} limit 1) as any_loss)
    order by voucher.id desc limit 50`
}

/**
 * Whether the booked voucher certainly tells of another event: it names another record, or the same person has entered it on
 * the same screen, whose form has shown them what they had entered.
 */
async function isOther(change: Posting, draft: VoucherDraft, booked: Booked) {
  const { session, entry } = change
  if (booked.by_id === session.user && booked.road === entry?.road) return true
  const own: Record<string, unknown> = namesIn(draft)
  const others = Object.entries(JSON.parse(booked.names) as Record<string, string>)
  const differing = others.filter(([kind, name]) => own[kind] !== undefined && own[kind] !== name)
  if (differing.some(([kind]) => kind !== 'party')) return true
  const [[, name] = []] = differing
  const debt = draft.lines.find(({ code }) => DEBTS.includes(code))
  if (!name || !debt) return Boolean(name)
  // One may have been booked before somebody told whose name it bears.
  const whoIs = await whoIsOn(change, debt.code)
  return whoIs.named(name).name !== whoIs.named(String(own.party)).name
}
