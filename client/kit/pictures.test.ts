/*
 * Checks the picture helpers in a real browser, reading the results back pixel by pixel instead of
 * comparing encoded bytes. `drawn` paints a known test image, the helper under test turns it into
 * a data address, and `pixels` decodes that to give its size and colours. The photo and signature
 * tests also put their view on the page and work it through its accessible labels, so a changed
 * label fails them. Both take their box away at the end, which keeps labels unique for later
 * lookups.
 */
import './look.css'
import './kit.css'
import { html, render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { photoStrip, scalePicture } from './pictures'
import { qrModules, qrPngDataUrl } from './qr'
import { signaturePad } from './signature'

/**
 * Expects a width no smaller than the height: at 600 × 400 the red square spans x from 100 to 500.
 * PNG keeps the colours exact.
 */
async function drawn(width: number, height: number) {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  const pen = canvas.getContext('2d')!
  // The middle is red, the rest blue.
  pen.fillStyle = '#00f'
  pen.fillRect(0, 0, width, height)
  pen.fillStyle = '#f00'
  pen.fillRect((width - height) / 2, 0, height, height)
  return new Promise<File>((done) =>
    canvas.toBlob((blob) => done(new File([blob!], 'a.png', { type: 'image/png' }))),
  )
}

async function pixels(address: string) {
  const picture = new Image()
  picture.src = address
  await picture.decode()
  const canvas = document.createElement('canvas')
  canvas.width = picture.width
  canvas.height = picture.height
  const pen = canvas.getContext('2d')!
  pen.drawImage(picture, 0, 0)
  return {
    size: [picture.width, picture.height],
    at: (x: number, y: number) => [...pen.getImageData(x, y, 1, 1).data],
  }
}

// The longer side is held to 900: 4000 × 3000 is scaled by 0.225 to 900 × 675, while 600 × 400 is
// not enlarged.
test.each([
  [4000, 3000, {}, [900, 675], 'jpeg'],
  [1000, 950, {}, [900, 855], 'jpeg'],
  [600, 400, {}, [600, 400], 'jpeg'],
  [600, 400, { square: 200, type: 'image/png' }, [200, 200], 'png'],
] as const)('a picture of %i × %i with %o', async (width, height, scaling, size, type) => {
  const address = (await scalePicture(await drawn(width, height), scaling))!
  expect(address).toMatch(`data:image/${type}`)
  const result = await pixels(address)
  expect(result.size).toEqual(size)
  // Scaled by 0.5 to 300 × 200 and drawn from x = -50, the picture shows only its red middle.
  // Squeezed instead of cropped, it would be blue at x = 2.
  if ('square' in scaling) expect(result.at(2, 100)).toEqual([255, 0, 0, 255])
})

test('photos are added up to the limit, shown, and taken away', async () => {
  const photos: string[] = []
  const place = document.createElement('div')
  document.body.append(place)
  render(photoStrip(photos, { max: 2 }), place)
  const add = (...files: File[]) => {
    const chosen = new DataTransfer()
    for (const file of files) chosen.items.add(file)
    // Stands in for the system's file dialog, for one click only, so it is set up anew before each
    // tap.
    vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (this: HTMLInputElement) {
      this.files = chosen.files
      this.dispatchEvent(new Event('change'))
    })
    return page.getByRole('button', { name: '添加照片' }).click()
  }
  const lastToast = () => [...document.querySelectorAll('.toast')].at(-1)?.textContent
  const picture = await drawn(60, 40)
  // Its bytes can be read but not decoded, which selects this message; it takes no place in the
  // list.
  await add(new File(['no picture'], 'a.png'))
  await expect.poll(lastToast).toBe('图片读取失败')
  await add(picture, picture, picture)
  await expect.poll(lastToast).toBe('最多 2 张')
  expect([photos.length, place.querySelectorAll('img').length]).toEqual([2, 2])
  // The remaining photo moves up and becomes number 1.
  await page.getByRole('button', { name: '删除照片 1' }).click()
  await page.getByRole('button', { name: '查看照片 1' }).click()
  expect([photos.length, document.querySelector('.viewer img')?.getAttribute('src')]).toEqual([1, photos[0]])
  await page.getByRole('button', { name: '关闭' }).click()
  expect(document.querySelector('.viewer')).toBeNull()
  place.remove()
})

test('a single tap signs, a redraw keeps it, clearing takes it back', async () => {
  const pad = signaturePad()
  const place = document.createElement('div')
  document.body.append(place)
  const draw = (title: string) =>
    render(
      html`<p>${title}</p>
        ${pad.view()}`,
      place,
    )
  draw('一')
  await new Promise(requestAnimationFrame)
  expect(pad.data()).toBe('')
  await userEvent.click(place.querySelector('canvas')!)
  draw('二')
  const { size, at } = await pixels(pad.data())
  // The click lands in the canvas's centre, and the corner shows that the background is opaque
  // white.
  expect(at(size[0]! / 2, size[1]! / 2)).toEqual([30, 41, 59, 255])
  expect(at(2, 2)).toEqual([255, 255, 255, 255])
  await page.getByRole('button', { name: '清除' }).click()
  expect(pad.data()).toBe('')
  place.remove()
})

test('a QR picture has the size of its code and captions', async () => {
  expect(qrModules('RTS-A1-1')).toHaveLength(21)
  const { size, at } = await pixels(
    qrPngDataUrl('RTS-A1-1', { cell: 20, title: '1. 印刷', code: 'RTS-A1-1', sub: '画册' }),
  )
  // 21 modules of 20 pixels make 420, leaving 40 on either side.
  expect(size).toEqual([500, 740])
  // The corner of the first finder pattern, below the margin and the title.
  expect([at(45, 135), at(35, 135)]).toEqual([
    [0, 0, 0, 255],
    [255, 255, 255, 255],
  ])
})
