/**
 * What is put right counts on the day of the mistake, whoever enters it. The log keeps what a mistake was about when it is taken back. Until
 * the evening of the next working day, whoever enters something about the same is asked whether it is the correction.
 */
import { figureText, round } from '../../api/money'
import { isQuestion } from '../../api/question'
import { dayText, isWorkDay, shortDay } from '../../api/times'
import type { Caller } from './caller'
import type { Sql } from './database'
import { Refusal } from './refusal'
import type { Entry } from './same-event'

/** What something is about. What is entered anew shares a name with the mistake, or is at most as much of something: it may come in parts. */
export interface Subject {
  /** Such as "moved for WO-7", "work of u3", or "/energy 总表" for what a form names. */
  names: readonly string[]
  /** How much of what, such as of the goods "out M-1". */
  parts: Readonly<Record<string, number>>
}

export interface Mistake {
  day: string
  /** What `tellSubject` hears of the request that enters it anew. */
  about?: Subject
  /** Without that, what its form names: a meter, say, or what it has shown. */
  named?: readonly (string | number | undefined)[]
  /** The stock document whose goods may cost something else by now. What is entered anew takes its place. */
  paper?: number
}

/** Tells what a request is about, for whoever is to be asked whether it is a correction. */
export function tellSubject({ entry }: { entry?: Entry }, { names, parts }: Subject) {
  if (!entry) return
  entry.about.names.push(...names)
  for (const [what, qty] of Object.entries(parts))
    entry.about.parts[what] = round((entry.about.parts[what] ?? 0) + qty, 6)
}

/** As the log keeps it. What "/energy/undo" takes back is entered anew by "/energy/save". */
export function subjectText({ about, named = [] }: Partial<Mistake>, road = '') {
  const names = named.filter(Boolean).map((name) => `${besideOf(road)} ${name}`)
  return JSON.stringify(about ?? { names, parts: {} })
}

const besideOf = (road: string) => road.slice(0, road.lastIndexOf('/'))

interface Request {
  sql: Sql
  session?: Caller
  entry?: Entry
  body: unknown
}

/** What was taken back and isn't entered anew yet, at least not all of it. */
interface Open extends Subject {
  id: number
  day: string
  action: string
  detail: string
  paper: number | null
}

/**
 * Those since the last working day. Over a holiday, nobody has entered anything. With `|| ''`, the database reads the few mistakes, and not all
 * that was done in these days.
 */
async function openMistakes({ sql, session }: Request) {
  const found = await sql<Open & { about: string }>`
    select id, day, action, detail, paper, about from audit_log
    where company = ${session!.company} and day is not null and about <> '' and (at || '' >= ${lastWorkDay()} or at || '' >= (
      select substr(max(at), 1, 10) from audit_log where company = ${session!.company} and at < ${dayText()} and device_at is null))
    order by id desc`
  return found.map((each): Open => ({ ...each, ...(JSON.parse(each.about) as Subject) }))
}

const lastWorkDay = () => [-1, -2, -3].map((back) => dayText(back)).find(isWorkDay)!

const answerTo = (entry: Entry, { id }: Open) => entry.answers[`mistake ${id}`]

/** Before an action whose user has said what it corrects: all of it counts on the day of that mistake. */
export async function followCorrection(request: Request) {
  const { session, entry } = request
  if (!session || !Object.keys(entry?.answers ?? {}).some((id) => id.startsWith('mistake'))) return
  const meant = (await openMistakes(request)).find((mistake) => answerTo(entry!, mistake) === 'same')
  if (meant) Object.assign(entry!, { day: meant.day, paper: meant.paper ?? undefined })
}

/** After the action, which has told by then what it is about. An answer that only asks something leaves all as it is. */
export async function askIfCorrection(request: Request, answer: unknown) {
  const { session, entry } = request
  if (!session || !entry?.isDated || isQuestion(answer)) return
  const mistakes = await openMistakes(request)
  for (const mistake of mistakes) if (answerTo(entry, mistake) === 'never') await keep(request, mistake)
  const meant = mistakes.find((mistake) => answerTo(entry, mistake) === 'same')
  if (meant) return settle(request, meant)
  if (!mistakes.length || (entry.day && !entry.isChosen)) return
  for (const mistake of mistakes.filter(isLike(request))) {
    if (answerTo(entry, mistake)) continue
    // Where no goods have moved, the day that its user has chosen says it.
    if (!entry.isChosen || mistake.paper) ask(request, mistake)
    if (entry.day === mistake.day) return settle(request, mistake)
  }
}

function ask({ session, entry }: Request, { id, day, action, detail, paper, names, parts }: Open) {
  const rest = names.length ? '' : `，还差 ${Object.values(parts).map(figureText).join('、')}`
  const seen = session!.seesPrices ? detail : detail.replace(/¥[\d,.]+/g, '***')
  const counts = entry!.isChosen ? `记在 ${shortDay(entry!.day!)}` : `仍记在 ${shortDay(day)}`
  const question = `${shortDay(day)} 的登记有误（${action} ${seen}）${rest}。现在登记的是它的更正吗？\n是更正的，${counts}${paper ? '，按当时的成本计' : ''}`
  throw new Refusal(question, 200, undefined, {
    id: `mistake ${id}`,
    same: '更正',
    never: '是另外的，那笔不再登记',
  })
}

/** Whether a request may correct a mistake: by what the doors have told of it, or by what its form names. */
function isLike({ entry, body }: Request) {
  const { road, about } = entry!
  const named = valuesIn(body).flatMap((value) => [`${road} ${value}`, `${besideOf(road)} ${value}`])
  const all = new Set([...about.names, ...named])
  return ({ names, parts }: Open) =>
    names.some((name) => all.has(name)) ||
    Object.entries(parts).some(([what, qty]) => about.parts[what]! <= qty)
}

const valuesIn = (body: unknown): unknown[] =>
  typeof body === 'object' && body ? Object.values(body).flatMap(valuesIn) : [body]

/** What is entered anew is wrong no more. Somebody may enter the rest. */
function settle(request: Request, mistake: Open) {
  const entered = request.entry!.about.parts
  // Other goods than those that were mistyped take their place.
  const others = Object.keys(entered).filter((what) => !(what in mistake.parts))
  const left = Object.entries(mistake.parts)
    .map(([what, qty]) => [what in entered ? what : (others.shift() ?? what), qty] as const)
    .map(([what, qty]) => [what, round(qty - (entered[what] ?? 0), 6)] as const)
    .filter(([, qty]) => qty > 0)
  return keep(request, mistake, left.length ? { names: [], parts: Object.fromEntries(left) } : undefined)
}

/** Without a rest, nobody is asked about it any more. */
const keep = ({ sql, session }: Request, { id, day }: Open, rest?: Subject) =>
  sql`update audit_log set day = ${rest ? day : null}, about = ${rest ? JSON.stringify(rest) : ''}
    where company = ${session!.company} and id = ${id}`
