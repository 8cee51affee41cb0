/** The operator's administrators decide on real names, companies and providers' applications. No timer does. */
import { RUNS_COMPANY } from '../../api/rights'
import { type Case, type Credentials, type DecisionsApi, Verdict } from '../../api/enterprise/decisions'
import { APPLIED_LEVELS, STAGES } from '../../api/enterprise/provider-rules'
import type { Application } from '../../api/enterprise/providers'
import { ById } from '../../api/schemas'
import { timeText } from '../../api/times'
import type { Change, Sql } from '../base/database'
import { type Endpoints, refuse, refuseOwn, audit } from '../base/endpoints'
import type { Acting } from '../base/lists'
import { firstOf, type Waiting } from '../base/subsystem'
import { hashPassword, madeUpPassword } from '../base/passwords'
import { decipher } from '../base/secrets'
import { onlyOperator } from '../commerce/operator'
import { notify, notifyThoseWho, settleNoticesOf } from '../messaging/notices'
import { hasSmsGateway, sendSms } from '../outside/sms'
import { caseKey, KINDS } from './operator'
import { addAccount, setPassword, unusedCode } from './providers/sellers'
import { papersOf } from './verification'

const right = RUNS_COMPANY
const STALE = '该申请已被处理或已更新，请刷新后再试'

export const decisions: Endpoints<DecisionsApi> = {
  'GET /operator/cases': {
    right,
    async run(reading) {
      await onlyOperator(reading)
      const { sql } = reading
      const providers = await sql<{ id: number; name: string; phone: string; code: string }>`
        select p.id, p.name, p.phone, a.code from providers p
        join provider_accounts a on a.provider = p.id and a.boss = 1 order by p.id`
      return { cases: await casesOf(sql), providers }
    },
  },

  'GET /operator/papers': {
    right,
    async run(reading, query) {
      await onlyOperator(reading)
      const id = Number(query.id)
      if (query.kind === 'company') {
        const { license, letter } = await papersOf(reading.sql, id)
        return [license, letter].filter(Boolean)
      }
      const rows = await reading.sql<{ license_img: string }>`
        select license_img from providers where id = ${id}`
      return rows.map((row) => row.license_img).filter(Boolean)
    },
  },

  'POST /operator/decide': {
    right,
    body: Verdict,
    async steps(request, body) {
      await onlyOperator(request)
      const { session } = request
      const remark = body.pass ? '' : body.remark?.trim() || refuse('请填写驳回原因')
      const verdict = { ...body, remark }
      if (body.kind === 'person')
        return request.change((change) => decidePerson({ ...change, session }, verdict))
      if (body.kind === 'company')
        return request.change((change) => decideCompany({ ...change, session }, verdict))
      const password = await newPassword()
      return request.change((change) => decideApplication({ ...change, session }, verdict, password))
    },
  },

  'POST /operator/provider/password': {
    right,
    body: ById,
    async steps(request, body) {
      await onlyOperator(request)
      const { password, hash } = await newPassword()
      return request.change(async ({ sql }) => {
        const [boss] = await sql<{ id: number; account: string; name: string }>`
          select id, account, name from provider_accounts where provider = ${body.id} and boss = 1`
        if (!boss) return refuse('服务商不存在')
        await setPassword(sql, boss.id, hash)
        await audit({ sql, session: request.session }, '重置服务商密码', boss.name)
        return { account: boss.account, password }
      })
    },
  },
}

export const waitingCases: Waiting<'case'> = {
  type: 'case',
  icon: '✅',
  name: '平台审核',
  title: '个人、企业与服务商提交的申请，审核后自动移除',
  sub: '有申请等待平台审核',
  right,
  async find({ sql, session: { company } }, most) {
    const [operates] = await sql`select 1 as one from companies where id = ${company} and platform = 1`
    if (!operates) return { count: 0, items: [] }
    return firstOf(await casesOf(sql), most, (each) => {
      return { key: caseKey(each), kind: KINDS[each.kind], name: each.name, time: each.at.slice(0, 16) }
    })
  },
}

