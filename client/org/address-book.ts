/** The address book: everyone of the company, by department. */
import { html, nothing } from 'lit-html'
import { search } from '../kit/choices'
import { tag } from '../kit/figures'
import { groupBy } from '../kit/groups'
import { card, empty, loading, page } from '../kit/page'
import { c, here } from '../shell/routing'
import { state } from '../shell/state'
import { _empsLoaded, activeEmps, bootEmps, type Employee } from './employees'

/**
 * The page is drawn first with whoever is known already, or with the loading sign, and again once
 * the employees are there. If they were loaded before, the first drawing is final.
 */
export async function vNewChat(query = '') {
  state.v = 'newchat'
  draw(query)
  if (_empsLoaded) return
  await here(bootEmps())
  draw(query)
}

/**
 * The search field gets this function as its handler, so each search draws the page anew. Name,
 * department and post are joined into one text, so "li sales" finds Li in Sales. The head counts
 * all active employees, not the matches.
 */
function draw(query: string) {
  const wanted = query.trim().toLowerCase()
  const people = activeEmps().filter(({ name, dept, pos }) =>
    `${name} ${dept} ${pos}`.toLowerCase().includes(wanted),
  )
  const depts = groupBy(people, (employee) => employee.dept)
  c(
    page(
      { title: '👥 通讯录', sub: `共 ${activeEmps().length} 人` },
      search(query, '搜索姓名 / 部门 / 岗位', draw),
      [...depts].map(([dept, members]) =>
        card(dept, html`<div class="rows flat">${members.map(personRow)}</div>`, `${members.length} 人`),
      ),
      people.length
        ? nothing
        : _empsLoaded
          ? card('', empty(query ? '没有找到匹配的同事' : '还没有同事'))
          : loading(),
    ),
  )
}

/**
 * Spreading the name keeps a first character of two code units whole, where name[0] would cut it
 * in half.
 */
function personRow({ name, pos, ph, isHead }: Employee) {
  return html`<div class="row">
    <span class="lead">${[...name][0]}</span>
    <span class="main"
      ><b>${name}${isHead ? tag('主管', 'blue') : nothing}</b>
      <p>${pos}</p></span
    >
    <span class="end num">${ph}</span>
  </div>`
}
