/*
 * Asks the checks of the given subsystems one after another and merges their findings by name, so
 * a later finding replaces an earlier one of the same name. `CHECKS` then sets the order of the
 * items, and names without a finding drop out. The states of the remaining items give the score
 * and its level.
 */
import { CHECKS, type Findings, type HealthApi, type HealthCheck } from '../../../api/finance/ledger/health'
import type { Subsystem } from '../../base/subsystem'
import { READ } from './requests'

/** 数据体检: how complete the data behind the books is, by what each subsystem finds in its own records. */
export const healthOver = (others: readonly Subsystem[]): Subsystem<HealthApi> => ({
  endpoints: {
    'GET /fin/health': {
      right: READ,
      async run(reading) {
        const found: Findings = {}
        for (const check of others.flatMap(({ checks = [] }) => checks))
          Object.assign(found, await check(reading))
        const items = Object.entries(CHECKS).flatMap(([name, [mod, action, actionName]]): HealthCheck[] => {
          const [state, hint, cure] = found[name as keyof Findings] ?? []
          return state ? [{ mod, name, hint: hint!, state, action, actionName, ...cure }] : []
        })
        const count = (state: HealthCheck['state']) => items.filter((item) => item.state === state).length
        const [done, total] = [count('ok'), items.length - count('na')]
        // With 6 `ok`, 2 `part` and 2 in other states, (6 + 1) / 10 gives 70. Items that are `na`
        // count in neither number.
        const score = Math.round(((done + count('part') / 2) / total) * 100)
        const level = score >= 85 ? '数据完整' : score >= 55 ? '基本可用' : '缺项较多'
        return { score, level, done, total, items }
      },
    },
  },
})
