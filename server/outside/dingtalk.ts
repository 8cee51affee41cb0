/**
 * A company's DingTalk, read through its internal app. `DINGTALK_API` is a server that answers in DingTalk's place.
 * The addresses hold the app's secret or its token, so no message or log names them.
 */
import type { DingApproval, DingPunch } from '../../api/enterprise/dingtalk'
import { DAY, timeText } from '../../api/times'
import { refuse } from '../base/endpoints'

/**
 * DingTalk numbers a company's top department 1; `contacts` starts its walk there.
 */
const ROOT = 1

/**
 * Missing fields are empty strings. `dept` is the department's name, not its id, and stays empty
 * for someone listed only directly under the root.
 */
export interface DingPerson {
  id: string
  name: string
  phone: string
  dept: string
  title: string
  /** YYYY-MM-DD, or empty. */
  hired: string
}

export type DingTalk = Awaited<ReturnType<typeof openDingTalk>>

/**
 * The token is fetched once and shared by every method below. It is never renewed, so open a new
 * one for later work rather than keeping this object.
 */
export async function openDingTalk(appkey: string, appsecret: string) {
  const { access_token } = await ask('/gettoken', { appkey, appsecret })
  const call = (path: string, body: object) => ask(path, { access_token }, body)

  /** Every department with its parent's name, parents first, and every person once. */
  async function contacts() {
    const depts = [{ id: ROOT, name: '', parent: '' }]
    const people = new Map<string, DingPerson>()
    // The loop runs over a list that grows inside it: departments found below the current one are
    // appended and visited in turn. That puts parents before children, and the walk ends when
    // nothing new is found. The check for known ids keeps a repeated department from being visited
    // twice.
    for (const dept of depts) {
      const { result: below = [] } = await call('/topapi/v2/department/listsub', { dept_id: dept.id })
      for (const { dept_id: id, name } of below)
        if (!depts.some((known) => known.id === id)) depts.push({ id, name: text(name), parent: dept.name })
      for (const user of await pages('/topapi/v2/user/list', { dept_id: dept.id, size: 100 })) {
        const id = text(user.userid)
        // Only a person already filed under a named department is skipped. Someone met first under
        // the root, whose name is empty, is overwritten when a real department lists them too.
        if (people.get(id)?.dept) continue
        const hired = user.hired_date ? timeText(Number(user.hired_date)).slice(0, 10) : ''
        people.set(id, {
          id,
          name: text(user.name),
          phone: text(user.mobile),
          dept: dept.name,
          title: text(user.title),
          hired,
        })
      }
    }
    // The first entry is the nameless root, which only served to start the walk.
    return { depts: depts.slice(1), people: [...people.values()] }
  }

  async function templates(): Promise<{ code: string; name: string }[]> {
    const all = await pages('/topapi/process/listbyuserid', { size: 100 }, 'offset', 'process_list')
    return all.map((each) => ({ code: text(each.process_code), name: text(each.name) }))
  }

  /** DingTalk lists at most 120 days at once. */
  async function approvalIds(code: string, from: number, to: number) {
    const ids = new Set<string>()
    // 250 days are asked for as 0–120, 120–240 and 240–250. Neighbouring spans share their border
    // instant, so an approval could be listed in both; the set keeps it once. When `from` isn't
    // before `to`, nothing is asked.
    for (let start = from; start < to; start += 120 * DAY) {
      const span = {
        process_code: code,
        start_time: start,
        end_time: Math.min(to, start + 120 * DAY),
        size: 20,
      }
      for (const id of await pages('/topapi/processinstance/listids', span)) ids.add(text(id))
    }
    return [...ids]
  }

  async function approval(id: string, processName: string): Promise<DingApproval> {
    const { process_instance: instance = {} } = await call('/topapi/processinstance/get', {
      process_instance_id: id,
    })
    // Results are lowercased, so `AGREE` becomes `agree`, except that `NONE` keeps its capitals.
    return {
      title: text(instance.title),
      processName,
      status: text(instance.status),
      createTime: text(instance.create_time),
      finishTime: text(instance.finish_time),
      formValues: listOf(instance.form_component_values).map(({ name, value }) => ({
        name: text(name),
        value: text(value),
      })),
      operations: listOf(instance.operation_records).map((step) => ({
        type: text(step.operation_type),
        result: step.operation_result === 'NONE' ? 'NONE' : text(step.operation_result).toLowerCase(),
        time: text(step.date),
        remark: text(step.remark),
      })),
    }
  }

  /** The address holds for a quarter of an hour. */
  async function fileAddress(approvalId: string, fileId: string) {
    const request = { process_instance_id: approvalId, file_id: fileId }
    return text((await call('/topapi/processinstance/file/url/get', { request })).result?.download_uri)
  }

  /** DingTalk answers for at most 50 people and 7 days at once. */
  async function punches(people: DingPerson[], from: number, to: number) {
    const names = new Map(people.map(({ id, name }) => [id, name]))
    const all: (DingPunch & { id: string })[] = []
    // 120 people are asked for in groups of 50, 50 and 20. The time span isn't divided, so the
    // caller must keep it within the 7 days. A check time that isn't a number becomes 0.
    for (let at = 0; at < people.length; at += 50) {
      const userIds = people.slice(at, at + 50).map(({ id }) => id)
      const span = { checkDateFrom: timeText(from), checkDateTo: timeText(to) }
      for (const punch of listOf((await call('/attendance/listRecord', { userIds, ...span })).recordresult))
        all.push({
          id: text(punch.id),
          userName: names.get(text(punch.userId)) ?? '',
          userCheckTime: Math.trunc(Number(punch.userCheckTime)) || 0,
          checkType: text(punch.checkType),
          timeResult: text(punch.timeResult),
          location: text(punch.userAddress),
        })
    }
    return all
  }

  // `cursorName` is only the field sent with the request; the position of the next page is read
  // from `next_cursor` in either case.
  async function pages(path: string, body: object, cursorName = 'cursor', listName = 'list') {
    const all: Answer[] = []
    for (let cursor = 0; ;) {
      const { result = {} } = await call(path, { ...body, [cursorName]: cursor })
      all.push(...listOf(result[listName]))
      // A missing cursor, or one that doesn't advance, also ends the reading, since `undefined >
      // 0` is false. Without that a repeated cursor would loop forever.
      if (result.has_more === false || !(result.next_cursor > cursor)) return all
      cursor = result.next_cursor
    }
  }

  return { contacts, templates, approvalIds, approval, fileAddress, punches }
}

