/** The phone's part in signing a desktop in: it shows who would enter where, and confirms. */
import { toast } from '../../kit/page'
import { openSheet, closeSheet, showDone, switchAccount } from '../../production/floor/scanner/sheets'
import { myCompany, state } from '../../shell/session/user'
import { apiPost, settled } from '../../shell/requests/rest'

/**
 * Only ASCII letters and digits of the scanned text survive, so "ab-12/x" becomes "ab12x". The
 * cleaned ticket is held by the confirm button's closure; nothing goes to the back end until that
 * button is pressed.
 */
export function vPcLoginScan(scanned: string) {
  const ticket = scanned.replace(/[^A-Za-z0-9]/g, '')
  const { name, shortName } = myCompany()
  openSheet({
    icon: '💻',
    title: '电脑端登录请求',
    sub: '确认后，这台电脑将进入管理后台',
    rows: [
      ['登录账号', state.me?.user.name || state.user || '当前账号'],
      ['所属企业', (name || shortName || '').trim() || '—'],
    ],
    buttons: [
      { text: '取消', act: closeSheet },
      { text: '切换账号', act: switchAccount },
      { text: '确认登录', act: () => vPcLoginDo(ticket), main: true },
    ],
  })
}

/**
 * The sheet closes before the request goes out, so its confirm button can't be pressed a second
 * time while the reply is pending.
 */
async function vPcLoginDo(ticket: string) {
  closeSheet()
  const reply = await settled(apiPost('/qrlogin/scan', { ticket }))
  if (reply.ok) return showDone('✅', '登录成功', '电脑端已进入管理后台，可直接在电脑上操作')
  toast(reply.offline ? '网络异常，请稍后再试' : reply.msg || '授权失败', false)
}
