/** Live streams as HLS. All viewers of a camera share one ffmpeg, which ends when nobody has read from it for a while. */
import { mkdtempSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { newToken } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import { notInstalled, startHls } from './ffmpeg'

const IDLE = 45_000
/** Each stream keeps a good part of a processor core busy. */
const MOST = 8

interface Stream {
  key: string
  folder: string
  idle: NodeJS.Timeout
  isMissing?: boolean
  stop(): void
}

const streams = new Map<number, Stream>()

/** Answers the key of the camera's stream, once there is something to play. */
export async function openStream(camera: number, input: string[]) {
  const stream = streams.get(camera) ?? start(camera, input)
  stream.idle.refresh()
  const until = Date.now() + 30_000
  while (streams.get(camera) === stream && Date.now() < until) {
    const playlist = await readFile(join(stream.folder, 'index.m3u8'), 'utf8').catch(() => '')
    // A browser's own player gives up on a live playlist of fewer than three segments.
    if (playlist.split('#EXTINF').length > 3) return stream.key
    await wait(100)
  }
  stream.stop()
  if (stream.isMissing) throw notInstalled()
  return refuse('视频流无法连接')
}

/** The playlist or a segment of a running stream. */
export async function readStream(key: string, file: string) {
  const stream = [...streams.values()].find((each) => each.key === key)
  if (!stream || !/^(index\.m3u8|\d+\.ts)$/.test(file)) return undefined
  stream.idle.refresh()
  return readFile(join(stream.folder, file)).catch(() => undefined)
}

export const stopStream = (camera: number) => streams.get(camera)?.stop()
export const stopStreams = () => streams.forEach((stream) => stream.stop())

function start(camera: number, input: string[]) {
  if (streams.size >= MOST) refuse('同时播放的视频流太多，请稍后再试')
  const folder = mkdtempSync(join(tmpdir(), 'factory-stream-'))
  const child = startHls(input, folder)
  const stop = () => {
    if (streams.get(camera) === stream) streams.delete(camera)
    clearTimeout(stream.idle)
    child.kill('SIGKILL')
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
  const stream: Stream = { key: newToken(), folder, stop, idle: setTimeout(stop, IDLE) }
  child.on('error', () => (stream.isMissing = true)).on('close', stop)
  streams.set(camera, stream)
  return stream
}
