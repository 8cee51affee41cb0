/** The company's basic information. Credit code, legal representative, e-mail and this logo stay on the device. */
import { RUNS_COMPANY } from '../../../api/rights'
import type { CompanyFields, CompanyProfile } from '../../../api/enterprise/profiles'
import { html, actionBar, button, buttons, locked, page, type View, toast } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { Editor } from '../../kit/edits'
import { chooseFiles, dataAddress } from '../../kit/files'
import { field, form, section } from '../../kit/form'
import { safeUrl } from '../../kit/links'
import { myIndustry, may } from '../../shell/session/user'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { formSaved } from '../../shell/routing/giving-way'
import { drawScreen, screenNow, show } from '../../shell/routing/routing'
import { service } from '../../shell/requests/service'
import { takeProfile } from '../../shell/session/session'
import { companyKey, device } from '../../shell/storage/device'

/**
 * Edits the company's basic information, which is split between the back end and this device. The
 * loaded profile and the values on the device are merged into one form. Saving writes the whole
 * form to the device first and then posts the five fields that the back end takes. The page is
 * left only if both succeeded and the user is still on it.
 */
const INDUSTRIES: string[] = ['印刷包装', '机械制造', '电子信息', '商贸流通', '建筑工程', '食品加工', '其他']
/** What is suggested, by the industry that the company was registered for. */
const REGISTERED: Record<string, string> = {
  print: '印刷包装',
  metal: '机械制造',
  electron: '电子信息',
  shop: '商贸流通',
  food: '食品加工',
}

/** The back end takes the other fields; these stay with whoever enters them. */
const HERE = '仅保存在本机'

/**
 * This also names fields that the back end takes, because their copies on the device fill the form
 * when the profile has none.
 */
type Kept = Partial<Record<'short' | 'code' | 'legal' | 'phone' | 'mail' | 'addr' | 'logo', string>>

export function vEnterpriseSet() {
  const frame = (content: View) =>
    page(
      { back: ['返回', () => show('vMine')], title: '🏭 设置企业', sub: '企业基本信息 · 全局生效' },
      content,
    )
  // The right is checked before the service starts, so without it the profile isn't even
  // requested.
  if (!may(RUNS_COMPANY)) return drawScreen(frame(locked('企业设置仅管理员可用')))
  return service({ frame, load: () => apiGet('/company/profile'), content: editor })
}

function editor(profile: CompanyProfile) {
  const key = companyKey('ly_ent_v1')
  const onDevice = device.read<Kept>(key, {})
  // For the short name, phone and address the profile comes before the device; for the credit code
  // the device comes first. The industry falls back from the profile to the one registered and
  // then to "其他": a company registered as "metal" without an industry in its profile gets "机械制造".
  const entries = form({
    name: field.text('企业名称', {
      value: profile.name,
      required: '请填写企业名称',
      hint: '如 青禾包装有限公司',
    }),
    short: field.text('企业简称', {
      value: profile.shortName || onDevice.short,
      hint: '如 青禾包装',
      max: 50,
    }),
    code: field.text('统一社会信用代码', {
      value: onDevice.code || profile.license_no,
      hint: '18 位代码',
      note: HERE,
    }),
    legal: field.text('法定代表人', { value: onDevice.legal, hint: '姓名', note: HERE }),
    industry: field.select('所属行业', INDUSTRIES, {
      value: profile.industry || REGISTERED[myIndustry()] || '其他',
      required: true,
    }),
    phone: field.text('联系电话', {
      value: profile.contact_phone || onDevice.phone,
      as: 'tel',
      hint: '如 023-60000000',
    }),
    mail: field.text('企业邮箱', {
      value: onDevice.mail,
      as: 'email',
      hint: '如 info@example.com',
      note: HERE,
    }),
    addr: field.text('企业地址', {
      value: profile.address || onDevice.addr,
      lines: 2,
      hint: '省 / 市 / 区 / 街道门牌',
      max: 200,
    }),
    logo: field.custom('Logo', onDevice.logo ?? '', logoChoice, { note: `建议正方形，小于 500KB；${HERE}` }),
  })

  const edits = new Editor()
  const save = () =>
    entries.submit(async (values) => {
      // Taken before the request, so that a late answer doesn't move a user who has already left
      // this page.
      const stillShown = screenNow()
      // The device is written before the request, so the fields that exist only here are kept even
      // if the back end fails. The outcome is remembered and told later, once the back end has
      // accepted the rest.
      const isKept = device.write(key, { ...values, upd: Date.now() }) === 'kept'
      // Some fields are renamed to what the back end calls them. Credit code, legal
      // representative, e-mail and logo are left out of the edit.
      const { name, short: shortName, industry, phone: contact_phone, addr: address } = values
      // A value that the form has suggested isn't stored yet, so it counts as a change.
      const edit = edits.edit<Partial<CompanyFields>>(profile, {
        name,
        shortName,
        industry,
        contact_phone,
        address,
      })
      const reply = await settled(apiPost('/company/profile', edit))
      if (!reply.ok) return toast(`⚠️ 云端保存失败：${reply.msg || '请检查网络'}`)
      takeProfile(reply.data)
      // The back end has its part by now, but the user stays on the form, where the entries that
      // the device couldn't keep are still to be seen.
      if (!isKept) return toast('本机存储已满，信用代码、法定代表人、邮箱和 Logo 没有保存', false)
      toast('✅ 企业信息已保存')
      if (!stillShown()) return undefined
      formSaved()
      return show('vMine')
    })

  return [
    section('基本信息', entries.fields('name', 'short', 'code', 'legal', 'industry')),
    section('联系方式', entries.fields('phone', 'mail', 'addr')),
    section('企业标识', entries.fields('logo')),
    actionBar(
      button('取消', () => show('vMine')),
      button('保存企业信息', save, 'main'),
    ),
  ]
}

/**
 * The picture is held as text in the form's value, and change replaces it. It is stored only when
 * the whole form is saved.
 */
function logoChoice(logo: string, change: (logo: string) => void) {
  async function pickLogo() {
    const [file] = await chooseFiles({ accept: 'image/*' })
    if (!file) return
    // The limit is 512,000 bytes, and a file of exactly that size passes. If the file yields no
    // data address, the earlier logo is put back.
    if (file.size > 500 * 1024) await say('图片请小于 500KB')
    else change((await dataAddress(file)) ?? logo)
  }
  return buttons(
    html`<span class="lead">${logo ? html`<img src=${safeUrl(logo)} alt="" />` : '🏭'}</span>`,
    button('上传 Logo', pickLogo, 'small'),
  )
}
