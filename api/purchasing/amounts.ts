import { round } from '../money'

/** Two amounts count as equal within one fen. */
const FEN = 0.01
export const exceeds = (amount: number, other: number) => round(amount - other, 6) > FEN

/** The same rule for SQL, which doesn't round: this takes up the error of binary fractions. */
export const EXCEEDS_BY = FEN + 0.5e-6

/** What is left of a figure, never below 0. */
export const rest = (whole: number, taken: number) => Math.max(0, round(whole - taken, 6))
