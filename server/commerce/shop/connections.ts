/** A shop's domain, payment providers and marketplace accounts. None of them is reported as working unless it does. */
import { domainToASCII } from 'node:url'
import {
  AccountFields,
  type ConnectionsApi,
  Domain,
  MerchantNumber,
  OfMarketplace,
} from '../../../api/commerce/connections'
import { OfShop } from '../../../api/commerce/fields'
import { isMerchantNumber } from '../../../api/commerce/rules'
import { Editing } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { countAttempt } from '../../base/attempts'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { encipher } from '../../base/secrets'
import { addressesOf, certificateEnd, domainSettings } from '../../outside/domains'
import { edit, ownShop, view } from './records'

/**
 * Keeps what ties a shop to services outside it: its domain, its WeChat merchant number and the
 * company's marketplace accounts. A domain passes through two stages. Setting it stores the name
 * with `domain_served = 0`, and applying marks it served once it resolves to the platform's
 * address and has a certificate. Several shops may hold the same unserved name, so `checkFree`
 * runs at both stages. Payment answers follow from the server's environment or are fixed, and
 * accounts are read through `accountsOf`, which holds back the secrets.
 */
export const connectionsTables = [
  `create table marketplace_accounts (
    company bigint not null, platform text not null, app_key text not null, app_secret text not null, note text not null,
    primary key (company, platform))`,
]

export const connections: Endpoints<ConnectionsApi> = {
  'GET /shop/domain/server': { right: view, run: async () => ({ ip: domainSettings().ip }) },

  'POST /shop/domain/set': {
    right: edit,
    body: Domain,
    // Saving a domain sets `domain_served` back to 0, even when the name is the same as before, so
    // the merchant has to apply again afterwards.
    async run(change, body) {
      const { id } = await ownShop(change, body.site_id)
      const domain = checkedDomain(body.domain)
      await checkFree(change, domain, id)
      await change.sql`update shops set domain = ${domain}, domain_served = 0 where company = ${change.session.company} and id = ${id}`
      await audit(change, '绑定网店域名', domain)
    },
  },

  'POST /shop/domain/check': {
    right: edit,
    async steps(request) {
      const domain = await boundDomain(request)
      const results = [domain, `www.${domain}`].map(async (name) => [name, await resolved(name)] as const)
      return { domain, result: Object.fromEntries(await Promise.all(results)) }
    },
  },

  'POST /shop/domain/apply': {
    right: edit,
    // The outside lookups are finished before the database change begins. The shop and the claims
    // of others may have moved on meanwhile, which is why both are read again inside it.
    async steps(request) {
      const { change, session } = request
      // The stored name goes through the rules once more because the platform's own domain is a
      // setting that can differ from when the name was saved.
      const domain = checkedDomain(await boundDomain(request))
      if (!domainSettings().ownDomain) refuse('平台未启用自动证书，请联系平台管理员')
      if (!(await resolved(domain)).ok) refuse('解析未生效，请先点「检查解析」')
      // Counted after the resolution test, so a domain that doesn't point here yet uses up none of
      // the company's ten attempts an hour.
      await countAttempt(change, `certificate ${session.company}`, { most: 10, minutes: 60 })
      const end = (await certificateEnd(domain)) ?? refuse('证书还没有签发成功，请稍后再试或联系平台管理员')
      await change(async ({ sql }) => {
        const { id } = await ownShop({ sql, session })
        await checkFree({ sql }, domain, id)
        // The condition on `domain` matters when the merchant has saved another name during the
        // lookups: that row no longer matches, so the new name isn't marked as served on the
        // strength of the old one's certificate.
        await sql`update shops set domain_served = 1 where company = ${session.company} and id = ${id} and domain = ${domain}`
        await audit({ sql, session }, '配置网店域名', domain)
      })
      return { domain, log: ['解析正确', `证书有效至 ${dayText(0, end)}`] }
    },
  },

  'POST /shop/domain/remove': {
    right: edit,
    body: OfShop,
    async run(change, { site_id }) {
      // The domain is read before it is cleared, since the audit entry still names it. Clearing
      // `domain_served` as well lets another shop have the name served.
      const { id, domain } = await ownShop(change, site_id)
      await change.sql`update shops set domain = null, domain_served = 0 where company = ${change.session.company} and id = ${id}`
      await audit(change, '解绑网店域名', domain)
    },
  },

  // The system takes no money online, so no merchant is asked for an authorisation that nothing would use.
  'GET /shop/pay/authurl': {
    right: edit,
    run: async () => refuse('平台尚未接入支付宝，客户只能「到店付/货到付款」'),
  },
  'GET /shop/pay/status': { right: view, run: async () => ({ enabled: false, auth_app_id: '', at: '' }) },

  'GET /wxpay/status': { right: view, run: async () => ({ configured: hasWeChatPay() }) },

  'POST /wxpay/sub/set': {
    right: edit,
    body: MerchantNumber,
    async run(change, body) {
      const { sub_mchid } = body
      // The number's form is checked first, then whether the platform can use it, so no number is
      // stored while WeChat Pay is unconfigured.
      if (!isMerchantNumber(sub_mchid)) refuse('请输入 8-12 位微信商户号')
      if (!hasWeChatPay()) refuse('平台尚未开通微信支付服务商')
      const { id } = await ownShop(change, body.site_id)
      await change.sql`update shops set wx_sub_mchid = ${sub_mchid} where company = ${change.session.company} and id = ${id}`
      await audit(change, '绑定微信商户号', sub_mchid)
    },
  },

  'GET /shop/platforms': { right: view, run: async (reading) => ({ list: await accountsOf(reading) }) },

  'POST /shop/platform/save': {
    right: edit,
    body: Editing(OfMarketplace.properties, AccountFields),
    async run(change, body) {
      const { platform } = body
      const held = (await accountsOf(change))[platform]
      // The stored secret is never shown, so a typed one takes its place.
      const account = { app_key: '', note: '', ...held, app_secret: '' }
      const { app_key, app_secret, note } = edited(AccountFields, account, body)
      // An empty AppKey is refused, so a row implies a key. If the new secret arrives empty,
      // `nullif` makes it null and `coalesce` keeps the stored one; this needs `encipher` to leave
      // an empty text empty.
      await change.sql`insert into marketplace_accounts (company, platform, app_key, app_secret, note)
        values (${change.session.company}, ${platform}, ${app_key || refuse('请填写 AppKey')}, ${encipher(app_secret)}, ${note})
        on conflict (company, platform) do update set app_key = excluded.app_key, note = excluded.note,
          app_secret = coalesce(nullif(excluded.app_secret, ''), marketplace_accounts.app_secret)`
      await audit(change, '保存平台账号', platform)
    },
  },

  'POST /shop/platform/check': {
    right: view,
    body: OfMarketplace,
    async run(change, { platform }) {
      const account = (await accountsOf(change))[platform]
      // No account and an account without a secret get different messages. `ready` is false on
      // each path, because no request goes to the marketplace.
      if (!account?.app_secret_set)
        return { ready: false, msg: account ? '还没有保存 AppSecret' : '还没有保存 AppKey' }
      return { ready: false, msg: '密钥已保存，但没有向平台验证；暂不能自动同步，请用「批量导入」' }
    },
  },

  'POST /shop/platform/del': {
    right: edit,
    body: OfMarketplace,
    async run(change, { platform }) {
      await change.sql`delete from marketplace_accounts where company = ${change.session.company} and platform = ${platform}`
      await audit(change, '删除平台账号', platform)
    },
  },
}

