/** How DingTalk's records become what the screens show. */
import type { DingApproval, DingFile, DingPunch } from '../../../api/enterprise/dingtalk'
import { groupBy } from '../../../api/groups'
import { dayText } from '../../../api/times'

export type FormField = { label: string } & ({ text: string } | { images: string[] } | { files: DingFile[] })

export function formFields(values: DingApproval['formValues']): FormField[] {
  return values.flatMap(({ name, value }): FormField[] => {
    const list = listIn(value)
    const [first] = list
    if (!list.length) return plain(name, value)
    if (first?.fileName) return [{ label: name || '附件', files: list.map((file) => file ?? {}) }]
    if (typeof first === 'string' && /^https?:/i.test(first))
      return [{ label: name || '图片', images: list.map(String) }]
    return list.flatMap((part) => (part?.props?.label ? plain(String(part.props.label), part.value) : []))
  })
}

function listIn(value: string) {
  try {
    const list = JSON.parse(value)
    return Array.isArray(list) ? list : []
  } catch {
    return []
  }
}

function plain(label: string, value: unknown): FormField[] {
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value ?? '')
  return ['', 'null', '[]'].includes(text) ? [] : [{ label, text }]
}

/** One group for each person and day: names descending, the newest day first, a day's punches in their order. */
export function punchDays(punches: DingPunch[]) {
  const dayOf = ({ userCheckTime }: DingPunch) => dayText(0, userCheckTime || Date.now())
  return [...groupBy(punches, (punch) => `${punch.userName}|${dayOf(punch)}`)]
    .toSorted(([a], [b]) => b.localeCompare(a))
    .map(([, own]) => ({
      name: own[0]!.userName,
      day: dayOf(own[0]!),
      punches: own.toSorted((a, b) => a.userCheckTime - b.userCheckTime),
    }))
}

/** A punch over Wi-Fi names the access point's hardware address, which tells a reader nothing. */
export const placeOf = ({ location }: DingPunch) =>
  /^[\da-f:]{17}$/i.test(location) ? '' : location.slice(0, 18)
