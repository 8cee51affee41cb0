/** The states whose meaning says so, in the order of their table: `statesWith(ORDER_STATES, 'open')`. */
export const statesWith = <State extends string, Meaning extends object>(
  table: Record<State, Meaning>,
  meaning: keyof Meaning,
) => (Object.keys(table) as State[]).filter((state) => table[state][meaning])
