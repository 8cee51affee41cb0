/** Tables as CSV that spreadsheet programs open safely, and the lines that people paste. */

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
    const text = asText(harmless(String(cell ?? '')))
    return quotes === 'all' || /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
  }
  return rows.map((cells) => cells.map(field).join(',')).join(lineEnd)
}

/** A spreadsheet program makes a rounded number of an identity card's, unless a tab stands before it. */
const asText = (text: string) => (/^\d{17}[\dXx]$/.test(text) ? `\t${text}` : text)
const TEXT_MARK = /(?<=")\t(?=\d{17}[\dXx]")/g

/** A spreadsheet program would run a text that looks like a formula. Numbers, phone numbers, "-" and "@提醒" are none. */
function harmless(text: string) {
  return /^[=+\-@\t\r]/.test(text) && !/^([+-]?[\d., -]*%?|@\p{Script=Han}+)$/u.test(text) ? `'${text}` : text
}

/** The lines of a pasted or uploaded table that hold anything. A line break within a cell in quotes becomes a blank. */
export function linesOf(text: string): string[] {
  const quoted = /(?<=^|[\t,，;]) *"(?:[^"]|"")*"(?= *(?:[\t,，;\r]|$))/gm
  const whole = text.replace(quoted, (cell) =>
    cell.replace(/\s+/g, (blanks) => (/[\r\n]/.test(blanks) ? ' ' : blanks)),
  )
  return whole.split(/\r\n?|\n/).filter((line) => line.trim())
}

/** Without the titles that stand above a table's headings: lines of a single cell. */
export function belowTitles(lines: string[], isHeading: (cells: string[]) => boolean) {
  const at = lines.slice(0, 5).findIndex((line) => isHeading(cellsOf(line)))
  const isTitle = (line: string) => cellsOf(line).filter(Boolean).length < 2
  return at > 0 && lines.slice(0, at).every(isTitle) ? lines.slice(at) : lines
}

/** A cell as it was before `csvText` made it harmless. */
const unmarked = (cell: string) => cell.replace(/^'(?=[=+\-@])/, '')

/**
 * The cells of a pasted or uploaded line. Where tabs part them, commas group digits or belong to a text; otherwise they
 * do so only within a cell in quotes. `marks` are the characters that part the cells, if they are known.
 */
export function cellsOf(text: string, marks = marksIn(text) || ','): string[] {
  const line = text.replace(TEXT_MARK, '')
  const cell = new RegExp(`[${marks}] *(?:"((?:[^"]|"")*)" *(?=[${marks}]|$)|([^${marks}]*))`, 'g')
  const found = `${marks[0]}${line}`.matchAll(cell)
  return Array.from(found, ([, quoted, plain = '']) =>
    unmarked((quoted?.replaceAll('""', '"') ?? plain).trim()),
  )
}

/** People also type the "|" that a form's note shows between its columns. The most frequent mark parts the cells. */
const MARKS = ['|｜', ';；', ',，']

/** The characters that part a line's cells; empty where there are none. */
export function marksIn(line: string) {
  if (line.includes('\t')) return '\t'
  const counted = MARKS.map((marks) => ({ marks, parts: line.split(new RegExp(`[${marks}]`)).length }))
  const most = counted.reduce((best, each) => (each.parts > best.parts ? each : best))
  return most.parts > 1 ? most.marks : ''
}

/** What to tell the user of lines that can't be read. Each is named. */
export const unreadText = (lines: readonly string[]) =>
  `${lines.length} 行无法识别：${lines.map((line) => `「${line.replaceAll('\t', ' ').trim().slice(0, 60)}」`).join('、')}`
