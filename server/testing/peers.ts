/** Devices for tests, on this machine's loopback address: a real MQTT broker and Modbus server, and stand-ins for the rest. */
import { execFileSync, spawn } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { createServer as createWebServer, type IncomingHttpHeaders } from 'node:http'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'
import { Aedes } from 'aedes'
import { ServerTCP } from 'modbus-serial'
import mqtt from 'mqtt'
import { onTestFinished } from 'vitest'
import { freePort } from './ports'

export interface Asked {
  method: string
  url: string
  headers: IncomingHttpHeaders
  body: string
}

export class Status {
  constructor(
    readonly code: number,
    readonly headers: Record<string, string> = {},
  ) {}
}

/** A web server for one test. It answers bytes and texts as they are, and anything else as JSON. */
export async function standIn(answer: (asked: Asked) => unknown, wantedPort = 0) {
  const asked: Asked[] = []
  const server = createWebServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray()).toString()
    asked.push({ method: request.method!, url: request.url!, headers: request.headers, body })
    const reply = (await answer(asked.at(-1)!)) ?? new Status(404)
    if (reply instanceof Status) response.writeHead(reply.code, reply.headers).end()
    else response.end(typeof reply === 'string' || reply instanceof Buffer ? reply : JSON.stringify(reply))
  })
  const port = await listen(server, wantedPort)
  return { port, address: `http://127.0.0.1:${port}`, asked }
}

/** A broker that takes only the password "pw", and a subscriber to everything on it. */
export async function openBroker() {
  const broker = await Aedes.createBroker({
    authenticate: (_, __, password, done) => done(null, String(password) === 'pw'),
  })
  const address = `mqtt://127.0.0.1:${await listen(createServer(broker.handle))}`
  const client = await mqtt.connectAsync(address, { username: 'device', password: 'pw' })
  const heard: [topic: string, payload: string][] = []
  client.on('message', (topic, payload) => heard.push([topic, payload.toString()]))
  await client.subscribeAsync('#')
  onTestFinished(() => (client.end(true), broker.close()))
  return { address, client, heard }
}

/** Slave 1 with these holding registers; any other register is an illegal address. */
export async function openModbus(registers: number[]) {
  const port = await freePort()
  const check = (at: number) => {
    if (at >= registers.length) throw { modbusErrorCode: 2 }
    return at
  }
  const vector = {
    getHoldingRegister: (at: number) => registers[check(at)]!,
    setRegister: (at: number, value: number) => void (registers[check(at)] = value),
  }
  const server = new ServerTCP(vector, { host: '127.0.0.1', port, unitID: 1 })
  await once(server, 'initialized')
  onTestFinished(() => server.close(() => {}))
  return `127.0.0.1:${port}/1`
}

/** A grey JPEG, with a white square of this side in it. */
export function jpeg(square = 0) {
  const source = `color=gray:s=320x180${square ? `,drawbox=w=${square}:h=${square}:c=white:t=fill` : ''}`
  return execFileSync('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    source,
    '-frames:v',
    '1',
    '-f',
    'mjpeg',
    '-',
  ])
}

/** A camera's RTSP side for admin with this password: H.264 from ffmpeg, passed on over the RTSP connection. */
export async function openRtsp(password: string) {
  const viewers = new Set<Socket>()
  const packets = createSocket('udp4').bind(0, '127.0.0.1')
  await once(packets, 'listening')
  packets.on('message', (packet) => {
    for (const viewer of viewers)
      viewer.write(Buffer.concat([Buffer.from([36, 0, packet.length >> 8, packet.length & 255]), packet]))
  })
  const { port } = packets.address()
  const options =
    '-re -f lavfi -i testsrc2=s=320x180:r=10 -t 200 -c:v libx264 -preset ultrafast -tune zerolatency -g 5 -f rtp -rtpflags skip_rtcp'
  const encoder = spawn('ffmpeg', [...options.split(' '), `rtp://127.0.0.1:${port}`], { stdio: 'ignore' })
  onTestFinished(() => void (encoder.kill('SIGKILL'), packets.close()))

  const description = 'v=0\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=control:track\r\n'
  const server = createServer((socket) => {
    socket.on('error', () => {}).on('close', () => viewers.delete(socket))
    socket.on('data', (data) => {
      const [, method, number] = /([A-Z_]+) rtsp:.*?CSeq: (\d+)/s.exec(data.toString()) ?? []
      const reply = (status: string, rest: string) =>
        socket.write(`RTSP/1.0 ${status}\r\nCSeq: ${number}\r\n${rest}`)
      if (!method) return
      if (!data.includes(`Basic ${btoa(`admin:${password}`)}`))
        reply('401 Unauthorized', 'WWW-Authenticate: Basic realm="c"\r\n\r\n')
      else if (method === 'DESCRIBE')
        reply('200 OK', `Content-Length: ${description.length}\r\n\r\n${description}`)
      else reply('200 OK', 'Session: 1\r\nTransport: RTP/AVP/TCP;unicast;interleaved=0-1\r\n\r\n')
      if (method === 'PLAY') viewers.add(socket)
    })
  })
  return { port: await listen(server), viewers }
}

/** An RTSP server that sends everybody on to another address. Answers its port. */
export function openRtspDetour(address: string) {
  const server = createServer((socket) => {
    socket.on('error', () => {})
    socket.on('data', () => socket.write(`RTSP/1.0 302 Moved\r\nCSeq: 1\r\nLocation: ${address}\r\n\r\n`))
  })
  return listen(server)
}

async function listen(server: Server, port = 0) {
  await once(server.listen(port, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  return (server.address() as AddressInfo).port
}
