/** Choosing people and departments instead of typing them. Each picker answers when its sheet has closed. */
import { groupBy } from '../../../../../api/groups'
import { type Who, whoIs } from '../../../../../api/org/who'
import { html, actions, button, empty, heading, type View, toast } from '../../../../kit/page'
import { search } from '../../../../kit/choices'
import { type Layer, say, sheet } from '../../../../kit/dialogs'
import { face } from '../../../../kit/face'
import { row, rows } from '../../../../kit/records'
import { DEPTS, loadDepts } from '../../../../org/departments/departments'
import { workingEmployees, type Employee, syncEmployees } from '../../../../org/people/employees'
import { myUser } from '../../../../shell/session/user'
import { isFound } from '../../../../shell/words/demo-words'
import './pickers.css'

/** The user with the department and the post by which flows go: those of the employee record, where there is one. */
export function myPlace() {
  const { id, ...account } = myUser()
  const { no, dept, deptId, pos } = workingEmployees().find(({ userId }) => id && userId === id) ?? {
    ...account,
    no: undefined,
    deptId: 0,
  }
  return { id, emp: no, dept, deptId, pos }
}

/** One person with their department; null after "清空", and undefined when the sheet was only closed. */
export function pickPerson() {
  void syncEmployees()
  return pickOne('👤 选择人员', () =>
    workingEmployees().map((each) => ({
      group: deptOf(each),
      name: each.name,
      sub: each.pos,
      value: { ...whoIs(each), dept: deptOf(each) },
    })),
  )
}

/** One department; null after "清空", and undefined when the sheet was only closed. */
export function pickDept() {
  void loadDepts()
  return pickOne('🏢 选择部门', () =>
    DEPTS.map((dept) => ({
      group: '组织架构',
      name: dept.n,
      sub: dept.head?.[0] ? `主管 ${dept.head[0]}` : '',
      value: dept,
    })),
  )
}

/** Several people of the address book, or `only` some of it, in its order; none when the sheet was only closed. */
export function openPeoplePicker({
  only = () => true,
}: { only?: (employee: Employee) => boolean } = {}): Promise<Who[]> {
  return new Promise((done) => {
    const marked = new Set<string>()
    let chosen: Who[] = []
    let query = ''
    const found = () =>
      workingEmployees().filter((each) => only(each) && isFound(query, each.name, each.dept, each.pos))
    const confirm = (box: Layer) => {
      chosen = [...groupBy(found(), deptOf).values()]
        .flat()
        .filter(({ no }) => marked.has(no))
        .map(whoIs)
      if (!chosen.length) return say('请至少选择 1 人')
      box.close()
      return toast(`已添加：${chosen.map(({ name }) => name).join('、')}`)
    }
    const person = (each: Employee) =>
      row({
        icon: face(each.avatar, each.name),
        title: each.name,
        text: `${each.pos} ｜ ${each.no}`,
        ticked: marked.has(each.no),
        open() {
          if (!marked.delete(each.no)) marked.add(each.no)
        },
      })
    sheet(
      '从通讯录选择',
      (self) => [
        search(query, '搜索姓名 / 部门 / 岗位', (text) => {
          query = text
          marked.clear()
        }),
        groupedRows(
          groupBy(found(), deptOf),
          person,
          '未找到匹配人员',
          (dept, count) => `${dept}（${count}）`,
        ),
        actions(
          button('取消', self.close),
          button('确定添加', () => confirm(self), 'main'),
        ),
      ],
      { id: 'peoplePicker', closed: () => done(chosen) },
    )
    void syncEmployees()
  })
}

interface Item<Value> {
  group: string
  name: string
  sub: string
  value: Value
}

/** The sheet opens at once with what the page holds, and shows the rest as it comes. */
function pickOne<Value>(title: string, items: () => Item<Value>[]) {
  return new Promise<Value | null | undefined>((done) => {
    let answer: Value | null | undefined
    let query = ''
    const choose = (value: Value | null) => {
      answer = value
      box.close()
    }
    const found = () => items().filter(({ name, group }) => isFound(query, name, group))
    const box: Layer = sheet(
      title,
      (self) => [
        search(query, '搜索名称/部门', (text) => (query = text)),
        groupedRows(
          groupBy(found(), ({ group }) => group),
          ({ name, sub, value }) => row({ title: name, end: sub, open: () => choose(value) }),
          '暂无数据',
        ),
        actions(
          button('清空', () => choose(null)),
          button('关闭', self.close),
        ),
      ],
      { id: 'onePicker', closed: () => done(answer) },
    )
    document.querySelector<HTMLElement>('#onePicker .search')?.focus()
  })
}

function groupedRows<Each>(
  groups: Map<string, Each[]>,
  rowOf: (each: Each) => View,
  none: string,
  titleOf = (title: string, _count: number) => title,
) {
  const blocks = [...groups].map(([title, members]) => [
    heading(titleOf(title, members.length)),
    rows(members, rowOf),
  ])
  return html`<div class="picker-list">${blocks.length ? blocks : empty(none)}</div>`
}

const deptOf = ({ dept }: Employee) => dept || '未分组'
