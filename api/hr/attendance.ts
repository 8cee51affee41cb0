import { type Static, Type } from '@sinclair/typebox'
import { type Saving, Text } from '../schemas'
import type { Tally } from './statistics'

const Minutes = (title: string) => Type.Number({ minimum: 0, maximum: 1440, title })
const GroupId = Type.Integer({ minimum: 0, title: '考勤组' })

export const GroupFields = Type.Object({
  name: Text('考勤组名称', 50),
  in: Text('上班时间', 5),
  /** Before `in` for a shift that ends on the next day. */
  out: Text('下班时间', 5),
  rest: Text('午休时间', 50),
  /** The grace at both ends of the shift. */
  flex: Minutes('弹性打卡'),
  place: Text('打卡地点名称', 50),
  range: Type.Number({ minimum: 0, maximum: 1e6, title: '有效范围' }),
  /** "longitude,latitude"; empty where no position is checked. */
  coord: Text('打卡点坐标', 60),
  late: Minutes('迟到判定'),
  latePen: Text('迟到处罚'),
  absent: Minutes('旷工判定'),
  absentPen: Text('旷工处罚'),
  /** Employee numbers. */
  users: Type.Array(Text('考勤人员', 20), { maxItems: 10_000, title: '考勤人员' }),
})
export type GroupFields = Static<typeof GroupFields>
export type AttGroup = GroupFields & {
  id: number
  on: boolean
  /** Who was in it until that day, oldest first, for the absences of past months. Only the back end reads it. */
  past?: (Pick<GroupFields, 'users'> & { until: string; on: boolean })[]
}
/** When and where somebody punches. */
export const Hours = Type.Omit(GroupFields, ['users'])
export type Hours = Static<typeof Hours>

export const GroupSwitch = Type.Object({ id: GroupId, on: Type.Boolean({ title: '启用' }) })

export const Punch = Type.Object({
  /** What the device's button said, so that a second tap doesn't clock out. */
  out: Type.Boolean({ title: '打卡类型' }),
  coord: Text('位置', 60),
})

export interface PunchLine {
  day: string
  in: string
  out: string
  st: string
}

export interface MyAttendance {
  group: Hours
  /** The punches of the shift that runs now. */
  in: string
  out: string
  month: Tally
  /** Newest first. */
  log: PunchLine[]
}

export interface AttendanceApi {
  /** The rule that holds for the caller, which is that of their group. */
  'GET /att/rule': {
    data: {
      name: string
      rule: { work_start: string; work_end: string; late_min: number; early_min: number; radius_m: number }
    }
  }
  'GET /att/mine': { data: MyAttendance }
  /** Answers the lines that tell how the punch was judged. */
  'POST /att/punch': { body: Static<typeof Punch>; data: string[] }
  'POST /att/group/save': { body: Saving<{ id: number }, GroupFields>; data: AttGroup }
  'POST /att/group/switch': { body: Static<typeof GroupSwitch>; data: null }
}
