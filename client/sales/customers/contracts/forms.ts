/** Entering and editing a sales or supply contract. */
import { html } from '../../../kit/page'
import { isSale, kindWord, yearLater } from '../../../../api/sales/customers/contract-rules'
import type { Contract } from '../../../../api/sales/customers/contracts'
import { CONTRACT_CHOICES } from '../../../../api/sales/customers/states'
import { dayText } from '../../../../api/times'
import { field, form } from '../../../kit/form'
import { worded } from '../../../shell/words/industry-words'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage } from '../../../shell/routing/routing'
import { backToRecord, foot, type From, showRecord } from '../archive/context'
import { openContract, showContract } from './contracts'

/**
 * The proposal supplies the number, the party's name and the usual terms of payment. The dates
 * start as one year from today and the signing as today; name and amount stay empty, with an
 * example as their hint.
 */
export async function vContractNew(party: string, from: From = 'erp') {
  const [{ no, partyName, term }] = await ready(
    [],
    apiGet(`/contract/proposal?party=${encodeURIComponent(party)}`),
  )
  const today = dayText()
  // There is no contract yet, so the party's id alone tells a sale from a supply.
  const example = isSale({ party }) ? '2027 年春联年度采购框架合同' : '2027 年度纸张框架采购合同'
  const terms = form(
    termsFields(
      { party, partyName, no, term, from: today, to: yearLater(today), sign: today },
      { no: `如 ${no}`, name: worded(`如 ${example}`), amount: '如 1200000', term: '如 月结 30 天' },
    ),
  )
  // When saving, `proposed` tells the server whether the number is still the one it suggested or
  // one that somebody typed. Editing the number field by a single character makes it false.
  drawPage(
    {
      back: backToRecord(party, from),
      title: `＋ 添加${kindWord({ party })}合同`,
      sub: partyName,
    },
    terms.panel('保存合同', (values) =>
      saved(apiPost('/contract/add', { ...values, proposed: values.no === no }), {
        done: ({ no }) => `合同已添加：${no}`,
        alert: true,
        // Leads back to the party's record, not to the new contract.
        next: () => showRecord(party, from),
      }),
    ),
    foot(from),
  )
}

/**
 * Shares its fields with vContractNew and adds the state, which a new contract isn't asked for.
 */
export async function vContractEdit(party: string, no: string, from: From = 'contracts') {
  const file = await openContract(party, no)
  if (!file) return
  const { contract, partyTerm } = file
  // The party's terms stand in where the contract has none of its own. An empty text counts as its
  // own here, because ?? replaces just null and undefined.
  const terms = form({
    ...termsFields({ ...contract, term: contract.term ?? partyTerm }),
    st: field.one('状态', CONTRACT_CHOICES, { value: contract.st, required: true }),
  })
  // From the ledger the way back is the contract's page; from elsewhere it is the party's record.
  drawPage(
    {
      back: ['返回', () => (from === 'contracts' ? showContract(contract, from) : showRecord(party, from))],
      title: `✏️ 编辑${kindWord(contract)}合同`,
      sub: contract.partyName,
    },
    terms.panel('保存修改', () =>
      saved(apiPost('/contract/save', { id: contract.id, ...terms.edit() }), {
        done: '合同已更新',
        alert: true,
        // The number can be changed in this form, so the contract is opened by the number in the
        // reply; the old one might no longer find it. Origins other than 'erp' become 'contracts'
        // here.
        next: ({ no }) => showContract({ party, no }, from === 'erp' ? 'erp' : 'contracts'),
      }),
    ),
    foot(from),
  )
}

/**
 * `held` is partial because a new contract has no name or amount yet. The party is shown in bold
 * but can't be typed over: its id is the field's value and its name just the display.
 */
function termsFields(
  held: Partial<Contract> & { party: string; partyName: string },
  hints: Partial<Record<keyof Contract, string>> = {},
) {
  const [noAmount, noDates] = ['合同金额需大于 0', '请填写生效与到期日期']
  return {
    no: field.text('合同编号', { value: held.no, hint: hints.no, required: true, max: 50 }),
    name: field.text('合同名称', { value: held.name, hint: hints.name, required: true, max: 100 }),
    party: field.custom(
      isSale(held) ? '甲方（客户）' : '乙方（供应商）',
      held.party,
      () => html`<b>${held.partyName}</b>`,
    ),
    amount: field.amount('合同金额（元）', {
      value: held.amount,
      hint: hints.amount,
      required: noAmount,
      // Gives the message for 0 and below, and false when there is nothing to object to. An empty
      // field gets the same message through `required`.
      check: (value) => value <= 0 && noAmount,
    }),
    from: field.date('生效日期', { value: held.from, required: noDates }),
    to: field.date('到期日期', { value: held.to, required: noDates }),
    sign: field.date('签订日期', { value: held.sign }),
    term: field.text('结算方式', { value: held.term, hint: hints.term, max: 40 }),
  }
}
