/** What the free designer's tabs "权限设置" and "高级" hold. */
import type { Static } from '@sinclair/typebox'
import { Figure, Filled, OneOf, Text } from '../../schemas'
import { Exact, YesOrNo, ListOf, Members, People } from './schemas'

/** A department among `members` is named "🏢 " and its name. */
const PermissionGroup = Exact(
  {
    name: Filled('权限组名称', 40),
    members: Members('权限成员'),
    scope: OneOf('管理范围', ['all', 'dept', 'sub', 'self', 'custom']),
    perms: ListOf(OneOf('操作权限', ['view', 'export', 'del']), '操作权限', 3),
  },
  '权限组',
)
export type PermissionGroup = Static<typeof PermissionGroup>

const Permissions = Exact(
  {
    /** Who may file. By `type`, `list` holds people, departments, or the names of posts or groups with the id 0. */
    visible: Exact(
      {
        type: OneOf('表单可见人员', ['all', 'dept', 'user', 'role', 'group']),
        list: Members('表单可见人员'),
      },
      '表单可见人员',
    ),
    dataScope: Exact(
      { type: OneOf('数据可见范围', ['participants', 'custom']), users: People('可查看的人员') },
      '数据可见范围',
    ),
    groups: ListOf(PermissionGroup, '权限组', 10),
    outsider: OneOf('权限组外人员查看权限', ['none', 'view']),
  },
  '权限设置',
)
export type Permissions = Static<typeof Permissions>

const Advanced = Exact(
  {
    titleField: Text('标题字段', 40),
    showDur: YesOrNo('审批时长'),
    showDurCard: YesOrNo('审批时长'),
    showDept: OneOf('部门信息', ['none', 'bottom', 'top']),
    pdf: YesOrNo('下载为 PDF'),
    share: YesOrNo('允许分享'),
    ccTodo: YesOrNo('待办显示'),
    prioTodo: YesOrNo('待办显示'),
    allowRevoke: YesOrNo('允许撤销'),
    revokeDays: Figure('可撤销期限'),
    allowModify: YesOrNo('允许修改'),
    modifyDays: Figure('可修改期限'),
    modifyTimes: Figure('可修改次数'),
    pickAfter: YesOrNo('提交后指定审批人'),
    sendChat: YesOrNo('发送到聊天'),
    forOthers: YesOrNo('代他人提交'),
    multiDept: OneOf('多部门选项', ['manual', 'auto']),
    dedupSelf: YesOrNo('审批人去重'),
    dedupPrev: YesOrNo('审批人去重'),
    commentMode: OneOf('审批意见', ['optional', 'required', 'none']),
  },
  '高级设置',
)
export type Advanced = Static<typeof Advanced>

export const TemplateSettings = Exact({ perm: Permissions, adv: Advanced }, '模板设置')
export type TemplateSettings = Static<typeof TemplateSettings>

declare module '../model' {
  interface Template {
    /** The free designer's settings as they were published. `adv`, `filers` and `viewers` are made from them. */
    settings?: TemplateSettings
  }
}
