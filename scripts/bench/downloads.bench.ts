/**
 * 200 people at work, at first alone, and then while 50 phones watch one video, somebody downloads a backup again and
 * again, and 100 connections ask for the video and take nothing.
 */
import { execFileSync, fork } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once, setMaxListeners } from 'node:events'
import { get } from 'node:http'
import { connect } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { openDatabase } from '../../server/base/database'
import { keepFile } from '../../server/base/files'
import { PEOPLE, tokenOf } from './fillers/year'
import { FILLED, inFolder, row } from './harness'
import { crowd, tellAnswers } from './year/crowd'
import { ENGINES, filled, onCopy } from './year/filled'

const VIDEO = 20_000_000
/** What a phone takes in a second. */
const PACE = 2_000_000
const OWNER = PEOPLE[0]!.id

// The downloads run in a process of their own, or the people would wait for each other there.
const [, script = '', port, video] = process.argv
if (video) await download(Number(port), video)
else await measure()

async function measure() {
  await inFolder(async (folder) => {
    const data = await filled(folder, 1)
    const video = await keepVideo(data.folder)
    for (const engine of ENGINES) {
      await onCopy(engine, data.folder, async (port, pid) => {
        tellAnswers(`200 people on ${engine}`, await crowd([port], [FILLED]))
        row('  memory', `${memoryOf(pid)} MB`, '')
      })
      await onCopy(engine, data.folder, (port, pid) => besideDownloads(port, pid, video))
    }
  })
}

async function besideDownloads(port: number, pid: number, video: string) {
  const load = fork(script, [`${port}`, video])
  let most = 0
  const watching = setInterval(() => (most = Math.max(most, memoryOf(pid))), 2000)
  try {
    tellAnswers('The same beside the downloads', await crowd([port], [FILLED]))
  } finally {
    clearInterval(watching)
    load.send('end')
    const [{ videos, backups }] = await once(load, 'message')
    load.kill()
    row('  memory', `${most} MB`, 'at most 1,500 MB')
    row('  videos and backups taken', `${videos} + ${backups}`, '')
  }
}

async function keepVideo(folder: string) {
  const database = await openDatabase({ url: '', folder })
  const video = { type: 'video/mp4', name: '换版.mp4', bytes: randomBytes(VIDEO) }
  const address = await database.change(({ sql }) => keepFile(sql, { company: FILLED, user: OWNER }, video))
  await database.close()
  return address
}

function memoryOf(pid: number) {
  return Math.round(Number(execFileSync('ps', ['-o', 'rss=', '-p', `${pid}`])) / 1000)
}

/** Goes on until it is told to end, and answers how much was taken. */
async function download(port: number, video: string) {
  const headers = { authorization: `Bearer ${tokenOf(FILLED, OWNER)}`, 'content-type': 'application/json' }
  const taken = { videos: 0, backups: 0 }
  const over = new AbortController()
  const { signal } = over
  setMaxListeners(Infinity, signal)

  /** Takes the whole answer, no faster than a phone where a pace is given. */
  async function take(path: string, pace = Infinity) {
    const since = performance.now()
    let bytes = 0
    const [answer] = await once(get({ port, path, headers, signal }), 'response', { signal })
    for await (const piece of answer) {
      bytes += piece.length
      const early = (bytes / pace) * 1000 - (performance.now() - since)
      if (early > 50) await pause(early, undefined, { signal })
    }
  }

  async function watch() {
    for (;;) {
      await take(video, PACE)
      taken.videos++
    }
  }

  async function backUp() {
    const data = JSON.stringify({ store: '客户'.repeat(6_000_000) })
    const origin = `http://127.0.0.1:${port}/api/backup`
    const body = JSON.stringify({ data, note: '手动备份' })
    await fetch(`${origin}/upload`, { method: 'POST', headers, body })
    const { list } = (await (await fetch(`${origin}/list`, { headers })).json()).data
    for (;;) {
      await take(`/api/backup/download?id=${list[0].id}`)
      taken.backups++
      await pause(1000, undefined, { signal })
    }
  }

  /** Asks again once the server has closed it. */
  async function stall() {
    for (;;) {
      const socket = connect(port, '127.0.0.1')
      socket.on('error', () => {})
      socket.write(`GET ${video} HTTP/1.1\r\nhost: 127.0.0.1\r\n\r\n`)
      socket.pause()
      await pause(45_000, undefined, { signal }).finally(() => socket.destroy())
    }
  }

  process.once('message', () => over.abort())
  await Promise.allSettled([
    backUp(),
    ...Array.from({ length: 50 }, watch),
    ...Array.from({ length: 100 }, stall),
  ])
  process.send!(taken)
}