async function casesOf(sql: Sql) {
  const cases = [...(await people(sql)), ...(await companies(sql)), ...(await applications(sql))]
  return cases.toSorted((a, b) => a.at.localeCompare(b.at))
}

async function newPassword() {
  const password = madeUpPassword()
  return { password, hash: await hashPassword(password) }
}

type Decided = Verdict & { remark: string }
const outcome = ({ pass, remark }: Decided) => (pass ? '已通过' : `未通过：${remark}`)

/** While a further stage waits for the operator, so do its notices. */
async function close(change: Acting, verdict: Decided, what: string, next?: string) {
  if (!next) await settleNoticesOf(change, '平台审核', caseKey(verdict))
  await audit(change, `审核${KINDS[verdict.kind]}`, `${what} ${outcome(verdict)}`)
}

async function decidePerson(change: Acting, verdict: Decided) {
  const { sql } = change
  const { id, pass, remark } = verdict
  const [claim] = await sql<{ name: string; idno: string; asked_in: number; asked_at: number }>`
    select name, idno, asked_in, asked_at from real_names where user_id = ${id} and status = 1`
  if (!claim || String(claim.asked_at) !== verdict.version) return refuse(STALE)
  if (pass) refuseOwn(change.session, id)
  if (pass && decipher(claim.idno) !== verdict.idno?.trim().toUpperCase())
    refuse('证件号码与申请人提交的不一致')
  await sql`update real_names set status = ${pass ? 2 : 0}, remark = ${remark}, idno = ${pass ? claim.idno : ''},
    decided_at = ${Date.now()} where user_id = ${id}`
  await notify({ sql, session: { company: claim.asked_in } }, id, '🪪 实名认证', outcome(verdict), '实名认证')
  await close(change, verdict, claim.name)
}

async function decideCompany(change: Acting, verdict: Decided) {
  const { sql } = change
  const { id, pass, remark } = verdict
  const [asked] = await sql<{ name: string; asked_at: number }>`
    select c.name, p.asked_at from companies c join company_papers p on p.company = c.id
    where c.id = ${id} and c.verify_status = 1`
  if (!asked || String(asked.asked_at) !== verdict.version) return refuse(STALE)
  await sql`update companies set verify_status = ${pass ? 2 : 3} where id = ${id}`
  await sql`update company_papers set remark = ${remark}, decided_at = ${Date.now()} where company = ${id}`
  await notifyThoseWho({ sql, session: { company: id } }, right, '🛡 企业认证', outcome(verdict), '企业认证')
  await close(change, verdict, asked.name)
}

/** Passing moves an application one stage on, and after the last one opens the centre. A refused one is deleted. */
async function decideApplication(
  change: Acting & Change,
  verdict: Decided,
  { password, hash }: { password: string; hash: string },
): Promise<Credentials | null> {
  const { sql } = change
  const { id, pass, version: stage } = verdict
  const [asked] = await sql<{ name: string; phone: string }>`
    select name, phone from providers where id = ${id} and stage = ${stage} and stage <> 'open'`
  if (!asked) return refuse(STALE)
  const { name, phone } = asked
  const order = Object.keys(STAGES)
  const next = pass ? order[order.indexOf(stage) + 1] : undefined
  await close(change, verdict, `${name} ${STAGES[stage]}`, next)
  if (!pass) {
    await sql`delete from providers where id = ${id}`
    await tellApplicant(change, phone, `您的服务商申请${outcome(verdict)}`)
    return null
  }
  if (next) {
    await sql`update providers set stage = ${next} where id = ${id}`
    if (next === 'contract')
      await tellApplicant(change, phone, '您的服务商申请已通过终审，请签署合作协议并缴纳保证金')
    return null
  }
  // Of an owner's several companies, only the one that the application names becomes the provider.
  const places = await companiesOfPhone(sql, phone)
  const owned = places.filter(({ owner }) => owner)
  const company = owned.length === 1 ? owned[0] : owned.find((each) => each.name === name)
  await sql`update providers set stage = 'open', opened_at = ${Date.now()}, user_id = ${places[0]?.user_id ?? 0},
    company = ${company?.id ?? 0} where id = ${id}`
  if (company) await sql`update companies set agent_id = ${id} where id = ${company.id}`
  const code = await unusedCode(sql)
  await addAccount(sql, { provider: id, boss: true, name, account: code, code, hash, region: '' })
  await tellApplicant(change, phone, `服务商中心已开通，推荐码 ${code}`)
  return { account: code, password }
}

