const two = (value: number) => String(Math.floor(value)).padStart(2, '0')

/** Seconds as 03:07. There is no hour part: 62:05. */
export function durationText(seconds: number) {
  return `${two(seconds / 60)}:${two(seconds % 60)}`
}
