/** A provider's licence, person in charge and size. */
import { html, button, callout, card, facts, notes, dotted } from '../../kit/page'
import { tag } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { paperField } from '../paper-field'
import { asTexts, LICENSE_SCALING, sizeFields } from './details'
import { LEVELS } from './records'
import { sellerGet, sellerPost } from './session'

/**
 * One request serves two pages: `isBoss` in the reply decides between a form that can be saved and
 * a short card to read.
 */
export function agProfilePage() {
  return service({
    head: { back: ['返回', () => show('vAgent')], title: '我的档案' },
    load: () => sellerGet('/agent/profile'),
    content({ profile, isBoss }) {
      // Status 1 reads 正常 and any other value 停用. This card heads both pages, so it's built before
      // they part.
      const about = card(
        html`${profile.name} ${tag(LEVELS[profile.level], 'blue')}`,
        html`<p class="note">推荐码 ${profile.code} · 状态 ${profile.status === 1 ? '正常' : '停用'}</p>`,
      )
      // Staff leave here, before the form is made, so their page has neither fields nor a save
      // button.
      if (!isBoss)
        return [
          about,
          card(
            '所属服务商',
            facts(
              ['负责人', dotted(profile.owner_name, profile.owner_phone) || '—'],
              ['公司地址', profile.addr || '—'],
            ),
          ),
          notes('服务商的档案由服务商本人维护'),
        ]
      // `sizeFields` adds its own keys to these, and the sections below pick fields by key from
      // the whole form.
      const entries = form({
        license_no: field.text('统一社会信用代码', { value: profile.license_no }),
        license_img: paperField('营业执照照片', '📷 重新上传营业执照', {
          scaling: LICENSE_SCALING,
          value: profile.license_img,
          none: callout('未上传营业执照', 'gray'),
        }),
        owner_name: field.text('负责人姓名', { value: profile.owner_name }),
        ...sizeFields(profile),
      })
      const saying = { alert: true, done: '档案已保存' }
      // The fields are spread over several sections with one button beneath them, so the button
      // submits the form itself. `asTexts` turns the sizes into the texts that the back end keeps:
      // 30 employees are sent as '30', an empty count as ''.
      const save = () =>
        entries.submit(() => saved(sellerPost('/agent/profile/save', entries.edit(asTexts)), saying))
      // A field shows only where a section names it. One that is added to `sizeFields` must be
      // listed here too, or the form holds it without showing it.
      return [
        about,
        section('营业执照', entries.fields('license_no', 'license_img')),
        section('负责人信息', entries.fields('owner_name', 'owner_phone', 'addr')),
        section('规模与经历', entries.fields('scale', 'emp_count', 'biz_years', 'experience', 'website')),
        button('保存档案', save, 'main'),
      ]
    },
  })
}
