/** How to connect a device, and the screen on which it is done. */
import type { PlainScreen } from '../../../shell/routing/routing'
import { mayOpen } from '../../../shell/routing/screen-rights'
import { declining, tell, wayTo } from '../conversation'
import type { Guide } from '../understanding/replies'

/**
 * Answers a question on connecting equipment with fixed instructions, then offers the screen where
 * the work is done. The kind of guide picks an entry from one table, whose title and steps go out
 * as a single message. The offer is a second message, sent only to a user who may open that
 * screen.
 */
type Way = [label: string, screen: PlainScreen]

/**
 * Shared by the guides for air conditioning, lamps and office devices, so a change here moves all
 * three buttons.
 */
const OFFICE: Way = ['打开智能办公', 'vHome']

/**
 * Typed as a full record, so a new kind of guide doesn't compile until it has an entry. Steps are
 * shown as written, one to a line, and two wide blanks at the start mark a detail of the step
 * above; numbering is typed by hand and must be kept in order when a step is added.
 */
const GUIDES: Record<Guide, { title: string; way: Way; steps: string[] }> = {
  ac: {
    title: '空调怎么接',
    way: OFFICE,
    steps: [
      '① 先看是哪种空调：',
      '　　家用挂机、柜机：用红外遥控器或智能插座',
      '　　中央空调、多联机：用 RS-485 / Modbus 网关',
      '② 三种接法，从简单到复杂：',
      '　　红外控制器（涂鸦或博联）：学习原遥控器的码',
      '　　智能插座：只能开和关',
      '　　VRV / Modbus 网关：还能调温度和模式',
      '③ 在 智能办公 → 添加设备，协议选涂鸦云、HTTP 网关或 Modbus TCP',
      '④ 填设备地址或涂鸦 AppKey，再测试连接',
    ],
  },
  light: {
    title: '新买的灯怎么接',
    way: OFFICE,
    steps: [
      '① 先看是哪种灯：',
      '　　普通灯：换智能墙壁开关（要有火线和零线），或换智能灯泡',
      '　　智能灯（Wi-Fi / Zigbee）：直接用涂鸦或易微联 App',
      '② 在 App 里按提示配网',
      '③ 在 智能办公 → 添加设备，协议选涂鸦云（tuya）或易微联（ewelink）',
      '④ 涂鸦填 AppKey 和 Secret，易微联填局域网里的设备地址，再测试连接',
      '⑤ 以后对我说「关前台灯」就行',
    ],
  },
  cam: {
    title: '摄像头怎么接',
    way: ['打开视频监控', 'vParkCam'],
    steps: [
      '① 按品牌选接法：',
      '　　海康、萤石：走萤石云，不需要公网地址',
      '　　大华、乐橙：走乐橙云',
      '　　其他（宇视、TP-LINK）：局域网直连或 RTSP',
      '② 云端接入：',
      '　　到对应的开放平台注册应用，拿到 AppKey 和 Secret',
      '　　工作台 → 智慧园区 → 视频监控 → 云端接入，填好后同步设备',
      '③ 局域网直连：',
      '　　填摄像头的地址、账号和密码',
      '　　摄像头要和服务器在同一个网络，否则先做端口映射',
    ],
  },
  access: {
    title: '门禁/考勤机怎么接',
    way: ['打开门禁通行', 'vAccess'],
    steps: [
      '① 中控（ZKTeco）：在设备上打开云服务模式，服务器填本系统的域名，端口 80',
      '② 海康门禁：走 ISAPI，填地址、账号和密码，再同步',
      '③ 其他网关：用 HTTP 上报到 /api/park/access/report，请求头带 x-gw-key',
      '④ 通行记录会生成门禁考勤，在「门禁通行」里查看；打卡情况可以问我「今天多少人上班」',
    ],
  },
  home: {
    title: '智能办公设备怎么接',
    way: OFFICE,
    steps: [
      '支持涂鸦云、易微联、Home Assistant、MQTT、Modbus TCP 和 HTTP 网关',
      '① 涂鸦：在涂鸦 IoT 平台创建应用，填 Access ID 和 Secret，点「同步涂鸦」',
      '② 易微联：打开局域网模式，填设备地址',
      '③ Home Assistant：填它的地址和长期访问令牌',
      '④ MQTT：填 Broker 地址和主题',
      '⑤ RS-485、PLC 设备：经 Modbus TCP 网关，填地址和寄存器',
      '⑥ 接好后在设备卡片上开关，或者对我说「关空调」',
    ],
  },
}

export function tellGuide(kind: Guide): void {
  const { title, steps, way } = GUIDES[kind]
  tell([`📖 ${title}`, ...steps].join('\n'))
  const [label, screen] = way
  // The instructions have already been told at this point, so a user without the right still gets
  // them and merely misses the buttons. Declining opens nothing and only adds a short reply.
  if (mayOpen(screen)) tell('需要我打开对应页面吗？', [wayTo(label, [screen]), declining('不用')])
}
