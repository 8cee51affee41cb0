/** The listed words that a text holds, at most eight. The device asks first, and the back end decides. */
export function hitsIn(text: string, words: readonly string[]) {
  const said = text.toLowerCase()
  return words.filter((word) => word && said.includes(word.toLowerCase())).slice(0, 8)
}
