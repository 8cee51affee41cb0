/*
 * Takes documents through approval in real browser pages, one for each person, against a running
 * house. Most steps are clicks, while `request` and `colleague` use the API directly to prepare
 * what isn't under test. The five pages stay signed in for both tests, so the second starts with
 * whatever the first has left. Document numbers are read from the messages on screen and lead each
 * person to their turn.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { send } from '../back-ends'
import { openHouse, openTab, PASSWORD, PHONES, press, signIn } from '../browser'

const house = await openHouse()
/**
 * `send` gets only the origin, while pages are opened below the full address.
 */
const backEnd = { address: new URL(house.address).origin }
const PHOTO = {
  name: '照片.png',
  mimeType: 'image/png',
  buffer: readFileSync('client/public/icons/icon-192.png'),
}

const open = (page: Page, screen: string) => page.goto(`${house.address}local.html?fn=${screen}`)

async function device(role: keyof typeof PHONES, size?: 'desktop') {
  const page = await house.open({ size })
  await signIn(page, role)
  return page
}

async function request(page: Page, key: string, body: object) {
  // Uses the token of whoever is signed in on the page, so the request counts as theirs.
  const token = await page.evaluate(() => localStorage.getItem('ly_token'))
  const reply = await send(backEnd, key, token!, body)
  expect(reply).toMatchObject({ ok: true })
  return reply.data
}

/** A colleague who gets an account from the administrator, on a phone of their own. */
async function colleague(admin: Page, name: string, phone: string) {
  const first = 'first-pass-1'
  await request(admin, 'POST /account/save', {
    u: phone,
    n: name,
    r: '员工',
    st: '启用',
    ph: phone,
    dept: '财务部',
    password: first,
  })
  const login = {
    loginType: 'password',
    account: phone,
    password: first,
    device_type: 'pc',
    device_id: phone,
    device_name: '',
  }
  // The first password serves only to get a token and to change it. The page then signs in with
  // `PASSWORD`, so the change has to be finished before it opens.
  const { token } = (await send(backEnd, 'POST /auth/login', '', login)).data
  await send(backEnd, 'POST /auth/change-pwd', token, { oldPwd: first, newPwd: PASSWORD })
  const page = await house.open()
  await page.fill('#u', phone)
  await page.fill('#p', PASSWORD)
  await page.click('#loginBtn')
  await page.waitForSelector('.tiles')
  return page
}

/** The text of the message that is shown next, which is then closed. */
async function readMessage(page: Page) {
  // Finds the dialog by its button. The text must be read before the click, since closing takes it
  // away.
  const box = page.locator('dialog .box-body:has(button:text-is("知道了"))')
  const text = await box.innerText()
  await box.getByRole('button').click()
  return text
}

async function addPhoto(page: Page, opener: string) {
  // The wait for the file chooser has to start before the click, or the event could pass
  // unnoticed.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.click(opener)])
  await chooser.setFiles(PHOTO)
}

async function openTurn(page: Page, no: string) {
  await open(page, 'vApprovalCenter')
  await page.click(`.row:has-text("${no}") .opens`)
  await page.waitForSelector('text=审批操作')
}

async function decide(page: Page, verdict: '✅ 通过' | '✖ 驳回', opinion = '') {
  // Fills the field even with an empty opinion, which clears whatever an earlier attempt has left
  // there.
  await page.getByLabel('审批意见').fill(opinion)
  await press(page, verdict)
  return readMessage(page)
}

/**
 * Signed in one after the other. The administrator's page must come before the two colleagues,
 * whose accounts it creates.
 */
const [boss, supervisor, director] = [
  await device('admin', 'desktop'),
  await device('manager'),
  await device('staff'),
]
const accountant = await colleague(boss, '郑文静', '13900000011')
const filer = await colleague(boss, '周建军', '13900000012')