/** Only somebody who has proven the phone counts as its holder: an administrator can give an account any number. */
function companiesOfPhone(sql: Sql, phone: string) {
  return sql<{ id: number; name: string; user_id: number; owner: number }>`
    select c.id, c.name, m.user_id, m.owner from users u
    join members m on m.user_id = u.id and m.status = 1 join companies c on c.id = m.company
    where u.phone = ${phone} and u.own_password = 1`
}

async function tellApplicant({ sql, after }: Change, phone: string, text: string) {
  for (const { id, user_id } of await companiesOfPhone(sql, phone))
    await notify({ sql, session: { company: id } }, user_id, '🤝 服务商申请', text, '服务商')
  if (hasSmsGateway()) after(() => sendSms(phone, `【岚峪】${text}`, { content: text }))
}

async function people(sql: Sql): Promise<Case[]> {
  const rows = await sql<{
    id: number
    name: string
    asked_at: number
    phone: string | null
    company: string
  }>`
    select r.user_id as id, r.name, r.asked_at, u.phone, c.name as company
    from real_names r join users u on u.id = r.user_id join companies c on c.id = r.asked_in
    where r.status = 1 order by r.asked_at limit 200`
  return rows.map(({ id, name, asked_at, phone, company }) => ({
    kind: 'person',
    id,
    name,
    version: String(asked_at),
    at: timeText(asked_at),
    facts: filled({ 企业: company, 手机: phone }),
  }))
}

async function companies(sql: Sql): Promise<Case[]> {
  const rows = await sql<{ id: number; name: string; asked_at: number; profile: string }>`
    select c.id, c.name, c.profile, p.asked_at from companies c join company_papers p on p.company = c.id
    where c.verify_status = 1 order by p.asked_at limit 200`
  return rows.map(({ id, name, asked_at, profile }) => {
    const details = JSON.parse(profile)
    const facts = filled({
      统一社会信用代码: details.license_no,
      行业: details.industry,
      规模: details.scale,
      联系人: details.contact_name,
      电话: details.contact_phone,
      地址: details.address,
    })
    return { kind: 'company', id, name, version: String(asked_at), at: timeText(asked_at), facts }
  })
}

async function applications(sql: Sql): Promise<Case[]> {
  const rows = await sql<{ id: number; stage: string; asked_at: number; data: string }>`
    select id, stage, asked_at, data from providers where stage <> 'open' order by asked_at limit 200`
  return rows.map(({ id, stage, asked_at, data }) => {
    const application: Application = JSON.parse(data)
    const facts = filled({
      级别: APPLIED_LEVELS.find(([level]) => level === application.level)?.[1],
      区域: application.region,
      联系人: application.contact,
      手机: application.phone,
      营业执照号: application.license_no,
      负责人: `${application.owner_name} ${application.owner_phone}`,
      地址: application.addr,
      规模: application.scale,
      员工人数: application.emp_count,
      从业年限: application.biz_years,
      从业经历: application.experience,
      网站: application.website,
      补充说明: application.remark,
    })
    return {
      kind: 'provider',
      id,
      name: application.name,
      version: stage,
      stage,
      at: timeText(asked_at),
      facts,
    }
  })
}

function filled(facts: Record<string, string | null | undefined>) {
  return Object.entries(facts).filter((fact): fact is [string, string] => Boolean(fact[1]))
}
