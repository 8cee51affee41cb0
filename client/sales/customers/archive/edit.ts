/** The archive's form for a customer or supplier. */
import { ASSIGNING } from '../../../../api/sales/customers/duties'
import { nothing } from 'lit-html'
import type { CustomerFile, SupplierFile, TypedTeam } from '../../../../api/sales/customers/archive'
import type { PartyKind } from '../../../../api/sales/customers/parties'
import { partyName, partyPhone, isCustomer } from '../../../../api/sales/customers/party-rules'
import { field, form } from '../../../kit/form'
import { card, facts, page } from '../../../kit/page'
import { may } from '../../../shell/may'
import { apiPost } from '../../../shell/rest'
import { c, show } from '../../../shell/routing'
import { saved } from '../../../shell/saving'
import { KIND_WORD } from '../pieces'
import { enterArchive, foot, type From, openFile } from './context'

export async function entityEdit(kind: PartyKind, id: string, from: From = 'appr') {
  enterArchive(from)
  const party = (await openFile(id, from))?.party
  if (!party) return
  const assigns = () => may(ASSIGNING)
  const name = field.text('名称', { value: partyName(party), required: '名称不能为空', max: 100 })
  const tel = field.text('联系电话', { value: partyPhone(party), as: 'tel', max: 40 })
  const common = {
    contact: field.text('联系人', { value: party.contact, max: 50 }),
    addr: field.text('地址', { value: party.addr, max: 200 }),
  }
  const team = {
    owner: field.text('负责人', { value: party.owner, max: 50, when: assigns }),
    collabs: field.text('协同人（多个用逗号分隔）', { value: party.collabs.join(), when: assigns }),
  }
  const edit = isCustomer(party)
    ? form({
        name,
        phone: tel,
        ...common,
        type: field.text('客户类型（批发商/商超/经销商/零售商）', { value: party.type, max: 40 }),
        level: field.text('等级（A/B/C）', { value: party.level, max: 20 }),
        term: field.text('账期', { value: party.term, max: 40 }),
        st: field.text('状态（合作中/暂停）', { value: party.st, max: 20 }),
        ...team,
        credit: field.number('信用额度（元）', { value: party.credit, min: 0 }),
      } satisfies Record<keyof (CustomerFile & TypedTeam), unknown>)
    : form({
        name,
        tel,
        ...common,
        cat: field.text('供应类别', { value: party.cat, max: 40 }),
        tax: field.text('税号', { value: party.tax, max: 40 }),
        ...team,
      } satisfies Record<keyof (SupplierFile & TypedTeam), unknown>)
  const showDetail = () => show('vEntityDetail', kind, id, from)
  c(
    page(
      { back: ['返回详情', showDetail], title: `编辑${KIND_WORD[kind]}`, sub: '修改后立即生效' },
      card(
        '',
        edit.view(
          '保存修改',
          () =>
            saved(apiPost('/archive/save', { id, ...edit.edit() }), {
              done: '已保存',
              alert: true,
              next: showDetail,
            }),
          {
            live: () =>
              assigns() ? nothing : facts(['负责人', party.owner], ['协同人', party.collabs.join()]),
          },
        ),
      ),
      foot(from),
    ),
  )
}