test('a claim of 12,000 passes four people, with a rejection and an added signer, and its certificate tells so', async () => {
  await open(filer, 'vNewDoc')
  await filer.click('.tile:has-text("费用报销")')
  await filer.getByLabel('第 1 行费用项目').fill('机票')
  await filer.getByLabel('第 1 行金额').fill('12000')
  await filer.getByLabel('费用科目').selectOption('差旅招待')
  // Two separate uploads: a file as attachment, then a photo, after which the invoice is
  // recognised and can be verified.
  await addPhoto(filer, 'text=📎 选择文件')
  await addPhoto(filer, '.photo.add')
  await filer.waitForSelector('text=已自动识别发票信息')
  await press(filer, '发票验真')
  await filer.waitForSelector('.callout:has-text("验真通过")')
  await filer.click('.bar-below .main')
  // The number is known only from the message after sending.
  const first = /C-\d+/.exec(await readMessage(filer))![0]

  await openTurn(supervisor, first)
  // Without an opinion the rejection is refused and the turn stays open, so the second attempt
  // works on the same screen.
  expect(await decide(supervisor, '✖ 驳回')).toContain('驳回必须填写审批意见')
  expect(await decide(supervisor, '✖ 驳回', '请注明行程')).toContain('已自动通知提交人：周建军')

  await open(filer, 'vChatList')
  await filer.waitForSelector('.chat-row:has-text("【审批驳回】")')
  await filer.click('.row:has-text("审批通知") .opens')
  await filer.click(`.row:has-text("我提交的"):has-text("${first}") .opens`)
  await press(filer, '修改并重新提交')
  await press(filer, '确定')
  // Sending again makes a new document with a new number. From here on `no` is the one in
  // progress, and `first` matters only for the certificate.
  const no = /新单号：(C-\d+)/.exec(await readMessage(filer))![1]!

  await openTurn(supervisor, no)
  // The opinion and the signature come before the added signer on purpose: both must outlast that
  // dialog and appear on the certificate.
  await supervisor.getByLabel('审批意见').fill('行程已核实')
  await supervisor.getByLabel('手写签名').click()
  await press(supervisor, '加签')
  await supervisor.fill('dialog input', '郑文静')
  await press(supervisor, '确定')
  await readMessage(supervisor)
  await press(supervisor, '✅ 通过')
  expect(await readMessage(supervisor)).toContain('流转至：加签·郑文静（审批 · 郑文静）')

  // The accountant comes twice, first as the added signer and then for the accounting step. Each
  // of the four must pass it on, so the wrong order would fail at `openTurn`.
  for (const page of [accountant, director, accountant, boss]) {
    await openTurn(page, no)
    expect(await decide(page, '✅ 通过')).toContain('已通过，流转至')
  }
  await openTurn(accountant, no)
  await press(accountant, '✅ 通过')
  // Payment needs a proof. The first try without one is refused, and the dialog stays open for the
  // photo.
  await press(accountant, '确认打款')
  expect(await readMessage(accountant)).toContain('请上传打款凭证截图')
  await addPhoto(accountant, 'dialog .photo.add')
  await accountant.waitForSelector('dialog .photo img')
  // A zero too few: 1,200 paid of 12,000 leaves 10,800, the sum on the button further down.
  await accountant.getByLabel('实付金额').fill('1200')
  await press(accountant, '确认打款')
  await press(accountant, '确定')
  // The `s` flag lets the dots run across line breaks, as the message has several lines.
  expect(await readMessage(accountant)).toMatch(/单据已通过.*已传阅：岚峪.*已抄送：郑文静/s)

  // Whoever has mistyped the sum finds the rest where the paid claim opens.
  await open(accountant, 'vApprovalCenter')
  await accountant.click('.appr-scopes :text("已处理")')
  await accountant.click(`.row:has-text("${no}") .opens`)
  await press(accountant, '补付余款 ¥10,800')
  await addPhoto(accountant, 'dialog .photo.add')
  await accountant.waitForSelector('dialog .photo img')
  await press(accountant, '确认打款')
  await accountant.waitForSelector('text=已补付 ¥10,800')

  // The claim was also circulated to the administrator, who has to confirm reading it. By then
  // both payments add up to 12,000.
  await openTab(boss, '消息')
  await boss.click('summary:has-text("张待我确认")')
  await boss.click(`.row:has-text("${no}"):has-text("待我确认阅读") .opens`)
  await boss.waitForSelector('text=✓ 已打款 ¥12,000')
  await press(boss, '确认已阅')
  await readMessage(boss)
  await boss.waitForSelector('text=传阅确认（1/1 已阅）')

  await open(filer, 'vMytask')
  await filer.click('.tile:has-text("我的申请")')
  await filer.click(`.row:has-text("${no}") .opens`)
  // Replaces printing with nothing, as the browser's print dialog can't be operated from here.
  await filer.evaluate(() => void (window.print = () => {}))
  await press(filer, '导出 PDF')
  // Without any white space, the text of neighbouring cells runs together, which is why the
  // patterns below have no gaps.
  const certificate = (await filer.textContent('.certificate'))!.replace(/\s+/g, '')
  expect(certificate).toMatch(new RegExp(`驳回原单${first}：请注明行程陈国梁.*重新提交周建军`))
  // Checks the order of the steps too, from the added signer to the payment, along with the
  // opinion and the one signature.
  expect(certificate).toMatch(
    /郑文静加签陈国梁加签郑文静.*主管审核陈国梁通过行程已核实.*加签·郑文静郑文静通过.*厂长审核李小满通过.*会计审核郑文静通过.*总经理审批岚峪通过.*财务打款郑文静通过.*手写签名（1个）/,
  )
})

