import { myCompany } from '../../shell/company'
import { isDemoCo } from '../../shell/storage/lists'

/** Far ends, viewers, replies and captions are acted out in the demonstration only. A real company sees none. */
export function isSimulated() {
  return isDemoCo() || myCompany().id === undefined
}

export function anyOf<T>(choices: readonly T[]): T {
  return choices[Math.floor(Math.random() * choices.length)]!
}
