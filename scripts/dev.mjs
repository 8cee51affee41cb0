/** The client with reload in place, and the back end built and started anew after each change. */
import { spawn } from 'node:child_process'
import { createServer as listen } from 'node:net'
import { build as buildAll, install } from './build.mjs'

install()
await buildAll()
const { build, createServer } = await import('vite')

const port = Number(process.env.PORT || 8080)
const backEndPort = await freePort()
let backEnd

function restart() {
  const stopped = backEnd
  const start = () => {
    backEnd = spawn(process.execPath, ['dist/server/main.js'], {
      env: { ...process.env, PORT: String(backEndPort) },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // The address to open is the client's, which passes requests on.
    backEnd.stdout.on('data', (text) =>
      process.stdout.write(String(text).replace(`:${backEndPort}/`, `:${port}/`)),
    )
  }
  if (!stopped || stopped.exitCode !== null) return start()
  if (stopped.killed) return // The start that waits for its end takes the newest build.
  stopped.once('exit', start)
  stopped.kill('SIGTERM')
}

const client = await createServer({
  configFile: 'vite.config.ts',
  server: {
    port,
    strictPort: true,
    proxy: {
      '/api': `http://127.0.0.1:${backEndPort}`,
      '/visit/': `http://127.0.0.1:${backEndPort}`,
      '^/(shop/|shop\\.html|factory/portal\\.html)': `http://127.0.0.1:${backEndPort}`,
      '/ws': { target: `ws://127.0.0.1:${backEndPort}`, ws: true },
    },
  },
})
await client.listen()

const watcher = await build({
  configFile: 'vite.server.config.ts',
  logLevel: 'warn',
  build: { watch: {} },
})
watcher.on('event', ({ code }) => {
  if (code === 'END') restart()
})
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, async () => {
    backEnd?.kill('SIGTERM')
    await Promise.all([client.close(), watcher.close()])
    process.exit(0)
  })
}

function freePort() {
  return new Promise((done) => {
    const probe = listen().listen(0, '127.0.0.1', () => {
      const { port } = probe.address()
      probe.close(() => done(port))
    })
  })
}
