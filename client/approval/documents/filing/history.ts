/** "历史记录" beside the new-document form: the documents that the user has filed. */
import type { ApprovalItem, ItemPage } from '../../../../api/approval/documents/overviews'
import type { Status } from '../../../../api/approval/documents/record'
import { shortDay } from '../../../../api/times'
import { html, button, empty, page, dotted } from '../../../kit/page'
import { chips, search } from '../../../kit/choices'
import type { Colour } from '../../../kit/colours'
import { face } from '../../../kit/face'
import { tag, row, rows } from '../../../kit/records'
import { show, redraw } from '../../../shell/routing/routing'
import { service } from '../../../shell/requests/service'
import { loadItems } from '../centre/items'
import { formOrHistory, headTools } from './head'
import { reachHere } from '../../../shell/requests/reach'

/**
 * Each pair is the status sent with the request and the word on its chip; the empty status asks
 * for all. Withdrawn documents have no chip of their own.
 */
const FILTERS = [
  ['', '全部'],
  ['已通过', '已通过'],
  ['待审批', '审批中'],
  ['已驳回', '已驳回'],
] as const

/**
 * The search and the chosen status live outside the view, so they are still set when the user
 * comes back to it.
 */
let searched = ''
let shownStatus: (typeof FILTERS)[number][0] = ''

/** `template` is the one whose form the way back leads to. */
export function vApprHistory(template?: string): Promise<void> {
  const shown = reachHere(50)
  // Filled by `content` after a load and read by the frame for the count and the copied text.
  // Until then there is no count, and the copy is empty.
  let found: ItemPage | undefined
  const asText = () => found?.list.map(({ no, type, st }) => `${no} ${type} ${st}`).join('\n') ?? ''
  return service({
    frame: (content) =>
      page(
        {
          back: ['返回', () => show('vNewDocForm', template)],
          title: '我提交的审批',
          sub: found && `共 ${found.count} 条记录`,
          tools: headTools(asText),
        },
        formOrHistory('history', template),
        search(searched, '搜索标题、编号、正文内容', (text) => ((searched = text), redraw())),
        chips(FILTERS, shownStatus, (status) => ((shownStatus = status), redraw())),
        content,
      ),
    // Status and search text are read at the time of the call, so a later load takes the latest
    // choice.
    load: () => loadItems({ scope: 'submit', st: shownStatus, text: searched }, shown),
    content(loaded) {
      found = loaded
      const file = button('发起提交', () => show('vNewDocForm', template), 'small main')
      return [rows(loaded.list, cardOf, empty('暂无提交记录', file)), shown.more('加载更多', loaded.more)]
    },
  })
}

/**
 * The type demands an entry for every status, so a new one fails to compile until it has a word
 * and a colour.
 */
const WORDS: Record<Status, [word: string, colour: Colour]> = {
  待审批: ['审批中', 'amber'],
  已通过: ['审批通过', 'green'],
  已驳回: ['已驳回', 'red'],
  已撤回: ['已撤回', 'gray'],
}

/**
 * Only the first three filled-in values fit on a card, each as "name:value", followed by the filer
 * and the status tag.
 */
function cardOf({ no, by, type, about, noInv, at, vals, st }: ApprovalItem) {
  const values = Object.entries(vals).slice(0, 3)
  return row({
    icon: face(undefined, by || '?'),
    title: dotted(`${by}提交的${type}`, about),
    mark: noInv && tag('无票待特批', 'amber'),
    text: [...values.map((pair) => pair.join(':')), html`由 ${by} 提交 ${tag(...WORDS[st])}`],
    end: shortDay(at),
    // The document's number is what the trace view is opened with.
    open: () => show('vDocTrace', no),
  })
}
