/*
 * Sends a scanned text to the screen that its prefix names, testing the prefixes in turn and
 * showing the bare text when none fits. Step codes are checked for their form and looked up before
 * a screen opens, while web addresses are opened only after the user agrees. The scanner closes
 * itself before it calls in here, so the sheets and toasts appear over the page beneath.
 */
import { parseStepCode } from '../../../../api/production/floor/step-codes'
import { toast } from '../../../kit/page'
import { loadLists } from '../../../shell/requests/mirrors'
import { loaded } from '../../../shell/requests/service'
import { show } from '../../../shell/routing/routing'
import { ROUTINGS } from '../../structure/records'
import { stepAt } from '../records'
import { closeSheet, openSheet } from './sheets'

const DEVICE = 'RTS-DEV-'
const DESKTOP = 'LYPCLOGIN-'

/** Opens what a scanned text stands for. */
export async function followCode(text: string) {
  // Must come before the "RTS-" test, which device codes would pass as well.
  if (text.startsWith(DEVICE)) return show('vDevFix', text.slice(DEVICE.length))
  if (text.startsWith('RTS-')) return openStep(text)
  if (text.startsWith('LYJOIN-')) return show('vJoinInvite', text)
  if (text.startsWith('LYUID-')) return show('vFriendAdd', text)
  if (text.startsWith(DESKTOP)) {
    const { vPcLoginScan } = await import('../../../org/accounts/desktop-confirmation')
    return vPcLoginScan(text.slice(DESKTOP.length))
  }
  if (/^https?:\/\//.test(text)) return offerLink(text)
  openSheet({
    icon: '🔎',
    title: '识别结果',
    sub: '二维码内容如下',
    rows: [['内容', text]],
    buttons: [{ text: '关闭', act: closeSheet }],
  })
}

/** A code that leads nowhere leaves the screen as it is. */
async function openStep(text: string) {
  if (!parseStepCode(text)) return toast('二维码无效', false)
  // The lists are loaded only when the step isn't among the records at hand. If it is still
  // missing afterwards, stale data is reported as a network error, since the step may exist after
  // all.
  if (!stepAt(text)) {
    const data = await loaded(loadLists(ROUTINGS))
    if (!data) return
    if (!stepAt(text)) return toast(data.stale ? '网络错误' : '工序不存在', false)
  }
  return show('vStepScan', text)
}

function offerLink(address: string) {
  const open = () => {
    closeSheet()
    // With "noopener", a refused window could not be told from an opened one.
    const opened = window.open(address, '_blank')
    if (opened) opened.opener = null
    else location.assign(address)
  }
  openSheet({
    icon: '🔗',
    title: '识别到链接',
    sub: '该二维码包含一个网址',
    rows: [['网址', address]],
    buttons: [
      { text: '取消', act: closeSheet },
      { text: '打开', act: open, main: true },
    ],
  })
}
