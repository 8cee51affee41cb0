/**
 * Everything that ffmpeg does for cameras. It is started without a shell, and what it prints is never shown or logged:
 * that holds passwords.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { isIPv6 } from 'node:net'
import { Refusal, refuse } from '../../base/endpoints'
import { allowedAddress } from '../addresses'

/** The arguments with which ffmpeg reads a stream. It gets the checked IP address, and may speak nothing but RTSP. */
export async function streamInput(address: string) {
  const url = new URL(address)
  if (url.protocol !== 'rtsp:') refuse('视频流地址应以 rtsp:// 开头')
  const ip = await allowedAddress(url.hostname)
  url.hostname = isIPv6(ip) ? `[${ip}]` : ip
  return [
    ...words(
      '-protocol_whitelist rtsp,rtp,tcp -rtsp_transport tcp -allowed_media_types video -timeout 5000000 -analyzeduration 500000 -f rtsp -i',
    ),
    url.href,
  ]
}

/** One picture of a stream, as a JPEG. */
export function frameOf(input: string[]) {
  return run([...input, ...words('-frames:v 1 -q:v 5 -f mjpeg pipe:1')], '视频流无法连接')
}

/** A picture as 64 × 36 grey values, which is enough to see motion and too little to see noise. */
export function greysOf(picture: Buffer) {
  return convert(picture, '-vf scale=64:36:flags=area -pix_fmt gray -f rawvideo')
}

/** A JPEG small enough to keep with an alarm. */
export function smallCopyOf(picture: Buffer) {
  return convert(picture, '-vf scale=min(960\\,iw):-2 -q:v 6 -f mjpeg')
}

/**
 * Starts writing HLS into the folder. The video is encoded anew, as browsers don't play what many cameras send. It ends
 * after six hours, so that a back end that was killed leaves no ffmpeg running for ever.
 */
export function startHls(input: string[], folder: string) {
  const output =
    '-t 21600 -an -vf scale=2*trunc(min(1280\\,iw)/2):-2 -r 15 -c:v libx264 -preset ultrafast -tune zerolatency -pix_fmt yuv420p -g 15 ' +
    '-f hls -hls_time 1 -hls_list_size 6 -hls_flags delete_segments+temp_file -hls_segment_filename %d.ts index.m3u8'
  const child = start([...input, ...words(output)], folder)
  child.stdin.end()
  child.stdout.resume()
  return child
}

export const notInstalled = () => new Refusal('服务器未安装 ffmpeg，无法处理视频', 200)

export const words = (text: string) => text.split(' ')

function convert(picture: Buffer, output: string) {
  const format = picture[0] === 0xff ? 'jpeg_pipe' : 'png_pipe'
  return run(words(`-f ${format} -i pipe:0 -frames:v 1 ${output} pipe:1`), '画面无法解析', picture)
}

function run(options: string[], failure: string, input?: Buffer) {
  return new Promise<Buffer>((done, fail) => {
    const child = start(options)
    const timer = setTimeout(() => child.kill('SIGKILL'), 12_000)
    const parts: Buffer[] = []
    child.stdout.on('data', (part) => parts.push(part))
    child.stdin.on('error', () => {}).end(input)
    child.on('error', () => fail(notInstalled()))
    child.on('close', (code) => {
      clearTimeout(timer)
      if (code === 0 && parts.length && !redirected.has(child)) done(Buffer.concat(parts))
      else fail(new Refusal(failure, 200))
    })
  })
}

const redirected = new WeakSet<ChildProcess>()

/**
 * A camera may redirect ffmpeg to an address that nobody has checked, and no option forbids that. So ffmpeg is ended as
 * soon as it says so: it may have knocked there, but no picture from there is used.
 */
function start(options: string[], cwd?: string) {
  const child = spawn(process.env.FFMPEG || 'ffmpeg', ['-nostdin', '-nostats', ...options], { cwd })
  let printed = ''
  child.stderr.on('data', (part) => {
    printed = printed.slice(-20) + part
    if (!printed.includes('Redirecting to')) return
    redirected.add(child)
    child.kill('SIGKILL')
  })
  return child
}
