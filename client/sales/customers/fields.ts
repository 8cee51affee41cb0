/** What can be entered about a customer. Each form picks the fields that it shows, and names them as its request does. */
import { CUSTOMER_CHOICES, type CustomerState } from '../../../api/sales/customers/states'
import type { Customer, Team } from '../../../api/sales/customers/parties'
import { USUAL_TERM } from '../../../api/sales/customers/party-rules'
import { ASSIGNING } from '../../../api/sales/customers/duties'
import type { Field } from '../../kit/fieldset'
import { field } from '../../kit/form'
import { namesOfEmployees } from '../../org/people/choices'
import { syncEmployees, workingEmployees } from '../../org/people/employees'
import { inTrade } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'

const LEVELS = ['A 级', 'B 级', 'C 级', 'D 级']
const TYPES: (string | readonly [string, string])[] = [
  ['', '（未填）'],
  '批发商',
  '经销商',
  '商超',
  '零售商',
  '终端',
  '其他',
]
const TERMS = ['现款', '月结 30 天', '月结 60 天']

/** Who is in charge of a record. Only managers say so, and only of a colleague. */
export function ownerField(owner?: string) {
  // A form opens at once, and the names follow.
  void syncEmployees()
  return field.text('负责人', {
    value: owner,
    max: 50,
    when: () => may(ASSIGNING),
    suggest: () => workingEmployees().map(namesOfEmployees()),
  })
}

/** The others move by themselves, or have forms of their own. */
export type Entered = Omit<
  Customer,
  keyof Team | 'id' | 'rid' | 'avatar' | 'visitedAt' | 'createdAt' | 'amt' | 'back' | 'cnt' | 'realDue'
>

/** `held` has what stands in the fields at first: the record, or what a new one begins with. */
export function customerFields(held: Partial<Entered>) {
  return {
    name: field.text('客户名称', { value: held.name, required: true, max: 100 }),
    short_name: field.text('简称', { value: held.short_name, max: 40 }),
    contact: field.text('联系人', { value: held.contact, max: 50 }),
    phone: field.text('电话', { value: held.phone, as: 'tel', max: 40 }),
    addr: field.text('地址', { value: held.addr, max: 200 }),
    // One of the choices stands for none, so there always is one.
    type: field.select('客户类型', TYPES, { value: held.type ?? '', none: false }) as Field<string>,
    level: field.select('等级', LEVELS, { value: held.level || undefined, required: true }),
    industry: field.text('行业', {
      value: held.industry,
      hint: inTrade('印刷/包装', '机械/五金', '零售/餐饮'),
      max: 40,
    }),
    source: field.text('来源', { value: held.source, hint: '转介绍/展会', max: 40 }),
    credit: field.amount('信用额度', {
      value: held.credit,
      min: 0,
      required: true,
      note: '单位：元，0 为不限',
    }),
    term: field.text('账期', {
      // A record without terms is billed by the usual ones.
      value: held.term || USUAL_TERM,
      suggest: TERMS,
      hint: TERMS.join(' / '),
      max: 40,
      required: true,
    }),
    st: field.select('状态', CUSTOMER_CHOICES, { value: held.st as CustomerState, required: true }),
    nextFollow: field.date('下次跟进日', { value: held.nextFollow }),
    taxno: field.text('税号', { value: held.taxno, max: 40 }),
    remark: field.text('备注', { value: held.remark, max: 500 }),
  } satisfies Record<keyof Entered, unknown>
}
