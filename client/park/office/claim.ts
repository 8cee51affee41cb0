/** Where a device's binding code leads: the device becomes the personal one of whoever is signed in. */
import { html, button, panel, empty, page } from '../../kit/page'
import { apiPost } from '../../shell/requests/rest'
import { passOver, show } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'

export function vDeviceClaim(code: string) {
  passOver()
  return service({
    frame: (content) => page({ title: '🔗 绑定设备' }, panel(content)),
    load: () => apiPost('/home/device/claim', { code }),
    content: ({ name }) =>
      empty(
        html`<b>${name}</b>
          <p>已绑定到「我的设备」</p>`,
        button('查看我的设备', () => show('vHome', 'mine'), 'main'),
        '✅',
      ),
  })
}
