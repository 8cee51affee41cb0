/**
 * The service-provider centre. Its `open` requests need no platform session: apart from applying and signing in, they
 * carry the centre's own token, which `/agent/whoami` or `/agent/login` gave.
 */
import { type Static, Type } from '@sinclair/typebox'
import type { Edit } from '../edits'
import { type ById, Editing, Filled, Id, Mobile, OneOf, Text } from '../schemas'
import type { Credentials } from './decisions'
import { type GRADES, SCALES } from './provider-rules'

/**
 * `Application` spreads these properties and `/agent/profile/save` edits them, so a field added or
 * tightened here changes both requests. The licence picture is either an empty text or a data
 * address of a PNG, JPEG or WebP; a plain web address fails the pattern. `scale` takes an empty
 * choice besides the entries of `SCALES`.
 */
export const ProviderDetails = Type.Object({
  license_no: Text('营业执照号'),
  license_img: Type.String({ pattern: '^(data:image/(png|jpeg|webp);base64,|$)', title: '营业执照照片' }),
  owner_name: Text('负责人姓名'),
  owner_phone: Text('负责人手机号', 30),
  addr: Text('公司详细地址', 200),
  scale: OneOf('公司规模', ['', ...SCALES]),
  emp_count: Text('员工人数', 10),
  biz_years: Text('从业年限', 10),
  experience: Text('从业经历', 1000),
  website: Text('网站', 200),
})
export type ProviderDetails = Static<typeof ProviderDetails>

/**
 * The three values of `level` repeat the keys of `APPLIED_LEVELS` by hand, so a new level has to
 * be added in both places. `Provider` takes the type of its own `level` from here.
 */
export const Application = Type.Object({
  ...ProviderDetails.properties,
  name: Filled('公司名称'),
  contact: Text('联系人'),
  phone: Mobile,
  level: OneOf('级别', ['city', 'province', 'staff']),
  province: Filled('省份', 20),
  city: Text('城市', 50),
  region: Text('区域'),
  remark: Text('补充说明', 1000),
})
export type Application = Static<typeof Application>

/**
 * Spread into both ways of signing in, so that either may name the device, and neither has to.
 */
const device = { device_id: Type.Optional(Type.String({ maxLength: 100 })) }
/**
 * Either an account with its password, or a phone with a code from a text message. No field names
 * the variant, so code that handles a body tells them apart by a key, such as `'account' in body`.
 */
export const ProviderLogin = Type.Union([
  Type.Object({ account: Filled('账号'), password: Filled('密码', 200), ...device }),
  Type.Object({ phone: Mobile, code: Type.String({ maxLength: 20, title: '短信验证码' }), ...device }),
])
export type ProviderLogin = Static<typeof ProviderLogin>

/**
 * Only `agent` is sure to be there. The type doesn't tie the optional fields to one another or to
 * `agent`, so each needs its own check before use.
 */
export interface Identity {
  agent: boolean
  token?: string
  /** An application waits: for its review, or (`sign`) for the contract and the deposit. */
  pending?: true | 'sign'
  stage?: string
  depositAmount?: number
  contractNo?: string
}

export interface Provider {
  name: string
  level: Application['level']
  code: string
  /** 1 paid, 2 refunded. */
  deposit_status: number
  deposit_amount: number
}

export interface Commission {
  company_name: string
  company_id: number
  /** 1 once it is settled. */
  status: number
  amount: number
  commission: number
  order_no: string
  created_at: string
}

export interface Assessment {
  /**
   * The grade earned by deals, from "gold" to "none", read off `GRADES` so that the two can't
   * drift apart. It is not the `level` of `Provider`, which is the kind of provider applied for.
   */
  level: (typeof GRADES)[number]['level']
  period: string
  /** JSON: `{ firstQuarter }`. */
  detail: string
  active_staff: number
  new_leads: number
  paid_customers: number
  paid_amount: number
}

export interface Quota {
  quota: number
  used: number
  left: number
  levelName: string
  inactiveDays: number
}

export interface Team {
  isAgent: boolean
  deptId?: number
  deptName: string
  members?: { name: string; deptName: string; account: string; role: string }[]
}

/**
 * The keys are method and path. `whoami` and `team` lack `open`, so they go with the platform
 * session; the others are reached without one. A platform user thus gets the centre's token from
 * `whoami`, and anyone else from `login`.
 */
export interface ProviderAccountsApi {
  'GET /agent/whoami': { data: Identity }
  'GET /agent/team': { data: Team }
  /** Whether anybody decides on applications and finds companies a provider. */
  'GET /agent/program': { open: true; data: { runs: boolean } }
  'POST /agent/apply': { open: true; body: Application; data: null }
  'POST /agent/login': { open: true; body: ProviderLogin; data: { token: string } }
  'GET /agent/my': {
    open: true
    data: { agent: Provider; summary: { pend: number; paid: number }; commissions: Commission[] }
  }
  'GET /agent/kpi': { open: true; data: { current: Assessment } }
  'GET /agent/quota': { open: true; data: Quota }
  'GET /agent/profile': {
    open: true
    data: {
      profile: ProviderDetails & Pick<Provider, 'name' | 'level' | 'code'> & { status: number }
      /** Staff only read it. */
      isBoss: boolean
    }
  }
  'POST /agent/profile/save': { open: true; body: Edit<ProviderDetails>; data: null }
}

