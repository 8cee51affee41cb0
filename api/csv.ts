/** Tables as CSV that spreadsheet programs open safely. */

export type Cell = string | number | boolean | null | undefined

export interface CsvForm {
  /** `needed` quotes only fields that hold a comma, a quote mark or a line break. */
  quotes?: 'all' | 'needed'
  lineEnd?: '\r\n' | '\n'
}

export function csvText(
  rows: readonly (readonly Cell[])[],
  { quotes = 'all', lineEnd = '\r\n' }: CsvForm = {},
): string {
  const field = (cell: Cell) => {
    const text = harmless(String(cell ?? ''))
    return quotes === 'all' || /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
  }
  return rows.map((cells) => cells.map(field).join(',')).join(lineEnd)
}

/** A spreadsheet program would run a text that looks like a formula. Numbers, phone numbers and "-" are none. */
function harmless(text: string) {
  return /^[=+\-@\t\r]/.test(text) && !/^[+-]?[\d., -]*%?$/.test(text) ? `'${text}` : text
}
