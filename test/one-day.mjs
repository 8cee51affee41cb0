/**
 * All tests live on one working day, whenever they run: no midnight falls among them, and none fails in January because its
 * last month was last year. `TODAY`, such as "2028-02-29", tries another day.
 */
import { shiftClock } from './clock.mjs'

const { TODAY = '2026-12-29' } = process.env
const lead = Date.parse(`${TODAY}T10:00+08:00`) - Date.now()
shiftClock(() => lead)
