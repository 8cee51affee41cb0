/** The designer's tab "权限设置". Publishing puts into force who may file and who sees the documents. */
import { DEPT_MARK } from '../../../../api/approval/forms/rules'
import type { PermissionGroup, Permissions } from '../../../../api/approval/forms/settings'
import { html, actions, button, link, callout, card, facts, note, toast } from '../../../kit/page'
import { ask, say, sheet } from '../../../kit/dialogs'
import { tag } from '../../../kit/records'
import { typing } from '../../../kit/half-written'
import { DEPTS } from '../../../org/departments/departments'
import { captioned, chosenChips, manyChips, oneChip, optionsOf, selectField, textField } from '../controls'
import { activeDepts, activePeople, activePosts, type Entry, named, peopleSheet } from '../people'
import { change, FREE_DOC } from './draft'
import { section, fieldStack } from '../../../kit/form'

/**
 * Draws the permissions tab from `FREE_DOC.perm`: who may file, who sees the data, the permission
 * groups and what outsiders may see. Choices in the first two cards and for outsiders go into the
 * draft at once through `change`. A group is edited as a copy in a sheet and written back on
 * saving. Groups are referred to by name in the list of who may file, so that list and the groups
 * have to be changed together.
 */
const MOST_GROUPS = 10
const VISIBLE = { all: '全员可见', dept: '指定部门', user: '指定人员', role: '指定角色', group: '按权限组' }
const SCOPES = { all: '全公司', dept: '本部门', sub: '本部门及下级', self: '仅自己', custom: '自定义范围' }
const OPERATIONS = { view: '查看', export: '导出', del: '删除' }

/** Posts and groups are chosen like people without an account. */
const entriesOf = (names: string[]): Entry[] =>
  [...new Set(names)].filter(Boolean).map((name) => ({ id: 0, name }))

/**
 * A department isn't a person, so its entry has the id 0 and carries the department's own id in
 * `dept`.
 */
const deptEntries = (depts: readonly { id?: number; name: string }[]): Entry[] =>
  depts.map(({ id, name }) => ({ id: 0, dept: id, name }))

export function permissionsTab() {
  const { perm } = FREE_DOC
  const outsiders = optionsOf({ none: '不可查看', view: '可查看' })
  return [
    callout(
      '对发布后提交的单据生效。可看全部的人员、有「查看」权限的组员和可查看的组外人员，在审批中心「抄送我的」里看到单据；「自定义范围」「导出」和「删除」只随模板保存，不影响单据',
      'amber',
    ),
    card('表单可见人员（谁能发起这个审批）', whoStarts(perm)),
    card('表单数据可见范围（提交后谁能看到内容）', whoSees(perm)),
    card(
      '权限组',
      fieldStack(
        perm.groups.map(groupPanel),
        button('+ 新增权限组', () => addGroup(perm.groups)),
      ),
      `${perm.groups.length}/${MOST_GROUPS}`,
    ),
    section(
      '权限组外人员查看权限',
      oneChip('权限组外人员查看权限', outsiders, perm.outsider, (key) => change(() => (perm.outsider = key))),
      note('不在任何权限组里的人，对审批数据是否有查看权限'),
    ),
    note('说明：字段级权限已在各节点设置的「表单操作权限」中配置'),
  ]
}

function whoStarts({ visible, groups }: Permissions) {
  // Clicking the type that is already set keeps the list; another type empties it, since
  // departments, for example, mean nothing in a list of posts. The comparison is made before
  // `Object.assign` runs, so it still sees the old type.
  const choose = (type: typeof visible.type) =>
    change(() => Object.assign(visible, { type, list: type === visible.type ? visible.list : [] }))
  const types = oneChip('表单可见人员', optionsOf(VISIBLE), visible.type, choose)
  if (visible.type === 'all') return fieldStack(types, note('当前：全部员工都可发起'))
  // 'all' has returned above, so the type is one of these four. Each gives the word for the
  // button, the title of the sheet and the entries to choose from. Posts and groups have no id and
  // are stored by name.
  const [what, title, entries] = {
    dept: ['部门', '选择可见部门', deptEntries(DEPTS.map(({ id, n }) => ({ id, name: n })))] as const,
    user: ['人员', '选择可见人员', activePeople()] as const,
    role: ['角色', '选择可见角色', entriesOf(activePosts())] as const,
    group: ['权限组', '选择权限组', entriesOf(groups.map(({ name }) => name))] as const,
  }[visible.type]
  const pick = () =>
    peopleSheet(
      title,
      { chosen: visible.list, changed: (list) => change(() => (visible.list = list)) },
      entries,
    )
  return fieldStack(
    types,
    button(`+ 选择${what}`, pick, 'small'),
    chosenChips(named(visible.list), '未选择，默认全员可见'),
  )
}

