/** The ledger of all sales and supply contracts, those that end first at the top. */
import { sum, yuan } from '../../../../api/money'
import { isDueSoon, isExpired, isSale, kindWord } from '../../../../api/sales/customers/contract-rules'
import type { ListedContract } from '../../../../api/sales/customers/contracts'
import { asOptions, chips, search } from '../../../kit/choices'
import { kpi, kpis, tag, tinted } from '../../../kit/figures'
import { page, spread } from '../../../kit/page'
import { row, rows } from '../../../kit/rows'
import { inIndustryWords } from '../../../shell/mirrors'
import { ready } from '../../../shell/ready'
import { apiGet } from '../../../shell/rest'
import { backTo, c, show } from '../../../shell/routing'
import { state } from '../../../shell/state'
import { wan } from '../pieces'
import { byDaysLeft, showContract, stateTag } from './pieces'

type Dated = ListedContract & { left: number }

const FILTERS = {
  全部: () => true,
  销售合同: isSale,
  供应合同: (contract: Dated) => !isSale(contract),
  即将到期: ({ left }: Dated) => isDueSoon(left),
  已到期: ({ left }: Dated) => isExpired(left),
}
type Filter = keyof typeof FILTERS

/** Both outlive the screen. */
let filter: Filter = '全部'
let query = ''

/** Where the workbench's reminder leads. A search from before would hide some of the contracts that it counted. */
export function vContractsDue(): Promise<void> {
  ;[filter, query] = ['即将到期', '']
  return show('vContracts')
}

export async function vContracts(wanted?: Filter) {
  state.v = 'erp'
  filter = wanted ?? filter
  const [listed] = await ready([], apiGet('/contract/list'))
  const all = byDaysLeft(listed.map(inIndustryWords))
  const [sales, supplies] = [all.filter(FILTERS.销售合同), all.filter(FILTERS.供应合同)]
  const total = (contracts: Dated[]) =>
    wan(
      sum(contracts, ({ amount }) => amount),
      0,
    )
  const figures = kpis(
    kpi('销售合同额', total(sales)),
    kpi('供应合同额', total(supplies)),
    kpi('30 天内到期', all.filter(FILTERS.即将到期).length, '', '', 'dn'),
    kpi('已到期', all.filter(FILTERS.已到期).length),
  )

  function draw() {
    const text = query.toLowerCase()
    const found = all
      .filter(FILTERS[filter])
      .filter((each) => (each.no + each.name + each.partyName).toLowerCase().includes(text))
    c(
      page(
        {
          back: backTo('返回 ERP', 'vErp'),
          title: '📑 合同台账',
          sub: `销售 ${sales.length} 份 · 供应 ${supplies.length} 份`,
        },
        figures,
        chips(asOptions(Object.keys(FILTERS) as Filter[]), filter, (key) => ((filter = key), draw())),
        search(query, '搜索合同编号 / 名称 / 对方单位', (typed) => ((query = typed), draw())),
        rows(found, contractRow, query ? '未找到匹配合同' : '暂无合同'),
      ),
    )
  }
  draw()
}

function contractRow(contract: Dated) {
  const { no, name, st, partyName, amount, left } = contract
  const sale = isSale(contract)
  return row({
    title: no,
    mark: [tag(kindWord(contract), sale ? 'blue' : 'pur'), stateTag(st)],
    text: [
      name,
      `${sale ? '👤' : '🚚'} ${partyName}`,
      spread(
        yuan(amount),
        isExpired(left) ? `已到期 ${-left} 天` : tinted(`剩余 ${left} 天`, isDueSoon(left) ? 'red' : 'green'),
      ),
    ],
    open: () => showContract(contract, 'contracts'),
  })
}
