/** The demonstration company's cameras, whose pictures are drawn. They raise no alarms. */
import { DEMO_COMPANY } from '../../../api/demo'
import { HOUR, timeText } from '../../../api/times'
import { type Change, newId } from '../../base/database'
import { newToken } from '../../base/caller'
import { greyPng } from '../../base/png'
import { words } from '../../outside/cameras/ffmpeg'
import { type CameraRow, putCamera } from './records'

export const isDemo = ({ company, ip }: CameraRow) => company === DEMO_COMPANY && ip === 'demo'

/** ffmpeg's own test picture stands in for a stream. */
export const DEMO_INPUT = words('-re -f lavfi -i testsrc2=size=640x400:rate=15')

export async function fillDemoCameras({ sql }: Change) {
  const common = {
    company: DEMO_COMPANY,
    access_type: 'direct',
    ip: 'demo',
    port: 80,
    username: 'admin',
    online: 1,
  } as const
  const unset = { password: '', rtsp_url: '', rtsp_shown: '', device_serial: '' }
  const places = [
    ['东门', 'hikvision', 1],
    ['纸张仓库', 'hikvision', 1],
    ['印刷车间', 'dahua', 0],
    ['装卸区', 'uniview', 0],
  ] as const
  const ids = places.map(newId)
  for (const [at, [location, brand, ai_enabled]] of places.entries())
    await putCamera(sql, {
      ...common,
      ...unset,
      id: ids[at]!,
      name: `${location}（演示）`,
      location,
      brand,
      channel: at + 1,
      ai_enabled,
    })
  await sql`insert into camera_alarms (company, id, camera, title, detail, picture_key, picture, created_at)
    values (${DEMO_COMPANY}, ${newId()}, ${ids[1]!}, '纸张仓库（演示） 检测到移动', '演示告警 · 画面变化 6%', ${newToken()},
      ${demoStill(2)}, ${timeText(Date.now() - HOUR)})`
}

const [WIDTH, HEIGHT] = [480, 300]

/** A hall with racks, through which a truck drives. Each channel has its own racks. */
export function demoStill(channel: number) {
  const pixels = Buffer.alloc((WIDTH + 1) * HEIGHT)
  const box = (x: number, y: number, width: number, height: number, grey: number) => {
    const [left, right] = [Math.max(0, x), Math.min(WIDTH, x + width)]
    if (left >= right) return
    for (let line = y; line < y + height; line++)
      pixels.fill(grey, line * (WIDTH + 1) + 1 + left, line * (WIDTH + 1) + 1 + right)
  }
  for (let y = 0; y < HEIGHT; y++) box(0, y, WIDTH, 1, y < 170 ? 50 + y / 4 : y / 2)
  for (let rack = 0; rack < 5; rack++) {
    const levels = 1 + ((rack * 3 + channel * 5 + rack * channel) % 4)
    for (let level = 0; level < levels; level++)
      box(20 + rack * 92, 156 - level * 30, 72, 26, 130 + ((rack + level) % 3) * 20)
  }
  for (let x = 10; x < WIDTH; x += 60) box(x, 274, 34, 4, 210)
  const x = (Math.floor(Date.now() / 25 + channel * 150) % (WIDTH + 100)) - 100
  box(x, 200, 70, 46, 235)
  box(x + 72, 214, 28, 32, 205)
  for (const wheel of [10, 74]) box(x + wheel, 242, 16, 14, 25)
  return greyPng(WIDTH, HEIGHT, 8, pixels)
}
