const MARKS: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** For markup that is built as text, such as a file. Templates escape by themselves. */
export function escHtml(text: unknown) {
  return String(text ?? '').replace(/[&<>"']/g, (mark) => MARKS[mark]!)
}

/** The same for a value between quote marks. */
export const escAttr = escHtml
