import { show } from '../../../shell/routing'
import { vScanConfirm, vScanConfirmClose } from './sheets'

const DEVICE = 'RTS-DEV-'
const DESKTOP = 'LYPCLOGIN-'

/** Opens what a scanned text stands for. */
export async function vScanRoute(text: string) {
  if (text.startsWith(DEVICE)) return show('vDevFix', text.slice(DEVICE.length))
  if (text.startsWith('RTS-')) return show('vStepScan', text)
  if (text.startsWith('LYJOIN-')) return show('vJoinInvite', text)
  if (text.startsWith('LYUID-')) return show('vFriendAdd', text)
  if (text.startsWith(DESKTOP)) {
    const { vPcLoginScan } = await import('../../../org/accounts/desktop-confirmation')
    return vPcLoginScan(text.slice(DESKTOP.length))
  }
  if (/^https?:\/\//.test(text)) return vScanLink(text)
  vScanConfirm({
    icon: '🔎',
    title: '识别结果',
    sub: '二维码内容如下',
    rows: [['内容', text]],
    btns: [{ t: '关闭', fn: vScanConfirmClose }],
  })
}

function vScanLink(address: string) {
  const open = () => {
    vScanConfirmClose()
    // With "noopener", a refused window could not be told from an opened one.
    const opened = window.open(address, '_blank')
    if (opened) opened.opener = null
    else location.assign(address)
  }
  vScanConfirm({
    icon: '🔗',
    title: '识别到链接',
    sub: '该二维码包含一个网址',
    rows: [['网址', address]],
    btns: [
      { t: '取消', fn: vScanConfirmClose },
      { t: '打开', fn: open, pri: true },
    ],
  })
}
