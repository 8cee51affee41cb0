import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { installPackages } from './programs.mjs'

/** The shell without windows comes first: it opens a page with a fraction of the work. */
const NAMES = [
  'chromium-headless-shell',
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
]
const PACKAGES = ['chromium-headless-shell', 'fonts-noto-cjk', 'fonts-noto-color-emoji']

/** The Chromium that the setting names, else the one on the path. */
export function findChromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM
  const folders = (process.env.PATH ?? '').split(delimiter)
  return NAMES.flatMap((name) => folders.map((folder) => join(folder, name))).find((path) => existsSync(path))
}

/** Installs Chromium where this process may do so; says what to install where it may not. */
export function needChromium() {
  if (findChromium()) return
  installPackages('Chromium and its fonts', PACKAGES)
  if (findChromium()) return
  console.error(
    `The tests need Chromium with Chinese and emoji fonts. On Debian: sudo apt-get install ${PACKAGES.join(' ')}\n` +
      'One that is elsewhere can be named: CHROMIUM=/path/to/chromium npm test',
  )
  process.exit(1)
}
