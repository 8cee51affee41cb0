/** What everyone may change about themselves: the picture and the name that colleagues see. */
import { html, button, panel, facts, toast } from '../../kit/page'
import { face } from '../../kit/face'
import { field, form, section } from '../../kit/form'
import { choosePicture } from '../../kit/pictures'
import { saved } from '../../shell/requests/service'
import { myUser, BRAND, state } from '../../shell/session/user'
import { device } from '../../shell/storage/device'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, here, show } from '../../shell/routing/routing'
import { takeProfile } from '../../shell/session/session'
import '../enterprise.css'

/**
 * The form and the chosen picture live in this call, outside the function given to drawPage.
 * Drawing again therefore keeps what was typed and picked, while opening the page anew starts from
 * the stored values.
 */
export function vEditProfile() {
  const { name: storedName, avatar: storedAvatar, phone, dept, pos } = myUser()
  /** Chosen here and not yet saved. */
  let chosen: string | undefined
  const name = storedName || state.user || BRAND
  const profile = form({
    name: field.text('昵称', {
      value: name,
      required: '昵称不能为空',
      max: 20,
      hint: '请输入昵称',
      note: '最多 20 个字，同事在通讯录看到的就是这个名字',
    }),
  })

  async function pickAvatar() {
    const picture = await here(choosePicture({ square: 200, quality: 0.82, megabytes: 10 }))
    // Choosing nothing leaves an earlier choice in place.
    if (!picture) return
    chosen = picture
    toast('头像已选择，点保存生效')
  }

  const save = () =>
    profile.submit(async ({ name }) => {
      // The picture is sent only when a new one was chosen, so saving a changed name does not
      // touch the stored picture.
      const sent = apiPost('/me/profile', chosen ? { name, avatar: chosen } : { name })
      // One request, used twice: saved deals with its outcome, while here(sent) decides about the
      // move to vMine. Storing the new profile below does not wait for that second promise.
      const stillHere = here(sent)
      await saved(sent, {
        done: '✅ 资料已保存',
        next(now) {
          // The stored user is replaced before vMine is shown, since that page draws its head from
          // it.
          device.write('ly_user', now.user)
          takeProfile(now)
          void stillHere.then(() => show('vMine'))
        },
      })
    })
  drawPage(() => [
    { back: ['我的', () => show('vMine')], title: '编辑资料', sub: '头像与昵称' },
    panel(
      html`<button class="lead face-button large" title="更换头像" @click=${pickAvatar}>
          ${face(chosen ?? storedAvatar, name)}<i>📷</i>
        </button>
        <p class="note">点击头像更换</p>`,
    ),
    section('', profile.fields()),
    panel([
      facts(['手机号', phone], ['部门', dept ?? ''], ['职位', pos ?? '']),
      html`<p class="note">手机号、部门、职位由管理员维护，如需修改请联系人事</p>`,
    ]),
    button('保存', save, 'main'),
  ])
}
