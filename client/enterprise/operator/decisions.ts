/** The operator's one list of what waits for a decision. The administration page shows it. */
import type { Case, Credentials, Verdict } from '../../../api/enterprise/decisions'
import { STAGES } from '../../../api/enterprise/provider-rules'
import { button, decision, card, empty, minuteOf, toast } from '../../kit/page'
import { ask, askText, say, sheet } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { photoRow, previewImg } from '../../kit/pictures'
import { redraw } from '../../shell/routing/routing'
import { loaded, saved, service } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'

const KINDS = {
  person: ['🪪', '实名认证'],
  company: ['🛡', '企业认证'],
  provider: ['🤝', '服务商申请'],
} as const

export function vDecisions() {
  return service({
    head: { title: '✅ 平台审核', sub: '实名认证、企业认证与服务商申请' },
    load: () => apiGet('/operator/cases'),
    // The list of cases is drawn even when empty, with its own message, whereas the card of
    // providers is left out when there are none.
    content: ({ cases, providers }) => [
      rows(cases, (each) => caseRow(each), '没有待审核的申请'),
      providers.length > 0 &&
        card(
          '已开通的服务商',
          rows(providers, ({ id, name, phone, code }) =>
            row({
              title: name,
              text: `账号与推荐码 ${code} · 手机 ${phone}`,
              buttons: button('重置密码', () => resetPassword(id, name), 'small'),
            }),
          ),
        ),
    ],
  })
}

function caseRow(each: Case) {
  const { kind, id, version, name, stage } = each
  const [icon, label] = KINDS[kind]

  // Sends the verdict together with the id and version of the case as this row shows it, so the
  // decision refers to exactly that state.
  async function decide(verdict: Pick<Verdict, 'pass' | 'remark' | 'idno'>) {
    const reply = await settled(apiPost('/operator/decide', { kind, id, version, ...verdict }))
    // An answer with data carries new credentials. They appear in a dialog that is awaited, so the
    // redraw below cannot take them away before they are read. Plain approvals and refusals need
    // no more than a toast.
    if (!reply.ok) await say(reply.msg || '操作失败')
    else if (reply.data) await say(`✅ 已开通\n${credentialsText(reply.data)}`)
    else toast(verdict.pass ? '✅ 已通过' : '已驳回')
    // Also redraws when the server declined the decision, since the list may then be out of date.
    // When offline, the list stays as it is.
    if (reply.ok || !reply.offline) await redraw()
  }

  async function pass() {
    // A person needs the number from the identity card, and an empty or cancelled input decides
    // nothing. For the other kinds a question comes up only at the contract stage; at any other
    // stage the condition is already true and the case passes directly.
    if (kind === 'person') {
      const idno = await askText(`请查验「${name}」的身份证，并输入证件上的号码`, '', { secret: true })
      if (idno) await decide({ pass: true, idno })
    } else if (stage !== 'contract' || (await ask(`「${name}」已签署合作协议并缴纳保证金？`)))
      await decide({ pass: true })
  }

  async function reject() {
    const remark = await askText('驳回原因（申请人会看到）')
    // Null means cancelled. An empty reason is still sent, unlike an empty number in pass().
    if (remark !== null) await decide({ pass: false, remark })
  }

  return row({
    key: `${kind} ${id}`,
    icon,
    title: name,
    mark: [tag(label, 'blue'), stage && tag(STAGES[stage], 'amber')],
    text: [...each.facts.map((fact) => fact.join('：')), `提交于 ${minuteOf(each.at)}`],
    buttons: [
      kind !== 'person' && button('查看证照', () => showPapers(each), 'small'),
      decision(['驳回', reject], [stage === 'contract' ? '开通' : '通过', pass], 'small'),
    ],
  })
}

async function showPapers({ kind, id, name }: Case) {
  const pictures = await loaded(apiGet(`/operator/papers?kind=${kind}&id=${id}`))
  // An empty list is not caught here. It goes on to the sheet, which says that there are no
  // papers; a single picture skips the sheet and opens in the viewer.
  if (!pictures) return
  if (pictures.length === 1) return previewImg(pictures[0]!)
  return sheet(name, () => (pictures.length ? photoRow(pictures) : empty('没有证照')))
}

async function resetPassword(id: number, name: string) {
  if (await ask(`重置「${name}」的登录密码？原密码随即失效`))
    await saved(apiPost('/operator/provider/password', { id }), { alert: true, done: credentialsText })
}

/**
 * Used for a newly opened provider and for a reset password. The text warns that the password is
 * shown once, so both callers present it in a dialog, not in a passing toast.
 */
const credentialsText = ({ account, password }: Credentials) =>
  `登录账号：${account}\n登录密码：${password}\n\n密码只显示这一次，请转告服务商`
