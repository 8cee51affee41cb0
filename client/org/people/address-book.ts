/** The address book: the company's members by department, or its employees where there is no list of members. */
import { INVITING } from '../../../api/org/hr-rights'
import { groupBy } from '../../../api/groups'
import type { Member } from '../../../api/org/people'
import { maskTel } from '../../../api/phones'
import { html, actions, button, empty, failed, loading, type View } from '../../kit/page'
import { search } from '../../kit/choices'
import { face } from '../../kit/face'
import { tag, row, rows } from '../../kit/records'
import { device } from '../../shell/storage/device'
import { keep, refill } from '../../shell/storage/lists'
import { may } from '../../shell/session/user'
import { onThisScreen } from '../../shell/routing/openings'
import { apiGet } from '../../shell/requests/rest'
import { chosenHere, drawPage, here, leaving, show, to } from '../../shell/routing/routing'
import { deptHeadsOf, placeOf } from '../departments/departments'
import { workingEmployees, type Employee, EMPLOYEES, telOf } from './employees'
import { colleagues, loadMembers, stateOf } from './members'
import { isFound } from '../../shell/words/demo-words'
import '../org.css'

/** The numbers of the employees whom the user calls often. */
const FAVOURITES = keep<string>('ly_favs', { key: null, demo: () => ['E012', 'E088'] })

/** A device may still hold names. Each becomes the number of its only bearer, once the employees are there. */
function linkFavourites() {
  // What matches no employee number: a name, or the number of somebody who isn't in the list.
  const names = FAVOURITES.filter((entry) => !EMPLOYEES.some(({ no }) => no === entry))
  const found = names.map((entry) => [entry, EMPLOYEES.filter(({ name }) => name === entry)] as const)
  // A name with one bearer, E200, becomes E200. With two bearers or none it stays as it is, since
  // nobody can tell who was meant.
  const linked = new Map(found.flatMap(([name, same]) => (same.length === 1 ? [[name, same[0]!.no]] : [])))
  // This runs at each drawing of the unsearched employee list, so it saves only when something
  // changed.
  if (!linked.size) return
  // The set drops the double that arises when a name and its number were both stored.
  refill(FAVOURITES, [...new Set(FAVOURITES.map((entry) => linked.get(entry) ?? entry))])
  FAVOURITES.save()
}

/**
 * By department name; a department that isn't in it is open.
 */
const folded = device.read<Record<string, boolean>>('ly_deptfold', {})

let view = { query: '' }
let isLoading = false
/** Why the members couldn't be loaded. */
let refusal = ''
/** Applications to join that wait for a decision. */
let waiting = 0

/**
 * Draws first and loads afterwards. Members from an earlier visit stay in sight while they are
 * loaded again; the loading notice shows only when there are none yet.
 */
export async function vNewChat() {
  view = chosenHere({ query: '' })
  isLoading = colleagues === null
  if (mayInvite()) {
    // The count waits 600 ms, and leaving the screen before then cancels it, so passing through
    // costs no request.
    const badge = setTimeout(onThisScreen(countApplicants), 600)
    leaving(() => clearTimeout(badge))
  }
  // Cleared before the first drawing, so that the last visit's failure doesn't show while a new
  // attempt runs.
  refusal = ''
  drawPage(() => [
    {
      back: ['消息', () => show('vChatList')],
      title: '👥 通讯录',
      tools:
        mayInvite() &&
        html`${button('邀请', to('vInvitePage'), waiting ? 'small' : 'small main')}
          <button class="btn small badged ${waiting ? 'main' : ''}" @click=${() => show('vPendingPage')}>
            待审核${!!waiting && html`<i class="count">${waiting}</i>`}
          </button>`,
    },
    actions(
      button('📷 扫码加好友', () => show('vScan')),
      button('👥 我的好友', () => show('vFriendList')),
    ),
    search(view.query, '搜索姓名 / 部门 / 手机号', (text) => (view.query = text)),
    isLoading ? loading() : contacts(),
  ])
  const reply = await here(loadMembers())
  refusal = reply.ok ? '' : reply.msg || '加载失败'
  // Cleared after a failure too, or the loading notice would hide the refusal.
  isLoading = false
}

const mayInvite = () => may(INVITING)

async function countApplicants() {
  const reply = await here(apiGet('/company/invite/pending'))
  // Without a connection the last known count stays. Any other reply without data sets it to 0.
  if (!reply.ok && reply.offline) return
  waiting = reply.data?.length ?? 0
}

function contacts() {
  const wanted = view.query.trim()
  // Only `null` leads to the employees. An empty list of members is still a list and ends in the
  // notice that there are no colleagues yet.
  const [people, lines] = colleagues
    ? [colleagues, memberLines(colleagues, wanted)]
    : [workingEmployees(), employeeLines(wanted)]
  // A refusal takes over the screen only when there is nobody to show; otherwise the people
  // already loaded stay.
  if (!people.length && refusal) return failed(refusal, vNewChat)
  if (!people.length) return empty(mayInvite() ? '还没有同事，点右上角「邀请」添加' : '还没有同事')
  return lines.length
    ? html`<div class="people">${rows(lines, (line) => line())}</div>`
    : empty('没有找到相关同事')
}

