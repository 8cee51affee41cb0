/*
 * Adds or edits a camera in one form dialog. The form is prefilled from the given record, or with
 * starting values for a new one, and `body` turns its values into what the save request expects.
 * The way of access decides whether the serial number of the cloud is asked for.
 */
import type { Camera } from '../../../api/park/cameras'
import { field, form } from '../../kit/form'
import { notes } from '../../kit/page'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { dialog, flag, portField } from '../park-screens'

const BRANDS = [
  ['hikvision', '海康威视'],
  ['dahua', '大华'],
  ['uniview', '宇视'],
  ['onvif', '通用ONVIF'],
] as const
/**
 * The keys other than 'direct' are the clouds' own names, which the big view uses to look up the
 * provider.
 */
const WAYS = [
  ['direct', '局域网直连（ISAPI / RTSP）'],
  ['ezviz', '萤石云（海康，跨网络）'],
  ['lechange', '乐橙云（大华，跨网络）'],
] as const

export function editCamera(camera: Camera | undefined) {
  // `edit` is declared below, so this may be called only after `form` has returned.
  const inCloud = (): boolean => edit.draft.access_type !== 'direct'
  // The brand 'other' isn't among the choices, so such a camera starts at 'hikvision', as a new
  // one does. The stored password is never filled in; `has_password` only changes the hint. For a
  // new camera `ai_enabled` is undefined, which differs from 0, so the toggle starts switched on.
  const edit = form({
    name: field.text('设备名称', { required: true, value: camera?.name, hint: '如 东门-入口' }),
    brand: field.select('品牌', BRANDS, {
      required: true,
      value: !camera || camera.brand === 'other' ? 'hikvision' : camera.brand,
    }),
    access_type: field.select('接入方式', WAYS, { required: true, value: camera?.access_type ?? 'direct' }),
    device_serial: field.text('云平台设备序列号', {
      value: camera?.device_serial,
      hint: '如 C12345678',
      when: inCloud,
    }),
    ip: field.text('设备 IP', { required: true, value: camera?.ip, hint: '192.168.1.64' }),
    port: portField(camera?.port),
    username: field.text('账号', { value: camera ? camera.username : 'admin' }),
    password: field.password('密码', { hint: camera?.has_password ? '已配置，如需修改请重新填写' : '' }),
    channel: field.number('通道号', {
      value: camera?.channel ?? 1,
      whole: true,
      min: 1,
      required: true,
    }),
    location: field.text('安装位置', { value: camera?.location, hint: '如 东门/仓库' }),
    rtsp_url: field.text('RTSP 地址（选填，留空自动按品牌生成）', {
      value: camera?.rtsp_url,
      secret: true,
      hint: 'rtsp://...',
    }),
    ai: field.toggle('开启智能分析（移动侦测）', { value: camera?.ai_enabled !== 0 }),
  })
  // The toggle is called `ai` in the form but `ai_enabled` in the record, so it is taken out and
  // added under the other name. A new camera passes no id.
  const body = () =>
    edit.body(camera && { id: camera.id }, ({ ai, ...values }) => ({
      ...values,
      ai_enabled: flag(ai),
    }))
  const hint = () =>
    notes(
      '支持海康 ISAPI 抓图、大华/宇视 snapshot、通用 RTSP 抽帧；开启智能分析后系统每分钟巡检并在有移动时告警。',
    )
  dialog(camera ? '✎ 编辑设备' : '＋ 添加摄像头', () =>
    edit.view('保存', () => saved(apiPost('/park/cam/save', body()), { done: '已保存' }), {
      live: hint,
    }),
  )
}
