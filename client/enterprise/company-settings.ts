/** The company as its administrators keep it: its name and its logo. */
import { html } from 'lit-html'
import { link } from '../kit/buttons'
import { pictureUrl } from '../kit/links'
import { card, facts, locked, page } from '../kit/page'
import { choosePicture } from '../kit/pictures'
import { saved } from '../shell/saving'
import { myCompany } from '../shell/company'
import { apiPost } from '../shell/rest'
import { c, here, show } from '../shell/routing'
import { takeProfile } from '../shell/session'
import { state } from '../shell/state'
import './enterprise.css'

/**
 * Draws the company page for administrators, with the name, the id and a logo that can be
 * replaced; other roles get a locked notice. The page makes no request of its own but reads the
 * company already held by the session. A new logo is therefore posted first, then taken into the
 * session, and only then is the page drawn again.
 */
export function vCompanySet() {
  state.v = 'companyset'
  const head = { back: ['返回', () => show('vMine')], title: '🏢 企业设置' } as const
  if (state.role !== 'admin') return c(page(head, locked('企业设置仅管理员可用')))
  const { name, id, logo } = myCompany()
  c(
    page(
      head,
      card('企业信息', facts(['企业名称', name || '未登录云端企业'], ['企业ID', id ?? '-'])),
      card(
        '企业 Logo',
        html`<div class="logo-choice">
          <button id="coLogoBox" aria-label="更换企业 Logo" @click=${coPickLogo}>
            ${logo ? html`<img src=${pictureUrl(logo)} alt="" />` : '🏢'}
          </button>
          ${link('点击更换企业 Logo', coPickLogo)}
          <p class="note">建议正方形图片，自动压缩为 256×256</p>
        </div>`,
      ),
    ),
  )
}

async function coPickLogo() {
  const logo = await here(choosePicture({ square: 256, type: 'image/png', megabytes: 8 }))
  // Without a picture nothing is posted, and the present logo stays.
  if (!logo) return
  await saved(apiPost('/company/profile', { logo }), {
    done: '企业 Logo 已更新',
    failed: '保存失败',
    next(now) {
      takeProfile(now)
      // Drawing the page also makes it the current view, so without this test a late answer would
      // pull the user back from wherever they had gone.
      if (state.v === 'companyset') vCompanySet()
    },
  })
}
