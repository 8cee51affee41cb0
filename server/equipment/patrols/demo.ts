/** The form types with which every company begins, and the demonstration company's patrols. */
import { DEMO_PEOPLE } from '../../../api/demo'
import type { PatrolForm, PatrolLine, PatrolPoint, Rectification } from '../../../api/equipment/patrols'
import { plannedTasks } from '../../../api/equipment/patrols/rules'
import type { Owner } from '../../base/lists'
import { dayText } from '../../../api/times'
import { monthly } from '../../base/numbers'

/**
 * Order matters here: a form's id is its place in this object plus one, so 日常巡检 is 1 and 消防巡检 is
 * 5. Both firstForms and demoPoints count this way, and a new entry in the middle would shift the
 * ids behind it.
 */
const FORMS = {
  日常巡检: ['设备防护罩完好', '油墨存放合规', '消防通道畅通', '应急照明可用'],
  安全巡检: ['消防器材有效期内', '安全出口畅通', '用电线路无裸露', '劳保用品穿戴', '危险品存放合规'],
  生产巡检: ['设备运行状态', '工艺参数达标', '在制品质量', '产能达成率'],
  设备点检: ['润滑状态', '紧固件无松动', '异响振动', '仪表读数正常'],
  消防巡检: ['灭火器压力正常', '消火栓完好', '疏散指示清晰', '报警系统在线'],
}

/** Only printers keep ink: a bakery's patrol asks whether its materials are stored as they should be. */
export function firstForms({ industry }: Pick<Owner, 'industry'>): PatrolForm[] {
  // The id and name stay the same for every industry; outside print, 油墨存放合规 becomes 物料存放合规.
  const worded = (item: string) => (industry === 'print' ? item : item.replace('油墨', '物料'))
  return Object.entries(FORMS).map(([name, items], at) => ({
    id: at + 1,
    name,
    items: items.map(worded),
  }))
}

const [manager, worker] = [DEMO_PEOPLE[1]!, DEMO_PEOPLE[2]!]

export function demoPoints(): PatrolPoint[] {
  const points = [
    ['印刷车间 A 区', '生产区', '日常巡检', '每日 2 次', 9, manager, [manager.id, worker.id]],
    ['后道装订区', '生产区', '生产巡检', '每日 1 次', 10, worker, [worker.id]],
    ['纸张仓库', '仓储区', '安全巡检', '每日 1 次', 11, manager, [manager.id]],
    ['空压机房', '动力区', '设备点检', '每日 1 次', 14, manager, [manager.id]],
    ['消防设施', '全厂', '消防巡检', '每周 3 次', 15, manager, [manager.id]],
  ] as const
  // The typeId has to agree with the ids of firstForms: 设备点检 stands at index 3 and so gets 4. All
  // points but the last, 消防设施, are switched on.
  return points.map(([point, area, type, freq, hour, owner, users], at) => ({
    id: at + 1,
    point,
    area,
    type,
    typeId: Object.keys(FORMS).indexOf(type) + 1,
    checks: FORMS[type],
    freq,
    hour,
    owner: owner.name,
    ownerId: owner.id,
    users: [...users],
    on: at < points.length - 1,
  }))
}

/** The second point is always in order, and the third has one abnormal item. */
function doneOn(day: string) {
  // Further down, the index counts tasks, not points. With one round a day each, 后道装订区 is task 0
  // and 纸张仓库 is task 1; a second round for the former would become the abnormal task instead.
  return demoPoints()
    .slice(1, 3)
    .flatMap((point) => plannedTasks(point, day))
    .map((task, at) => ({
      ...task,
      st: at ? ('异常' as const) : ('已完成' as const),
      done: task.items.length,
      items: task.items.map(({ n }, item) => ({
        n,
        r: at && item === 1 ? ('异常' as const) : ('正常' as const),
      })),
    }))
}

export const demoTasks = () => doneOn(dayText())

export function demoLog(): PatrolLine[] {
  // Yesterday's tasks come before today's, so the ids grow with time.
  return [...doneOn(dayText(-1)), ...demoTasks()].map(({ day, time, point, owner, items }, at) => {
    return { id: at + 1, time: `${day} ${time}:00`, point, owner, by: owner, items, photos: [] }
  })
}

export function demoRectifications(): Rectification[] {
  // The last order belongs to the patrol that doneOn makes up: 安全出口畅通 is item 1 of 安全巡检, the one
  // marked abnormal at 纸张仓库 today.
  const orders = [
    ['空压机房', '仪表读数异常', '低', -3, '已完成'],
    ['印刷车间 A 区', '设备防护罩松动', '高', -3, '整改中'],
    ['纸张仓库', '安全出口畅通', '中', 0, '待整改'],
  ] as const
  // The numbers are days from today, and an order is due two days after it was raised: -3 gives a
  // due day of -1, so the order still in 整改中 is overdue.
  return orders.map(([point, item, level, day, st], at) => {
    return {
      no: monthly('R')(at + 1),
      point,
      item,
      level,
      owner: manager.name,
      at: dayText(day),
      due: dayText(day + 2),
      st,
    }
  })
}
