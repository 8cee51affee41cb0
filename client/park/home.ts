/** The park's home: the ways into its screens, each with its figures of the moment. */
import type { DataOf, Reply } from '../../api/contract'
import { isStopped } from '../../api/equipment/devices/rules'
import { PATROL_STATES, type PatrolState } from '../../api/equipment/states'
import { percent } from '../../api/money'
import { statesWith } from '../../api/states'
import { DEVICES } from '../equipment/devices/records'
import type { Colour } from '../kit/colours'
import { barRow, entrances, type Entrance, kpi, kpis, rateText, row, rows, toned } from '../kit/records'
import { card, dotted, page, type View } from '../kit/page'
import { loadLists } from '../shell/requests/mirrors'
import { apiGet } from '../shell/requests/rest'
import { drawScreen, here, show } from '../shell/routing/routing'
import { state } from '../shell/session/user'
import { isDemoCompany } from '../shell/storage/lists'
import { demoMark } from './park-screens'

/** Each is missing until its own reply has come. */
interface Figures {
  cameras?: DataOf<'GET /park/cam/stats'>
  access?: DataOf<'GET /park/access/stats'>
  fire?: DataOf<'GET /park/fire/stats'>
  patrols?: DataOf<'GET /patrol/today'>
  /**
   * A plain number, so 0 is a real answer here and must be kept apart from undefined.
   */
  stoppedDevices?: number
}

/**
 * The drawing function is handed over before any request starts and reads the same figures object
 * that fill writes to. Replacing that object instead of setting its fields would leave the page
 * with the empty one.
 */
export async function vPark() {
  const figures: Figures = {}
  // Name ties a request to its field, so a reply of the wrong shape for that field does not
  // compile.
  async function fill<Name extends keyof Figures>(name: Name, request: Promise<Reply<Figures[Name]>>) {
    // A reply without data leaves the field undefined, and its entrance goes on showing 加载中.
    figures[name] = (await here(request)).data
  }
  drawScreen(() => parkPage(figures))
  // The requests run side by side, and each writes its figures as soon as it is answered, so a
  // slow one holds back only its own entrance.
  await Promise.all([
    fill('cameras', apiGet('/park/cam/stats')),
    fill('access', apiGet('/park/access/stats')),
    fill('fire', apiGet('/park/fire/stats')),
    fill('patrols', apiGet('/patrol/today')),
    fill('stoppedDevices', countStoppedDevices()),
  ])
}

function parkPage({ cameras, access, fire, patrols, stoppedDevices }: Figures) {
  const [toAccess, toFire] = [() => show('vAccess'), () => show('vParkFire')]
  // Built once because it has two possible places: within the demonstration figures for the demo
  // company, and at the head of the second group of entrances for others.
  const fireOnline: Entrance = [
    '🧯',
    '消防设备在线',
    told(fire, ({ online, total, pending, critical }) => [
      rateText(percent(online, total), total),
      ` · 共 ${total} 台 · ${pending} 条待处置${critical ? ` · ${critical} 条紧急` : ''}`,
    ]),
    toFire,
  ]
  // Entrances that don't apply are passed as false. The one for production equipment is withheld
  // from the staff role this way, though its count is fetched all the same.
  return page(
    { title: '智慧园区', sub: '安防 · 能耗 · 车辆 · 门禁 · 设备' },
    entrances(
      ['🧭', '日常巡检', told(patrols, patrolText), () => show('vInspect')],
      state.role !== 'staff' && [
        '🏭',
        '生产设备管理',
        told(stoppedDevices, (count) => [alerting(count, 'red'), ' 台异常 · 台账/点检/保养/报修']),
        () => show('vEquipHome'),
      ],
      [
        '📹',
        '视频监控',
        told(cameras, ({ online, total, ai, alarms }) =>
          dotted(`${online} 路在线`, `共 ${total} 台`, `${ai} 台 AI`, alarms && `${alarms} 条告警`),
        ),
        () => show('vParkCam'),
      ],
      ['🔥', '消防管理', '设备台账 · 实时监测 · 预警 · 控制', toFire],
      [
        '🚪',
        '门禁通行',
        told(access, ({ today, inFactory, doors, demo }) => [
          `${today} 人次 · ${inFactory} 人在厂访客 · ${doors} 个门禁点 `,
          demoMark({ demo }),
        ]),
        toAccess,
      ],
    ),
    isDemoCompany() && demonstration(fireOnline),
    entrances(
      !isDemoCompany() && fireOnline,
      [
        '🚪',
        '门禁通行（今日）',
        told(access, ({ today, inFactory }) => `员工通行 ${today} 次 · 访客 ${inFactory} 人在厂`),
        toAccess,
      ],
      [
        '🚨',
        '消防联动',
        told(fire, (figures) => [
          fireState(figures),
          ` · 设备 ${figures.total} 台 · 告警 ${figures.alarming} 台 · 待处置 ${figures.pending} 条`,
        ]),
        toFire,
      ],
    ),
  )
}

