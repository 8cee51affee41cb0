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
  const options = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  }
  execFileSync('apt-get', ['update'], options)
  execFileSync('apt-get', ['install', '--yes', '--no-install-recommends', ...packages], options)
}
