import type { TemplateSettings } from '../../api/approval/forms/settings'

/** What the free designer sends of a template whose settings nobody has touched, but for these permissions. */
export function templateSettings(perm: Partial<TemplateSettings['perm']> = {}): TemplateSettings {
  return {
    perm: {
      visible: { type: 'all', list: [] },
      dataScope: { type: 'participants', users: [] },
      groups: [],
      outsider: 'none',
      ...perm,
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
}
