/**
 * The replies and the check-in in a meeting's sheet. Each block loads by itself and answers the function that draws
 * it. A load that fails leaves the block as it was.
 */
import type { Checkins, Door, Replies } from '../../../api/meetings/attendance'
import type { Session } from '../../../api/meetings/sessions'
import { backend } from '../../kit/backend'
import {
  html,
  actionBar,
  actions,
  button,
  decision,
  note,
  dotted,
  toast,
  spread,
  buttons,
} from '../../kit/page'
import { askText, layer, sheet } from '../../kit/dialogs'
import { tag, tinted } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { qrCanvas } from '../../kit/qr'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'
import { ticks } from './meeting-sheets'
import { roleName } from '../../shell/session/user'

/** `reopen` shows the meeting anew, after an invitation has changed its attendees. */
export function replyBlock(session: Session, me: number, reopen: () => unknown) {
  // Undefined until the first load succeeds; until then the block draws nothing.
  let replies: Replies | undefined
  // Runs at the start and again after the user's own answer, so the block shows what the back end
  // holds and not what was clicked.
  const load = async () => {
    const reply = await here(apiGet(`/meet/session/replies?session_id=${session.id}`))
    if (reply.ok) replies = reply.data
    else toast(reply.msg || '回执加载失败', false)
  }
  void load()
  // The host's view comes first, even for a host who also takes part. Somebody who is neither host
  // nor participant gets a false value, which draws nothing.
  return () => {
    if (replies?.is_host) return hostsView(replies, reopen)
    return replies?.me_in && ownReply(session, me, replies, load)
  }
}

function hostsView({ stats, list, invites }: Replies, reopen: () => unknown) {
  // Whatever is neither `ok` nor `delegate` is shown as still to be answered.
  const chip = ({ name, status, delegate_name }: Replies['list'][number]) => {
    if (status === 'ok') return tag(`${name} · 已确认`, 'green')
    return status === 'delegate' ? tag(`${name} · 代会·${delegate_name}`, 'amber') : tag(`${name} · 待回复`)
  }
  // Both decisions go on to `reopen`, so a refused invitation is fetched anew as well and not
  // struck from the list by hand.
  const decide = (id: number, action: 'ok' | 'no', done: string) =>
    saved(apiPost('/meet/session/invite/handle', { id, action }), { done, next: reopen })
  const invitation = ({ id, from_name, to_name }: Replies['invites'][number]) =>
    spread(
      `${from_name} 邀请 ${to_name}`,
      html`<span class="buttons">
        ${decision(['拒绝', () => decide(id, 'no', '已拒绝')], ['通过', () => decide(id, 'ok', '已通过')], 'small')}
      </span>`,
    )
  // The counts are taken from `stats` and not worked out from `list`.
  return section(`参会回执（已确认 ${stats.ok} · 代会 ${stats.delegate} · 待回复 ${stats.none}）`, [
    html`<div class="buttons">${list.map(chip)}</div>`,
    invites.length > 0 && [
      note(tinted(`🙋 待我确认的邀请（${invites.length}）`, 'amber')),
      invites.map(invitation),
    ],
  ])
}

/**
 * The buttons stay after an answer, so it can be changed; the current one stands out as `main`.
 */
function ownReply(session: Session, me: number, { my_status, my_delegate }: Replies, reload: () => unknown) {
  // Confirming sends an empty delegate name along with the status.
  const answer = (status: 'ok' | 'delegate', delegate_name = '') =>
    saved(apiPost('/meet/session/reply', { session_id: session.id, status, delegate_name }), {
      done: status === 'ok' ? '已确认参会' : '已提交代会信息',
      next: reload,
    })
  // A cancelled question and a name of blanks both end here without a request: "   " is trimmed to
  // an empty string.
  const sendDelegate = async () => {
    const name = (await askText('请输入代会人姓名'))?.trim()
    if (name) await answer('delegate', name)
  }
  return section('我的回执', [
    my_status === 'ok' && note(tinted('✅ 已确认参会', 'green')),
    my_status === 'delegate' && note(tinted(`🔄 已安排 ${my_delegate} 代会`, 'amber')),
    buttons(
      button('✓ 确认参会', () => answer('ok'), my_status === 'ok' ? 'small main' : 'small'),
      button('🔄 找人代会', sendDelegate, my_status === 'delegate' ? 'small main' : 'small'),
      button('＋ 邀请他人', () => inviteOthers(session, me, reload), 'small'),
    ),
  ])
}