/**
 * Compares with undefined and not for truth: a count of 0 stopped devices has to read as 0, not as
 * still loading.
 */
const told = <Data>(data: Data | undefined, text: (data: Data) => View) =>
  data === undefined ? '加载中' : text(data)

/** What waits for somebody stands out; nothing waiting doesn't. */
const alerting = (count: number, colour: Colour) => toned(count, count > 0 && colour)

function patrolText({ tasks }: NonNullable<Figures['patrols']>) {
  const count = (states: PatrolState[]) => tasks.filter(({ st }) => states.includes(st)).length
  // The open states come from the shared table of patrol states, so a state that is marked open
  // there is counted here without a change.
  const open = alerting(count(statesWith(PATROL_STATES, 'open')), 'amber')
  return [open, ' 项待巡检 · ', alerting(count(['异常']), 'red'), ' 项异常']
}

/** A park from which no device reports is not known to be in order. */
function fireState({ total, online, alarming, pending }: NonNullable<Figures['fire']>) {
  // The order of these tests matters. With 5 devices, none online and 1 alarm pending, the alarm
  // wins over the missing connection; with nothing pending the same park reads 无设备在线. A park with
  // no devices and no alarms reads 未接入.
  if (alarming + pending > 0) return toned('有告警', 'red')
  if (!total) return '未接入'
  return online ? toned('正常', 'green') : toned('无设备在线', 'amber')
}

async function countStoppedDevices(): Promise<Reply<number>> {
  const reply = await loadLists(DEVICES)
  // DEVICES is counted only after its list has loaded. A failed reply is passed on as it is,
  // because counting then could show a reassuring 0 for devices that were never fetched.
  return reply.ok ? { ok: true, data: DEVICES.filter(isStopped).length } : reply
}

/** Energy, vehicles and safety alerts are invented, so only the demonstration company shows them. */
function demonstration(fireOnline: Entrance) {
  const uses = [
    ['印刷', 38],
    ['烘干', 16],
    ['空调', 22],
    ['照明', 6],
  ] as const
  return [
    kpis(kpi('本月能耗', 86.4, '万kWh', '环比 -11%'), kpi('在场车辆', 17, '台', '装卸区 3 台排队')),
    entrances(fireOnline),
    card(
      '能耗分项（本月 万kWh）',
      uses.map(([label, value]) => barRow(label, value, 60)),
    ),
    kpis(
      kpi('节能收益', '-11%', '', '本月省约 10.5 万元电费'),
      kpi('车辆预约', 'V-037 装货中', '', '今日 12 台装卸'),
    ),
    card(
      '安全监控',
      rows([
        row({
          title: '📹 纸张仓库 · 温升预警（已处理）',
          text: '14:02 3# 堆垛温度 +4℃ · 已通知当班',
        }),
        row({ title: '🚗 东门 · 车辆滞留', text: '13:47 排队超 15 分钟 · 已调度至 B 区' }),
      ]),
    ),
  ]
}
