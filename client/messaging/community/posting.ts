/** Writing a post. */
import type { Employee } from '../../../api/org/people'
import { html, actionBar, actions, button, card } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { field, form, section } from '../../kit/form'
import { loadEmployees } from '../../org/people/choices'
import { workingEmployees } from '../../org/people/employees'
import { myName, myUser } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import { ChosenFiles, withUploads } from '../postings'
import { SECTIONS } from './sections'

/**
 * Composes a post and sends it. Text and section live in the form, pictures, videos and files in a
 * ChosenFiles object, and tapped colleagues in a map; submit brings the three together. The
 * request is made inside withUploads, because it needs the names and addresses of the stored
 * files. Afterwards the user is taken back to the feed.
 */
const toFeed = (): Promise<void> => show('vCommunity')

export async function vCommPost() {
  // Both must be loaded before the form is built: the first section is its default value, and the
  // list of colleagues is worked out once, not at each drawing.
  await ready([SECTIONS], loadEmployees())
  const sections = SECTIONS.filter(({ on }) => on).map(({ icon, name }) => [name, `${icon} ${name}`] as const)
  // The user is left out of the list, as nobody needs to mention themselves.
  const colleagues = workingEmployees().filter(({ userId }) => userId !== myUser().id)
  const chosen = new ChosenFiles()
  const fields = form({
    sec: field.one('发布板块', sections, {
      required: true,
      value: sections[0]?.[0],
      // With no section switched on there is nothing to choose and no default value; submit then
      // sends an empty section.
      when: () => sections.length > 0,
    }),
    text: field.text('内容', { lines: 6, hint: '分享工作心得、现场照片、操作视频…', max: 5000 }),
  })

  // Keyed by user id, so tapping a colleague twice counts once and two colleagues with the same
  // name stay apart.
  const mentioned = new Map<number, string>()
  function mention({ name, userId }: Employee) {
    // A colleague without an account still gets the name put into the text, but has no id to send.
    if (userId) mentioned.set(userId, name)
    const area = $<HTMLTextAreaElement>('#content textarea')!
    // The name goes to the end of the text, wherever the cursor was, with a space after it so that
    // typing can go on.
    fields.set({ text: `${area.value}@${name} ` })
    area.focus()
  }

  const submit = () =>
    fields.submit(({ sec = '', text }) => {
      const type = chosen.media?.type
      // Text or a picture or video is needed; attached files alone are not enough.
      if (!text && !type) return say('请输入文字，或添加图片/视频')
      return saved(
        withUploads(chosen, (stored, attached) =>
          apiPost('/comm/post', {
            sec,
            text,
            media: stored && type && { type, name: stored.name, url: stored.url },
            files: attached,
            mentioned: [...mentioned].flatMap(([id, name]) => (text.includes(`@${name}`) ? id : [])),
          }),
        ),
        { alert: true, done: '动态已发布', next: toFeed },
      )
    })

  // Given as a function, so that each redraw reads chosen again and shows what has been picked
  // since. Colleagues who share a name get their department on the button to tell them apart.
  drawPage(() => [
    { back: ['返回社区', toFeed], title: '发布动态', sub: `${myName()} · 全员可见` },
    section(
      '',
      fields.fields(),
      actions(
        button('🖼 发图片', () => chosen.pickMedia('image')),
        button('🎬 发视频', () => chosen.pickMedia('video')),
        button('📎 发文件', () => chosen.pickFiles()),
      ),
      picked(chosen),
    ),
    card(
      '@ 提醒某人（点击插入）',
      html`<div class="buttons mentions">
        ${colleagues.map((each) => {
          const { name, dept } = each
          const hasNamesake = colleagues.some((other) => other !== each && other.name === name)
          const label = html`@${name}${hasNamesake && `（${dept}）`}`
          return button(label, () => mention(each), 'small')
        })}
      </div>`,
    ),
    actionBar(button('发布', submit, 'main')),
  ])
}

/**
 * Media and files are independent: a post can show one picture or video and a line of file names
 * together. The note about nothing being added appears when both are missing.
 */
function picked({ media, files }: ChosenFiles) {
  if (!media && !files.length) return html`<p class="note">未添加图片或视频</p>`
  const names = files.map(({ name }) => name).join('、')
  return [
    media?.type === 'image' &&
      html`<p class="note">🖼 图片：${media.file.name}</p>
        <img class="carried" src=${media.address} alt="" />`,
    media?.type === 'video' &&
      html`<p class="note">🎬 视频：${media.file.name}</p>
        <video class="carried" src=${media.address} controls playsinline></video>`,
    files.length > 0 && html`<p class="note">📎 ${files.length} 个文件：${names}</p>`,
  ]
}
