/** What a file must be like to be stored on the back end. */
import { dataAddress } from '../kit/files'

/** In Base64, a larger file wouldn't fit into one request. */
export const isTooLarge = ({ size }: Blob) => size > 20 * 1024 * 1024

/** The file as `POST /files` takes it, which needs a type. Nothing when the file can't be read any more. */
export function uploadData(file: Blob) {
  return dataAddress(file.type ? file : new Blob([file], { type: 'application/octet-stream' }))
}
