/** The positions that attendance keeps as evidence. */
import { html } from '../kit/page'
import type { Position } from '../../api/hr/assessments'
import { FACTORY_COORD, isCoord } from '../../api/hr/attendance-rules'
import { timeText } from '../../api/times'
import { mapLink } from '../kit/links'
import { locate } from '../kit/position'
import { isDemoCompany } from '../shell/storage/lists'

declare const FALLBACK_ADDRESS: string
declare const FALLBACK_COORDINATE: string

/** The place that stands in for a missing position. A real company has one only where the build names it. */
export function plant() {
  return {
    coord: FALLBACK_COORDINATE || (isDemoCompany() ? FACTORY_COORD : ''),
    address: FALLBACK_ADDRESS || '厂区',
  }
}

/** The position that a record keeps as evidence: the device's own, else the plant's if that is known. */
export async function takePosition(): Promise<Position | undefined> {
  // The browser's own time limit doesn't run while it asks for permission.
  const found = await Promise.race([locate(3500), new Promise<undefined>((done) => setTimeout(done, 4000))])
  const [lng = '', lat = ''] = (found?.coord ?? plant().coord).split(',')
  if (!lat) return undefined
  const at = timeText()
  return found
    ? { lat, lng, at, addr: `经纬度 ${lat}, ${lng}`, acc: found.accuracy }
    : { lat, lng, at, addr: plant().address, mock: true }
}

/** " · 地图查看", where the text is a coordinate and the build names a map service. */
export function onMap(text: string) {
  const coord = text.replace(/\s/g, '')
  const address = isCoord(coord) && mapLink(coord, '打卡位置')
  return address && html` · <a class="link" href=${address} target="_blank" rel="noopener">地图查看</a>`
}
