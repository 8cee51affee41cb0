/** The store edition's list of cameras, which are watched and managed on the park's camera screen. */
import type { Camera } from '../../../api/park/cameras'
import { html, button, empty, dotted } from '../../kit/page'
import { row, rows } from '../../kit/records'
import { apiGet } from '../../shell/requests/rest'
import { backTo, show } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'

/**
 * Fetches the cameras from /park/cam/list and draws one row for each, or an invitation to add one
 * when the list is empty. Nothing is changed here: a row and the button of the empty list both
 * lead to vParkCam, and the back link returns to vStoreDash.
 */
export function vStoreCam() {
  const manage = () => show('vParkCam')
  const cameraRow = ({ name, location, online }: Camera) =>
    row({
      icon: '📹',
      title: name,
      text: dotted(location, online ? '在线' : '离线'),
      end: '管理',
      open: manage,
    })
  const none = empty(
    html`<b>还没有接摄像头</b>
      <p>支持萤石云、TP-LINK、小米、海康<br />家里店里都能装，手机随时看</p>`,
    button('去添加摄像头', manage, 'main'),
    '📹',
  )
  return service({
    head: { back: backTo('返回工作台', 'vStoreDash'), title: '📹 店铺监控', sub: '手机随时看店' },
    load: () => apiGet('/park/cam/list'),
    content: ({ list }) => rows(list, cameraRow, none),
  })
}
