/** Recording what the industry finds worth knowing of each material in the device's own material stock. */
import { html } from 'lit-html'
import { button, empty, sideBySide, toast } from '../../../kit/page'
import { sheet } from '../../../kit/dialogs'
import { field, form } from '../../../kit/form'
import { apiGet } from '../../../shell/requests/rest'
import { here } from '../../../shell/routing/routing'
import { LOCAL_MATERIALS, saveMaterials } from '../../orders/schedule/records'
import { note, stack, subheading } from '../pieces'

/**
 * Loads the industry's property names first, then builds one small form per material from them. A
 * failed reply ends in a message, and no sheet opens.
 */
export async function openMaterialProperties(industry: string) {
  const reply = await here(apiGet(`/ind/detail?code=${encodeURIComponent(industry)}`))
  if (!reply.ok) return toast('加载失败', false)
  // The names arrive as one text separated by commas; blank parts are removed, as each name
  // becomes both a field's key and its label.
  const names = (reply.data.fields ?? '').split(',').filter(Boolean)
  const entries = LOCAL_MATERIALS.slice(0, 20).map((material) => {
    const fields = names.map(
      (name) => [name, field.text(name, { value: material.ext?.[name], hint: name, max: 100 })] as const,
    )
    // Keeps the material, its properties at opening and its form together, so that `save` can go
    // through them in one pass.
    return { material, before: material.ext, typed: form(Object.fromEntries(fields)) }
  })
  sheet(`${reply.data.name ?? '行业'} · 物料属性`, (box) => {
    function save() {
      for (const { material, before, typed } of entries) {
        const held = LOCAL_MATERIALS.now(material)
        // Only texts that are filled in and differ from those at opening count as entered. An
        // untouched field therefore can't put an old value back over a newer one.
        const entered = Object.entries(typed.draft).filter(([name, text]) => text && text !== before?.[name])
        if (held) held.ext = { ...held.ext, ...Object.fromEntries(entered) }
      }
      // Closing and the message wait for a successful save; otherwise the user keeps the sheet
      // with the entries.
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
