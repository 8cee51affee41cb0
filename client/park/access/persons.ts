/** The people who may pass the doors. */
import type { Person } from '../../../api/park/access/doors'
import { PERSON_TYPES } from '../../../api/park/access/labels'
import { html, adding, button, callout, panel, empty } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { namesOfEmployees } from '../../org/people/choices'
import { workingEmployees, syncEmployees } from '../../org/people/employees'
import { apiPost } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { demoMark, dialog, flag } from '../park-screens'

/**
 * Rows can be opened only with park.edit; for others the table is merely read. The third column
 * shows the card number, or the job number where there is no card.
 */
export function personsTab(persons: Person[]) {
  return [
    may('park.edit') && adding('＋ 添加人员授权', () => editPerson()),
    panel(
      persons.length
        ? table(
            persons,
            [
              ['姓名', (person) => html`${person.name} ${demoMark(person)}`],
              ['部门', ({ dept }) => dept],
              ['卡号/工号', ({ card_no, job_no }) => card_no || job_no],
              ['状态', ({ status }) => (status ? tag('有效', 'green') : tag('停用'))],
            ],
            { open: may('park.edit') ? (person) => editPerson(person) : undefined },
          )
        : empty('还没有授权人员', undefined, '🪪'),
    ),
  ]
}

/**
 * Opens the form for a new or an existing person. The name may be that of an employee or of an
 * outsider, so it is a text field with suggestions, and the link to an employee is worked out
 * again on saving.
 */
async function editPerson(person?: Person) {
  // Awaited first, because the suggestions and the lookup below are built once from the list as it
  // stands then.
  await here(syncEmployees())
  const people = workingEmployees()
  const labelOf = namesOfEmployees(people)
  // Finds nobody for a new person, an outsider, or an employee who is no longer among the working
  // ones; the form then shows the stored name.
  const employee = people.find(({ no }) => no === person?.emp)
  const entries = form({
    name: field.text('姓名', {
      value: employee ? labelOf(employee) : person?.name,
      required: true,
      suggest: people.map(labelOf),
    }),
    dept: field.text('部门', { value: person?.dept }),
    job_no: field.text('工号', { value: person?.job_no }),
    card_no: field.text('卡号', { value: person?.card_no }),
    phone: field.text('手机号', { value: person?.phone, as: 'tel' }),
    person_type: field.select('类型', PERSON_TYPES, { value: person?.person_type ?? '员工', required: true }),
    status: field.toggle('授权有效', { value: person?.status !== 0 }),
  })
  const body = () =>
    entries.body(person && { id: person.id }, ({ name, status, ...values }) => {
      // The field holds a label, which may be more than the bare name, so it is matched against
      // the labels. A match saves the employee's name and number; any other text is saved as typed
      // with an empty emp, which also removes an earlier link.
      const chosen = people.find((each) => labelOf(each) === name)
      return { ...values, name: chosen?.name ?? name, emp: chosen?.no ?? '', status: flag(status) }
    })
  // Declining the question ends it here, as && then skips the request. The warning matters because
  // deleting the entry doesn't remove the card from the door's controller.
  const removePerson = async (id: number) =>
    (await ask('确认删除该人员授权？请在门禁控制器上也删除这张卡，否则它仍能开门。')) &&
    saved(apiPost('/park/access/person/del', { id }), { done: '已删除' })
  // The reminder about the controller appears only for a stored person who is switched off and
  // isn't demo data. A new person has nothing to switch off or delete, so both the reminder and
  // the delete button are left out.
  dialog(person ? '✎ 编辑授权' : '＋ 人员授权', () => [
    person &&
      !person.status &&
      !person.demo &&
      callout('该授权已停用。放行由门禁控制器决定：请在控制器上也删除这张卡，否则它仍能开门。', 'amber'),
    entries.view('保存', () => saved(apiPost('/park/access/person/save', body()), { done: '已保存' }), {
      beside: person && button('删除授权', () => removePerson(person.id), 'danger'),
    }),
  ])
}
