/** Finds documents for the record that they name, such as a supplier. */
import type { Acting } from '../../base/lists'
import { documentOf, type DocumentRow } from './store'
import { readerOf, shownTo, sightOf } from './who-sees'

/** The expense claims for an order, as far as the caller may see. Newest first. */
export async function claimsFor(reading: Acting, order: string) {
  const { company, user } = reading.session
  const { claims } = await sightOf(reading)
  const rows = await reading.sql<DocumentRow>`
    select d.type, c.data from claim_figures f
    join approval_documents d on d.company = f.company and d.id = f.doc
    join approval_contents c on c.company = f.company and c.doc = f.doc
    where f.company = ${company} and f.project = ${order}
      and (${claims} = 1 or f.doc in (select doc from approval_parts where company = ${company} and user_id = ${user}))
    order by f.doc desc`
  const reader = await readerOf(reading)
  return rows.map((row) => shownTo(reader, documentOf(row)))
}

/** The documents whose type holds `kind` and whose values hold `text`, as far as the caller may see. Newest first. */
async function documentsHolding(reading: Acting, kind: string, text: string) {
  const { company, user } = reading.session
  const { all } = await sightOf(reading)
  // Values are stored as JSON, in which a quote or a backslash is written otherwise.
  const written = JSON.stringify(text).slice(1, -1)
  const rows = await reading.sql<DocumentRow>`
    select d.type, c.data from approval_documents d join approval_contents c on c.company = d.company and c.doc = d.id
    where d.company = ${company} and replace(d.type, ${kind}, '') <> d.type and replace(c.vals, ${written}, '') <> c.vals
      and (${all} = 1 or d.id in (select doc from approval_parts where company = ${company} and user_id = ${user}))
    order by d.id desc`
  const reader = await readerOf(reading)
  return rows
    .map((row) => shownTo(reader, documentOf(row)))
    .filter(({ vals }) => JSON.stringify(vals).includes(written))
}

/** The documents of a kind whose values name this, as the lines of a list. */
export async function documentsNaming(acting: Acting, kind: string, text: string) {
  const found = await documentsHolding(acting, kind, text)
  return found.map(({ no, type, st, by, at }) => ({ no, type, st, by, date: at.slice(0, 10) }))
}
