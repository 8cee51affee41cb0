/** Links what older versions stored by a name or a number. */
import type { ContractNode } from '../../../api/sales/customers/contracts'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { CONTRACTS, NODES } from './records'

/** A node knew its contract by the party and the contract's number. */
export const linkNodes: Upgrade = async (change) => {
  const contracts = new Map((await CONTRACTS.all(change)).map(({ party, no, id }) => [`${party} ${no}`, id]))
  await renewRows(change, NODES, (node: ContractNode & { party?: string; cno?: string }) => {
    const { party, cno, ...rest } = node
    const contract = contracts.get(`${party} ${cno}`)
    return contract === undefined ? undefined : { ...rest, contract }
  })
}
