type All<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer All) => void
  ? All
  : never

/** Joins tables into one. Unlike a spread, it throws when two of them hold the same name. */
export function joined<const Tables extends readonly object[]>(...tables: Tables): All<Tables[number]> {
  const all: Record<string, unknown> = {}
  for (const [name, entry] of tables.flatMap(Object.entries)) {
    if (Object.hasOwn(all, name)) throw new Error(`"${name}" is entered twice`)
    all[name] = entry
  }
  return all as All<Tables[number]>
}
