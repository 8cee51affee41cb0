/** The text of a file that the user has chosen. */

/** Whether a file is a spreadsheet program's own, of which no text can be read. */
export function isWorkbook(bytes: ArrayBuffer) {
  const start = [...new Uint8Array(bytes.slice(0, 2))].join()
  return start === '80,75' || start === '208,207'
}
export const SAVE_AS_CSV = '这是 Excel 工作簿，不能直接读取\n请在 Excel 中用「另存为」保存为 CSV，再上传'

/** A file's text. Spreadsheet programs on Chinese systems save theirs in GB 18030. */
export function decodeText(bytes: ArrayBuffer | Uint8Array) {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('gb18030').decode(bytes)
  }
}
