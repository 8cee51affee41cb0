/** A room's photos: thumbnails, the big view, and adding some. */
import type { Room } from '../../../api/meetings/rooms'
import { MOST_PHOTOS } from '../../../api/meetings/limits'
import { layer } from '../../kit/dialogs'
import { chooseFiles } from '../../kit/files'
import { pictureUrl } from '../../kit/links'
import { html, note, toast } from '../../kit/page'
import { thumbnails } from '../../kit/pictures'
import { upload } from './meeting-sheets'

type Photos = Room['photos']

/** The first `most` photos and the number of the others. With `remove`, each has a "×". */
export function photosOfRoom(
  photos: Photos,
  { most = MOST_PHOTOS, remove }: { most?: number; remove?: (at: number) => void },
) {
  if (!photos.length) return false
  const shown = photos.slice(0, most).map(({ url }) => url)
  return html`<div class="photos">
    ${thumbnails(shown, remove, (at) => enlarge(photos, at))}
    ${photos.length > most && html`<span class="photo meet-more">+${photos.length - most}</span>`}
  </div>`
}

function enlarge(photos: Photos, at: number) {
  const { url, name } = photos[at]!
  layer(
    (self) =>
      html`<div
        class="viewer always-dark"
        @click=${({ target }: Event) => target instanceof Image || self.close()}
      >
        <img src=${pictureUrl(url)} alt=${name} />
        ${note(`${at + 1} / ${photos.length}`)}
        <button type="button" class="btn">关闭</button>
      </div>`,
    { id: 'meetPhoto', as: 'full' },
  )
}

/** Lets the user choose photos, and adds each to the list when it has been stored. */
export async function addPhotos(photos: Photos, added: () => void) {
  const files = await chooseFiles({ accept: 'image/*', many: true })
  if (!files.length) return
  if (photos.length >= MOST_PHOTOS) return toast('最多 12 张', false)
  toast('上传中...')
  const add = async (file: File) => {
    if (file.size > 8 * 1024 * 1024) return toast(`${file.name} 超过 8MB，已跳过`, false)
    const stored = await upload(file)
    if (stored) photos.push({ url: stored.url, name: stored.name })
    added()
  }
  await Promise.all(files.slice(0, MOST_PHOTOS - photos.length).map(add))
}
