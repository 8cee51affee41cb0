/** What a calculator is: a few numbers go in, and labelled figures come out. */
import { round } from '../../money'

/** `fallback` is what an emptied field counts as; 0 without it. */
type Input = readonly [label: string, preset: number, unit?: string, fallback?: number]

export type ResultRow = readonly [label: string, value: string, emphasised?: true]

export interface Result {
  rows: ResultRow[]
  /** Stands before the note, in bold. */
  verdict?: readonly [text: string, colour: 'green' | 'amber' | 'red']
  note?: string
}

export interface Calculator<Key extends string = string> {
  title: string
  sub: string
  inputs: Record<Key, Input>
  /** A text in place of the result says why there is none. */
  compute(values: Record<Key, number>): Result | string
}

export function calculator<Key extends string>(described: Calculator<Key>) {
  return described
}

/** Runs a calculator on what was typed. */
export function calculate({ inputs, compute }: Calculator, typed: Record<string, number | undefined>) {
  const values = Object.entries(inputs).map(([key, [, , , fallback = 0]]) => [key, typed[key] ?? fallback])
  return compute(Object.fromEntries(values))
}

/** With so many decimals; "—" for what was divided by 0. */
export function fixed(value: number, digits: number) {
  return Number.isFinite(value) ? round(value, digits).toFixed(digits) : '—'
}

export const yuan = (value: number, digits = 2) => `¥${fixed(value, digits)}`
export const signed = (value: number, digits: number) =>
  `${round(value, 9) >= 0 ? '+' : ''}${fixed(value, digits)}`
