/** Programs of the system that the tests call. */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

/** Installs the program's Debian package where this process may do so; says what to install where it may not. */
export function needProgram(name, debian = name) {
  const isThere = () => !spawnSync(name, ['-version']).error
  if (!isThere()) installPackages(name, [debian])
  if (isThere()) return
  console.error(`The tests need ${name}. On Debian: sudo apt-get install ${debian}`)
  process.exit(1)
}

/** Does nothing unless this process is root on a system with apt. */
export function installPackages(what, packages) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return
  console.log(`Installing ${what}…`)
  aptGet('update')
  aptGet('install', '--yes', '--no-install-recommends', ...packages)
}

/** A new machine often updates itself at first: while another program holds apt's lock, this waits for it. */
function aptGet(...words) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C' }
  const until = Date.now() + 15 * 60_000
  for (let isWaiting = false; ; isWaiting = true) {
    const { status, stderr } = spawnSync('apt-get', words, {
      stdio: ['ignore', 'ignore', 'pipe'],
      env,
      encoding: 'utf8',
    })
    if (!status) return
    if (!/could not get lock/i.test(stderr) || Date.now() > until) {
      throw new Error(`apt-get ${words[0]} failed:\n${stderr}`)
    }
    if (!isWaiting) console.log('Another program is installing packages. Waiting for it…')
    execFileSync('sleep', ['5'])
  }
}
