import { ALL_DESIGNERS } from '../templates'
import type { TemplateSettings } from './settings'

/** What a new form begins with. */
export const FIRST_SETTINGS: TemplateSettings = {
  perm: {
    visible: { type: 'all', list: [] },
    dataScope: { type: 'participants', users: [] },
    groups: [
      {
        name: '默认权限组',
        members: [{ id: 0, name: ALL_DESIGNERS }],
        scope: 'all',
        perms: ['view', 'export', 'del'],
      },
    ],
    outsider: 'none',
  },
  adv: {
    titleField: '',
    showDur: true,
    showDurCard: false,
    showDept: 'none',
    pdf: false,
    share: true,
    ccTodo: false,
    prioTodo: false,
    allowRevoke: true,
    revokeDays: 180,
    allowModify: false,
    modifyDays: 30,
    modifyTimes: 1,
    pickAfter: false,
    sendChat: true,
    forOthers: false,
    multiDept: 'manual',
    dedupSelf: false,
    dedupPrev: false,
    commentMode: 'optional',
  },
}
