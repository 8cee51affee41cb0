/** Paper was bought by the ton, and a sheet's weight was mistyped: as many sheets lie there as the right one says, and have cost the same. */
import { inUnit, wholePieces } from '../../api/warehouse/units'
import type { Hears } from '../base/hears'
import { wasMistyped } from '../base/mistyped'
import { type Paper, putRight } from '../warehouse/costs/document-costs'
import { moveBack } from '../warehouse/documents/undoing'
import { INBOUND_NOTES } from './hub/records'

export const reweigh: Hears['weighed'] = async (change, { sku, name, kg }) => {
  const { sql, session } = change
  const papers = await sql<Paper>`select * from stock_docs
    where company = ${session.company} and sku = ${sku} and undo like 'receipt %' and qty > 0 order by id`
  const wrong: Paper[] = []
  for (const paper of papers) {
    const line = (await INBOUND_NOTES.get(change, paper.no))?.lines.find((each) => each.sku === sku)
    if (!line || inUnit(1, line.unit, paper.unit)) continue
    const qty = inUnit(line.qty, line.unit, paper.unit, kg)
    if (qty) wrong.push({ ...putRight(paper, wholePieces(qty, line.unit, paper.unit)), cost: 0 })
  }
  const used = `${wrong.length} 次到货`
  if (!wrong.length || !(await wasMistyped(change, { what: name, used, figure: '单重' }))) return
  for (const paper of wrong)
    await moveBack({ ...change, entry: undefined } as typeof change, [paper], { as: 'other' })
}
