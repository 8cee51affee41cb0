/** The fields that the application asks for and the profile keeps up to date. */
import { inTrade } from '../../shell/words/industry-words'
import { SCALES } from '../../../api/enterprise/provider-rules'
import type { ProviderDetails } from '../../../api/enterprise/providers'
import { field } from '../../kit/form'

/**
 * Handed to the licence photo's field as its `scaling` option. It stands beside the fields so that
 * forms built from them can pass the same values.
 */
export const LICENSE_SCALING = { width: 1100, quality: 0.72 }

/**
 * Makes new fields at each call, to be spread into a larger form. Without a profile each value is
 * undefined and the form starts blank. The keys matter beyond this function: the profile page
 * lists them by name in its sections, and `asTexts` picks three of them out.
 */
export function sizeFields(profile: Partial<ProviderDetails> = {}) {
  // `Number('')` is 0, so an empty text must become undefined, or a blank count would turn up as
  // 0. The text '0' isn't empty and does give 0.
  const figure = (text?: string) => (text ? Number(text) : undefined)
  return {
    owner_phone: field.text('负责人手机号', { value: profile.owner_phone, as: 'tel' }),
    addr: field.text('公司详细地址', { value: profile.addr, max: 200 }),
    scale: field.select('公司规模', SCALES, {
      value: profile.scale || undefined,
      none: '公司规模（请选择）',
    }),
    emp_count: field.number('员工人数（人）', {
      value: figure(profile.emp_count),
      min: 0,
      max: 1e6,
      whole: true,
    }),
    biz_years: field.number('从业年限（年）', { value: figure(profile.biz_years), min: 0, max: 200 }),
    experience: field.text('从业经历', {
      value: profile.experience,
      lines: 3,
      max: 1000,
      hint: inTrade('如：从事印刷包装行业10年，服务过XX家企业…', '如：从事制造行业10年，服务过XX家企业…'),
    }),
    website: field.text('网站 / 店铺链接（选填）', { value: profile.website, max: 200 }),
  }
}

interface Sizes {
  scale?: ProviderDetails['scale']
  emp_count?: number
  biz_years?: number
}

/** The back end keeps the sizes as texts, which are empty where nothing was entered. */
export function asTexts<Entered extends Sizes>({ scale = '', emp_count, biz_years, ...rest }: Entered) {
  // `??` keeps a 0 that was entered: 0 becomes '0', and only a missing number becomes ''. The
  // three sizes are in the result even where the input lacks them; other fields pass through
  // unchanged.
  return { ...rest, scale, emp_count: String(emp_count ?? ''), biz_years: String(biz_years ?? '') }
}