/**
 * All three settings must be present and not empty. They are read at each call, so the status
 * answer and the refusal on saving agree.
 */
const hasWeChatPay = () =>
  ['WXPAY_MCHID', 'WXPAY_APIV3_KEY', 'WXPAY_SERIAL'].every((name) => process.env[name])

async function accountsOf({ sql, session }: InCompany) {
  // One row per company and platform is guaranteed by the primary key, so no entry overwrites
  // another in the object keyed by platform. The secret is reduced to `app_secret_set` here;
  // callers can tell that it exists but don't receive it, even enciphered.
  const accounts = await sql<Record<'platform' | 'app_key' | 'app_secret' | 'note', string>>`
    select platform, app_key, app_secret, note from marketplace_accounts where company = ${session.company}`
  return Object.fromEntries(
    accounts.map(({ platform, app_key, app_secret, note }) => [
      platform,
      { app_key, app_key_set: true, app_secret_set: app_secret !== '', note, status: 1 },
    ]),
  )
}

/** A host name and nothing else, without its "www.". The platform's own names belong to no merchant. */
function checkedDomain(typed: string) {
  const bare = typed.trim().replace(/^https?:\/\/|\/$/gi, '')
  // A slash, question mark, hash, backslash or space that is still there means more than a host
  // name was typed. The name then becomes empty and fails the pattern below.
  const domain = /[/?#\\\s]/.test(bare) ? '' : domainToASCII(bare).replace(/^www\./, '')
  if (domain.length > 249 || !/^([a-z\d]([a-z\d-]{0,61}[a-z\d])?\.)+[a-z][a-z\d-]{1,62}$/.test(domain))
    refuse('域名格式不正确，如 example.com')
  const { ownDomain } = domainSettings()
  if (ownDomain && (`.${domain}`.endsWith(`.${ownDomain}`) || ownDomain === `www.${domain}`))
    refuse('不能绑定平台自己的域名')
  return domain
}

/** Refuses a domain at which another shop is reached already. A shop that has only entered it doesn't count. */
async function checkFree({ sql }: Pick<InCompany, 'sql'>, domain: string, shop: number) {
  // The search spans all companies, since a host name can lead to one shop only. The shop itself
  // is left out so that it can apply again for a domain it already serves.
  const [taken] =
    await sql`select 1 as one from shops where domain = ${domain} and domain_served = 1 and id <> ${shop}`
  if (taken) refuse('这个域名已被其他网店绑定')
}

async function boundDomain(reading: Acting) {
  // Takes no shop id, so checking and applying work on the shop the caller has chosen. The server
  // address is required because `resolved` compares against it.
  const domain = (await ownShop(reading)).domain || refuse('请先保存域名')
  return domainSettings().ip ? domain : refuse('平台尚未设置服务器地址，请联系平台管理员')
}

async function resolved(name: string) {
  const { ips, msg } = await addressesOf(name)
  // All addresses must be the platform's, or some visitors would land elsewhere. `every` is true
  // for an empty list, hence the separate test that there is an address.
  return { ok: ips.length > 0 && ips.every((ip) => ip === domainSettings().ip), ips, msg }
}
