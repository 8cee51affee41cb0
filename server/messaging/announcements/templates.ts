/** Templates of announcements. The author replaces the words in braces by hand. */
import { isEdit } from '../../../api/edits'
import {
  type AnnouncementsApi,
  type AnnouncementTemplate,
  AnnouncementTemplateFields,
} from '../../../api/messaging/announcements'
import { Id, Saving } from '../../../api/schemas'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { list } from '../../base/lists'
import { deleting, typedRow } from '../../base/plain-lists'

/** Who publishes announcements also writes their templates. */
export const PUBLISHING = { module: 'notice', edit: true } as const

/**
 * Each argument after the title becomes one line of the body, below a fixed greeting. With the
 * lines 'a' and 'b' the body is '各位同事：\na\nb', three lines.
 */
const template = (name: string, type: AnnouncementTemplate['type'], title: string, ...lines: string[]) => ({
  name,
  type,
  title,
  body: ['各位同事：', ...lines].join('\n'),
})

/**
 * Ids come from the position in this array: the first template gets 1, the fifth gets 5. Inserting
 * or reordering entries therefore renumbers those behind them, while appending leaves the existing
 * ids alone.
 */
export const FIRST_TEMPLATES: AnnouncementTemplate[] = [
  template(
    '放假通知',
    '公告',
    '关于 {节日} 放假安排的通知',
    '根据国家法定节假日安排，结合公司生产计划，现将 {节日} 放假安排通知如下：',
    '一、放假时间：{起止日期}',
    '二、上班时间：{上班日期}',
    '三、注意事项：',
    '1. 放假前请切断电源、关好门窗；',
    '2. 值班人员按值班表到岗；',
    '3. 节日加班按公司规定计发加班费。',
    '特此通知。',
  ),
  template(
    '设备检修通知',
    '通知',
    '关于 {设备} 检修期间生产安排的通知',
    '{设备} 定于 {日期} 检修，期间相关工序暂停。',
    '1. 检修时间：{起止时间}',
    '2. 影响工序：{工序}',
    '3. 生产安排：加急订单提前排产',
    '4. 预计恢复：{恢复时间}',
    '如有疑问，请联系生产部。',
  ),
  template(
    '制度发布',
    '制度',
    '关于发布《{制度名称}》的通知',
    '现发布《{制度名称}》，自 {生效日期} 起施行。',
    '主要内容：',
    '1. {要点一}',
    '2. {要点二}',
    '3. {要点三}',
    '请各部门组织学习并遵照执行，执行中的问题请反馈至行政部。',
  ),
  template(
    '安全提醒',
    '通知',
    '【安全提醒】{主题}',
    '近期 {情况描述}，请大家务必注意：',
    '1. 严格遵守操作规程；',
    '2. 开工前检查防护装置；',
    '3. 发现隐患立即报告班组长；',
    '4. 保持消防通道畅通。',
    '安全生产，人人有责！',
  ),
  template(
    '会议通知',
    '通知',
    '关于召开 {会议名称} 的通知',
    '定于 {日期} {时间} 在 {地点} 召开 {会议名称}。',
    '一、参会人员：{参会范围}',
    '二、会议议题：',
    '1. {议题一}',
    '2. {议题二}',
    '三、会议要求：请提前准备材料，会议期间手机静音。',
  ),
].map((each, at) => ({ id: at + 1, ...each }))

const ANNOUNCEMENT_TEMPLATES = list('annTemplates', {
  read: 'member',
  // Each call hands out the same array, so a change made to it in place would show in later calls
  // too.
  initial: () => FIRST_TEMPLATES,
})

export const templateEndpoints: Endpoints<
  Pick<AnnouncementsApi, 'POST /ann/tpl/save' | 'POST /ann/tpl/del'>
> = {
  'POST /ann/tpl/save': {
    right: PUBLISHING,
    body: Saving({ id: Id }, AnnouncementTemplateFields),
    async run(change, body) {
      // Passed on as a function, so a new key is drawn only when typedRow calls it.
      const fresh = async () => ({ id: await ANNOUNCEMENT_TEMPLATES.newKey(change, Number) })
      const template = await typedRow(change, ANNOUNCEMENT_TEMPLATES, AnnouncementTemplateFields, fresh)
      // Text of nothing but spaces trims to '', which is falsy and so is refused. The three calls
      // below run while the argument of put is built, so one blank field keeps the whole row from
      // being stored.
      const filled = (text: string) => text.trim() || refuse('模板名称、标题、正文都要填写')
      await ANNOUNCEMENT_TEMPLATES.put(change, {
        ...template,
        name: filled(template.name),
        title: filled(template.title),
        body: filled(template.body),
      })
      // The trimmed texts went only into the stored copy; `template` still holds the name as
      // typed, hence the second trim.
      await audit(change, isEdit(body) ? '修改公告模板' : '新增公告模板', template.name.trim())
      // For a new template this is how the caller learns the key that was drawn.
      return { id: template.id }
    },
  },

  'POST /ann/tpl/del': deleting(ANNOUNCEMENT_TEMPLATES, {
    right: PUBLISHING,
    what: '公告模板',
    describe: ({ name }) => name,
  }),
}
