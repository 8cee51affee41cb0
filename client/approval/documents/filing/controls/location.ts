/** The location control: the device's position or a typed place, and a photo as proof. */
import { html, button, note, toast } from '../../../../kit/page'
import { askText } from '../../../../kit/dialogs'
import { chooseFiles } from '../../../../kit/files'
import { field } from '../../../../kit/form'
import { tinted } from '../../../../kit/records'
import { locate } from '../../../../kit/position'
import type { Control, Entry } from './entry'

/** The place that stands in when the device can't tell its position. Both are empty unless the build sets them. */
declare const FALLBACK_ADDRESS: string
declare const FALLBACK_COORDINATE: string

export function locationControl(): Control {
  const input = field.text('', { hint: '点击右侧定位或手动填写', max: 200 })
  // Positioning takes seconds. Its result is added to what the control holds by then.
  let latest: Entry
  return (entry, hold, id) => {
    latest = entry
    const change = (part: Partial<Entry> | undefined) => part && hold({ ...latest, ...part })
    const takePhoto = async () => {
      const files = await chooseFiles({ accept: 'image/*', camera: true })
      if (files.length) change({ files })
    }
    const photo = entry.files?.[0]
    return html`<div class="search-line">
        ${input.control(entry.text, (text) => change({ text: text as string }), id)}
        ${button('📍 定位', async () => change(await pickLocation()), 'small', '定位中…')}
        ${button('✎ 设定', async () => change(await setLocationManual(entry.text)), 'small')}
      </div>
      ${button('📷 拍照留证', takePhoto, 'small')}
      ${note(photo ? tinted(`已拍照：${photo.name}`, 'green') : '未拍照')}`
  }
}

async function pickLocation() {
  const found = await locate(3000)
  if (!found) {
    if (FALLBACK_ADDRESS) return { text: FALLBACK_ADDRESS, coord: FALLBACK_COORDINATE || undefined }
    return void toast('定位失败，请手动填写', false)
  }
  const [longitude, latitude] = found.coord.split(',')
  return { text: `定位点 · 经度${longitude} 纬度${latitude}`, coord: found.coord }
}

async function setLocationManual(now: string) {
  const sample = FALLBACK_COORDINATE || '106.55156,29.56301'
  const text = (await askText(`自由设定位置\n可填地址，或「经度,纬度」\n例：${sample}`, now))?.trim()
  if (text === undefined) return undefined
  const isCoordinate = /^-?\d+(\.\d+)?\s*,\s*-?\d+(\.\d+)?$/.test(text)
  return { text, coord: isCoordinate ? text.replace(/\s/g, '') : undefined }
}
