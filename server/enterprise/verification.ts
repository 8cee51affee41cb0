/** Real names, faces and a company's papers. They are handed in here, and `decisions.ts` decides on them. */
import { RUNS_COMPANY } from '../../api/rights'
import { Face, Papers, RealNameClaim, type VerificationApi } from '../../api/enterprise/verification'
import { dayText, instantOf, timeText } from '../../api/times'
import type { Sql } from '../base/database'
import { type Endpoints, refuse, audit } from '../base/endpoints'
import { encipher } from '../base/secrets'
import { checkedName } from '../org/people'
import { dropFile, keepFile } from '../base/files'
import { putRow } from '../base/rows'
import { hasOperator, tellOperator } from './operator'

export const verificationTables = [
  // A real name belongs to the person; `asked_in` is the company in which they hear the decision.
  `create table real_names (
    user_id bigint primary key, asked_in bigint not null, name text not null, idno text not null,
    status bigint not null default 0, remark text not null default '', face text not null default '',
    asked_at bigint not null, decided_at bigint not null default 0);
  create index real_names_by_status on real_names (status, asked_at);
  create table company_papers (
    company bigint primary key, license text not null, letter text not null, remark text not null default '',
    asked_at bigint not null, decided_at bigint not null default 0)`,
]

export const verification: Endpoints<VerificationApi> = {
  'GET /me/realname': {
    right: 'member',
    async run({ sql, session }) {
      const [row] = await sql<{ status: number; name: string; remark: string; decided_at: number }>`
        select status, name, remark, decided_at from real_names where user_id = ${session.user}`
      const { status = 0, name = '', remark = '', decided_at } = row ?? {}
      return {
        status,
        name,
        remark,
        at: status === 2 ? timeText(decided_at) : '',
        enabled: await hasOperator(sql),
      }
    },
  },

  'POST /me/realname': {
    right: 'member',
    body: RealNameClaim,
    async run(change, body) {
      const { sql, session } = change
      if (!(await hasOperator(sql))) refuse('平台未开通实名认证')
      const name = checkedName(body.name, '真实姓名')
      const idno = body.idno.trim().toUpperCase()
      if (!isIdNumber(idno)) refuse('身份证号不正确，请核对后重填')
      const [entered] = await sql`insert into real_names (user_id, asked_in, name, idno, status, asked_at)
        values (${session.user}, ${session.company}, ${name}, ${encipher(idno)}, 1, ${Date.now()})
        on conflict (user_id) do update set asked_in = excluded.asked_in, name = excluded.name, idno = excluded.idno,
          status = 1, remark = '', asked_at = excluded.asked_at
        where real_names.status = 0 returning user_id`
      if (!entered) refuse('实名认证已提交，无需重复提交')
      await tellOperator(change, { kind: 'person', id: session.user, name })
    },
  },

  'GET /me/face': {
    right: 'member',
    async run({ sql, session }) {
      const [row] = await sql`select user_id from real_names where user_id = ${session.user} and face <> ''`
      return { has: row !== undefined }
    },
  },

  'POST /me/face': {
    right: 'member',
    body: Face,
    limit: 400_000,
    async run({ sql, session }, body) {
      const [verified] = await sql`update real_names set face = ${encipher(body.img)}
        where user_id = ${session.user} and status = 2 returning user_id`
      return verified ? null : refuse('请先完成实名认证')
    },
  },

  'POST /company/verify': {
    right: RUNS_COMPANY,
    body: Papers,
    limit: 8_000_000,
    async run(change, body) {
      const { sql, session } = change
      if (!(await hasOperator(sql))) refuse('平台未开通企业认证')
      async function replaced(before: string, data?: string) {
        if (!data) return before
        await dropFile(sql, session.company, before)
        return keepFile(sql, session, { data })
      }
      const old = await papersOf(sql, session.company)
      const license = (await replaced(old.license, body.bizLicenseImg)) || refuse('请上传营业执照')
      const letter = await replaced(old.letter, body.authLetterImg)
      const papers = { license, letter, remark: '', asked_at: Date.now(), decided_at: 0 }
      await putRow(sql, 'company_papers', { company: session.company }, papers)
      const [company] = await sql<{ name: string }>`
        update companies set verify_status = 1 where id = ${session.company} returning name`
      await tellOperator(change, { kind: 'company', id: session.company, name: company!.name })
      await audit(change, '提交企业认证', letter ? '营业执照、授权书' : '营业执照')
    },
  },
}

export async function papersOf(sql: Sql, company: number) {
  const [row] = await sql<{ license: string; letter: string; remark: string; decided_at: number }>`
    select license, letter, remark, decided_at from company_papers where company = ${company}`
  return row ?? { license: '', letter: '', remark: '', decided_at: 0 }
}

const WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2]

/** The form, the birthday and the check digit of a resident identity number. */
function isIdNumber(text: string) {
  const [, year, month, day] = /^[1-9]\d{5}(\d{4})(\d\d)(\d\d)\d{3}[\dX]$/.exec(text) ?? []
  const born = `${year}-${month}-${day}`
  if (Number.isNaN(instantOf(born)) || born < '1900' || born > dayText()) return false
  const sum = WEIGHTS.reduce((sum, weight, at) => sum + weight * Number(text[at]), 0)
  return text[17] === '10X98765432'[sum % 11]
}
