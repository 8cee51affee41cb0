/** Enter sends, unless it ends a Chinese word; with the shift key it begins a line. */
export function isSendKey({ key, shiftKey, isComposing, keyCode }: KeyboardEvent) {
  // Some browsers have ended the word by the time they tell of the key; only its old code still says so.
  return key === 'Enter' && !shiftKey && !isComposing && keyCode !== 229
}
