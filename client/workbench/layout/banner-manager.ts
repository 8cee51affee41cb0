/** Where an administrator adds and removes the pictures and videos at the head of the workbench. */
import type { Banner, NewBanner } from '../../../api/workbench/workbench'
import { html, button, link } from '../../kit/page'
import { ask, askText, say, sheet } from '../../kit/dialogs'
import { chooseFiles, dataAddress } from '../../kit/files'
import { field, form } from '../../kit/form'
import { scalePicture } from '../../kit/pictures'
import { row, rows } from '../../kit/records'
import { saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { media } from './banners'
import { redraw } from '../../shell/routing/routing'
import { DASHBOARD } from '../dashboard'

/**
 * Applies to the file as chosen, before any scaling: 12 * 1024 * 1024 is 12,582,912 bytes, and a
 * file of exactly that size still passes. The note in the sheet spells out its own 12MB and must
 * be changed along with it.
 */
const MEGABYTES = 12

/**
 * A banner comes in as a file, sent as data, or as an address, sent as url; both ways end in add.
 * The address form is made outside the sheet's drawing function, so drawing again doesn't replace
 * it with an empty one.
 */
export function manageBanners() {
  const address = form({
    url: field.text('也可以直接粘贴网络地址', {
      as: 'url',
      hint: 'https://…/banner.jpg',
      required: '请填写地址',
    }),
  })

  const add = (banner: NewBanner) =>
    saved(apiPost('/dashboard/banner/save', banner), { done: '✅ 已添加', stays: true, next: redraw })

  // The size is checked before the file is read, so one that is too large costs no decoding.
  // Choosing nothing ends it without a message.
  const pick = async () => {
    const [file] = await chooseFiles({ accept: 'image/*,video/*' })
    if (!file) return
    if (file.size > MEGABYTES * 1024 * 1024) return say(`文件超过 ${MEGABYTES}MB`)
    const data = await readMedia(file)
    if (!data) return say('读取失败，请换一个文件')
    // A missing answer becomes an empty title, for which the list shows 视频 or 图片.
    const title = (await askText('给这张图/视频起个标题（可留空）')) ?? ''
    await add({ data, title })
  }
  const paste = async (url: string) => {
    const title = (await askText('标题（可留空）')) ?? ''
    // The address is cleared only once it is saved; otherwise it stays in the field for another
    // try.
    if (await add({ url, title })) address.reset()
  }
  const remove = async ({ id }: Banner) =>
    (await ask('确定删除这条内容？')) && saved(apiPost('/dashboard/banner/del', { id }), { done: '已删除' })

  sheet('企业风采', () => {
    const line = (banner: Banner) =>
      row({
        icon: media(banner),
        title: banner.title || (banner.type === 'video' ? '视频' : '图片'),
        end: link('删除', () => remove(banner)),
      })
    return html`<p class="note">展示在企业工作台顶部的图片或视频（建议 16:6，单张 ≤12MB）</p>
      ${rows(DASHBOARD.banners.map(line), '还没有内容')}
      ${button('📤 上传图片 / 视频', pick, 'main', '上传中…')}
      ${address.view('添加', ({ url }) => paste(url))}`
  })
}

/** Everyone loads a banner at each look, so a photo is made as small as its place needs. */
function readMedia(file: File) {
  // A GIF goes the way of the videos, unscaled, because redrawing it as a still picture would lose
  // its movement.
  const isPhoto = file.type.startsWith('image/') && file.type !== 'image/gif'
  return isPhoto ? scalePicture(file, { within: 2000, quality: 0.8 }) : dataAddress(file)
}
