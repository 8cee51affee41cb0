/*
 * Loads the log of device operations and lists it in a sheet, or opens nothing if the loading
 * failed. Each entry becomes a row whose text joins the action, its value and the protocol it went
 * through. The result decides the colour of the time, and is spelled out when it isn't `ok`.
 */
import type { DeviceLog } from '../../../api/park/office'
import { type Action, type Mode, MODES } from '../../../api/park/office/catalogue'
import { shortTime } from '../../../api/times'
import { sheet } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { dotted } from '../../kit/page'
import { loaded } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { protocolName } from './controls'

export async function showLog() {
  const data = await loaded(apiGet('/home/logs'))
  if (!data) return
  sheet('📋 操作日志', () => rows(data, logRow, '暂无操作记录'), { as: 'box' })
}

/**
 * `satisfies` demands a word for each action except `lock`, which `actionText` handles by itself.
 * The wider declared type allows a lookup by any string, hence the fallback to the raw action
 * there.
 */
const ACTION_WORDS: Record<string, string> = {
  on: '开启',
  off: '关闭',
  bright: '亮度',
  ct: '色温',
  key: '按键',
  speed: '风速',
  pos: '开合',
  stop: '停止',
  temp: '温度',
  mode: '模式',
} satisfies Record<Exclude<Action, 'lock'>, string>

/**
 * Values come as text, so a lock is compared with `'true'` and not with a boolean. A mode is
 * translated if it is known and shown as it is if not; `bright` with `60` joins `亮度` and `60`.
 */
function actionText({ action, value }: DeviceLog) {
  if (action === 'lock') return value === 'true' ? '上锁' : '开锁'
  const shown = action === 'mode' ? (MODES[value as Mode] ?? value) : value
  return dotted(ACTION_WORDS[action] ?? action, shown)
}

function logRow(entry: DeviceLog) {
  const { device_name, src, result, created_at } = entry
  const what = dotted(actionText(entry), protocolName(src))
  return row({
    title: device_name,
    text: result === 'ok' ? what : [what, result],
    end: tag(shortTime(created_at), result === 'ok' ? 'green' : 'red'),
  })
}
