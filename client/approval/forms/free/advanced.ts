/** The designer's tab "高级". Its settings are published with the template; `TemplateRules` names those that documents follow. */
import type { Advanced } from '../../../../api/approval/forms/settings'
import { asOptions } from '../../../kit/choices'
import { html, callout, card, note } from '../../../kit/page'
import { captioned, numberBox, oneChip, optionsOf, selectField, switchRow } from '../controls'
import { change, FREE_DOC } from './draft'
import { section } from '../../../kit/form'

/**
 * Names the settings whose type fits `Value`: the others map to `never`, which drops out of the
 * union. KeyOf<number> thus admits `revokeDays` but not `pdf`, so a switch can't be tied to a
 * number by mistake.
 */
type KeyOf<Value> = { [Key in keyof Advanced]: Advanced[Key] extends Value ? Key : never }[keyof Advanced]

/**
 * The keys are real booleans, not text, because oneChip finds the chosen one with `===` and
 * reports the key as it stands.
 */
const ALLOWED = [
  [true, '允许'],
  [false, '禁止'],
] as const

export function advancedTab() {
  // This is the draft's own object, not a copy; writing to it is left to `set`, which does so
  // within `change`.
  const { adv } = FREE_DOC
  // Takes the key first and returns the setter that the controls expect. The value's type is wide,
  // so the compiler doesn't check that it suits the key; the helpers below see to that by giving
  // the control the same key's value.
  const set = (key: keyof Advanced) => (value: string | number | boolean) =>
    change(() => Object.assign(adv, { [key]: value }))
  // `flag` and `allowed` both edit a boolean, one as a switch and the other as a pair of chips.
  const flag = (key: KeyOf<boolean>, text: string) => switchRow(text, adv[key], set(key))
  const allowed = (key: KeyOf<boolean>, text: string) =>
    captioned(text, oneChip(text, ALLOWED, adv[key], set(key)))
  // numberBox reports when the field is left and raises negative input to 0, so a limit of -3 is
  // stored as 0.
  const amount = (key: KeyOf<number>, name: string, unit: string) =>
    html`${numberBox(name, adv[key], set(key))}<span>${unit}</span>`
  // The title serves twice, as the card's heading and as the label of the chip group for screen
  // readers.
  const chipCard = (title: string, key: KeyOf<string>, texts: Record<string, string>) =>
    card(title, oneChip(title, optionsOf(texts), adv[key], set(key)))
  // The empty key stands for the default title, and the other keys are the field labels
  // themselves. If the chosen field is renamed or removed, selectBox still lists the old label, so
  // the setting stays visible until another is picked.
  const titles = [['', '默认（模板名称 + 发起人）'] as const, ...asOptions(FREE_DOC.fields.map(({ l }) => l))]

  // The limits for revoking and modifying are drawn only while their switch is on. Turning it off
  // hides the numbers without resetting them, so they return when it is turned on again.
  return html`${callout('「下载为 PDF」「允许分享」「抄送消息推送到待办」「代他人提交」和「多部门选项」只随模板保存，暂不影响单据；「修改」不适用于报销、请假、加班和调岗', 'amber')}
    <div class="two">
      ${section('数据标题 / 摘要', selectField('审批单标题显示内容', titles, adv.titleField, set('titleField')), note('选一个字段作为审批单标题里的摘要内容'))}
      ${card('审批时长显示', [
        flag('showDur', '在审批单详情页显示审批人处理时长'),
        flag('showDurCard', '在消息卡片显示审批人处理时长'),
      ])}
      ${chipCard('审批单是否显示部门信息', 'showDept', { none: '不显示', bottom: '显示（底部）', top: '显示（顶部）' })}
      ${section('审批单下载 / 分享', allowed('pdf', '下载为 PDF'), allowed('share', '允许分享'))}
      ${card('待办显示设置', [
        flag('ccTodo', '抄送消息推送到待办'),
        flag('prioTodo', '审批单显示优先级字段并推送到待办'),
      ])}
      ${card('发起人设置 · 撤销', [
        flag('allowRevoke', '允许发起人撤销审批中的单据'),
        adv.allowRevoke &&
          captioned(
            '可撤销期限',
            html`<div class="in-line">${amount('revokeDays', '可撤销期限', '天内')}</div>`,
          ),
      ])}
      ${card('发起人设置 · 修改', [
        flag('allowModify', '允许发起人修改已提交的单据'),
        adv.allowModify &&
          captioned(
            '期限 / 次数',
            html`<div class="in-line">
              ${amount('modifyDays', '可修改期限', '天内')}${amount('modifyTimes', '可修改次数', '次')}
            </div>`,
          ),
      ])}
      ${card('发起人设置 · 其他', [
        flag('pickAfter', '允许先提交、提交后再指定审批人'),
        flag('sendChat', '允许发起人把审批单发送到群聊/私聊'),
        flag('forOthers', '允许代他人提交'),
        selectField(
          '多部门选项',
          optionsOf<string>({ manual: '手动选择', auto: '自动带出主部门' }),
          adv.multiDept,
          set('multiDept'),
        ),
      ])}
      ${card('审批人去重', [
        flag('dedupSelf', '同一审批人在流程中只审批一次（自动跳过）'),
        flag('dedupPrev', '与上一节点审批人相同时自动跳过'),
      ])}
      ${chipCard('审批意见', 'commentMode', { optional: '意见可选', required: '意见必填', none: '无需意见' })}
    </div>`
}
