/** Every template by category. From here the free designer opens. */
import { flowOf } from '../../../api/approval/flows'
import { groupBy } from '../../../api/groups'
import type { Stored } from '../../../api/records'
import type { Colour } from '../../kit/colours'
import { adding, button, link, callout, card } from '../../kit/page'
import { type Entrance, entrances, tintedIcon } from '../../kit/records'
import { search } from '../../kit/choices'
import { ask, askText, say } from '../../kit/dialogs'
import { ready } from '../../shell/requests/service'
import { drawPage, show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { templateIcon } from '../documents/filing/kinds'
import { DESIGN_LISTS, guardFlow } from './designing'
import { draftOf, emptyDraft, FREE_DOC, isUnpublished, useDraft } from './free/draft'
import { FLOWS, TEMPLATES, isFlowAdmin, templatesInOrder } from './records'
import { isFound } from '../../shell/words/demo-words'

/** A name belongs to the first category whose words it contains. */
const CATEGORIES = [
  { title: '人事行政', words: /请假|加班|调岗|外出|出差|入职|离职|转正|调薪|补卡/, colour: '#3b82f6' },
  { title: '财务报销', words: /报销|付款|采购|借款|费用|差旅/, colour: '#10b981' },
  { title: '业务审批', words: /报价|合同|用印|盖章|客户|订单|发货/, colour: '#f59e0b' },
  { title: '其他', words: /^/, colour: '#8b5cf6' },
] as const

/**
 * Kept outside the page function, so the search text outlasts a redrawing and is still there when
 * the page is opened again.
 */
let searched = ''

/** With `guardSkip`, an administrator without edit rights may still look. */
export async function vFlowConfig(guardSkip = false) {
  // Awaited first, because the drawing below reads templates and flows directly and can't wait for
  // them.
  await ready(DESIGN_LISTS)
  if (state.role !== 'admin' && !isFlowAdmin())
    return void say('权限不足\n审批设计（表单设计 + 流程设计）仅限管理员使用')
  if (!guardSkip && !guardFlow()) return
  drawPage(() => {
    // Groups by the category object itself, which is why `found` can be asked with an entry of
    // CATEGORIES further down. The order decides: 采购合同 matches both 采购 and 合同 and goes to 财务报销,
    // which comes first. The last pattern fits any name, so no template is left without a
    // category.
    const found = groupBy(
      templatesInOrder().filter(({ name }) => isFound(searched, name)),
      ({ name }) => CATEGORIES.find(({ words }) => words.test(name)),
    )
    return [
      {
        back: ['返回', () => show('vMine')],
        title: '审批设置',
        sub: '模板管理 + 表单设计 + 审批流程',
      },
      adding('+ 新建模板', vTplNew),
      search(searched, '搜索审批模板', (text) => (searched = text)),
      isUnpublished() &&
        callout([`「${draftName()}」有未发布的草稿 `, link('继续编辑 ›', () => show('vFreeDoc'))], 'amber'),
      CATEGORIES.filter((category) => found.has(category)).map((category) =>
        card(
          `${category.title} · ${found.get(category)!.length}`,
          entrances(...found.get(category)!.map((template) => entranceOf(template, category.colour))),
        ),
      ),
      button('📄 发起审批（按模板提交）', () => show('vNewDoc')),
    ]
  })
}

function entranceOf(template: Stored<'templates'>, colour: Colour): Entrance {
  const { name, fields } = template
  // A template without a flow of its name is shown with 0 nodes.
  const parts = `${fields.length} 控件 · ${flowOf(FLOWS, name)?.nodes.length ?? 0} 节点`
  return [tintedIcon(templateIcon(name), colour), name, parts, () => vTplDesign(template)]
}

async function vTplNew() {
  const name = (await askText('新建审批模板\n请输入模板名称：'))?.trim()
  if (!name) return
  if (TEMPLATES.some((template) => template.name === name)) return say(`已存在同名模板：${name}`)
  // Asked after the name has passed, so a cancelled or duplicate name never brings up the question
  // of giving up a draft.
  if (!(await mayReplaceDraft())) return
  useDraft(emptyDraft(name))
  await show('vFreeDoc')
}

async function vTplDesign(template: Stored<'templates'>) {
  if (!(await mayReplaceDraft())) return
  // The flow is looked up by the template's name, as the two are linked by nothing else here.
  useDraft(draftOf(template, flowOf(FLOWS, template.name)))
  await show('vFreeDoc')
}

const draftName = () => FREE_DOC.name.trim() || '未命名模板'

/**
 * Answers true at once when there is nothing to lose, otherwise the promise from `ask`. Callers
 * must await it: a promise not awaited counts as true, and the draft would be replaced whatever
 * the user answers.
 */
function mayReplaceDraft() {
  return !isUnpublished() || ask(`「${draftName()}」的草稿还没有发布\n继续会放弃这份草稿`, '放弃草稿')
}
