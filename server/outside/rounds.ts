/** For asking many devices, of which some won't answer. */
import { Refusal } from '../base/endpoints'

/** The answer, or the refusal in its place. Any other error is a fault of ours and goes on. */
export function orRefusal<T>(work: Promise<T>): Promise<T | Refusal> {
  return work.catch((error) => (error instanceof Refusal ? error : Promise.reject(error)))
}

/** Works through the list, eight at a time. A fault with one entry is printed and doesn't stop the others. */
export async function inTurns<T>(list: T[], work: (each: T) => Promise<void>) {
  const waiting = list.values()
  const worker = async () => {
    for (const each of waiting) await work(each).catch(console.error)
  }
  await Promise.all(Array.from({ length: 8 }, worker))
}
