/**
 * The whole system in one company with a busy year, and in the same one after five: what its screens load, the slowest
 * of them, and 200 people at work at once on each engine. With `YEAR` set to a folder, the filled companies are kept
 * there for the next run.
 */
import { crowd, tellAnswers } from './year/crowd'
import { ENGINES, filled, onCopy } from './year/filled'
import { browsing, FILLED, inFolder, milliseconds, row, serving } from './harness'
import { furtherLoads } from './year/loads'
import { timeInTurns, timeScreens } from './year/screens'

/**
 * No screen takes longer, or more than so many times what it takes after one year. Below the floor it still shows at once,
 * though it may add up all years.
 */
const AIM = { most: 300, growth: 1.5, floor: 200 }

const loads = furtherLoads('dist/client')
const [largest] = loads
row(
  'The largest further load of a screen',
  `${(largest!.bytes / 1000).toFixed(1)} kB`,
  `at most 50 kB: ${largest!.name}`,
)

await inFolder(async (folder) => {
  const [one, five] = [await filled(folder, 1), await filled(folder, 5)]
  await serving(one, (young) => serving(five, (old) => everyScreen(young, old)))
  await atWork('one year', one.folder)
  await atWork('five years', five.folder)
})

/** Times every place in the older company, and then the slow ones in both. */
async function everyScreen(young: number, old: number) {
  const { places, screens, faults } = await browsing(old, timeScreens)
  const untimed = loads.map(({ name }) => name).filter((name) => !screens.has(name))
  console.log(
    `${loads.length - untimed.length} of ${loads.length} screens timed, ${places.length} with tabs and sheets`,
  )
  console.log(`Not timed: ${untimed.toSorted().join(' ')}`)

  const slow = places.filter(({ time }) => time > AIM.floor)
  const timed = await browsing(young, (one) => browsing(old, (five) => timeInTurns([one, five], slow)))
  const isOver = ([one, five]: number[]) => five! > AIM.most || five! > Math.max(AIM.floor, AIM.growth * one!)
  const slowest = timed.toSorted((a, b) => b.times[1]! - a.times[1]!)
  console.log(
    `The ten slowest after five years, and all above ${AIM.most} ms or ${AIM.growth} times one year`,
  )
  for (const { place, way, times } of slowest.filter(({ times }, at) => at < 10 || isOver(times)))
    row(
      `${isOver(times) ? '!' : ' '} ${place}`,
      times[1]!,
      `${milliseconds(times[0]!)} after one year: ${way.join(' › ')}`,
    )
  for (const fault of faults) console.error(`Fault at ${fault}`)
  if (faults.length) process.exitCode = 1
}

async function atWork(age: string, folder: string) {
  for (const engine of ENGINES)
    await onCopy(engine, folder, async (port) =>
      tellAnswers(`200 people on ${engine} after ${age}`, await crowd([port], [FILLED])),
    )
}
