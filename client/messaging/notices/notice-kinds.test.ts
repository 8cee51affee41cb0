import { expect, test } from 'vitest'
import { NOTICE_KINDS } from '../../../api/messaging/notice-kinds'
import { state } from '../../shell/session/user'
import { screens } from '../../subsystems'
import { openPage, standIns } from '../../testing/page'
import { subjectOf } from './notice-kinds'

/**
 * Undefined as long as no screen has been drawn, which is how a notice that is only text is
 * recognised.
 */
const shown = () => document.querySelector<HTMLElement>('#content')!.dataset.screen

test('each kind of notice opens a screen, with and without a record, whatever the reader’s role', async () => {
  const priced = ['采购', '采购单', '报价']
  const forLeaders = ['放行', '企业认证', '平台审核', '预算', '工资表']
  // Kinds that must open nothing, by role. Even with every permission, staff are refused what
  // needs a leader or the right to see prices.
  const onlyText = { admin: ['info'], staff: ['info', ...forLeaders, ...priced] }
  for (const role of ['admin', 'staff'] as const) {
    Object.assign(state, { role, perms: ['*'] })
    for (const kind of NOTICE_KINDS) {
      for (const record of ['7', null]) {
        // A fresh page for each case, or the screen of the case before would still be there.
        openPage(standIns(Object.fromEntries(Object.keys(screens).map((name) => [name, name]))))
        await subjectOf(kind, record)?.()
        const name = `${kind} ${record} ${role}`
        if (onlyText[role].includes(kind)) expect(shown(), name).toBeUndefined()
        else expect(Object.keys(screens), name).toContain(shown())
      }
    }
  }
})

test('a notice opens nothing that its reader may not see, nor one of a kind that is gone', async () => {
  Object.assign(state, { role: 'staff', perms: ['mes.view'] })
  // 生产 asks for no right, while 盘点 and 门禁 need rights that this reader lacks. 系统 is no known kind,
  // and toString would be found on any object if inherited names counted.
  const opens = ['生产', '盘点', '门禁', '系统', 'toString'].map((kind) => subjectOf(kind, '7') !== undefined)
  expect(opens).toEqual([true, false, false, false, false])
})

test('who may not see the work order reports on the operation that was given to them', async () => {
  Object.assign(state, { role: 'staff', perms: ['wms.edit'] })
  openPage(standIns({ vReport: '报工', vWoOps: '工序' }))
  await subjectOf('生产', 'WO-7')?.()
  expect(shown()).toBe('vReport')
})
