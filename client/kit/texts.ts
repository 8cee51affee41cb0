/** Texts: joined, cut short and read from files. */

/** Joins what is there with " · ". */
export const dotted = (...parts: unknown[]) => parts.filter(Boolean).join(' · ')

/** A file's text. Spreadsheet programs on Chinese systems save theirs in GB 18030. */
export function decodeText(bytes: ArrayBuffer | Uint8Array) {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('gb18030').decode(bytes)
  }
}

/** 2025-03-05 08:05, from a record's time. */
export const minuteOf = (at: string) => at.slice(0, 16)
