import { round } from '../money'

/** Two amounts count as equal within one fen. */
export const exceeds = (amount: number, other: number) => round(amount - other, 6) > 0.01

/** What is left of a figure, never below 0. */
export const rest = (whole: number, taken: number) => Math.max(0, round(whole - taken, 6))
