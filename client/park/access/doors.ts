/** The doors with their controllers. */
import type { Door } from '../../../api/park/access/doors'
import { type Brand, BRANDS, canBeCalled, doorBrandName, WAYS } from '../../../api/park/access/labels'
import { adding, button, ways, empty, dotted, notes } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { tag, row, rows, tintedIcon } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { redraw } from '../../shell/routing/routing'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { demoMark, dialog, portField } from '../park-screens'

/**
 * Lists the doors. Users without park.edit get the rows and the note alone: adding, synchronising,
 * opening, editing and making examples all depend on that right.
 */
export function doorsTab(doors: Door[]) {
  // Offered only in place of an empty list, so the button disappears once there is a door.
  const makeExamples = () => saved(apiPost('/park/access/demo'), { done: '已生成演示数据' })
  return [
    may('park.edit') && [
      adding('＋ 添加门禁点', () => editDoor()),
      ways(button('⟳ 从设备同步', () => syncDoors())),
    ],
    rows(
      doors,
      (door) => doorRow(door),
      empty(
        '还没有门禁点',
        may('park.edit') && button('🧪 一键生成演示数据', makeExamples, 'small', '生成中…'),
        '🚪',
      ),
    ),
    notes('支持海康 ISAPI / 中控 ZKTeco PUSH / 大华 / 通用 HTTP 网关'),
  ]
}

/**
 * The colour follows the online state and is shared by the icon and the tag. Remote opening is
 * offered only for a door that canBeCalled accepts, whereas editing is possible for every door.
 */
function doorRow(door: Door) {
  const { id, name, way, brand, ip, online, today } = door
  const colour = online ? 'green' : 'red'
  const openDoor = () =>
    saved(apiPost('/park/access/door/open', { id }), { done: '开门指令已下发', failed: '下发失败' })
  return row({
    icon: tintedIcon('🚪', colour),
    title: name,
    mark: [tag(online ? '在线' : '离线', colour), demoMark(door)],
    text: dotted(way, doorBrandName(brand), ip, `今日 ${today} 人次`),
    buttons: may('park.edit') && [
      canBeCalled(door) && button('远程开门', openDoor, 'small main'),
      button('编辑', () => editDoor(door), 'small'),
    ],
  })
}

/**
 * Asks for a synchronisation with the provider hikvision, whatever brands are in the list. The
 * request as a whole can succeed while single doors fail, so the reply has both a total of new
 * records and a list of failures.
 */
function syncDoors() {
  return saved(apiPost('/park/access/sync', { provider: 'hikvision' }), {
    done: ({ total }) => `同步完成，新增 ${total} 条`,
    async next({ failed }) {
      // Redrawn before the message, because say waits for the user and the tab would show old
      // figures until it is closed.
      await redraw()
      if (failed.length) await say(['以下门禁点没有同步：', ...failed].join('\n'))
    },
  })
}

/**
 * One form serves both cases: without a door it starts empty, with the brand generic and the way
 * 刷卡. The password is never filled in from the stored door; the hint merely says that one is set.
 */
function editDoor(door?: Door) {
  const entries = form({
    name: field.text('门禁点名称', { value: door?.name, required: true, hint: '如 厂区正门' }),
    code: field.text('设备编号', { value: door?.code, hint: 'D1 / 设备序列号' }),
    location: field.text('安装位置', { value: door?.location, hint: '如 厂区南侧' }),
    brand: field.select('品牌', Object.entries(BRANDS) as [Brand, string][], {
      value: door?.brand ?? 'generic',
      required: true,
    }),
    way: field.select('通行方式', WAYS, { value: door?.way ?? '刷卡', required: true }),
    ip: field.text('设备 IP（主动同步/远程开门用）', { value: door?.ip, hint: '192.168.1.64' }),
    port: portField(door?.port),
    username: field.text('账号', { value: door?.username, hint: 'admin' }),
    password: field.password('密码', {
      hint: door ? '已配置，如需修改请重填' : '设备密码',
      note: '海康：填设备 IP/账号密码后可主动同步通行记录并远程开门；中控 ZKTeco：设备「云服务/ADMS」填服务器地址即可自动推送；其他品牌：用通用 HTTP 网关上报。',
    }),
  })
  // The id goes along only when an existing door is edited, which is what sets a change apart from
  // a new door.
  const body = () => entries.body(door && { id: door.id })
  dialog(door ? '✎ 编辑门禁点' : '＋ 添加门禁点', () =>
    entries.view('保存', () => saved(apiPost('/park/access/door/save', body()), { done: '已保存' })),
  )
}
