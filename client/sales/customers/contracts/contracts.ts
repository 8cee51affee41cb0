/** What the screens of contracts share. */
import { yuan } from '../../../../api/money'
import type { PartyFile } from '../../../../api/sales/customers/archive'
import { type ContractFilter, kindWord } from '../../../../api/sales/customers/contract-rules'
import type { Contract } from '../../../../api/sales/customers/contracts'
import { CONTRACT_STATES, type ContractState } from '../../../../api/sales/customers/states'
import { link } from '../../../kit/page'
import { tag, countedRows, row } from '../../../kit/records'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawGone, show } from '../../../shell/routing/routing'
import type { From } from '../archive/context'

export const stateTag = (st: ContractState) => tag(st, CONTRACT_STATES[st].tone)

/** Who is only named for a step of the contract may not see what it is worth. */
export const worthText = (amount?: number, text = yuan) => (amount === undefined ? '🔒' : text(amount))

export const termText = ({ from, to }: { from?: string; to?: string }) => `${from || '—'} ~ ${to || '—'}`

export const showContract = ({ party, no }: Pick<Contract, 'party' | 'no'>, from: From) =>
  show('vContractDetail', party, no, from)

/** The contracts on a customer's or supplier's page. */
export function contractsSection({ party: { id: party }, contracts }: PartyFile, from: From) {
  const title = `${kindWord({ party })}合同`
  return countedRows(
    title,
    contracts,
    (contract) =>
      row({
        title: contract.no,
        mark: stateTag(contract.st),
        text: [contract.name, `📅 ${termText(contract)} ｜ ${yuan(contract.amount)}`],
        open: () => showContract(contract, from),
      }),
    `暂无${title}`,
    link('＋ 添加合同', () => show('vContractNew', party, from)),
  )
}

/** The contracts of a filter that hold this text. Of those that ended long ago, only what is unfulfilled comes. */
export function loadContracts(filter: ContractFilter, expired: number, text = '') {
  return apiGet(`/contract/list?${new URLSearchParams({ filter, expired: String(expired), text })}`)
}

/** One contract with what its page shows. Where it is gone, the screen says so and nothing comes back. */
export async function openContract(party: string, no: string) {
  const [file] = await ready([], apiGet(`/contract/detail?${new URLSearchParams({ party, no })}`))
  if (!file) drawGone('合同')
  return file
}
