/** The built back end in processes of its own, without a browser. They are killed after each test. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach } from 'vitest'
import type { Reply } from '../api/contract'
import { PASSWORD } from './browser'

/**
 * A live record: `address` and `said` change as the process prints, and `address` is empty until
 * one has been seen.
 */
export interface BackEnd {
  address: string
  process: ChildProcess
  /** What it has printed. */
  said: string
  /** Settles when it serves, or has ended. */
  ready: Promise<void>
}

const started: BackEnd[] = []
const folders: string[] = []
afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries, so nothing is stopped twice. The
  // processes must be gone before their folders are deleted.
  await Promise.all(started.splice(0).map((each) => stop(each, 'SIGKILL')))
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true })
})

export function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'factory-back-end-'))
  folders.push(folder)
  return folder
}

/**
 * Also returns when the process ended without serving. `address` is then empty and `said` holds
 * what it printed.
 */
export async function start(settings: Record<string, string>) {
  const backEnd = launch(settings)
  await backEnd.ready
  return backEnd
}

/** `start` without waiting for it. */
export function launch(settings: Record<string, string>): BackEnd {
  // Runs the built server with the same Node, from a path relative to the project root. Port 0
  // lets the system pick a free one, so the address has to be read from the output. `settings`
  // come last and override the defaults.
  const child = spawn(process.execPath, ['dist/server/main.js'], {
    env: { ...process.env, PORT: '0', DATABASE_URL: '', DEMO_PASSWORD: PASSWORD, ...settings },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  // The callbacks use `backEnd`, which is declared further down. That works because they run only
  // after `launch` has returned.
  const ready = new Promise<void>((go) => {
    child.once('close', () => go())
    for (const stream of [child.stdout, child.stderr])
      stream.on('data', (text) => {
        // Output arrives in arbitrary pieces, so the search covers everything printed so far and
        // not just the latest piece.
        backEnd.said += text
        backEnd.address = /http:\S+:\d+/.exec(backEnd.said)?.[0] ?? ''
        if (backEnd.address) go()
      })
  })
  const backEnd = { address: '', process: child, said: '', ready }
  started.push(backEnd)
  return backEnd
}

export async function stop({ process: child }: BackEnd, signal: NodeJS.Signals) {
  // A process that has already ended emits no further exit event, and waiting for one would hang.
  if (child.exitCode !== null || child.signalCode !== null) return
  child.kill(signal)
  await once(child, 'exit')
}

export async function send(
  { address }: Pick<BackEnd, 'address'>,
  key: string,
  token = '',
  body?: unknown,
): Promise<Reply<any>> {
  // The key joins method and path, so "POST /auth/login" goes to /api/auth/login. The whole reply
  // is returned, refusals included.
  const [method, path] = key.split(' ')
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const response = await fetch(`${address}/api${path}`, { method, headers, body: JSON.stringify(body) })
  return response.json()
}

/**
 * Signing in takes two calls: the password earns a ticket, and the ticket with a company earns the
 * token. The password is the one `launch` passes to the server, so overriding DEMO_PASSWORD there
 * breaks this.
 */
export async function signIn(backEnd: BackEnd, account = '13800000001') {
  const device = { device_type: 'pc', device_id: `${account} test`, device_name: '' }
  const login = { loginType: 'password', account, password: PASSWORD, ...device }
  const { data } = await send(backEnd, 'POST /auth/login', '', login)
  const picked = await send(backEnd, 'POST /auth/pick', '', { ticket: data.ticket, companyId: 8, ...device })
  return picked.data.token as string
}
