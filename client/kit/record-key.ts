/** By its key, a notice or a to-do finds the very record in a list. */
import { nothing } from 'lit-html'

/** Several, where the record is also known by another one: a bill by its order. */
export type RecordKey = string | number | readonly (string | number)[]

/** The value of `data-record` on whatever shows the record. */
export const recordKey = (key?: RecordKey) => (key === undefined ? nothing : [key].flat().join('\n'))

export const bears = ({ dataset }: HTMLElement, key: string) =>
  dataset.record?.split('\n').includes(key) === true
