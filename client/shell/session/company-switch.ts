/** Moving the session to another company of the same user. */
import { ask, type Layer, layer, say } from '../../kit/dialogs'
import { tag } from '../../kit/records'
import { html, toast } from '../../kit/page'
import { myCompany, roleName } from './user'
import { allSent, apiGet, apiPost, settled, stopSending, unansweredText } from '../requests/rest'
import { oneAtATime, storeSession, UNSAVED } from './session'
import { unsaved } from '../storage/unsaved'
import { reloadPage } from '../routing/reload'

/**
 * Each row hands its company's id and this sheet to `switchCompany`, which closes the sheet itself
 * once the switch has succeeded.
 */
export async function vSwitchCompany() {
  const reply = await settled(apiGet('/auth/mycompanies'))
  if (!reply.ok) return say(reply.msg || '获取失败')
  const companies = reply.data
  // Ids are compared as strings, so 9 and '9' count as the same company. The row that matches is
  // disabled.
  const current = String(myCompany().id)
  layer(
    (sheet) =>
      html`<h2>切换企业</h2>
        <p class="note">共 ${companies.length} 家，点选后立即切换</p>
        <div class="rows">
          ${companies.map((company) => {
            const isCurrent = String(company.id) === current
            const official = company.agentId > 0 ? '官方服务商' : company.officialTag
            return html`<button
              class="row ${isCurrent ? 'on' : ''}"
              ?disabled=${isCurrent}
              @click=${() => oneAtATime(() => switchCompany(company.id, sheet))}
            >
              <span class="lead">${[...company.name][0] ?? '企'}</span>
              <span class="main">
                <b>${company.name}${company.officialTag && tag(official, 'blue')}</b>
                <p>
                  ${roleName(company.role)}${isCurrent ? ' · 当前' : ''}
                  ${company.verifyStatus === 2 && tag('高级认证', 'green')}
                  ${company.agentId > 0 && tag('服务商', 'pur')}
                </p>
              </span>
              <span class="end">${isCurrent ? '✓' : '›'}</span>
            </button>`
          })}
        </div>
        <button class="btn" @click=${sheet.close}>取消</button>`,
    { id: 'swOv' },
  )
}

export async function switchCompany(companyId: number, sheet?: Layer) {
  // An empty `unsaved` yields 0, which the filter drops, so the user is asked only when there is
  // something to name.
  const left = [unansweredText(), unsaved.size && UNSAVED].filter(Boolean)
  if (left.length && !(await ask(`${left.join('\n')}\n仍要切换企业吗？`))) return
  // Has to come before the switch: until then the stored session is still that of the company
  // being left.
  await allSent()
  const reply = await settled(apiPost('/auth/switch', { companyId }))
  if (!reply.ok) return say(reply.msg || '切换失败')
  // From here on the back end has agreed. A refusal returns above, with the sheet still open and
  // the old session still stored.
  stopSending()
  sheet?.close()
  storeSession(reply.data)
  toast(`✅ 已切换到 ${reply.data.company?.name ?? ''}`)
  // The toast gets half a second on the page before the reload takes it away.
  setTimeout(reloadPage, 500)
}
