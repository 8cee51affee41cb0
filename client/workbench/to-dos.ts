/** What waits for the user. */
import { empty, card, page } from '../kit/page'
import { c } from '../shell/routing'
import { state } from '../shell/state'

/**
 * Draws a fixed card saying that nothing waits; it requests nothing and reads no list.
 */
export function vTodo() {
  state.v = 'todo'
  c(
    page(
      { title: '📋 待办中心' },
      card('', empty('暂无待办。审批、工单与质检开放后，需要你处理的事项会汇总到这里。', undefined, '✅')),
    ),
  )
}
