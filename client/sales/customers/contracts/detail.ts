/** The page of one sales or supply contract. */
import { percent } from '../../../../api/money'
import { daysLeft, isExpired, isSale, renewalOf } from '../../../../api/sales/customers/contract-rules'
import type { ContractFile } from '../../../../api/sales/customers/contracts'
import { CONTRACT_STATES } from '../../../../api/sales/customers/states'
import { html, actions, button, card, facts, page, spread, type View } from '../../../kit/page'
import { ask, say } from '../../../kit/dialogs'
import { kpi, kpis, kpisInLine, progress } from '../../../kit/records'
import { myCompany } from '../../../shell/session/user'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { here, show } from '../../../shell/routing/routing'
import { saved, service } from '../../../shell/requests/service'
import { isDemoCompany } from '../../../shell/storage/lists'
import { backToRecord, foot, type From, showRecord } from '../archive/context'
import { documentsSection, wan } from '../party-details'
import { loadNodes, nodeList } from './nodes'
import { openContract, showContract, stateTag, termText, worthText } from './contracts'

/**
 * The contract comes first, because loading the nodes needs its id. The nodes have a request of
 * their own, and contractPage gets their view as a ready part to set among its cards.
 */
export async function vContractDetail(party: string, no: string, from: From = 'erp') {
  const file = await openContract(party, no)
  // Without a file there is nothing to frame, so nothing is drawn from here.
  if (!file) return
  await service({
    frame: (nodes) => contractPage(file, nodes, from),
    load: () => loadNodes(file.contract),
    content: (nodes) => nodeList(file, nodes),
  })
}

/**
 * Lays out both kinds of contract. For a sale the customer is 甲方 and the own company 乙方; for a
 * supply contract the two change places, and a count of linked purchase orders and a foot are
 * added. Parts that don't apply come out as false or undefined instead of a view.
 */
function contractPage(file: ContractFile, nodes: View, from: From) {
  const { contract, partyTerm, documents } = file
  const { party, partyName, no, name, st, amount, to, sign, term } = contract
  const sale = isSale(contract)
  // One number decides three things: the text of the tile, its colour, and whether renewing is the
  // main button. Below 30 takes in negative counts too, so a contract that ended 5 days ago (-5)
  // is marked like one with 5 days to go.
  const left = daysLeft(to)
  const back = backOf(party, from)
  return page(
    { back, title: name, sub: html`合同编号 ${no}`, tools: stateTag(st) },
    (sale ? kpis : kpisInLine)(
      kpi(
        '合同金额',
        worthText(amount, (known) => `¥${wan(known)}`),
      ),
      kpi('剩余有效期', isExpired(left) ? '已到期' : `${left} 天`, '', '', left < 30 ? 'dn' : ''),
      !sale && kpi('关联采购单', documents.length),
    ),
    card(
      '合同信息',
      facts(
        ['甲方', sale ? partyName : myCompany().name],
        ['乙方', sale ? myCompany().name : partyName],
        ['合同金额', worthText(amount)],
        ['有效期', termText(contract)],
        ['签订日期', sign],
        ['结算方式', term || partyTerm],
      ),
    ),
    file.ordered && card('执行进度', ordersProgress(amount, file.ordered)),
    card('履约节点（交付 / 付款 / 验收）', nodes),
    // What a real company has signed stands in its own papers.
    isDemoCompany() &&
      card('主要条款', html`<p class="lines note">${clauses(sale, partyTerm).join('\n')}</p>`),
    documentsSection(documents),
    actions(
      file.editable && [
        button(
          '🔄 续签',
          () => contractRenew(contract, from),
          left < 30 && !CONTRACT_STATES[st].renewed ? 'main' : '',
        ),
        button('✏️ 编辑', () => show('vContractEdit', party, no, from)),
      ],
      button('返回', sale ? back[1] : () => showRecord(party, from)),
    ),
    !sale && foot(from),
  )
}

/**
 * Gives a label and an action. The head of the page uses both, while the button at the bottom
 * takes just the action, and that for sales alone: a supply contract's button leads to the party's
 * record instead.
 */
function backOf(party: string, from: From): readonly [string, () => Promise<void>] {
  if (from === 'contracts') return ['返回合同台账', () => show('vContracts')]
  if (from === 'costctr') return ['返回合同管理', () => show('vContractsHub')]
  return backToRecord(party, from)
}

/**
 * A contract without an amount counts as worth 0 here.
 */
function ordersProgress(worth = 0, { count, amount }: NonNullable<ContractFile['ordered']>) {
  // Orders can add up to more than the contract's sum. With 150,000 ordered on 100,000 the bar
  // stops at 100, while the line above it still shows both real sums.
  const done = Math.min(100, percent(amount, worth))
  return [
    spread(`已下单 ¥${wan(amount)}`, `合同额 ¥${wan(worth)}`),
    progress(done),
    html`<p class="note">执行 ${done}%${count ? `（${count} 张订单）` : ''}</p>`,
  ]
}

/**
 * The second and fourth clauses are the same for both kinds; the first and third depend on who
 * delivers. The caller joins them with line breaks.
 */
function clauses(sale: boolean, term: string) {
  return [
    sale
      ? '1. 乙方按甲方订单要求保质保量交付，交期以订单约定为准；'
      : '1. 乙方按甲方订单要求保质保量供货，交期以采购单约定为准；',
    `2. 货到验收合格后，按「${term}」结算；`,
    sale
      ? '3. 甲方逾期付款的，按日万分之五计付违约金；'
      : '3. 出现质量问题的，乙方须在 48 小时内响应并免费更换；',
    '4. 合同期满前 30 天双方协商是否续签。',
  ]
}

/**
 * The renewal is worked out here for its number and its dates, which serve the check and the
 * question. The request that makes it carries just the old contract's id.
 */
async function contractRenew(contract: ContractFile['contract'], from: From) {
  const { id, party, name, amount } = contract
  const renewal = renewalOf(contract)
  // Looks for a contract under the number that the renewal would get. A reply with data means that
  // it exists already, and the question isn't asked.
  const renewed = await here(apiGet(`/contract/detail?${new URLSearchParams({ party, no: renewal.no })}`))
  if (renewed.data) return say(`该合同已续签过（${renewal.no}）`)
  if (!(await ask(`确认续签「${name}」？\n新合同有效期：${termText(renewal)}\n金额：${worthText(amount)}`)))
    return
  await saved(apiPost('/contract/renew', { id }), {
    done: ({ no }) => `已生成续签合同：${no}`,
    alert: true,
    // Opens the new contract by the number in the reply, not by the one worked out above. The same
    // origin goes along, so the way back stays as it was.
    next: ({ no }) => showContract({ party, no }, from),
  })
}