export type Pool = 'city' | 'province' | 'area'

/**
 * The fields of `LeadFields` can be edited later; those declared here are not part of that schema.
 * A lead fits both helpers in `provider-rules`: `addressText` reads the `pool_` parts and falls
 * back on `region`, and `activityOf` reads `last_visit`, `created_at` and `flow_days`.
 */
export interface Lead extends Static<typeof LeadFields> {
  id: number
  stage: 'lead' | 'claimed' | 'visited' | 'deal' | 'lost'
  pool_province: string
  pool_city: string
  pool_district: string
  pool_street: string
  /** 0 while the lead lies in a public pool. */
  owner_agent_id: number
  agent_name: string
  staff_name: string
  pool_type: Pool | ''
  protect_until?: string
  left_days: number | null
  /** After so many days without a visit the lead moves on; null where it stays. */
  flow_days: number | null
  idle_days: number
  last_visit?: string
  /** When it was entered, or last claimed. */
  created_at: string
  last_edit_by?: string
  last_edit_name?: string
  last_edit_at?: string
}

/**
 * The names differ from those sent: `nextPlan` of `NewVisit` comes back as `next_plan`, and the
 * lead is given by name, not by number.
 */
export interface Visit {
  lead_name: string
  staff_name: string
  way: string
  content: string
  next_plan: string
  created_at: string
}

/**
 * Shared by `NewLead` and `LeadFields`, so that a length limit is the same when a lead is entered
 * and when it is edited.
 */
const contact = { name: Text('企业名称'), contact: Text('联系人'), phone: Text('电话', 30) }
const described = { region: Text('区域', 200), remark: Text('备注', 1000) }

/**
 * Takes the address in four parts but neither industry nor scale; `LeadFields` has it the other
 * way round. The parts come back in `Lead` under the `pool_` names.
 */
export const NewLead = Type.Object({
  ...contact,
  ...described,
  province: Text('省', 50),
  city: Text('市', 50),
  district: Text('区/县', 50),
  street: Text('街道/乡镇', 50),
})
export type NewLead = Static<typeof NewLead>

export const LeadFields = Type.Object({
  ...contact,
  ...described,
  industry: Text('行业'),
  scale: Text('规模'),
})

/**
 * "deal" is the one stage that the schema lets an update name. The other stages of `Lead` can't be
 * asked for here.
 */
export const LeadEdit = Editing({ id: Id, stage: Type.Optional(Type.Literal('deal')) }, LeadFields)

/** Staff 0 is the provider's own list. */
export const Assignment = Type.Object({ id: Type.Integer(), staffId: Type.Integer() })

export const NewVisit = Type.Object({
  leadId: Type.Integer(),
  way: Text('拜访方式', 50),
  content: Filled('沟通内容', 2000),
  nextPlan: Text('下一步计划', 500),
})

export interface LeadsApi {
  /** `?scope=mine&pool=agent` or `staff`; `?scope=pool&pool=city`, `province` or `area`. */
  'GET /agent/leads': { open: true; data: { list: Lead[] } }
  'GET /agent/lead/detail': { open: true; data: { lead: Lead; visits: Visit[]; me: { isBoss: boolean } } }
  'GET /agent/visits': { open: true; data: Visit[] }
  'POST /agent/lead/add': { open: true; body: NewLead; data: { protectDays: number } }
  'POST /agent/lead/update': { open: true; body: Static<typeof LeadEdit>; data: null }
  'POST /agent/lead/release': { open: true; body: ById; data: null }
  'POST /agent/lead/claim': {
    open: true
    body: ById
    /**
     * Unlike `Quota`, this answer has no `left`: with a quota of 20 and 6 used, the caller has to
     * work out the 14 itself.
     */
    data: { protectDays: number; quota: number; used: number }
  }
  'POST /agent/lead/assign': { open: true; body: Static<typeof Assignment>; data: null }
  'POST /agent/visit/add': { open: true; body: Static<typeof NewVisit>; data: null }
}

export interface Staff {
  id: number
  name: string
  /** 1 active, 0 disabled. */
  status: number
  account: string
  phone: string
  code: string
  lead_cnt: number
  deal_cnt: number
  deal_amt: number
}

/** For an empty password the back end makes one up. */
export const NewStaff = Type.Object({
  name: Text('员工姓名', 50),
  phone: Mobile,
  password: Text('登录密码', 200),
  region: Text('负责区域'),
})

/**
 * Password and status can be sent separately, since only `id` is required. An integer from 0 to 1
 * leaves just the two values of `Staff.status`.
 */
export const StaffEdit = Type.Object({
  id: Type.Integer(),
  password: Type.Optional(Text('密码', 200)),
  status: Type.Optional(Type.Integer({ minimum: 0, maximum: 1, title: '状态' })),
})

/**
 * Adding answers with the password, which matters most when the back end made it up: `Staff`, as
 * the list returns it, has no password field to look it up in later.
 */
export interface ProviderStaffApi {
  'GET /agent/staff/list': { open: true; data: Staff[] }
  'POST /agent/staff/add': { open: true; body: Static<typeof NewStaff>; data: Credentials & { code: string } }
  'POST /agent/staff/update': { open: true; body: Static<typeof StaffEdit>; data: null }
  'POST /agent/staff/del': { open: true; body: ById; data: null }
}
