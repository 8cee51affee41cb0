/*
 * Drives the organisation's screens in a real browser page, with the back end replaced by a table
 * of answers keyed by method and path. A test opens a screen, clicks as a user would, then checks
 * the visible text and the recorded requests. The cases concentrate on awkward moments: a reply
 * that arrives after the user has left, a list that fails to load, and a decision that a colleague
 * made first.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { show } from '../shell/routing/routing'
import { state } from '../shell/session/user'
import { answer, enter, openPage, refusal, standIns } from '../testing/page'
import { EMPLOYEES } from './people/employees'
import { loadMembers } from './people/members'
import { screens } from './screens'

const member = {
  id: 2,
  name: '王芳',
  phone: '13800000002',
  dept: '财务部',
  deptId: 4,
  pos: '会计',
  account: 'wangfang',
  role: 'staff',
  status: 1,
  works: 1,
  mayEdit: true,
} as const
const account = {
  id: 2,
  u: 'wangfang',
  n: '王芳',
  r: '员工',
  st: '启用',
  last: '—',
  ph: '',
  dept: '',
  isOwner: false,
} as const
/**
 * The list of departments is refused here on purpose, so that the edit form has to work without
 * its choices.
 */
const answers = {
  'GET /account/list': [account],
  'POST /account/status': null,
  'GET /member/list': [member],
  'PUT /member/2': null,
  'GET /dept/list': refusal('暂时无法读取'),
}
const tap = (name: string) => page.getByRole('button', { name, exact: true }).click()

beforeEach(() => {
  vi.restoreAllMocks()
  openPage({ ...screens, ...standIns({ vMine: '别的页面' }) })
  enter()
  state.role = 'admin'
})

/**
 * The members are loaded first and then the form is opened by id, here 2, the id of the member
 * above.
 */
async function editMember() {
  await loadMembers()
  await show('vMemberEdit', 2)
}

// Both rows go through the same steps: one changes an account's status, the other saves a member,
// and each has its own success message.
test.each([
  ['禁用', () => show('vAccount'), '已禁用账号'],
  ['保存修改', editMember, '员工资料已更新'],
])(
  'who leaves while "%s" is on its way is told, and stays where they went',
  async (action, open, expected) => {
    const sent = answer(answers)
    await open()
    let arrive!: () => void
    // The promise stays pending until arrive is called, so the test decides when the reply comes
    // in.
    const arrived = new Promise<void>((go) => (arrive = go))
    const backEnd = vi.mocked(fetch).getMockImplementation()!
    // Only the next request is held back, the one the click sends. Later ones go straight to the
    // ordinary answers, otherwise opening the other page could hang too.
    vi.mocked(fetch).mockImplementationOnce((...request) => arrived.then(() => backEnd(...request)))
    await tap(action)
    await show('vMine')
    arrive()
    await expect.element(page.getByText(expected)).toBeVisible()
    // Counted while the message is still open: closing it must neither send another request, such
    // as a reload of the screen left behind, nor change the page shown.
    const asked = sent.length
    await page.getByRole('dialog').getByRole('button').click()
    await expect.element(page.getByText(expected)).not.toBeInTheDocument()
    expect([document.querySelector('#content')!.textContent, sent.length]).toEqual(['别的页面', asked])
  },
)

test('a member keeps their department when the departments can’t be loaded', async () => {
  const sent = answer(answers)
  await editMember()
  await tap('保存修改')
  await expect.element(page.getByText('员工资料已更新')).toBeVisible()
  // The member has deptId 4, but without the list no department can be chosen. The field must be
  // left out of the request, since an empty value could overwrite the stored one.
  expect(sent.find(([key]) => key === 'PUT /member/2')![1]).not.toHaveProperty('deptId')
})

test('a department keeps its head from another one when a deputy is added', async () => {
  const sent = answer({ 'POST /dept/save': [] })
  EMPLOYEES.push(
    { no: 'X1', name: '外聘', dept: '乙部', pos: '' },
    { no: 'X2', name: '本部', dept: '甲部', pos: '' },
  )
  // The head X1 belongs to 乙部 while the department edited is 甲部, so X1 is not among its own
  // employees and could get lost on saving.
  await show('vDeptHeadSet', { id: 9, n: '甲部', p: [], heads: [{ id: 0, emp: 'X1', name: '外聘' }] })
  await page.getByText('本部', { exact: true }).click()
  await tap('保存主管')
  await expect.element(page.getByText('甲部 主管已保存')).toBeVisible()
  // The request carries the heads before and after the edit: X1 was there and stays, X2 is added.
  expect(sent.at(-1)![1]).toEqual({ id: 9, was: { heads: ['X1'] }, now: { heads: ['X1', 'X2'] } })
})

const nobody = { 'GET /dept/list': [], 'GET /hr/emps': [], 'GET /company/employees': [] }
const applicant = {
  id: 7,
  name: '赵敏',
  phone: '13800000007',
  dept_name: '',
  pos: '',
  role: 'staff',
} as const

test('who decides on an applicant whom a colleague has just decided is told, and sees the list as it is now', async () => {
  // Each request for the list takes the next reply: first the applicant, then an empty list. The
  // second one proves that the screen asks again after the refusal.
  const pending = [[{ ...applicant, created_at: '2026-12-01 08:00:00' }], []]
  answer({
    ...nobody,
    'GET /company/invite/pending': () => pending.shift()!,
    'GET /company/invite/sent': [],
    'POST /company/invite/approve': refusal('该申请已被处理'),
  })
  await show('vPendingPage')
  await tap('✓ 通过')
  await expect.element(page.getByText('该申请已被处理')).toBeVisible()
  await page.getByRole('dialog').getByRole('button').click()
  await expect.element(page.getByText('暂无待审核申请')).toBeVisible()
})

test('an invitation that was sent leaves the form free for the next person', async () => {
  const sent = answer({ ...nobody, 'POST /company/invite/direct': null })
  await show('vInvitePage')
  await page.getByLabelText('员工姓名').fill('钱进')
  await page.getByLabelText('手机号（对方登录用）').fill('13800000008')
  await tap('发送邀请')
  await expect.element(page.getByText('邀请已发送给 13800000008')).toBeVisible()
  await page.getByRole('dialog').getByRole('button').click()
  // The empty field shows that the form was reset, and the single recorded request that the reset
  // didn't send the invitation again.
  await expect.element(page.getByLabelText('员工姓名')).toHaveValue('')
  expect(sent.filter(([key]) => key === 'POST /company/invite/direct')).toHaveLength(1)
})
