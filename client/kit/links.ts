/** Addresses that are safe to open or to show, and copying a text. */
import { backend } from './backend'
import { askText } from './dialogs'
import { toast } from './page'

/** The address if it is safe to open or to show, else an empty text. For every address that somebody typed or sent. */
export function safeUrl(address: string | undefined): string {
  if (!address) return ''
  if (/^data:image\/[\w.+-]+[;,]/i.test(address)) return address
  try {
    const { protocol } = new URL(address, location.href)
    return ['http:', 'https:', 'blob:', 'tel:', 'lanyu:'].includes(protocol) ? address : ''
  } catch {
    return ''
  }
}

/** Where a stored picture is found: those that the back end keeps are known by their path. */
export function pictureUrl(address: string | undefined): string {
  return safeUrl(address?.startsWith('/') ? backend(address) : address)
}

/** Copies a text and says so. Where the device doesn't let us, the user gets it to copy by hand; then false. */
export async function copyText(text: string, done = '已复制', byHand = '请长按或全选复制'): Promise<boolean> {
  if ((await copyByClipboard(text)) || copyByCommand(text)) {
    toast(done)
    return true
  }
  await askText(byHand, text)
  return false
}

async function copyByClipboard(text: string) {
  try {
    // Missing on plain http addresses.
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return false
  }
}

function copyByCommand(text: string) {
  const before = document.activeElement as HTMLElement | null
  const field = document.createElement('textarea')
  field.className = 'unseen'
  field.value = text
  // Under an open dialog nothing can be selected.
  const top = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document.body
  top.append(field)
  field.select()
  try {
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    field.remove()
    before?.focus()
  }
}

declare const MAP_ORIGIN: string

/** The map service's page for "longitude,latitude". Empty when the build names no map service. */
export function mapLink(coordinate: string, name = '单据位置') {
  const position = encodeURIComponent(coordinate).replace('%2C', ',')
  return MAP_ORIGIN && `${MAP_ORIGIN}/marker?position=${position}&name=${encodeURIComponent(name)}`
}
