/** Some fields of a customer go by another name in older data, and in requests whose names can't change any more. */
const NAMES = {
  n: 'name',
  short: 'short_name',
  ph: 'phone',
  lv: 'level',
  tax: 'taxno',
  note: 'remark',
} as const
type Names = typeof NAMES

type InRow<Fields> = {
  [Name in keyof Fields as Name extends keyof Names ? Names[Name] : Name]: Fields[Name]
}

/** A field of a form that has those names, as the record holds it. */
export const heldAs = (name: string) => NAMES[name as keyof Names] ?? name

/** The fields by the names that they have in the customer's row. */
export const inRowNames = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [heldAs(name), value])) as InRow<Fields>
