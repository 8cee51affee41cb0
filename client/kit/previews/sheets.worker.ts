/** Answers the bytes of a workbook or a CSV file with its sheets, or with null when they can't be read. */
import { read, utils, type WorkSheet } from '@e965/xlsx'
import { decodeText } from '../file-text'
import { withTrueSizes } from './archive'

export interface Sheet {
  name: string
  table: string
  /** The sheet goes on beyond what the table shows. */
  isCut: boolean
}

const MOST = { rows: 500, columns: 50 }

addEventListener('message', ({ data }: MessageEvent<Uint8Array>) => {
  try {
    // Text is taken as it stands: a number of twenty digits must not turn into 2.5E+19.
    const options = { sheetRows: MOST.rows + 1, cellHTML: false, cellFormula: false, raw: true }
    const book = isBinary(data)
      ? read(withTrueSizes(data), options)
      : read(decodeText(data), { ...options, type: 'string' })
    postMessage(book.SheetNames.map((name) => sheetOf(name, book.Sheets[name])))
  } catch {
    postMessage(null)
  }
})

function sheetOf(name: string, sheet?: WorkSheet): Sheet {
  if (!sheet?.['!ref']) return { name, table: '', isCut: false }
  const { s: first, e: last } = utils.decode_range(sheet['!ref'])
  const end = { r: Math.min(last.r, MOST.rows - 1), c: Math.min(last.c, first.c + MOST.columns - 1) }
  sheet['!ref'] = utils.encode_range(first, end)
  const table = utils.sheet_to_html(sheet, { header: '', footer: '' })
  return { name, table, isCut: end.r < last.r || end.c < last.c }
}

const isBinary = (bytes: Uint8Array) => bytes.subarray(0, 512).includes(0)
