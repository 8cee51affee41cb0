/*
 * Follows real-name and company verification through the endpoints, from handing in to the
 * operator's decision. The tests share one app and its database, so their order matters: the first
 * needs a platform without an operator and names one at its end, and the later ones build on that.
 * COMPANY's admin then decides on the claims of its own staff member and of the other company.
 */
import { expect, test } from 'vitest'
import { editOf } from '../../api/edits'
import { nameOperator } from '../commerce/operator'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../testing/app'

const app = await shareTestApp()
const other = await app.signIn('admin', OTHER_COMPANY)
/**
 * The weighted sum of the first 17 digits is 167, and 167 % 11 = 2 picks the X in `10X98765432`.
 */
const idno = '11010519491231002X'
const img = 'data:image/jpeg;base64,RkFDRQ=='

const claim = (idno: string) =>
  app.call('POST /me/realname', { token: app.staff, body: { name: '李小满', idno } })
const cases = async () => (await app.call('GET /operator/cases', { token: app.admin })).data!.cases
/**
 * Takes the first open case, always read as the operator's admin, and lays the verdict over it.
 * With another `token` it is therefore the decision that gets refused, not the lookup.
 */
const decide = async (verdict: object, token = app.admin) =>
  app.call('POST /operator/decide', { token, body: { ...(await cases())[0], ...verdict } })

test('without an operator nothing is taken in', async () => {
  expect((await claim(idno)).msg).toBe('平台未开通实名认证')
  expect((await app.call('POST /company/verify', { token: other, body: { bizLicenseImg: img } })).msg).toBe(
    '平台未开通企业认证',
  )
  await nameOperator(app.database, COMPANY)
})

// In turn: a wrong check digit, a birthday on 31 February, and 17 characters instead of 18.
test.each(['110105194912310021', '11010519490231002X', '11010519491231002'])(
  '%s is no identity number',
  async (bad) => {
    expect((await claim(bad)).msg).toContain('身份证号不正确')
  },
)

test('a real name holds once the operator has seen the card; number and face never leave the back end', async () => {
  const own = async () => (await app.call('GET /me/realname', { token: app.staff })).data
  const face = () => app.call('POST /me/face', { token: app.staff, body: { img } })
  await claim(idno)
  const waiting = async (token: string) =>
    (await app.call('GET /todo/board', { token })).data!.groups.filter(({ type }) => type === 'case')
  expect(await waiting(app.admin)).toMatchObject([
    { count: 1, items: [{ kind: '实名认证', name: '李小满' }] },
  ])
  expect(await waiting(other)).toEqual([])
  const notices = (await app.call('GET /notice/list', { token: app.admin })).data!.list
  expect(notices.map(({ kind }) => kind)).toContain('平台审核')
  await decide({ pass: false, remark: '姓名不符' })
  expect(await own()).toMatchObject({ status: 0, remark: '姓名不符' })

  // The refusal set the status back to 0, the only one from which a claim may be entered again.
  // The small x passes because the endpoint capitalises it.
  await claim(idno.toLowerCase())
  expect((await face()).msg).toBe('请先完成实名认证')
  // Looking for the birthday alone also catches a number that is masked only at its ends.
  expect(JSON.stringify([await cases(), await own()])).not.toContain('19491231')
  expect((await decide({ pass: true, idno }, other)).status).toBe(403)
  // A number that differs from the claimed one is refused and leaves the case open for the next
  // call.
  expect((await decide({ pass: true, idno: '110101199003070011' })).msg).toContain('不一致')
  await decide({ pass: true, idno })
  expect((await app.call('GET /me', { token: app.staff })).data!.user).toMatchObject({
    realname: 2,
    realnameName: '李小满',
  })
  expect((await app.call('GET /friend/qr', { token: app.staff })).data!.realname).toBe(true)
  expect((await claim(idno)).ok).toBe(false)

  await face()
  expect((await app.call('GET /me/face', { token: app.staff })).data).toEqual({ has: true })
  // Reads the stored row itself, where number and face may stand only enciphered.
  expect(JSON.stringify(await app.database.sql`select * from real_names`)).not.toMatch(/19491231|RkFDRQ/)
})

test('a company is verified by its licence, and anew after it changes its name or number', async () => {
  const profile = async () => (await app.call('GET /company/profile', { token: other })).data!
  const verify = (body = {}) => app.call('POST /company/verify', { token: other, body })
  const edit = async (now: object) =>
    app.call('POST /company/profile', { token: other, body: editOf((await profile()) as object, now) })
  expect((await verify()).msg).toBe('请上传营业执照')
  await verify({ bizLicenseImg: img })
  await decide({ pass: false, remark: '照片模糊' })
  expect(await profile()).toMatchObject({
    verifyStatus: 3,
    verify_remark: '照片模糊',
    has_license: true,
    has_letter: false,
  })
  for (const change of [{ name: '另一家公司' }, { license_no: '91500' }]) {
    // Without new papers the licence already on file is used again.
    await verify()
    await decide({ pass: true })
    // The name is sent unchanged here, so the verification must survive the edit.
    await edit({ address: '渝北区', name: (await profile()).name })
    expect(await profile()).toMatchObject({ verifyStatus: 2, verify_remark: '' })
    await edit(change)
    expect(await profile()).toMatchObject({ verifyStatus: 0, verify_at: '' })
  }
})
