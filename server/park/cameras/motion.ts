import type { Analysis } from '../../../api/park/cameras'

/** A spot has changed when its grey differs by more than this, of 255. */
const SPOT = 25
/** From this share of changed spots on, in percent, something has moved. A clock in the picture's corner stays below it. */
const SHARE = 2

/** Compares two pictures of grey values. Light that changes everywhere alike, as with a passing cloud, is no motion. */
export function motionBetween(before: Uint8Array, now: Uint8Array): Analysis['motion'] {
  const differences = Array.from(now, (grey, at) => grey - before[at]!)
  const usual = differences.toSorted((a, b) => a - b)[differences.length >> 1]!
  const changed = differences.filter((difference) => Math.abs(difference - usual) > SPOT).length
  const score = Math.round((changed * 100) / differences.length)
  return { detected: score >= SHARE, score }
}
