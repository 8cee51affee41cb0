/** Members, employees and heads of departments were once known by names. This gives them their ids. */
import type { Permission } from '../../api/modules'
import type { Employee } from '../../api/org/people'
import { dayText, isDay } from '../../api/times'
import { timeOfId } from '../base/ids'
import type { Upgrade } from '../base/upgrades'
import { notify } from '../messaging/notices'
import { membersWho, ownerOf } from './people'

/** What the books' screens write into the log. */
const BOOKKEEPING_WORDS =
  '新建凭证 修改凭证 删除凭证 覆盖导入期初 追加导入期初 录入报表金额 录入发票 编辑发票 发票入账 计提折旧 新增固定资产 编辑固定资产'.split(
    ' ',
  )

/**
 * A level once opened modules that a member's own role lacks, and the books could be kept without the price right. Nobody
 * who ran the company or kept its books is shut out, and the owner hears whom a role limits from now on.
 */
export const bindRoles: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  const ofAdmins = await sql<{ id: number; perms: string }>`
    select id, perms from roles r where company = ${company} and exists (
      select 1 from members m where m.company = r.company and m.role_id = r.id and m.role = 'admin' and m.owner = 0)`
  for (const { id, perms } of ofAdmins) {
    const kept: Permission[] = ['company.view', 'company.edit', 'dashboard.view']
    const now = JSON.stringify([...new Set([...JSON.parse(perms), ...kept])])
    await sql`update roles set perms = ${now} where company = ${company} and id = ${id}`
  }

  const log = await sql<{ user: number; action: string }>`
    select distinct user_id as "user", action from audit_log where company = ${company} and device_at is null`
  const bookkeepers = new Set(
    log.filter(({ action }) => BOOKKEEPING_WORDS.includes(action)).map(({ user }) => user),
  )
  for (const { id } of await membersWho(change, 'fin.edit'))
    if (bookkeepers.has(id))
      await sql`update members set see_price = 1 where company = ${company} and user_id = ${id}`

  const bound = await sql<{ name: string; title: string }>`
    select m.name, r.name as title from members m join roles r on r.company = m.company and r.id = m.role_id
    where m.company = ${company} and m.status = 1 and m.owner = 0 and m.role <> 'staff' order by m.user_id`
  const [owner] = await sql<{ id: number }>`
    select user_id as id from members where company = ${company} and owner = 1`
  if (!owner || !bound.length) return
  const names = bound.map(({ name, title }) => `${name}（${title}）`).join('、')
  await notify(
    change,
    owner.id,
    '🔐 中层和管理层现在也只能使用所属角色勾选的模块',
    `请在「角色与权限」中核对：${names}`,
    '角色',
  )
}

/** Other work that asks for the price right by now: customers' debts, devices taken into the books, and their corrections. */
const OTHER_WORDS =
  '新增应收 编辑应收 删除应收 登记回款 撤销回款 导入设备 删除固定资产 查验发票 删除发票 库存成本调整'.split(
    ' ',
  )

/** Whoever did such work goes on, and the owner hears who sees amounts since then. */
export const trustCollectors: Upgrade = async (change) => {
  const { sql, session } = change
  const { company } = session
  const log = await sql<{ user: number; action: string }>`
    select distinct user_id as "user", action from audit_log where company = ${company} and device_at is null`
  const busy = new Set(log.filter(({ action }) => OTHER_WORDS.includes(action)).map(({ user }) => user))
  const trusted = (await membersWho(change, 'fin.edit')).filter((who) => busy.has(who.id) && !who.seesPrices)
  for (const { id } of trusted)
    await sql`update members set see_price = 1 where company = ${company} and user_id = ${id}`
  if (!trusted.length) return
  const names = trusted.map(({ name }) => name).join('、')
  const message = `${names} 处理过应收或固定资产，现在能看到金额。如不需要，请在「金额权限」中关闭`
  await notify(change, (await ownerOf(change)).id, '🔐 已开通金额权限', message, '角色')
}

/**
 * Records that were made for an account once had that day as their entry date. Where nobody has entered a salary, HR
 * still has to enter the date. Elsewhere it stays, and the pay of its month asks about it.
 */
export const undatedAccounts: Upgrade = async ({ sql, session: { company } }) => {
  const rows = await sql<{ no: string; id: number; data: string }>`
    select no, id, data from employees where company = ${company}`
  for (const { no, id, data } of rows) {
    const { join, ...employee }: Employee = JSON.parse(data)
    const isInvented = employee.tags?.includes('扫码加入') && join === dayText(0, timeOfId(id))
    if (!isInvented || employee.enrolled) continue
    const record = { ...employee, enrolled: join, join: employee.salary ? join : undefined }
    await sql`update employees set data = ${JSON.stringify(record)} where company = ${company} and no = ${no}`
  }
}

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
