import { FIRST_SETTINGS } from '../../api/approval/forms/first-settings'
import type { TemplateSettings } from '../../api/approval/forms/settings'

/** What the free designer sends of a template whose settings nobody has touched, but for these permissions. */
export const templateSettings = (perm: Partial<TemplateSettings['perm']> = {}): TemplateSettings => ({
  ...FIRST_SETTINGS,
  perm: { ...FIRST_SETTINGS.perm, groups: [], ...perm },
})
