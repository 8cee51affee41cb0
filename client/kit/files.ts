/** Files in and out: the device's file chooser, downloads, and tables for spreadsheet programs. */
import { type Cell, type CsvForm, csvText } from '../../api/csv'

interface Choice {
  /** As the field's `accept`: `image/*`, `.csv,.txt`. */
  accept?: string
  /** Several at once. */
  many?: boolean
  /** Offers the camera at the back where there is one. */
  camera?: boolean
}

/** Lets the user choose files; none when the chooser is closed without. Must run within a tap. */
export function chooseFiles({ accept = '', many = false, camera = false }: Choice = {}): Promise<File[]> {
  return new Promise((done) => {
    const field = document.createElement('input')
    field.type = 'file'
    field.accept = accept
    field.multiple = many
    if (camera) field.setAttribute('capture', 'environment')
    // Some web views forget a chooser that isn't on the page.
    field.className = 'unseen'
    field.tabIndex = -1
    field.setAttribute('aria-hidden', 'true')
    document.body.append(field)
    const finish = () => {
      field.remove()
      done([...(field.files ?? [])])
    }
    field.addEventListener('change', finish)
    field.addEventListener('cancel', finish)
    field.click()
  })
}

/** A file as a data address, to be sent; nothing when it can't be read, as when it was moved since it was chosen. */
export function dataAddress(file: Blob) {
  return new Promise<string | undefined>((done) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => done(reader.result as string))
    reader.addEventListener('error', () => done(undefined))
    reader.readAsDataURL(file)
  })
}

/** Hands a file to the device's download. */
export function saveFile(name: string, content: Blob | string) {
  const blob =
    typeof content === 'string' ? new Blob([content], { type: 'text/plain;charset=utf-8' }) : content
  const address = URL.createObjectURL(blob)
  saveLink(name, address)
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}

/** The same for an address, such as a drawn picture's data address. */
export function saveLink(name: string, address: string) {
  const link = document.createElement('a')
  link.href = address
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
}

/** A table as a CSV file that spreadsheet programs open directly. */
export function saveCsv(name: string, rows: readonly (readonly Cell[])[], form?: CsvForm) {
  saveFile(name, new Blob(['\uFEFF', csvText(rows, form)], { type: 'text/csv;charset=utf-8' }))
}
