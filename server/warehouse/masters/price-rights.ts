/** Who sees what the stock costs. Administrators always do, and choose who else does. */
import { RUNS_COMPANY, mayUse } from '../../../api/rights'
import { type PriceRight, PriceRightEdit, type PriceRightsApi } from '../../../api/warehouse/price-rights'
import { audit, type Endpoints, refuse } from '../../base/endpoints'

/**
 * One endpoint reads the members' `see_price` flags and the other sets one of them, both directly
 * in the `members` table.
 */
export const priceRights: Endpoints<PriceRightsApi> = {
  'GET /stock/perm': {
    right: 'member',
    async run({ sql, session }) {
      // The right is tested inside the query: a member without `RUNS_COMPANY` gets an empty list
      // instead of a refusal, and still learns from `meCanSee` whether prices are shown to them.
      const list = await sql<PriceRight>`
        select user_id, name, dept, role, see_price from members
        where company = ${session.company} and status = 1 and ${mayUse(session, RUNS_COMPANY)} = 1 order by user_id`
      return { meCanSee: session.seesPrices, list }
    },
  },

  'POST /stock/perm/set': {
    right: RUNS_COMPANY,
    body: PriceRightEdit,
    async run(change, { user_id, see_price }) {
      // No row comes back where the id belongs to nobody in this company.
      const [member] = await change.sql<PriceRight>`update members set see_price = ${see_price}
        where company = ${change.session.company} and user_id = ${user_id} returning name, role`
      if (!member) refuse('成员不存在')
      if (member.role === 'admin') refuse('管理员/总经理默认可见，不可取消')
      await audit(change, `${see_price ? '开放' : '关闭'}金额查看`, member.name)
    },
  },
}
