/** Tells the installer how devices deliver their records, and keeps the gateways' key. */
import { backendAddress } from '../../kit/backend'
import { html, button, callout, card, note, stack, type View } from '../../kit/page'
import { field, form } from '../../kit/form'
import { randomId } from '../../kit/random'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'

/**
 * Printed as JSON in the instructions for installers, so its field names must stay those that the
 * report address accepts.
 */
const EXAMPLE = { items: [{ door_code: 'D1', card_no: 'C1001', direction: 'in', result: 'pass' }] }

/**
 * Shows the instructions and the form for the key. The header in the example is built from the key
 * passed in, so a newly made key appears in the form but not up there until the tab is drawn with
 * the saved one.
 */
export function integrationTab(key = '') {
  const entries = form({
    push_key: field.text('网关推送密钥（x-gw-key）', {
      value: key,
      secret: true,
      note: '门禁网关和消防网关共用这个密钥；留空则停止接收上报',
    }),
  })
  // Fills in the field and nothing more: gateways can't use the new key before it has been saved.
  // It is cut to 24 characters at most.
  const makeKey = () => entries.set({ push_key: randomId().slice(0, 24) })
  const saveIntegration = () =>
    saved(apiPost('/park/access/integration/save', { provider: 'http', ...entries.edit() }), {
      done: '已保存',
    })
  return card(
    '🔌 对接方式',
    stack(
      note('系统支持四种接入方式，按客户现有门禁情况选择：'),
      way('① 通用 HTTP 上报', '（推荐，兼容所有品牌网关）', [
        html`上报地址：<code>${backendAddress('/api/park/access/report')}</code><br />`,
        html`请求头：<code>x-gw-key: ${key || '（下方生成）'}</code><br />`,
        html`body：<code>${JSON.stringify(EXAMPLE)}</code>`,
      ]),
      way(
        '② 中控智慧 ZKTeco PUSH',
        '（主流考勤门禁一体机）',
        '设备「ADMS/云服务」服务器地址填本系统域名，端口 80，设备会自动 POST 打卡记录到 /iclock/cdata。',
      ),
      way(
        '③ 海康 ISAPI 主动同步',
        '',
        '在「门禁设备」里把品牌设为海康、填设备 IP/账号/密码，点「从设备同步」即可拉取通行记录并远程开门。',
      ),
      way('④ 大华 / 宇视', '', '支持 HTTP API 连通性检测，记录字段按型号适配（需提供设备型号）。'),
      entries.view('保存配置', saveIntegration, { beside: button('重新生成', makeKey) }),
    ),
  )
}

/**
 * The remark is plain text beside the bold title and may be empty; the text may also be a list of
 * lines.
 */
function way(title: string, remark: string, text: View) {
  return callout([html`<b>${title}</b>${remark}<br />`, text], 'gray')
}
