/*
 * Opens the export page with prepared answers from the back end and looks at what it offers. A
 * refusal for want of a right must leave the export available, while a server error in one of the
 * modules must put the failure in its place.
 */
import { beforeEach, expect, test } from 'vitest'
import { answer, enter, openPage, refusal } from '../../testing/page'
import { vBackup } from './data-export'

const BROKEN = refusal('服务器出错，请稍后重试')
const BARRED = refusal('没有权限，请联系管理员')

beforeEach(() => {
  openPage()
  enter()
})

test.each([
  ['a missing right leaves its module out', { 'GET /wms/docs': BARRED }, true],
  ['failed stock documents stop the export', { 'GET /wms/docs': BROKEN }, false],
  ['failed employees stop the export', { 'GET /wms/docs': BARRED, 'GET /hr/emps': BROKEN }, false],
])('%s', async (_, answers, isOffered) => {
  // A case's own answers come last and so replace the defaults for the same request.
  answer({ 'GET /lists': {}, 'GET /hr/emps': [], 'GET /company/employees': [], ...answers })
  await vBackup()
  const says = (text: string) => document.querySelector('#content')!.textContent.includes(text)
  // Both texts are checked together, so a page still loading, which has neither, does not pass.
  await expect.poll(() => [says('导出全部数据'), says('服务器出错')]).toEqual([isOffered, !isOffered])
})
