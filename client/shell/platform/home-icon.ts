/** The system's icon on the device's home screen. */
import { MARK } from '../words/industry'

/** Gives the home screen an icon and a start address of this very page, beside the manifest that the page links. */
export function addHomeIcon() {
  const src = drawIcon()
  const manifest = {
    name: '岚峪',
    short_name: '岚峪',
    start_url: location.origin + location.pathname,
    display: 'standalone',
    background_color: '#f5f7fb',
    theme_color: '#1d4ed8',
    icons: [{ src, sizes: '192x192', type: 'image/png', purpose: 'any maskable' }],
  }
  link('manifest', `data:application/manifest+json,${encodeURIComponent(JSON.stringify(manifest))}`)
  link('apple-touch-icon', src)
}

function link(rel: string, href: string) {
  const id = `own-${rel}`
  const element = document.getElementById(id) ?? document.createElement('link')
  document.head.append(Object.assign(element, { id, rel, href }))
}

function drawIcon() {
  const canvas = Object.assign(document.createElement('canvas'), { width: 192, height: 192 })
  const pen = canvas.getContext('2d')!
  const blue = pen.createLinearGradient(0, 0, 192, 192)
  blue.addColorStop(0, '#1d4ed8')
  blue.addColorStop(1, '#3b82f6')
  pen.fillStyle = blue
  pen.fillRect(0, 0, 192, 192)
  pen.fillStyle = '#fff'
  pen.font = 'bold 108px sans-serif'
  pen.textAlign = 'center'
  pen.textBaseline = 'middle'
  pen.fillText(MARK, 96, 102)
  return canvas.toDataURL('image/png')
}
