/** Choosing, scaling and showing pictures. */
import { type TemplateResult } from 'lit-html'
import { layer } from './dialogs'
import { part } from './drawing'
import { drawAgain } from './following'
import { chooseFiles, dataAddress } from './files'
import { pictureUrl } from './links'
import { html, toast } from './page'
import './styles/pictures.css'

export interface Scaling {
  /** The longer side's most pixels; a smaller picture keeps its size. */
  within?: number
  /** The most pixels across, whatever the height, instead of `within`. */
  width?: number
  /** The centre square, exactly this wide, instead of the whole picture. */
  square?: number
  type?: 'image/jpeg' | 'image/png'
  quality?: number
}

/** A picture file as a data address small enough to be stored in a record; nothing when it can't be read. */
export async function scalePicture(
  file: Blob,
  { within = 900, width, square, type = 'image/jpeg', quality = 0.72 }: Scaling = {},
): Promise<string | undefined> {
  const address = URL.createObjectURL(file)
  try {
    const picture = new Image()
    picture.src = address
    await picture.decode()
    const { naturalWidth: wide, naturalHeight: high } = picture
    const fitting = width ? width / wide : within / Math.max(wide, high)
    const scale = square ? square / Math.min(wide, high) : Math.min(1, fitting)
    const canvas = document.createElement('canvas')
    canvas.width = square ?? Math.round(wide * scale)
    canvas.height = square ?? Math.round(high * scale)
    const pen = canvas.getContext('2d')!
    if (type === 'image/jpeg') {
      pen.fillStyle = '#fff'
      pen.fillRect(0, 0, canvas.width, canvas.height)
    }
    const [w, h] = [wide * scale, high * scale]
    if (square) pen.drawImage(picture, (square - w) / 2, (square - h) / 2, w, h)
    else pen.drawImage(picture, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL(type, quality)
  } catch {
    return undefined
  } finally {
    URL.revokeObjectURL(address)
  }
}

interface Choice extends Scaling {
  /** Offers the camera at the back at once; otherwise the device asks. */
  camera?: boolean
  /** The largest file in megabytes. */
  megabytes?: number
}

/** Lets the user choose one picture and scales it. What is wrong with it is told; then nothing comes back. */
export async function choosePicture(choice: Choice = {}): Promise<string | undefined> {
  const [file] = await chooseFiles({ accept: 'image/*', camera: choice.camera })
  return file && readPicture(file, choice)
}

/** Scales a chosen file, or tells what is wrong with it. */
export async function readPicture(file: File, choice: Choice) {
  const { megabytes = Infinity } = choice
  if (file.size > megabytes * 1024 * 1024) return void toast(`图片太大，请选 ${megabytes}MB 以内`, false)
  const picture = await scalePicture(file, choice)
  if (picture) return picture
  const isReadable = (await dataAddress(file)) !== undefined
  return void toast(isReadable ? '图片读取失败' : '文件读取失败', false)
}

interface Strip extends Choice {
  max?: number
  /** Hears of each change. */
  changed?: () => unknown
}

/** The photos of a form: each opens full screen and has a "×", the last tile adds one. It changes the list itself. */
export function photoStrip(photos: string[], options: Strip = {}): TemplateResult {
  const { max = 9, changed } = options
  const tell = () => {
    drawAgain()
    changed?.()
  }
  const add = async () => {
    const files = await chooseFiles({
      accept: 'image/*',
      many: max > 1 && !options.camera,
      camera: options.camera,
    })
    for (const file of files) {
      if (photos.length >= max) {
        toast(`最多 ${max} 张`, false)
        break
      }
      const picture = await readPicture(file, options)
      if (picture) photos.push(picture)
      tell()
    }
  }
  const draw = () =>
    html`${thumbnails(photos, (at) => {
        photos.splice(at, 1)
        tell()
      })}<button type="button" class="photo add" aria-label="添加照片" @click=${add}>＋</button>`
  return html`<div class="photos">${part(draw)}</div>`
}

/** Photos that only show: a tap opens one full screen. */
export function photoRow(photos: readonly string[]): TemplateResult {
  return html`<div class="photos">${thumbnails(photos)}</div>`
}

/** The photos' tiles, for a `.photos` box. With `remove`, each has a "×". */
export function thumbnails(
  photos: readonly string[],
  remove?: (at: number) => void,
  open = (at: number) => previewImg(photos[at]!),
) {
  return photos.map(
    (photo, at) =>
      html`<div class="photo">
        <button type="button" aria-label="查看照片 ${at + 1}" @click=${() => open(at)}>
          <img src=${pictureUrl(photo)} alt="" loading="lazy" />
        </button>
        ${
          remove &&
          html`<button type="button" class="off" aria-label="删除照片 ${at + 1}" @click=${() => remove(at)}>
            ×
          </button>`
        }
      </div>`,
  )
}

/** Shows a picture full screen; a tap anywhere closes it. An unsafe address opens nothing. */
export function previewImg(address: string) {
  const safe = pictureUrl(address)
  if (!safe) return
  layer(
    (self) =>
      html`<button class="viewer" aria-label="关闭" @click=${self.close}><img src=${safe} alt="" /></button>`,
    {
      id: 'imgView',
      as: 'full',
    },
  )
}
