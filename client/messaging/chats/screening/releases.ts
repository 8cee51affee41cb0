/** Where administrators decide whether a message with listed words may go out. */
import type { Release } from '../../../../api/messaging/releases'
import { RELEASE_STATES } from '../../../../api/messaging/states'
import { button, decision, panel, empty, note, page, minuteOf } from '../../../kit/page'
import { tag, row, rows } from '../../../kit/records'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { decidesOn } from '../../../shell/session/user'
import { saved, service } from '../../../shell/requests/service'

/**
 * Lists the requests to let messages with listed words pass, and takes the decision on them.
 * `service` loads the list and hands it to `content`, which makes a row of each request or shows a
 * note when there are none. A row's buttons post the decision through `saved`.
 */
export function vReleases() {
  return service({
    frame: (content) => page({ title: '🛡 消息放行', sub: '含敏感词的消息，批准后自动发送' }, panel(content)),
    load: () => apiGet('/msg/force/list'),
    content: (requests) =>
      rows(
        requests,
        (each) => releaseRow(each),
        empty('暂无放行申请', note('同事的消息含敏感词时，可申请由你放行')),
      ),
  })
}

function releaseRow({ id, by, byId, to, content, hits, at, st, decidedBy }: Release) {
  async function decide(pass: boolean) {
    const done = pass ? '已放行并发送' : '已驳回'
    await saved(apiPost('/msg/force/decide', { id, pass }), { done })
  }
  // Buttons appear only while the state counts as waiting. Where `decidesOn` holds for the
  // requester's id, both rejecting and releasing are offered, otherwise rejecting alone. The tag
  // for the words is left out when `hits` is empty.
  return row({
    key: id,
    title: `${by} → ${to}`,
    mark: [tag(st, RELEASE_STATES[st].tone), hits.length > 0 && tag(`命中词：${hits.join('、')}`)],
    text: [content, `${minuteOf(at)} · 编号 ${id}${decidedBy && ` · ${decidedBy} 处理`}`],
    buttons:
      RELEASE_STATES[st].waiting &&
      (decidesOn(byId)
        ? decision(['驳回', () => decide(false)], ['放行', () => decide(true)], 'small')
        : button('驳回', () => decide(false), 'small danger')),
  })
}
