import { html } from 'lit-html'
import type { DeviceLog } from '../../../api/park/office'
import { sheet } from '../../kit/dialogs'
import { tag } from '../../kit/figures'
import { row, rows } from '../../kit/rows'
import { shortTime } from '../../kit/texts'
import { toast } from '../../kit/toast'
import { apiGet } from '../../shell/rest'
import { here } from '../../shell/routing'
import { homeProtoName } from './controls'

export async function homeLogs() {
  const reply = await here(apiGet('/home/logs'))
  if (!reply.ok) return toast(reply.msg || '加载失败', false)
  sheet(
    '📋 操作日志',
    () => html`<div class="office-log">${rows(reply.data, logRow, '暂无操作记录')}</div>`,
    { as: 'box' },
  )
}

function logRow({ device_name, action, value, src, result, created_at }: DeviceLog) {
  const what = `${action}${value && ` ${value}`} · ${homeProtoName(src)}`
  return row({
    title: device_name,
    text: result === 'ok' ? what : [what, result],
    end: tag(shortTime(created_at), result === 'ok' ? 'green' : 'red'),
  })
}
