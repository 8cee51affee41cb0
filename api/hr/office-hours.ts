/** The attendance group with which every company begins. */
import type { AttGroup } from './attendance'

export const OFFICE_HOURS: AttGroup = {
  id: 1,
  name: '行政班',
  in: '08:30',
  out: '17:30',
  rest: '12:00-13:00',
  flex: 10,
  place: '厂区大门',
  range: 200,
  coord: '',
  users: [],
  late: 5,
  latePen: '每次扣 20 元',
  absent: 60,
  absentPen: '旷工 1 天扣 3 日工资',
  on: true,
}
