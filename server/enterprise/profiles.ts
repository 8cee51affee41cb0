/** What people and companies say about themselves: name and picture, the company's record and its logo. */
import { RUNS_COMPANY } from '../../api/rights'
import {
  CompanyFields,
  type CompanyProfile,
  type ProfilesApi,
  ProfileEdit,
  TestSms,
} from '../../api/enterprise/profiles'
import { Editing } from '../../api/schemas'
import { timeText } from '../../api/times'
import { countAttempt } from '../base/attempts'
import type { Caller } from '../base/caller'
import type { Sql } from '../base/database'
import { edited } from '../base/edits'
import { type Endpoints, refuse } from '../base/endpoints'
import { employeeOf, employeesOf, keepEmployee, renameMember } from '../org/employees'
import { logOrg } from '../org/log'
import { dropFile, keepFile } from '../base/files'
import { checkedName } from '../org/people'
import { profileOf } from '../org/accounts/profile'
import { hasSmsGateway, sendSms } from '../outside/sms'
import { hasOperator } from './operator'
import { papersOf } from './verification'
import { narrow } from '../../api/narrow'

export const profiles: Endpoints<ProfilesApi> = {
  'POST /me/profile': {
    right: 'member',
    body: ProfileEdit,
    async run({ sql, session }, body) {
      const { company, user } = session
      const { user: old } = await profileOf(sql, user, company)
      const name = body.name.trim()
      const avatar = body.avatar ? await replacePicture(sql, session, old.avatar, body.avatar) : old.avatar
      if (name !== old.name) {
        await checkNickname(sql, session, name)
        await renameMember(sql, session, old, name)
        await logOrg(sql, session, '员工', '修改昵称', name, `原姓名：${old.name}`)
      }
      if (avatar !== old.avatar) await changeAvatar(sql, session, avatar)
      return profileOf(sql, user, company)
    },
  },

  'GET /company/profile': {
    right: 'member',
    async run({ sql, session }) {
      const { details, ...company } = await companyOf(sql, session.company)
      const { license, letter, remark, decided_at } = await papersOf(sql, session.company)
      const verification = {
        verify_remark: company.verifyStatus === 3 ? remark : '',
        verify_at: company.verifyStatus === 2 && decided_at ? timeText(decided_at) : '',
        has_license: license !== '',
        has_letter: letter !== '',
        verifyEnabled: await hasOperator(sql),
      }
      return { ...NO_DETAILS, ...details, ...company, ...verification }
    },
  },

  'POST /company/profile': {
    right: RUNS_COMPANY,
    body: Editing({}, CompanyFields),
    async run({ sql, session }, body) {
      const { company, user } = session
      const { details: before, verifyStatus, ...old } = await companyOf(sql, company)
      const { name, shortName, logo, ...details } = edited(
        CompanyFields,
        { ...NO_DETAILS, ...before, ...old },
        body,
        // The address of a picture says nothing to its reader.
        { logo: () => undefined },
      )
      if (!name.trim()) refuse('企业名称不能为空')
      if (name !== old.name) checkedName(name, '企业名称')
      if (logo.length > 800_000) refuse('Logo 过大，请换小一点的图')
      const address = logo === old.logo ? logo : await replacePicture(sql, session, old.logo, logo)
      // A verification, done or under way, was of the old name and licence number.
      const isAnother = name.trim() !== old.name || details.license_no !== (before.license_no ?? '')
      await sql`update companies set name = ${name.trim()}, short_name = ${shortName.trim()}, logo = ${address},
        verify_status = ${isAnother ? 0 : verifyStatus}, profile = ${JSON.stringify(details)} where id = ${company}`
      return profileOf(sql, user, company)
    },
  },

  'POST /sms/send': {
    right: 'member',
    body: TestSms,
    async steps({ change, session }, body) {
      if (!hasSmsGateway()) refuse('未配置短信网关，短信没有发出')
      await countAttempt(change, `sms by ${session.user}`, { most: 20, minutes: 60 })
      await countAttempt(change, `sms to ${body.phone}`, { most: 5, minutes: 60 })
      await sendSms(body.phone, `【岚峪】测试短信，验证码 ${body.params.code}，无需操作。`, body.params)
    },
  },
}

/** What a company reads of itself before it has filled in anything. */
const NO_DETAILS = {
  license_no: '',
  industry: '',
  scale: '',
  contact_name: '',
  contact_phone: '',
  address: '',
}

/**
 * Refuses a nickname that readers could take for a colleague: the colleague's name, the same with a title in brackets,
 * or its beginning.
 */
async function checkNickname(sql: Sql, session: Caller, name: string) {
  const plain = plainName(name)
  if (!plain) refuse('昵称不能为空')
  checkedName(name, '昵称')
  if (name.length > 20) refuse('昵称最多 20 个字')
  const members = await sql<{ name: string }>`
    select name from members where company = ${session.company} and user_id <> ${session.user}`
  const people = await employeesOf(sql, session.company)
  const others = [...members, ...people.filter(({ userId }) => userId !== session.user)]
  const similar = others.find((other) => plainName(other.name).startsWith(plain))
  if (similar) refuse(`「${name}」容易与同事「${similar.name}」混淆，请换一个昵称`)
}

/** The name without what stands in brackets; blanks and the width of characters don't tell people apart. */
function plainName(name: string) {
  return narrow(name).split('(')[0]!.replace(/\s/g, '')
}

/** The picture also goes into the person's employee record. */
async function changeAvatar(sql: Sql, { company, user }: Caller, avatar: string) {
  await sql`update members set avatar = ${avatar} where company = ${company} and user_id = ${user}`
  const employee = await employeeOf({ sql, session: { company } }, user)
  if (employee) await keepEmployee(sql, company, { ...employee, avatar })
}

/** Stores a picture in the place of the one before; answers its address, which loads once and is then at hand. */
async function replacePicture(sql: Sql, session: Caller, before: string, data: string) {
  await dropFile(sql, session.company, before)
  return keepFile(sql, session, { data })
}

async function companyOf(sql: Sql, id: number) {
  const [row] = await sql<{ name: string; short: string; logo: string; status: number; profile: string }>`
    select name, short_name as short, logo, verify_status as status, profile from companies where id = ${id}`
  const { name, short, logo, status, profile } = row!
  const details: Partial<CompanyProfile> = JSON.parse(profile)
  return { name, shortName: short, logo, verifyStatus: status, details }
}