/** What DingTalk sent. Nothing about it is trusted: fields are read through `text` and `listOf`. */
type Answer = Record<string, any>
/**
 * Null and undefined become an empty string, while 0 becomes "0".
 */
const text = (value: unknown) => String(value ?? '').replaceAll('\0', '')
const listOf = (value: unknown): Answer[] => (Array.isArray(value) ? value : [])

/**
 * A body makes the request a POST; without one it is a GET, as for the token.
 */
async function ask(path: string, query: Record<string, string>, body?: object): Promise<Answer> {
  const address = new URL(
    `${path}?${new URLSearchParams(query)}`,
    process.env.DINGTALK_API || 'https://oapi.dingtalk.com',
  )
  const reply = await fetch(address, {
    ...(body && {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    }),
    redirect: 'error',
    signal: AbortSignal.timeout(15_000),
  }).catch(() => refuse('无法连接钉钉'))
  // DingTalk tells a failure inside a reply of status 200.
  const answer = (await reply.json().catch(() => null)) as Answer | null
  // Only an `errcode` of exactly 0 passes. A reply that isn't JSON has become null by now and is
  // refused with its HTTP status.
  return answer?.errcode === 0
    ? answer
    : refuse(`钉钉拒绝了请求：${answer?.errmsg ?? `HTTP ${reply.status}`}`)
}
