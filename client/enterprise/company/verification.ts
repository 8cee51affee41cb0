/** A company completes its details and hands in its licence for the operator's review. */
import { RUNS_COMPANY } from '../../../api/rights'
import type { CompanyProfile } from '../../../api/enterprise/profiles'
import { html, actionBar, button, callout, locked, note } from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { say } from '../../kit/dialogs'
import { tag } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { inTrade } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { redraw, show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { takeProfile } from '../../shell/session/session'
import { paperField } from '../paper-field'

/**
 * The position is the verifyStatus itself, 0 to 3, so the order must not change. The number 1 is
 * also tested by itself in standing and editor for a company whose papers are under review.
 */
const BADGES: [text: string, colour: Colour][] = [
  ['未认证', 'gray'],
  ['⏳ 审核中', 'amber'],
  ['✓ 已认证', 'green'],
  ['✕ 认证驳回', 'red'],
]

/**
 * One loaded profile feeds the whole page. The badge and the reason for a rejection are shown to
 * everyone, but only those who run the company get the form.
 */
export function vCompanyVerify() {
  return service({
    head: { back: ['返回', () => show('vMine')], title: '企业认证' },
    load: () => apiGet('/company/profile'),
    content: (profile) => [
      standing(profile),
      profile.verify_remark && callout(`驳回原因：${profile.verify_remark}`, 'red'),
      may(RUNS_COMPANY) ? editor(profile) : locked('企业资料和认证由管理员提交'),
    ],
  })
}

function standing({ name, verifyStatus, verify_at, verifyEnabled }: CompanyProfile) {
  // A status outside the list counts as not verified: 7 finds no badge, so the grey first one is
  // used.
  const [text, colour] = BADGES[verifyStatus] ?? BADGES[0]!
  // This text is the second choice of three. A verify_at date wins and is cut to its first ten
  // characters, the day; this one follows while verification is enabled; otherwise the page says
  // that the platform has none.
  const waiting = verifyStatus === 1 ? '提交后由厂家审核，一般 1-2 个工作日' : '资料越完整审核越快'
  return html`<section class="card empty">
    <b>${name}</b>
    <p>${tag(text, colour)}</p>
    <p>
      ${verify_at ? `认证时间 ${verify_at.slice(0, 10)}` : verifyEnabled ? waiting : '平台未开通企业认证，企业资料仍可保存'}
    </p>
  </section>`
}

/**
 * The form holds both paper fields in any case, but they are laid out only when verifyEnabled is
 * set. Both ways out share the one submit function.
 */
function editor(profile: CompanyProfile) {
  const { has_license, has_letter, verifyEnabled } = profile
  // Shared by both papers, so that licence and letter are scaled alike.
  const scaling = { within: 1400, quality: 0.82 }
  const entries = form({
    name: field.text('企业名称', { value: profile.name, required: '企业名称不能为空', max: 100 }),
    license_no: field.text('统一社会信用代码', { value: profile.license_no, hint: '如 91500000MA00000000' }),
    industry: field.text('所属行业', {
      value: profile.industry,
      hint: inTrade('如 包装印刷', '如 机械制造'),
    }),
    scale: field.text('企业规模', { value: profile.scale, hint: '如 50-100人' }),
    contact_name: field.text('联系人', { value: profile.contact_name }),
    contact_phone: field.text('联系电话', { value: profile.contact_phone, as: 'tel' }),
    address: field.text('企业地址', { value: profile.address, max: 200 }),
    license: paperField('营业执照 *', '📷 上传营业执照', {
      scaling,
      none: has_license ? callout('✓ 营业执照已上传（重新上传可覆盖）', 'green') : callout('未上传', 'gray'),
    }),
    letter: paperField('授权书（选填）', '📄 上传授权书', {
      scaling,
      none: has_letter ? callout('✓ 授权书已上传', 'green') : callout('未上传（选填）', 'gray'),
    }),
  })

  // The steps run in a fixed order: check the licence, save the details, then hand in the papers.
  // If the last request fails, the details have already been saved.
  const submit = () =>
    entries.submit(async ({ license, letter }) => {
      // Picks out the seven text fields. The two pictures stay out because they go to the
      // verification request, not to the profile.
      const details = entries.edit(
        ({ name, license_no, industry, scale, contact_name, contact_phone, address }) => ({
          name,
          license_no,
          industry,
          scale,
          contact_name,
          contact_phone,
          address,
        }),
      )
      // A licence handed in earlier is enough, so a company can submit again without a new
      // picture. With neither, the submission stops before any request, and the details aren't
      // saved either.
      if (verifyEnabled && !license && !has_license) return say('请上传营业执照')
      const saving = { alert: true, next: takeProfile }
      // Verification must not go ahead on details that weren't saved, so a failure ends the
      // submission here.
      if (!(await saved(apiPost('/company/profile', details), saving))) return undefined
      // With verification switched off, saving the details is the whole job, and the page is
      // redrawn once the message is done.
      if (!verifyEnabled) return say('企业资料已保存').then(redraw)
      // A paper that wasn't chosen this time is passed as undefined, not as an empty picture.
      const papers = { bizLicenseImg: license || undefined, authLetterImg: letter || undefined }
      const done = '已提交认证，请等待厂家审核'
      return saved(apiPost('/company/verify', papers), { alert: true, done })
    })

  const details = entries.fields(
    'name',
    'license_no',
    'industry',
    'scale',
    'contact_name',
    'contact_phone',
    'address',
  )
  const detailsCard = section('企业资料（可自行完善）', details)
  // Without verification the papers have no place on the page, and the button promises only to
  // save.
  if (!verifyEnabled) return [detailsCard, actionBar(button('保存资料', submit, 'main'))]
  // Status 1 changes just the wording of the button; a repeated submission takes the same path as
  // the first.
  return [
    detailsCard,
    section('资质证照', entries.fields('license', 'letter')),
    actionBar(button(profile.verifyStatus === 1 ? '重新提交认证' : '保存资料并提交认证', submit, 'main')),
    note('认证信息由厂家审核，通过后显示「✓ 已认证」标识。企业资料由本企业自行维护，厂家可协助完善。'),
  ]
}
