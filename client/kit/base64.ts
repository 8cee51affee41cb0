/** Bytes as text, in standard Base64 with padding. */
export function toBase64(bytes: Uint8Array) {
  let text = ''
  // Each byte becomes one argument of the call, and engines limit how many fit, so 70,000 bytes go
  // in three slices.
  for (let at = 0; at < bytes.length; at += 0x8000)
    text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}

export function fromBase64(text: string) {
  const letters = atob(text)
  const bytes = new Uint8Array(letters.length)
  for (let i = 0; i < bytes.length; i++) bytes[i] = letters.charCodeAt(i)
  return bytes
}