test('a batch takes only what is shown, and a stale or offline device is told and loses nothing', async () => {
  const file = async (page: Page, date = '2026-01-05') => {
    const vals = { 加班日期: date, 加班时长: '2', 加班事由: '赶工' }
    return (await request(page, 'POST /approval/docs', { template: 'overtime', vals })).no as string
  }
  // One by the filer and two by the director, whose two differ in date. Searching for the
  // director's name must therefore show exactly two.
  const [own, other] = [await file(filer), await file(director), await file(director, '2026-01-06')]

  await open(supervisor, 'vApprovalCenter')
  // Everything is ticked first, all 6 waiting documents, and only then does the search narrow the
  // list. The button must drop to 2, so that nothing hidden is approved along with the rest.
  await supervisor.getByLabel('全选（已选 0 / 6）').check()
  await supervisor.getByLabel('搜索单号').fill('李小满')
  await press(supervisor, '批量通过（2）')
  await press(supervisor, '确定')
  expect(await readMessage(supervisor)).toContain('已批量通过 2 张')
  await press(supervisor, '已处理')
  await supervisor.waitForSelector(`.row:has-text("${other}"):has-text("已通过")`)

  // Still open, since the search had hidden it from the batch.
  await openTurn(supervisor, own)
  // The network goes only after the document is open, so the decision is made on a screen that can
  // no longer be refreshed. The opinion must stay in its field.
  await supervisor.context().setOffline(true)
  expect(await decide(supervisor, '✅ 通过', '同意加班')).toContain('网络错误')
  expect(await supervisor.getByLabel('审批意见').inputValue()).toBe('同意加班')

  await open(filer, 'vMytask')
  await filer.click('.tile:has-text("我的申请")')
  // Withdrawn while the supervisor is offline, which makes the decision waiting on that device
  // stale.
  await press(filer, '撤回申请')
  await press(filer, '确定')
  await filer.waitForSelector('text=↻ 重新提交')
  // What was decided without a network goes out by itself, and comes too late.
  await supervisor.context().setOffline(false)
  expect(await readMessage(supervisor)).toContain('该单据已撤回')
  // The screen moves on to the result, so the supervisor isn't left with buttons for a turn that
  // is gone.
  await supervisor.waitForSelector('text=审批结果')
})
