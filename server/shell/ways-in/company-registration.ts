/** A new company, with the person who registers it as its owner. */
import { Registration, type WaysInApi } from '../../../api/shell/ways-in'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/database'
import { enterCustomer, referrerOf } from '../../enterprise/providers/referrals'
import { beginOperations, INDUSTRIES } from '../industries'
import { addDepartment } from '../../org/departments'
import { addEmployee } from '../../org/employees'
import { checkedName } from '../../org/people'
import { hashPassword } from '../../base/passwords'
import { beginLists } from '../../base/lists'
import { claimPhone, openSession } from '../session'
import { timeText } from '../../../api/times'
import { proveCode, spendCode } from '../../base/sms-codes'

export const companyRegistration: Endpoints<Pick<WaysInApi, 'POST /company/register'>> = {
  'POST /company/register': {
    right: 'everyone',
    body: Registration,
    async steps(request, body) {
      const { change } = request
      const industry = INDUSTRIES.find(({ code }) => code === body.industry)
      if (body.industry && !industry) refuse('没有这个行业，请重新选择')
      const name = checkedName(body.name, '管理员姓名')
      const companyName = checkedName(body.companyName, '企业名称')
      const proof = await proveCode(request, body.phone, body.code)
      const password = await hashPassword(body.password)

      return change(async ({ sql }) => {
        const referrer = await referrerOf(sql, body.agentCode)
        await spendCode(sql, proof)
        const [known] = await sql<{ id: number }>`
          select id from users where phone = ${body.phone} and own_password = 1`
        const user = known?.id ?? (await claimPhone(sql, body.phone, password))
        const company = newId()
        const now = Date.now()
        const { scale, province, city } = body
        await sql`insert into companies (id, name, short_name, industry, profile, created_at)
          values (${company}, ${companyName}, ${shortName(companyName)}, ${body.industry},
            ${JSON.stringify({ scale, province, city })}, ${now})`
        const post = { dept: '总经办', pos: '总经理' }
        await sql`insert into members (company, user_id, name, role, owner, dept, pos)
          values (${company}, ${user}, ${name}, 'admin', 1, ${post.dept}, ${post.pos})`
        await addDepartment(sql, company, {
          name: post.dept,
          parent: 0,
          posts: [post.pos],
          heads: [{ id: user, name }],
        })
        // The head of the first department approves what has no other approver yet.
        await addEmployee(sql, company, {
          no: 'E001',
          name,
          userId: user,
          ...post,
          tags: [],
          isHead: true,
          join: timeText(now).slice(0, 10),
          ph: body.phone,
          st: '在职',
        })
        await beginLists({ sql, session: { company } })
        if (industry) await beginOperations(sql, company, industry)
        const customer = { name: companyName, contact: name, phone: body.phone, province, city, scale }
        const inPool = await enterCustomer(
          sql,
          company,
          { ...customer, industry: industry?.name ?? '' },
          referrer,
        )
        const session = await openSession(sql, user, company, body)
        return { ...session, inPool, agentName: referrer?.name ?? '', known: known !== undefined }
      })
    },
  },
}

/** What people call the company: its name without the legal form. */
function shortName(name: string) {
  return name.replace(/(股份|责任)*有限(责任)?公司$/, '') || name
}
