/** What all measurements share: the middle of several, the rate of a request, and a line of the report. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** @param {number[]} values */
export function median(values) {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? NaN
}

/**
 * How often a second the request succeeds. See `load.mjs` for what it takes.
 * @param {number} port
 * @param {{ method?: string, path?: string, token: string, body?: string, connections?: number, seconds?: number }} request
 */
export async function load(port, request) {
  const options = JSON.stringify({ port, connections: 128, seconds: 1, ...request })
  const { stdout } = await promisify(execFile)(process.execPath, ['scripts/bench/load.mjs', options])
  return Number(stdout)
}

/**
 * The page loads as on an ordinary phone with an ordinary line.
 * @param {import('playwright-core').CDPSession} devtools
 */
export async function slowDown(devtools) {
  const line = { latency: 150, downloadThroughput: 1_600_000 / 8, uploadThroughput: 750_000 / 8 }
  await devtools.send('Network.enable')
  await devtools.send('Network.emulateNetworkConditions', { offline: false, ...line })
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 4 })
}

/** @param {number} time */
export const milliseconds = (time) => `${time.toFixed(time < 20 ? 1 : 0)} ms`

/**
 * A number is a time in milliseconds.
 * @param {string} name
 * @param {string | number} value
 */
export function row(name, value, aim = '') {
  const text = typeof value === 'number' ? milliseconds(value) : value
  console.log(`${name.padEnd(44)}${text.padStart(10)}   ${aim}`)
}
