/** The company's standard operations and their wages. */
import { yuan } from '../../../../api/money'
import { editOf } from '../../../../api/edits'
import { PLANNING } from '../../../../api/production/duties'
import type { StandardOperation, WageType } from '../../../../api/production/structure/operation-library'
import { stepUnit } from '../../../../api/production/structure/routing-rules'
import { sheet } from '../../../kit/dialogs'
import { field, form } from '../../../kit/form'
import { html, stack, adding, button, ways, callout, empty, sideBySide, toast } from '../../../kit/page'
import { row, rows } from '../../../kit/records'
import { loadLists } from '../../../shell/requests/mirrors'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { ready, saved, loaded } from '../../../shell/requests/service'
import { backTo, drawPage, here } from '../../../shell/routing/routing'
import { begunBy, may } from '../../../shell/session/user'
import { LOCAL_MATERIALS, saveMaterials } from '../../orders/schedule/records'
import { note, subheading } from '../layout'
import { ROUTINGS } from '../records'
import { industryLabels, offerIndustries } from './industries'

const PAY: Record<WageType, string> = { piece: '计件', hourly: '计时', mixed: '混合' }

/**
 * Lists the company's standard operations. The industry's code comes with the same reply and is
 * kept for the material properties dialog, which asks the server by that code.
 */
export async function vIndRouting() {
  const [{ list, industry, industryName }] = await ready([], apiGet('/routing/list'))
  drawPage(
    {
      back: backTo('返回 MES 生产', 'vMes'),
      title: '行业标准工序',
      sub: `${list.length} 道 · 行业：${industryName || '未设置'} · 用于计件工资核算`,
    },
    may(PLANNING) && [
      adding('＋ 添加工序', () => operationDialog()),
      ways(
        button('📦 套用行业模板', applyIndustry),
        button('💰 批量设工价', editWages),
        button('🏷 物料属性', () => openMaterialProperties(industry)),
      ),
    ],
    rows(
      list,
      operationRow,
      empty(html`<b>还没有标准工序</b>${begunBy(PLANNING, '点「套用行业模板」按行业一键生成')}`),
    ),
  )
}

/**
 * A missing wage and a wage of 0 mean different things here: the first hasn't been set yet, the
 * second says that the operation earns no wage. Only other values are shown as an amount per unit.
 */
function operationRow({ id, seq, name, wage_type, wage, unit }: StandardOperation) {
  return row({
    icon: seq,
    title: name,
    text: `${PAY[wage_type]} · ${wage === undefined ? '未设工价' : wage ? `${yuan(wage)}/${unit}` : '不计工资'}`,
    end: may(PLANNING) && button('改', () => editOperation(id), 'small'),
  })
}

/** A dialog opens with the library as it is now: a colleague may have set a wage since the page was drawn. */
const currentLibrary = async () => (await loaded(apiGet('/routing/list')))?.list

/**
 * Looks the operation up again by its id. If the library can't be loaded or the operation is gone
 * by now, no dialog opens.
 */
async function editOperation(id: number) {
  const operation = (await currentLibrary())?.find((each) => each.id === id)
  if (operation) await operationDialog(operation)
}

/**
 * Adds an operation, or edits `before` when it is given. The labels and the routings are awaited
 * together, since neither depends on the other; both are needed before the fields can be built.
 */
async function operationDialog(before?: StandardOperation) {
  const [{ op_example = '印刷 / 注塑 / 车缝' }] = await Promise.all([
    industryLabels(),
    here(loadLists(ROUTINGS)),
  ])
  const modes = Object.entries(PAY) as [WageType, string][]
  // A new operation counts as the routings do that have it.
  const units = new Map(
    ROUTINGS.flatMap((routing) => routing.steps.map((step) => [step.name, stepUnit(routing, step)] as const)),
  )
  // The name for which a unit was last considered. The form's callback compares against it to tell
  // a change of name from a change in another field.
  let named = before?.name ?? ''
  const operation = form(
    {
      name: field.text('工序名称', {
        value: before?.name,
        hint: `如：${op_example}`,
        required: '请填工序名称',
        max: 40,
      }),
      wage_type: field.select('计薪方式', modes, { value: before?.wage_type ?? 'piece', required: true }),
      unit: field.text('单位', { value: before?.unit ?? '件', required: '请填单位', max: 20 }),
      wage: field.number('工价（元/单位，可后填）', { value: before?.wage, min: 0, hint: '0 = 不计工资' }),
    },
    ({ name }) => {
      // Without this check a unit typed by hand would be overwritten at the next change. Say the
      // routings count 开料 in 张: typing that name sets 张, and if the user then enters 件, the name
      // is still the same and 件 stays.
      if (name.trim() === named) return
      named = name.trim()
      // An operation that already exists keeps its unit even when renamed. For a new one whose
      // name occurs in several routings, the last entry put into the map wins.
      const unit = before ? undefined : units.get(named)
      if (unit) operation.set({ unit })
    },
  )
  const box = operation.sheet(
    '添加工序',
    '保存',
    () => saved(apiPost('/routing/save', operation.body(before && { id: before.id })), { done: '已保存' }),
    { as: 'box', beside: button('取消', () => box.close()) },
  )
}

