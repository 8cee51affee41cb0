/** What the parts of a shop's back office share. It lasts as long as the page. */
import type { Shop } from '../../../api/commerce/shop/shops'
import type { Reply } from '../../../api/contract'
import { backendAddress } from '../../kit/backend'
import { html, button, type View } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { typed } from '../../kit/drawing'
import { chooseFiles, dataAddress } from '../../kit/files'
import { field } from '../../kit/form'
import { scalePicture } from '../../kit/pictures'
import { apiPost } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'

export type Tab = 'orders' | 'products' | 'market' | 'reviews' | 'site'

export const office = {
  tab: 'orders' as Tab,
  /** The shop that its user works on, as it was last loaded. What they add goes there. */
  shop: null as Shop | null,
}

/** What fills the back office below its tabs. It is made when it is opened, and keeps its forms while it is shown. */
export interface Body<Data> {
  load(): Promise<Reply<Data>>
  content(data: Data, shop: Shop | null): View | (() => View)
}

/** What a body can do with the back office around it. */
export interface Around {
  /** Shows another body under the same tab, or without one the tab's own. */
  open(make?: (around: Around) => Body<any>): Promise<void>
}

export function openShopTab(tab: Tab) {
  office.tab = tab
  return show('vShop')
}

export const shopAddress = (slug = '') => backendAddress(`/shop/${slug}`)

/** A picture's address, typed or filled in by an upload. */
export function pictureField(label: string, value = '') {
  return field.custom(
    label,
    value,
    (address, change) =>
      html`<div class="search-line">
        <input
          aria-label=${label}
          .value=${typed(address)}
          @input=${(event: Event) => change((event.target as HTMLInputElement).value)}
        />
        ${button('上传', () => pickPicture(change))}
      </div>`,
  )
}

/** Such a picture keeps its see-through parts, and may move. */
const SMALL_PICTURE = 200_000

async function pickPicture(take: (address: string) => void) {
  const [file] = await chooseFiles({ accept: 'image/*' })
  if (!file) return
  // A shop's page shows all its pictures: a photo as the phone took it would be a hundred times as large as needed, and
  // often larger than the back end stores.
  const data = await (file.size > SMALL_PICTURE ? scalePicture(file, { within: 1200 }) : dataAddress(file))
  if (!data) return say('上传失败')
  await saved(apiPost('/shop/upload', { data }), { alert: true, next: ({ url }) => take(url) })
}