async function inviteOthers(
  { id: session_id, host_id, attendees }: Session,
  me: number,
  sent: () => unknown,
) {
  const data = await loaded(apiGet('/meet/users'))
  // Without the list there is nobody to offer, so the sheet isn't opened.
  if (!data) return
  // The user and the host are added by hand, as the attendees need not contain them; doubles do no
  // harm in a lookup. With user 5, host 2 and attendees 2 and 8, a list of 2, 5, 8 and 9 offers
  // only 9.
  const participants = [me, host_id, ...attendees.map(({ id }) => id)]
  const offered = data.users.filter(({ id }) => !participants.includes(id))
  const chosen = new Set<number>()
  const send = () => {
    if (!chosen.size) return toast('请选择要邀请的人', false)
    // Spread into an array, because a Set turns into `{}` in JSON. The sheet is closed in `next`,
    // so a failed request leaves it open with its ticks.
    return saved(apiPost('/meet/session/invite', { session_id, user_ids: [...chosen] }), {
      done: '已发送邀请，等待发起人确认',
      failed: '邀请失败',
      next: () => (box.close(), sent()),
    })
  }
  const box = sheet(
    '邀请他人参会',
    () => [
      note('邀请需发起人确认，通过后对方才会加入会议'),
      ticks(offered, chosen, ({ pos, role }) => pos || roleName(role), note('没有可邀请的人')),
      actionBar(button('发送邀请', send, 'main')),
    ],
    { id: 'meetInvite' },
  )
}

export function checkinBlock(session_id: number) {
  let checkins: Checkins | undefined
  let doors: Door[] = []

  // A function, so that the doors appear once they have loaded. 0 stands for no door and is there
  // from the start.
  const choices = () => [
    [0, '不关联（仅扫码）'] as const,
    ...doors.map(({ id, name, location }) => [id, dotted(name, location)] as const),
  ]
  // Only a door other than the one last loaded is sent: with door 3 linked, choosing 3 again does
  // nothing, while 0 is sent to undo the link.
  const linked = form(
    {
      door_id: field.select('人脸签到（关联门禁，刷卡/刷脸自动签到）', choices, { required: true, value: 0 }),
    },
    ({ door_id = 0 }) => door_id !== checkins?.door_id && linkDoor(door_id),
  )

  async function load() {
    // Both requests run side by side and are settled one by one, so a failure of the doors doesn't
    // cost the check-in list, or the other way round.
    const [checkinsReply, doorsReply] = await here(
      Promise.all([
        settled(apiGet(`/meet/session/checkins?session_id=${session_id}`)),
        settled(apiGet('/meet/doors')),
      ]),
    )
    // Both variables are assigned before the form is set, since its choices read `doors` and its
    // handler compares with `checkins`.
    checkins = checkinsReply.data ?? checkins
    doors = doorsReply.data?.list ?? doors
    if (checkins) linked.set({ door_id: checkins.door_id })
  }

  /** The list is loaded again after a refusal too, so that it shows the door that is really linked. */
  function linkDoor(door_id: number) {
    const request = apiPost('/meet/session/door', { session_id, door_id })
    return saved(request, { done: '已保存', next: load, refused: load })
  }

  // Loads again afterwards, because the code's path and the list come with the reply to that
  // request.
  const openCheckin = (on: 0 | 1) =>
    saved(apiPost('/meet/session/checkin/open', { session_id, on }), {
      done: on ? '已开启签到' : '已关闭签到',
      next: load,
    })

  // The code can be shown only while check-in by scanning is open; a door can be linked either
  // way.
  const hostsControls = ({ checkin_on, url, door_name }: Checkins) => [
    checkin_on
      ? actions(
          button('关闭扫码签到', () => openCheckin(0), 'danger'),
          button('显示签到二维码', () => showCode(url)),
        )
      : button('开启扫码签到', () => openCheckin(1), 'main'),
    linked.fields(),
    door_name && note(tinted(`✓ 已关联「${door_name}」，参会人刷门禁通过时自动签到`, 'green')),
  ]

  void load()
  return () => {
    // The host sees the block at any time, others only while check-in is open. Before the first
    // load both tests fail, so nothing is drawn.
    if (!checkins?.is_host && !checkins?.checkin_on) return false
    const { is_host, stats, list } = checkins
    return section(`签到（实到 ${stats.done} / ${stats.total}）`, [
      is_host && hostsControls(checkins),
      list.map(({ name, done, at, way }) =>
        spread(
          name,
          done ? note(tinted(`✓ ${at} ${way === 'face' ? '门禁' : '扫码'}`, 'green')) : note('未签到'),
        ),
      ),
    ])
  }
}

function showCode(path: string) {
  if (!path) return toast('请先开启扫码签到', false)
  // The phone that scans the code knows nothing of this page, so a relative path has to become a
  // full address first.
  const address = new URL(backend(path), location.href).href
  layer(
    (box) =>
      html`<div class="box-body">
        <h2>会议签到</h2>
        ${note('参会人用手机扫一扫，点自己名字签到')} ${qrOf(address)} ${note(address)}
        ${actions(button('关闭', box.close))}
      </div>`,
    { id: 'meetQr', as: 'box' },
  )
}

/**
 * When the code can't be drawn, a message takes its place, and the box still opens with the
 * address in writing.
 */
function qrOf(address: string) {
  try {
    return qrCanvas(address, 220)
  } catch {
    return note(tinted('二维码生成失败，请复制上方链接', 'amber'))
  }
}