function applyIndustry() {
  return offerIndustries({
    title: '选一个行业，自动生成标准工序',
    warning: callout('⚠ 会覆盖当前工序列表', 'amber'),
    // Shows each industry's units beside its name, so they can be compared before the current list
    // is overwritten.
    beside: ({ units }) => units,
    apply: (code) => apiPost('/routing/apply', { code }),
  })
}

async function editWages() {
  // `list` is what the typed wages are compared with. It is a `let` because a failed save replaces
  // it with a newer one.
  let list = await currentLibrary()
  if (!list) return
  if (!list.length) return toast('还没有工序', false)
  const wageField = ({ name, unit, wage }: StandardOperation) =>
    field.number(`${name}/${unit}`, { value: wage, hint: '0 = 不计工资', min: 0 })
  // Each field is named after the operation's id, for example `wage7`, and `saveWages` finds the
  // value again under that name. Two operations with the same name therefore don't collide.
  const wages = form(Object.fromEntries(list.map((each) => [`wage${each.id}`, wageField(each)])))
  sheet('批量设置工价', (box) => {
    async function saveWages(typed: Record<string, number | undefined>) {
      // Tells apart two cases of nothing to save: all fields blank gets a message, while filled
      // fields that match the known wages just close the box further down.
      if (Object.values(typed).every((wage) => wage === undefined)) return toast('没填工价', false)
      // The `!` is needed since the check above doesn't carry over into this function for a
      // variable that is assigned again.
      const items = list!.flatMap(({ id, wage: before }) => {
        const wage = typed[`wage${id}`]
        // A blank field leaves the wage as it is, and so does an unchanged one. With 0.05 known,
        // typing 0.08 gives an item and typing 0.05 gives none; 0 counts as typed and is sent.
        return wage === undefined || wage === before ? [] : { id, ...editOf({ wage: before }, { wage }) }
      })
      if (!items.length) return box.close()
      const done = `已保存 ${items.length} 道`
      // After a refusal the user knows what a colleague has set meanwhile, and may save once more.
      const isSaved = await saved(apiPost('/routing/wage/batch', { items }), { done })
      // The next attempt is then compared with the wages as they are now. If they can't be loaded
      // either, the former list stays in use.
      if (!isSaved) list = (await currentLibrary()) ?? list
    }
    return [
      note('填好点底部保存，一次改完'),
      wages.view('保存全部', saveWages, {
        laidOut: () => sideBySide(wages.fields()),
        beside: button('取消', box.close),
      }),
    ]
  })
}

export async function openMaterialProperties(industry: string) {
  const detail = await loaded(apiGet(`/ind/detail?code=${encodeURIComponent(industry)}`))
  if (!detail) return
  // Dropping blank parts keeps a doubled comma from making a field without a name: `a,,b` gives a
  // and b.
  const names = (detail.fields ?? '').split(',').filter(Boolean)
  // The dialog covers at most the first 20 materials the device holds, each with a form of its
  // own.
  const entries = LOCAL_MATERIALS.slice(0, 20).map((material) => {
    const fields = names.map(
      (name) => [name, field.text(name, { value: material.ext?.[name], hint: name, max: 100 })] as const,
    )
    // `before` remembers the properties as they were on opening, so that saving can pick out what
    // was changed in this dialog.
    return { material, before: material.ext, typed: form(Object.fromEntries(fields)) }
  })
  sheet(`${detail.name ?? '行业'} · 物料属性`, (box) => {
    function save() {
      for (const { material, before, typed } of entries) {
        // The record is looked up anew, because it may have been replaced or removed while the
        // dialog was open. A material that is gone is skipped.
        const held = LOCAL_MATERIALS.now(material)
        // Blank texts are ignored, so clearing a field doesn't erase a property.
        const entered = Object.entries(typed.draft).filter(([name, text]) => text && text !== before?.[name])
        // What was typed comes last and wins, while other properties stay. With `{a: 1, b: 2}`
        // held and 3 typed for a, the result is `{a: 3, b: 2}`.
        if (held) held.ext = { ...held.ext, ...Object.fromEntries(entered) }
      }
      // If saving fails, the box stays open and the typed texts remain for another attempt.
      if (!saveMaterials()) return
      box.close()
      toast('已保存到物料档案')
    }
    return [
      note(`该行业建议记录的物料属性：${names.join('、') || '无'}`),
      entries.map(
        ({ material, typed }) =>
          html`<div data-record=${material.no}>
            ${stack(subheading(material.name), sideBySide(typed.fields()))}
          </div>`,
      ),
      entries.length ? button('保存', save, 'main') : empty('还没有物料，请先到「物料库存」里添加'),
    ]
  })
}
