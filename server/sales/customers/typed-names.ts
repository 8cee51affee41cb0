/** The customer that a typed name means, or one that was chosen from a form's suggestions. */
import { RECEIVABLE } from '../../../api/finance/ledger/subjects'
import { pickerNames } from '../../../api/sales/customers/party-rules'
import { refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { whoIsOn } from '../../finance/ledger/names'
import { CUSTOMERS } from './parties'

export async function customerNamed(reading: InCompany, typed: string) {
  const customers = await CUSTOMERS.all(reading)
  const suggested = [...pickerNames(customers)].find(([, name]) => name === typed.trim())
  if (suggested) return suggested[0]
  const { ids } = (await whoIsOn(reading, RECEIVABLE)).named(typed)
  if (ids.length > 1) refuse(`有 ${ids.length} 家客户叫「${typed.trim()}」，请从列表中选择`)
  return customers.find(({ id }) => id === ids[0])
}
