/*
 * Checks which stored files a user sees, how new ones are kept, and which chats `myChatIds` gives
 * by department and role. The file tests store through `storeFiles`, draw with `vMyFiles`, and
 * then read both the page and the raw records. Shared objects such as `SECURITY`, `state`, `CHATS`
 * and `EMPLOYEES` are changed in place, so the setup before each test resets the file store, the
 * user and the encryption setting.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { CHATS } from '../../messaging/chats/chats'
import { indexedStore } from '../../shell/storage/indexed-store'
import { SECURITY } from '../../shell/session/security'
import { state } from '../../shell/session/user'
import { openPage } from '../../testing/page'
import { myChatIds } from './chat-records'
import { DEPTS } from '../departments/departments'
import { EMPLOYEES } from '../people/employees'
import { storeFiles, vMyFiles } from './my-files'

/**
 * The names must match those in my-files, so that the tests read the very records it writes.
 */
const STORE = indexedStore<{ name: string; owner: string; blob?: Blob; ct?: Blob }>('ly_file_v1', 'files')

beforeEach(async () => {
  openPage()
  await STORE.remove(...(await STORE.all()).keys())
  Object.assign(state, { user: '李小满', role: 'staff', auth: { u: '13800000003', r: 'staff' } })
  SECURITY.fileEnc = false
})

/**
 * Runs of white space become one space, so that line breaks in the templates don't matter to the
 * patterns.
 */
const shown = () =>
  [...document.querySelectorAll('.row .main')].map((row) => row.textContent!.replace(/\s+/g, ' '))

test('shows the user’s own files, and encrypts new ones when the settings say so', async () => {
  await STORE.put(['F1', { name: '别人的.pdf', owner: 'other' }])
  await storeFiles([new File(['plain'], '甲 <b>.txt')])
  SECURITY.fileEnc = true
  await storeFiles([new File(['secret'], '乙.txt')])
  await vMyFiles()
  // The foreign file is missing and the newer one comes first. Finding `<b>` in the text shows
  // that a name isn't read as markup.
  expect(shown()).toEqual([expect.stringMatching(/乙\.txt.*🔒已加密/), expect.stringContaining('甲 <b>.txt')])
  const kept = [...(await STORE.all()).values()].find(({ name }) => name === '乙.txt')!
  expect([kept.blob, await kept.ct!.text()]).toEqual([undefined, expect.not.stringContaining('secret')])
})

test('a new phone number takes nobody’s files away', async () => {
  localStorage.setItem('ly_user', '{"id":3}')
  await storeFiles([new File(['plain'], '甲.txt')])
  state.auth = { u: '13900000009', r: 'staff' }
  await vMyFiles()
  // The owner's number no longer matches, but the stored id 3 still does; with id 4 neither does
  // and the list is empty.
  expect(shown()).toHaveLength(1)
  localStorage.setItem('ly_user', '{"id":4}')
  await vMyFiles()
  expect(shown()).toHaveLength(0)
})

test('a file that can’t be encrypted isn’t stored in the clear, and the user hears which', async () => {
  SECURITY.fileEnc = true
  vi.spyOn(crypto.subtle, 'encrypt').mockRejectedValueOnce(new Error())
  // Not awaited, because `storeFiles` waits for its dialog, which nobody closes here.
  void storeFiles([new File(['secret'], '丙.txt')])
  await expect.poll(() => document.querySelector('dialog')?.textContent).toContain('丙.txt')
  expect((await STORE.all()).size).toBe(0)
})

test('people see the chats of their department, with its people and heads, and the company’s', () => {
  const chat = (id: string, type: string, name: string) => ({ id, type, name }) as (typeof CHATS)[number]
  CHATS.splice(
    0,
    Infinity,
    chat('all', '部门', '全员'),
    chat('own', '部门', '后道车间群'),
    chat('other', '部门', '财务部群'),
    chat('mate', '单聊', '王后道'),
    chat('head', '单聊', '陈国梁'),
    chat('far', '单聊', '郑文静'),
    chat('odd', '临时', '后道车间'),
  )
  const people = [
    ['李小满', '后道车间'],
    ['王后道', '后道车间'],
    ['陈国梁', '生产部'],
    ['郑文静', '财务部'],
  ] as const
  EMPLOYEES.splice(0, Infinity, ...people.map(([name, dept], i) => ({ no: `E${i}`, name, dept, pos: '' })))
  // The head belongs to another department, so only being head can bring that chat into the list.
  DEPTS.splice(0, Infinity, { n: '后道车间', p: [], head: ['陈国梁'] })
  expect(myChatIds()).toEqual(['all', 'own', 'mate', 'head'])
  state.user = '新来的'
  // A name without an employee record has no department, which leaves the chat for everyone.
  expect(myChatIds()).toEqual(['all'])
  state.role = 'admin'
  expect(myChatIds()).toHaveLength(7)
})
