/**
 * What was entered wrongly is taken back: its goods lie where they did, at their cost, with their batches and origins. Of what has come,
 * some may be used by then, so its quantity is put right where it stands. Each subsystem that books goods says here how the record follows
 * for which they moved.
 */
import { groupBy } from '../../../api/groups'
import { figureText, round, toCents, toYuan } from '../../../api/money'
import { dayText } from '../../../api/times'
import { DOCUMENT_KINDS } from '../../../api/warehouse/states'
import { type DocumentsApi, RightQuantity } from '../../../api/warehouse/stock'
import { states } from '../../base/database'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import { heard } from '../../base/hears'
import type { Acting, InCompany } from '../../base/lists'
import type { Mistake } from '../../base/corrections'
import { dayInBooks } from '../../finance/ledger/balances'
import { correctCosts } from '../../finance/ledger/later-costs'
import { batchOf } from '../stock/batches'
import { countFollows } from './counts'
import { undoableAs, undoOf } from './document-log'
import { hadLeft, type Paper, type Papers, papersOf, putRight, standing } from '../costs/document-costs'
import { subjectOfMove } from '../stock/moved-lately'
import { bookStock, type Movement, type StockLine } from '../stock/stock'
import { correctDelivered } from '../costs/bought'

const TAKEN_BACK = '已撤回'

/** `record` is the one that the movement's `undo` named. */
export type Undo = (change: Acting, record: string, papers: Papers) => Promise<unknown>

/** Says how a movement is taken back whose `undo` begins with this name. It refuses what the record doesn't allow any more. */
export const onUndo = (name: string, undo: Undo, isWhole = false) => ({ name, undo, isWhole })

/** The same where the quantity of what has come can't be put right by itself. */
export const onWholeUndo = (name: string, undo: Undo) => onUndo(name, undo, true)

declare module '../../base/hears' {
  interface Hears {
    /** `onUndo` makes it. */
    undo: ReturnType<typeof onUndo>
  }
}

export const undoing: Endpoints<Pick<DocumentsApi, 'POST /wms/doc/undo'>> = {
  'POST /wms/doc/undo': {
    right: { module: 'wms', edit: true },
    body: RightQuantity,
    async run(change, body) {
      const { sql, session } = change
      const [meant] = await sql<Paper>`
        select * from stock_docs where company = ${session.company} and id = ${body.id}`
      const { no, at, undo, st, unit } = meant ?? refuse('单据不存在')
      const { id, qty } = body
      if (st === TAKEN_BACK) refuse(`${no} 已经撤回`)
      const day = at.slice(0, 10)
      const takeBack = undoOf(undo) ?? refuse('这张单据不能撤回\n数量有误的，请按差额补一张入库单或出库单')
      if (qty && undoableAs(meant!) === 'whole') refuse('这张单据只能整张撤回，再重新登记')
      const all = (await papersOf(change, undo, day))!.filter((paper) => paper.no === no) as [
        Paper,
        ...Paper[],
      ]
      // The other papers of its number stand as they are.
      const right = (paper: Paper) => putRight(paper, paper.id === id ? qty! : paper.qty)
      const [first, ...others] = qty ? all.map(right) : all
      // Nobody is asked whether it is the same as what a colleague has entered.
      const own = { ...change, entry: undefined }
      await takeBack(own, undo.split(' ')[1] ?? '', [first!, ...others])
      const told = (paper: Paper) => `${paper.mat} ${figureText(paper.qty)}${paper.unit}`
      if (qty) await audit(change, '更正单据', `${no} ${told(meant!)} → ${figureText(qty)}${unit}`)
      else await audit(change, '撤回单据', `${no} ${all.map(told).join('、')}`, await mistakeIn(change, all))
    },
  },
}

/**
 * Moves the goods of these documents back, which then say so. `mistake` is the movement by which they had moved. Where it has put
 * goods together, `parts` are those of which no document tells, and the last of all takes what is left of the cost. Answers the
 * number of the voucher that books it, if there is one.
 */
