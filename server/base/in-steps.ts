/** Whatever keeps the back end busy for longer lets others be answered after so many milliseconds. */
export const LONG = 20

/** How many share this time. */
let running = 0

/** As `map`, for thousands of records: others are answered in between. */
export async function inSteps<Item, Result>(items: readonly Item[], answer: (item: Item) => Result) {
  const answers: Result[] = []
  let begunAt = performance.now()
  running++
  try {
    for (const item of items) {
      answers.push(answer(item))
      if (performance.now() - begunAt < LONG / running) continue
      await new Promise(setImmediate)
      begunAt = performance.now()
    }
    return answers
  } finally {
    running--
  }
}
