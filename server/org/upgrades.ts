/** Brings the employees of older versions up to date. */
import type { Employee } from '../../api/org/people'
import { isDay } from '../../api/times'
import type { Upgrade } from '../base/upgrades'

/** The day on which a labour contract ends got a column of its own. */
export const datedContracts: Upgrade = async ({ sql, session: { company } }) => {
  const rows = await sql<{
    no: string
    data: string
  }>`select no, data from employees where company = ${company}`
  for (const { no, data } of rows) {
    const { ce = '', st }: Employee = JSON.parse(data)
    if (st !== '离职' && isDay(ce))
      await sql`update employees set contract_end = ${ce} where company = ${company} and no = ${no}`
  }
}