export async function moveBack(
  change: Acting,
  papers: Papers,
  mistake: Omit<Movement, 'no' | 'rel' | 'undo'>,
  parts?: readonly StockLine[],
) {
  const [{ no, rel, at }] = papers
  const wrong = papers.filter(({ qty }) => qty)
  // The books of that day are as if nobody had ever entered it.
  const movement = { ...mistake, date: await dayInBooks(change, mistake.date ?? at.slice(0, 10)) }
  const { summary = `撤回 ${no}` } = movement
  const lines: StockLine[] = []
  const moving = wrong.map(({ sku, wh, unit, qty, kind }) => {
    return { sku, wh, unit, qty: hadLeft(kind) ? qty : -qty }
  })
  const countsFollow = (some: typeof moving) => countFollows(change, papers[0].id, some)
  await countsFollow(moving.filter(({ qty }) => qty < 0))
  for (const [sku, own] of groupBy(wrong, (paper) => paper.sku)) {
    const [more, never] = [new Map<number, number>(), new Map<number, { moved: number; cents: number }>()]
    for (const paper of own) {
      const { id, kind, mat, wh, qty, unit, moved } = paper
      const part = 1 - standing([paper])
      const bought = movement.as === 'purchase' && (await correctDelivered(change, paper, summary))
      const cents = bought ? bought.never : Math.round(toCents(paper.cost) * part)
      if (bought) more.set(id, bought.more)
      if (id && moved) never.set(id, { moved: round(moved * part, 6), cents: Math.sign(moved) * cents })
      const line = { sku, wh, unit, batched: qty > 0 ? ('undone' as const) : undefined }
      const short = (held: number) =>
        `${mat} 只剩 ${held} ${unit}，其余已出库或调走。\n请填实际入库的数量；调走的，请先调回`
      const [paid, work] = [toYuan(cents), round(paper.work * part, 6)]
      const batch = qty < 0 ? await batchOf(change, paper) : undefined
      lines.push(
        hadLeft(kind)
          ? { ...line, qty, paid, work }
          : { ...line, qty: -qty, paid: -paid, work: -work, short, batch },
      )
    }
    // Whoever has used these goods has used others, at the cost of those. Their work order reckons once the papers are gone.
    if (never.size) await correctCosts(change, { sku, more, never, summary, by: [papers[0].record] })
  }
  if (parts) {
    lines.push(...parts)
    lines.at(-1)!.paid = 'parts'
  }
  for (const paper of wrong) await (paper.left ? keepPaper(change, paper) : dropPaper(change, paper))
  const { vno } = await bookStock(change, lines, { ...movement, no, rel, undoes: true })
  if (hadLeft(papers[0].kind)) for (const listener of heard('goodsBack')) await listener(change, papers)
  await countsFollow(moving.filter(({ qty }) => qty > 0))
  return vno
}

/**
 * What the log keeps of these papers for whoever enters them anew: also their place, where that may cost something else by now, others have
 * been used or counted since, or whoever has worked on them has sent the bill.
 */
export async function mistakeIn({ sql, session }: InCompany, papers: Papers): Promise<Mistake> {
  const [{ id: paper, at, served = '', party = '' }] = papers
  const goods = papers.map(({ sku, qty, kind }) => ({ sku, moved: hadLeft(kind) ? -qty : qty }))
  const mistake = { day: at.slice(0, 10), about: subjectOfMove(goods, { served, party }) }
  if (at < dayText()) return { ...mistake, paper }
  for (const { id, sku, moved } of papers) {
    const [other] = await sql`select 1 as one from stock_docs
      where company = ${session.company} and sku = ${sku} and id > ${id} and moved * ${moved} < 0
      union all select 1 from stock_invoiced where company = ${session.company} and doc = ${-id} and bought = 0 limit 1`
    if (other) return { ...mistake, paper }
  }
  return mistake
}

const OUT = states(DOCUMENT_KINDS, 'out')

/** Its cost has been put right by then. */
const keepPaper = ({ sql, session }: InCompany, { id, qty, left = 0, moved, work }: Paper) =>
  sql`update stock_docs set qty = ${left}, moved = ${round((moved * left) / (qty + left), 6)},
      work = work - ${round((work * qty) / (qty + left), 6)}
    where company = ${session.company} and id = ${id}`

/** Documents that were a mistake stay in the log, and say so. */
export async function dropPaper({ sql, session }: InCompany, { sku, no }: Pick<Paper, 'sku' | 'no'>) {
  const own = await sql<Paper>`
    select id, qty, unit, rel from stock_docs
    where company = ${session.company} and sku = ${sku} and no = ${no} and no <> '' and st <> ${TAKEN_BACK}`
  for (const { id, qty, unit, rel } of own)
    await sql`update stock_docs
      set qty = 0, moved = 0, owed = 0, undo = '', st = ${TAKEN_BACK}, rel = ${`${rel}（已撤回 ${figureText(qty)} ${unit}）`}
      where company = ${session.company} and id = ${id}`
}

/** The records for which goods had left by documents that were taken back, to be entered anew. */
export async function takenBackLately({ sql, session }: InCompany, sku: string) {
  const papers = await sql<Pick<Paper, 'record'>>`select record from stock_docs
    where company = ${session.company} and sku = ${sku} and kind in ${OUT} and st = ${TAKEN_BACK} and at >= ${dayText(-31)}
    order by id desc limit 5`
  return papers.map(({ record }) => record)
}