function whoSees({ dataScope }: Permissions) {
  // The chosen people are kept while the scope stays 'custom' and dropped when it changes to the
  // other one.
  const choose = (type: typeof dataScope.type) =>
    change(() => Object.assign(dataScope, { type, users: type === 'custom' ? dataScope.users : [] }))
  const options = optionsOf({ participants: '仅提交人和审批人', custom: '指定人员可看全部' })
  const types = oneChip('表单数据可见范围', options, dataScope.type, choose)
  if (dataScope.type !== 'custom')
    return fieldStack(types, note('只有提交人、各节点审批人、抄送/传阅人能看到这份表单'))
  const pick = () =>
    peopleSheet('选择可查看全部表单的人员', {
      chosen: dataScope.users,
      changed: (users) => change(() => (dataScope.users = users)),
    })
  return fieldStack(types, button('+ 选择人员', pick, 'small'), chosenChips(named(dataScope.users), '未选择'))
}

/**
 * The first group is tagged as the default and gets no link for deletion, so removing groups here
 * leaves at least that one.
 */
function groupPanel(group: PermissionGroup, at: number, groups: PermissionGroup[]) {
  const remove = async () => (await ask(`删除「${group.name}」？`)) && change(() => groups.splice(at, 1))
  return html`<div class="panel">
    <div class="panel-head">
      <b>${group.name} ${!at && tag('默认', 'blue')}</b>
      ${link('编辑', () => editGroup(group))}${!!at && link('删除', remove)}
    </div>
    ${facts(
      ['权限成员', chosenChips(named(group.members), '未设置')],
      ['管理范围：', SCOPES[group.scope]],
      ['操作权限：', group.perms.map((key) => OPERATIONS[key]).join('、') || '无'],
    )}
  </div>`
}

function addGroup(groups: PermissionGroup[]) {
  // With nine groups a tenth can still be added; with ten the user is told the limit and nothing
  // changes.
  if (groups.length >= MOST_GROUPS) return toast(`最多 ${MOST_GROUPS} 个权限组`, false)
  const group: PermissionGroup = {
    name: `权限组${groups.length}`,
    members: [],
    scope: 'all',
    perms: ['view'],
  }
  // The group enters the draft before its editor opens, so cancelling the editor leaves it there
  // with the starting values above.
  change(() => groups.push(group))
  editGroup(group)
}

function editGroup(group: PermissionGroup) {
  // A deep copy, so that members and operations can be changed in the sheet without touching the
  // group until it is saved.
  const copy = structuredClone(group)
  // The controls of the sheet make their changes through here, so that none alters the copy
  // without `touch` being called.
  const set = (values: Partial<PermissionGroup>) => {
    Object.assign(copy, values)
    entry.touch()
  }
  const entry = typing(() => copy, set)
  sheet('编辑权限组', (box) => {
    // Departments and people share one list, and DEPT_MARK in front of a department's name sets it
    // apart from a person. The departments go through `deptEntries`, so they also keep their id in
    // `dept`.
    const pick = () =>
      peopleSheet('选择权限成员', { chosen: copy.members, confirmed: (members) => set({ members }) }, [
        ...deptEntries(activeDepts().map(({ id, name }) => ({ id, name: DEPT_MARK + name }))),
        ...activePeople(),
      ])
    const save = () => {
      const name = copy.name.trim()
      if (!name) return say('请填写权限组名称')
      box.close()
      return change(() => {
        const { type, list } = FREE_DOC.perm.visible
        // Has to come before the group takes its new name. If group A becomes B, the entry A in
        // the list is found by the old name and becomes B; after the assignment below nothing
        // would match, and the entry would point to a group that no longer exists.
        if (type === 'group') for (const entry of list) if (entry.name === group.name) entry.name = name
        // `name` comes last, so the trimmed name wins over the one in the copy.
        Object.assign(group, copy, { name })
      })
    }
    return html`<div id="${entry.id}-group">
      ${fieldStack(
        textField('权限组名称', copy.name, (name) => set({ name })),
        captioned(
          `权限成员（${copy.members.length}）`,
          chosenChips(named(copy.members), '未选择', (gone) =>
            set({ members: copy.members.filter((member) => member !== gone) }),
          ),
        ),
        button('+ 选择人员 / 部门', pick, 'small'),
        selectField('管理范围', optionsOf(SCOPES), copy.scope, (scope) => set({ scope })),
        captioned(
          '操作权限',
          manyChips('操作权限', optionsOf(OPERATIONS), copy.perms, (perms) => set({ perms })),
        ),
        actions(button('取消', box.close), button('保存', save, 'main')),
      )}
    </div>`
  })
}
