/*
 * Checks nicknames, pictures, the company's record and the test message through the endpoints of
 * one shared app. Changes stay in its database from test to test: employee E050, saved in the
 * first, is looked up again in the second. Pictures go in as data URLs and come back as addresses,
 * which are then loaded to compare the bytes.
 */
import { expect, test } from 'vitest'
import { editOf } from '../../api/edits'
import { COMPANY, shareTestApp } from '../testing/app'

const app = await shareTestApp()
const { admin, manager, staff } = app

const picture = (bytes: string) => `data:image/png;base64,${Buffer.from(bytes).toString('base64')}`
/**
 * No avatar is sent, so a rename leaves the picture as it was.
 */
const rename = (name: string, token = staff) => app.call('POST /me/profile', { token, body: { name } })

test('nobody takes a name that could be read as a colleague’s', async () => {
  // This colleague is saved without a user id, so the name is found among the employee records,
  // which are searched along with the members.
  const employee = { no: 'E050', name: '赵永福', dept: '生产部', pos: '机长' }
  await app.call('POST /hr/emp/save', { token: admin, body: employee })
  // Each pair is the name tried and the colleague it resembles. The second loses its bracketed
  // title and its blank and becomes 陈国梁; 陈国 is refused as the beginning of that name.
  const refused = [
    ['陈国梁', '陈国梁'],
    ['陈 国梁（厂长）', '陈国梁'],
    ['陈国梁(厂长)', '陈国梁'],
    ['陈国', '陈国梁'],
    ['赵永福', '赵永福'],
  ]
  for (const [name, colleague] of refused) {
    const msg = `「${name}」容易与同事「${colleague}」混淆，请换一个昵称`
    expect(await rename(name!)).toMatchObject({ ok: false, msg })
  }
  // Nothing is left once the brackets go. This is checked before the comparison, because every
  // name starts with an empty string.
  expect(await rename('（厂长）')).toMatchObject({ ok: false, msg: '昵称不能为空' })
  expect(await rename('名'.repeat(21))).toMatchObject({ ok: false, msg: '昵称最多 20 个字' })
  expect(await rename('名'.repeat(20))).toMatchObject({ ok: true, data: { user: { name: '名'.repeat(20) } } })
  expect(await rename('李小满')).toMatchObject({ ok: true })
})

test('a new name and picture reach the person’s record and department, and nobody else’s', async () => {
  // The name is changed first, so the next request differs in its picture alone and takes only
  // that path.
  await rename('陈工', manager)
  const body = { name: '陈工', avatar: picture('face') }
  const { data } = await app.call('POST /me/profile', { token: manager, body })
  const avatar = data!.user.avatar
  expect((await app.fastify.inject(avatar)).body).toBe('face')

  const { data: people } = await app.call('GET /hr/emps', { token: admin })
  expect(people!.find(({ userId }) => userId === 2)).toMatchObject({ name: '陈工', avatar })
  expect(people!.find(({ no }) => no === 'E050')).toMatchObject({ name: '赵永福' })
  const { data: depts } = await app.call('GET /dept/list', { token: staff })
  expect(depts!.find(({ name }) => name === '生产部')!.heads).toEqual([{ id: 2, name: '陈工' }])

  // Saving the name alone keeps the picture; another picture takes the place of the first.
  expect((await rename('陈工', manager)).data!.user.avatar).toBe(avatar)
  // The earlier file is dropped before the new one is stored, so its address answers 404.
  await app.call('POST /me/profile', { token: manager, body: { name: '陈工', avatar: picture('new') } })
  expect((await app.fastify.inject(avatar)).statusCode).toBe(404)
  // Name and picture are kept for each membership, so the same account in company 9 shows neither
  // change.
  const { data: elsewhere } = await app.call('GET /me', { token: await app.signIn('manager', 9) })
  expect(elsewhere!.user).toMatchObject({ name: '陈国梁', avatar: '' })
})

test('administrators change what they send of the company’s record, and nothing else', async () => {
  const change = async (now: object, token = admin) => {
    const { data: was } = await app.call('GET /company/profile', { token })
    return app.call('POST /company/profile', { token, body: editOf(was as object, now) })
  }
  // Members may read the record, so the 403 comes from saving it.
  expect(await change({ name: '我的' }, manager)).toMatchObject({ status: 403 })
  expect(await change({ name: ' ' })).toMatchObject({ ok: false, msg: '企业名称不能为空' })
  // The platform column marks the operator's company; the update statement doesn't set it.
  await change({ platform: 1 })

  await change({ industry: '包装印刷', contact_phone: '0571-1', address: '杭州' })
  // Fields left out keep their value, while an empty one is stored: the industry stays and the
  // address is cleared.
  await change({ shortName: '新厂', address: '' })
  const { data } = await change({ logo: picture('logo') })
  expect(data!.company).toMatchObject({ id: COMPANY, shortName: '新厂', industry: 'print' })
  expect((await app.fastify.inject(data!.company.logo)).body).toBe('logo')
  expect((await app.call('GET /company/profile', { token: staff })).data).toMatchObject({
    name: '岚峪印刷演示工厂',
    industry: '包装印刷',
    contact_phone: '0571-1',
    address: '',
    logo: data!.company.logo,
  })

  // The limit of 800,000 covers the whole string, and the 22 characters before the data take this
  // one over it.
  const large = `data:image/png;base64,${'A'.repeat(800_000)}`
  expect(await change({ logo: large })).toMatchObject({ ok: false, msg: 'Logo 过大，请换小一点的图' })
  expect(await change({ logo: 'data:image/svg+xml;base64,AAAA' })).toMatchObject({ ok: false })
  // Both refusals come before the company's row is written, so the earlier logo address remains.
  expect((await app.call('GET /me', { token: staff })).data!.company.logo).toBe(data!.company.logo)
})

test('without a gateway, a test message is not said to be sent', async () => {
  const send = (phone: string) =>
    app.call('POST /sms/send', { token: staff, body: { phone, params: { code: '123456' } } })
  expect(await send('13800000001')).toMatchObject({ ok: false, msg: '未配置短信网关，短信没有发出' })
  // The phone is checked with the body, ahead of the gateway, so this message differs from the one
  // above.
  expect(await send('23800000001')).toMatchObject({ ok: false, msg: '手机号格式不正确' })
})
