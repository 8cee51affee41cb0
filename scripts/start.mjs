/*
 * Builds first, then loads the server, hence the dynamic import.
 */
import { build, install } from './build.mjs'

install()
await build()
await import('../dist/server/main.js')
