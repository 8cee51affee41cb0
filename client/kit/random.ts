/** Sixteen random bytes as text. Works on plain http addresses too, as a factory's own network has them. */
export function randomId() {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) =>
    byte.toString(16).padStart(2, '0'),
  ).join('')
}
