/** Writing an announcement. */
import { ANNOUNCEMENT_SCOPES, ANNOUNCEMENT_TYPES, leftOpen } from '../../../api/messaging/announcement-rules'
import type { AnnouncementTemplate, NewAnnouncement } from '../../../api/messaging/announcements'
import { html, actionBar, button, card, panel, note } from '../../kit/page'
import { chips } from '../../kit/choices'
import { field, form, section } from '../../kit/form'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import { ChosenFiles, sizeText, withUploads } from '../postings'
import { ANNOUNCEMENT_TEMPLATES } from './templates'
import { timeShown, TO_LIST } from './words'

/**
 * The form, the template and the chosen files belong to this one visit. Opened without a template,
 * the page starts blank.
 */
export async function vAnnEdit(templateId?: number) {
  const [depts] = await ready([ANNOUNCEMENT_TEMPLATES], apiGet('/dept/list'))
  let template: AnnouncementTemplate | undefined
  // Replaced as a whole by apply, so other code must read the variable when it runs and not hold
  // on to an earlier object.
  let chosen = new ChosenFiles()
  // Department names follow the fixed scopes in one list, so the scope is posted as a plain name.
  const fields = form({
    title: field.text('公告标题', {
      required: '请填写公告标题',
      hint: '如 关于元旦放假安排的通知',
      max: 200,
      check: leftOpen,
    }),
    type: field.one('公告类型', ANNOUNCEMENT_TYPES, { required: true, value: '通知' }),
    scope: field.select<string>('通知范围', [...ANNOUNCEMENT_SCOPES, ...depts.map(({ name }) => name)], {
      required: true,
      value: '全员',
      note: '决定通知谁；公告发布后，全公司都能看到',
    }),
    body: field.text('正文内容', { required: '请填写正文内容', lines: 10, max: 20_000, check: leftOpen }),
    scheduled: field.toggle('⏰ 定时发布'),
    when: field.moment('发布时间', {
      // Asked later, when fields exists. The written return type is needed: without it the type of
      // fields would depend on itself and TypeScript would give up.
      when: (): boolean => fields.draft.scheduled,
      note: '到时间后自动发布并推送通知',
    }),
    top: field.toggle('📌 置顶', { when: () => may({ role: 'manager', module: 'notice', edit: true }) }),
    needRead: field.toggle('✅ 需确认已读', { value: true }),
  })

  // Starts over for a template. The reset comes first, so nothing typed under the previous one is
  // left in fields the template doesn't fill, and the chosen files go too. An id that matches
  // none, or no id, leaves the form blank.
  function apply(id?: number) {
    template = ANNOUNCEMENT_TEMPLATES.find((each) => each.id === id)
    chosen = new ChosenFiles()
    fields.reset()
    if (template) fields.set({ title: template.title, type: template.type, body: template.body })
  }

  // The toggle is taken out of the values and serves only to decide about the time. With it off, a
  // moment picked earlier is dropped and when is undefined, which publish takes as at once.
  const submit = () =>
    fields.submit(({ scheduled, when, ...values }) =>
      publish({ ...values, when: (scheduled && when) || undefined }, chosen),
    )

  // Must come before the page is drawn, so that the first drawing already shows the template's
  // title and text.
  apply(templateId)
  // Given as a function so that each redraw reads the present template and files.
  drawPage(() => {
    // Taken apart inside the function, since apply may have put another object in place by the
    // next redraw.
    const { media: picture, files } = chosen
    const sub = template ? `已套用模板：${template.name}` : '可直接填写，或从模板套用'
    const templates = ANNOUNCEMENT_TEMPLATES.map(({ id, name }) => [id, name] as const)
    return [
      { back: TO_LIST, title: '发布公告', sub },
      card('套用模板（自动填入标题与正文，可再修改）', chips(templates, template?.id, apply)),
      section('', fields.fields('title', 'type', 'scope', 'body')),
      panel([
        button('🖼 添加图片', () => chosen.pickMedia('image'), 'small'),
        note(picture ? `已选：${picture.file.name}` : '未添加'),
        picture && html`<img class="carried" src=${picture.address} alt="" />`,
      ]),
      card('📎 附件（制度文件、PDF、表格等）', [
        button('+ 选择文件', () => chosen.pickFiles(), 'small'),
        note(files.length ? `已选 ${files.length} 个文件` : '未添加'),
        files.map((file) => note(`📎 ${file.name} (${sizeText(file)})`)),
      ]),
      section('', fields.fields('scheduled', 'when', 'top', 'needRead')),
      actionBar(button('发布', submit, 'main')),
    ]
  })
}

/**
 * Resolves to whether the announcement was saved, which the form's submit gets back.
 */
function publish(values: NewAnnouncement, chosen: ChosenFiles): Promise<boolean> {
  const { title, scope, when, needRead } = values
  // Worded from the values sent, with only the number of people taken from the answer. A set time
  // decides between the two messages, and the reminder about reading appears only in the one for
  // immediate publication.
  const done = ({ told }: { told: number }) => {
    const range = `通知范围：${scope}（${told} 人）`
    return when
      ? `公告已设为定时发布\n${title}\n发布时间：${timeShown(when)}\n${range}\n\n到时间自动发布并推送通知`
      : `公告已发布\n${title}\n${range}${needRead ? '\n需确认已读，未读将每日提醒' : ''}`
  }
  // The announcement is posted from within withUploads because it needs the address of the
  // uploaded image and the uploaded files. Without an image, imgUrl is undefined.
  return saved(
    withUploads(chosen, (image, files) => apiPost('/ann/save', { ...values, imgUrl: image?.url, files })),
    { alert: true, done, next: () => show('vAnnList') },
  )
}
