/** The ledger of all sales and supply contracts, those that end first at the top. */
import {
  CONTRACT_FILTERS,
  type ContractFilter,
  isDueSoon,
  isExpired,
  isSale,
  kindWord,
} from '../../../../api/sales/customers/contract-rules'
import type { ListedContract } from '../../../../api/sales/customers/contracts'
import { button, empty, spread } from '../../../kit/page'
import { asOptions, chips, search } from '../../../kit/choices'
import { kpi, kpis, tag, tinted, row, rows } from '../../../kit/records'
import { reach } from '../../../shell/requests/reach'
import { backTo, show, to, redraw } from '../../../shell/routing/routing'
import { service } from '../../../shell/requests/service'
import { wan } from '../party-details'
import { loadContracts, showContract, stateTag, worthText } from './contracts'

/** All three outlive the screen. */
let filter: ContractFilter = '全部'
let query = ''
const contractsReach = reach()

/** Where the workbench's reminder leads. A search from before would hide some of the contracts that it counted. */
export function vContractsDue(): Promise<void> {
  ;[filter, query] = ['即将到期', '']
  // Both are set before the screen is shown. It is opened without a filter of its own, and so
  // takes the one left here.
  return show('vContracts')
}

/**
 * Without `wanted` the last filter stays, which is how a redraw or the way back from a contract
 * finds the same list again.
 */
export function vContracts(wanted?: ContractFilter) {
  filter = wanted ?? filter
  // Filled by the content once the totals are there. Until the first reply the head has an empty
  // line under its title.
  let counts = ''
  return service({
    head: () => ({ back: backTo('返回 ERP', 'vErp'), title: '📑 合同台账', sub: counts }),
    // Reads filter and search at the time of the call. That is why the handlers below change the
    // variable first and redraw after.
    load: () => loadContracts(filter, contractsReach.newest, query),
    content({ totals, list, more }) {
      const { 销售合同: sales, 供应合同: supplies, 即将到期: due, 已到期: expired } = totals
      counts = `销售 ${sales.count} 份 · 供应 ${supplies.count} 份`
      // The tiles come from the totals, not from adding up the list, which may be cut short by its
      // reach. An empty list has two meanings: nothing matches the search, or there are no
      // contracts, and then a button leads to where they are made.
      return [
        kpis(
          kpi('销售合同额', wan(sales.amount, 0)),
          kpi('供应合同额', wan(supplies.amount, 0)),
          kpi('30 天内到期', due.count, '', '', 'dn'),
          kpi('已到期', expired.count),
        ),
        chips(
          asOptions(Object.keys(CONTRACT_FILTERS) as ContractFilter[]),
          filter,
          (key) => ((filter = key), redraw()),
        ),
        search(query, '搜索合同编号 / 名称 / 对方单位', (typed) => ((query = typed), redraw())),
        contractsReach.more('查看更早到期的合同', more),
        rows(
          list,
          contractRow,
          query ? '未找到匹配合同' : empty('暂无合同', button('合同管理', to('vContractsHub'), 'small main')),
        ),
      ]
    },
  })
}

/**
 * `left` turns negative after the end, so its sign is flipped for the text: -5 reads 已到期 5 天,
 * while 9 reads 剩余 9 天.
 */
function contractRow(contract: ListedContract) {
  const { no, name, st, partyName, amount, left } = contract
  const sale = isSale(contract)
  return row({
    title: no,
    mark: [tag(kindWord(contract), sale ? 'blue' : 'pur'), stateTag(st)],
    text: [
      name,
      `${sale ? '👤' : '🚚'} ${partyName}`,
      spread(
        worthText(amount),
        isExpired(left) ? `已到期 ${-left} 天` : tinted(`剩余 ${left} 天`, isDueSoon(left) ? 'red' : 'green'),
      ),
    ],
    // With this origin the contract's page leads back to the ledger.
    open: () => showContract(contract, 'contracts'),
  })
}
