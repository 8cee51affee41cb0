/**
 * The other end of the measurements: sends one request over and over, from a process of its own, on connections
 * that stay open. Prints how many replies a second said `ok`. `#` in the body becomes a number of its own, `*` one of 5,000,
 * `%` one of 300.
 */
import { randomUUID } from 'node:crypto'
import { connect } from 'node:net'

const { port, token, method, path, body = '', connections, seconds } = JSON.parse(process.argv[2])
const head = `${method} /api${path} HTTP/1.1\r\nhost: 127.0.0.1:${port}\r\nauthorization: Bearer ${token}\r\n`
let sent = 0
let count = 0
let running = true

function request() {
  if (method === 'GET') return `${head}\r\n`
  const turn = sent++
  const own = body
    .replace('#', String(turn))
    .replace('*', String(turn % 5000))
    .replaceAll('%', String(turn % 300))
  // A key like the client's: the time, then something random.
  const key = Date.now().toString(36).padStart(9, '0') + randomUUID()
  return `${head}idempotency-key: ${key}\r\ncontent-type: application/json\r\ncontent-length: ${Buffer.byteLength(own)}\r\n\r\n${own}`
}

function open() {
  const socket = connect(port, '127.0.0.1', () => socket.write(request()))
  let missing = 0
  socket.setNoDelay(true)
  socket.on('data', (chunk) => {
    if (missing) missing -= chunk.length
    else {
      const start = chunk.indexOf('\r\n\r\n') + 4
      const text = chunk.latin1Slice(0, start + 10)
      const length = /^content-length: (\d+)/im.exec(text)
      if (!text.startsWith('HTTP/1.1 200') || !text.endsWith('{"ok":true') || !length) {
        console.error(chunk.toString())
        process.exit(1)
      }
      missing = start + Number(length[1]) - chunk.length
    }
    if (missing) return
    count++
    if (running) socket.write(request())
    else socket.end()
  })
}

/** Never sleeps: waking it would cost the server more than the answer does. */
function stayAwake() {
  if (running) setImmediate(stayAwake)
}

const pause = (time) => new Promise((go) => setTimeout(go, time))

stayAwake()
for (let i = 0; i < connections; i++) open()
await pause(1000) // The server's code gets warm.
const before = count
const since = performance.now()
await pause(seconds * 1000)
console.log(
  Math.round(((count - before) / (performance.now() - since)) * 1000),
  process.env.TOTAL ? count : '',
)
running = false
