/** Keeps forms that are being filled in, on this device and for this user. */
import { isQuestion } from '../../../api/question'
import { DAY } from '../../../api/times'
import { keepAnswers } from '../../kit/dialogs'
import { handOverChecked, type Typed, typing, useStore } from '../../kit/half-written'
import { opened } from '../openings'
import { onChangeAnswered } from '../rest'
import { device, HALF_WRITTEN, personalKey } from './device'

/** `isCut` where pictures were left out. */
type Kept = Record<string, { at: number; typed: Typed; isCut?: boolean }>

/** Longer than that, nobody remembers the form. */
const KEPT = 3 * DAY
/** A field that holds more has pictures in it, for which the device has no room. */
const LONGEST = 50_000

const all = () => device.read<Kept>(personalKey(HALF_WRITTEN), {})

onChangeAnswered((reply) => {
  if (reply.ok ? !isQuestion(reply.data) : reply.offline) handOverChecked()
})

keepAnswers(typing)
useStore({
  place() {
    const { name, values } = opened().step
    return JSON.stringify([name, values])
  },
  find: (key) => all()[key],
  keep(key, typed) {
    // At a sign-out, the page outlives its user for a moment.
    if (device.get('ly_user') === null) return
    const before = all()
    const fields = Object.entries(typed ?? {})
    const short = fields.filter(([, value]) => (JSON.stringify(value) ?? '').length <= LONGEST)
    const isEmpty = !short.length
    if (isEmpty && !(key in before)) return
    const { [key]: _, ...others } = before
    const recent = Object.entries(others).filter(([, { at }]) => at > Date.now() - KEPT)
    const kept: Kept = Object.fromEntries(recent)
    const isCut = short.length < fields.length
    if (!isEmpty) kept[key] = { at: Date.now(), typed: Object.fromEntries(short), isCut }
    if (Object.keys(kept).length) device.write(personalKey(HALF_WRITTEN), kept)
    else device.remove(personalKey(HALF_WRITTEN))
  },
})
