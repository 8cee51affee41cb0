/** Keeps forms that are being filled in, on this device and for this user. */
import { isQuestion } from '../../../api/question'
import { entersText } from '../../../api/shell/momentary'
import { DAY } from '../../../api/times'
import { keepAnswers } from '../../kit/dialogs'
import { type Copy, endCopy, formsSentBy, typing, useStore } from '../../kit/half-written'
import { opened } from '../routing/openings'
import { lastPress } from '../routing/press'
import { onChange } from '../requests/rest'
import { device, HALF_WRITTEN, personalKey } from './device'

type Kept = Record<string, Copy & { at: number }>

/** Longer than that, nobody remembers the form. */
const KEPT = 3 * DAY
/** A field that holds more has pictures in it, for which the device has no room. */
const LONGEST = 50_000

const all = () => device.read<Kept>(personalKey(HALF_WRITTEN), {})

onChange((path) => {
  const forms = entersText(path) ? formsSentBy(lastPress()?.button) : []
  return (reply) => {
    if (reply.ok ? !isQuestion(reply.data) : reply.offline) forms.forEach(endCopy)
  }
})

keepAnswers(typing)
useStore({
  place() {
    const { name, chat, values } = opened().step
    return [name, ...values, ...(chat ? [chat] : [])]
  },
  all,
  keep(key, typed) {
    // At a sign-out, the page outlives its user for a moment.
    if (device.get('ly_user') === null) return
    const before = all()
    const fields = Object.entries(typed)
    const short = fields.filter(([, value]) => JSON.stringify(value).length <= LONGEST)
    if (!short.length && !(key in before)) return
    const { [key]: _, ...others } = before
    const kept = Object.fromEntries(Object.entries(others).filter(([, { at }]) => at > Date.now() - KEPT))
    const isCut = short.length < fields.length
    if (short.length) kept[key] = { at: Date.now(), typed: Object.fromEntries(short), isCut }
    if (Object.keys(kept).length) device.write(personalKey(HALF_WRITTEN), kept)
    else device.remove(personalKey(HALF_WRITTEN))
  },
})