function memberLines(members: Member[], wanted: string) {
  // Search results come without headings and pay no heed to folding, so somebody in a folded
  // department is still found.
  return wanted ? personLines(findMembers(members, wanted), cloudRow) : groupLines(members, cloudRow)
}

function employeeLines(wanted: string) {
  if (wanted) return personLines(findEmployees(workingEmployees(), wanted), localRow)
  // Must come before the filter below, which compares numbers only and would miss a favourite
  // stored by name.
  linkFavourites()
  const favourites = workingEmployees().filter(({ no }) => FAVOURITES.includes(no))
  // A favourite appears twice: at the top and again in the department.
  return [
    ...(favourites.length ? [heading(() => '常用联系人'), ...personLines(favourites, localRow)] : []),
    ...groupLines(workingEmployees(), localRow, deptHeadsOf),
  ]
}

function findMembers(members: readonly Member[], wanted: string) {
  return members.filter(({ name, dept, phone }) => isFound(wanted, name, dept, phone))
}

/**
 * The phone number is searched as it is stored and as it is dialled, so a masked one is found by
 * its full digits too.
 */
function findEmployees(employees: readonly Employee[], wanted: string) {
  return employees.filter((employee) => {
    const { name, dept, pos, ph } = employee
    return isFound(wanted, name, dept, pos, ph, telOf(employee))
  })
}

/** A person or a department's heading. It is drawn only when it comes near the screen. */
type Line = () => View

const personLines = <Person>(people: readonly Person[], row: (person: Person) => View): Line[] =>
  people.map((person) => () => row(person))

const heading =
  (name: () => View): Line =>
  () =>
    html`<div class="dept-name">${name()}</div>`

/** By department, in the order of each one's first member. Folded departments show only their name. */
function groupLines<Person extends { dept: string }>(
  people: Person[],
  row: (person: Person) => View,
  headsOf?: (dept: string) => string[],
): Line[] {
  // People without a department share one group, whose label is also the key under which its
  // folding is stored.
  return [...groupBy(people, (person) => person.dept || '未分组')].flatMap(([dept, members]) => {
    const isFolded = folded[dept] === true
    // A function, so the heads are looked up only when the heading is drawn.
    const name = () => {
      const heads = headsOf?.(dept) ?? []
      return html`<button class="one-line" aria-expanded=${!isFolded} @click=${() => toggleDept(dept)}>
          <i>${isFolded ? '▸' : '▾'}</i> ${dept}（${members.length}）
        </button>
        ${heads.length > 0 && html`<small class="one-line">主管：${heads.join('、')}</small>`}`
    }
    // A folded department of ten gives one line, an open one eleven.
    return [heading(name), ...(isFolded ? [] : personLines(members, row))]
  })
}

function toggleDept(dept: string) {
  // A department that was never folded has no entry, and the negation of that is true, so the
  // first click folds it.
  folded[dept] = !folded[dept]
  device.write('ly_deptfold', folded)
}

function cloudRow(member: Member) {
  // The icon is the first whole character of the name: spreading the string keeps a character of
  // two code units together. An empty name gives a dash.
  const { id, name, dept, phone } = member
  const left = stateOf(member)
  return row({
    icon: [...name][0] ?? '-',
    title: name || '-',
    mark: [dept && tag(dept), left && tag(left, 'red')],
    text: phone ? `📱 ${phone}` : '无手机号',
    end: phone && callLink(phone, name),
    open: () => show('vMemberDetail', id),
  })
}

function localRow(employee: Employee) {
  const { no, name, dept, pos, tags = [], avatar } = employee
  // May be empty, and then there is no call link. The row shows the number masked, but the link
  // dials it in full.
  const number = telOf(employee)
  const isFavourite = FAVOURITES.includes(no)
  return row({
    icon: face(avatar, name),
    title: name,
    mark: tag(pos),
    text: html`${placeOf({ dept, pos })} ${tags.map(tagChip)}`,
    end: html`${number && callLink(number, name, maskTel(number))}
      <button
        class="star"
        aria-label=${isFavourite ? '取消常用' : '设为常用'}
        @click=${() => toggleFavourite(no)}
      >
        ${isFavourite ? '★' : '☆'}
      </button>`,
    open: () => show('openEmp', no),
  })
}

function tagChip(text: string) {
  // The first match wins: a tag that contains both 主管 and 班组 is blue.
  return tag(text, text.includes('主管') ? 'blue' : text.includes('班组') ? 'amber' : 'gray')
}

/**
 * Without `text` the link is just the phone sign and gets the class `only`. The label names the
 * person either way, for those who can't see the sign.
 */
export function callLink(number: string, name: string, text: View = '') {
  return html`<a class="call ${text ? '' : 'only'}" href="tel:${number}" aria-label="给${name}打电话 ${text}"
    >📞 ${text}</a
  >`
}

function toggleFavourite(no: string) {
  // Looks for the number, not the name, so namesakes are starred separately.
  const at = FAVOURITES.indexOf(no)
  if (at < 0) FAVOURITES.push(no)
  else FAVOURITES.splice(at, 1)
  FAVOURITES.save()
}
