/** The community's sections. Posts name theirs, and keep that name when the section changes. */
import { isEdit } from '../../../api/edits'
import { Switch } from '../../../api/messaging/attachments'
import { type CommunityApi, SectionFields } from '../../../api/messaging/community'
import { Id, Saving } from '../../../api/schemas'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { list } from '../../base/lists'
import { deleting, typedRow } from '../../base/plain-lists'

const FIRST = [
  { name: '技术交流', icon: '🔧', desc: '工艺、设备、操作经验分享' },
  { name: '安全生产', icon: '🦺', desc: '安全隐患、防护经验、案例提醒' },
  { name: '员工风采', icon: '🎉', desc: '活动、表彰、日常趣事' },
  { name: '意见建议', icon: '💡', desc: '对管理和流程的改进建议' },
]

export const SECTIONS = list('commSections', {
  read: { module: 'chat' },
  // Ids count from 1 in the order of FIRST, so 技术交流 gets 1 and 意见建议 gets 4.
  initial: () => FIRST.map((section, at) => ({ id: at + 1, ...section, on: true })),
})

const right = { role: 'admin', module: 'chat', edit: true } as const

export const sectionEndpoints: Endpoints<
  Pick<CommunityApi, `POST /comm/section/${'save' | 'switch' | 'del'}`>
> = {
  'POST /comm/section/save': {
    right,
    body: Saving({ id: Id }, SectionFields),
    async run(change, body) {
      const fresh = async () => ({ id: await SECTIONS.newKey(change, Number), on: true })
      const section = await typedRow(change, SECTIONS, SectionFields, fresh)
      const { id, desc } = section
      const name = section.name.trim() || refuse('请填写板块名称')
      const all = await SECTIONS.all(change)
      // A section is not compared with itself, or saving a new icon under the same name would be
      // refused. Sections that are switched off count too, so a name is free again only after a
      // deletion or a renaming.
      if (all.some((other) => other.name === name && other.id !== id)) refuse('板块名称重复')
      // The name is stored trimmed because `POST /comm/post` looks for exactly this text among the
      // sections.
      await SECTIONS.put(change, { ...section, name, desc: desc.trim() })
      await audit(change, isEdit(body) ? '修改社区板块' : '新增社区板块', name)
      return { id }
    },
  },

  'POST /comm/section/switch': {
    right,
    body: Switch,
    async run(change, { id, on }) {
      const section = (await SECTIONS.get(change, id)) ?? refuse('该板块已被删除')
      // Only `on` changes. Older posts stay in the feed, which goes by the name in their own row,
      // while `POST /comm/post` refuses new ones for a section that is off.
      await SECTIONS.put(change, { ...section, on })
      await audit(change, on ? '启用社区板块' : '停用社区板块', section.name)
    },
  },

  'POST /comm/section/del': deleting(SECTIONS, { right, what: '社区板块', describe: ({ name }) => name }),
}
