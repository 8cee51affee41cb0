import { timeText } from '../../api/times'

/** Puts the company's time in front of whatever the back end logs. */
export function logWithTimes() {
  for (const level of ['log', 'warn', 'error'] as const) {
    const print = console[level].bind(console)
    console[level] = (...parts) => print(timeText(), ...parts)
  }
}
