/** What production has given to the user: operations of work orders, and step dispatches. */
import type { Task } from '../../api/production/floor/step-dispatches'
import { button, card, type View } from '../kit/page'
import { fmt, tag, row, rows } from '../kit/records'
import { worded } from '../shell/words/industry-words'
import { may } from '../shell/session/user'
import { apiGet, settled } from '../shell/requests/rest'
import { show } from '../shell/routing/routing'
import { onReload } from '../shell/storage/lists'

/** Nothing for somebody who has no part in production. */
let tasks: Task[] | undefined
onReload(() => (tasks = undefined))

/** Without an answer, what was known stays. */
export async function loadTasks() {
  if (!may({ module: 'mes' })) return void (tasks = undefined)
  const reply = await settled(apiGet('/floor/tasks'))
  if (reply.ok || !reply.offline) tasks = reply.data
}

export function toReport(): View {
  if (!tasks) return false
  const count = tasks.filter(({ code }) => !code).length
  return card(
    '我的待办',
    rows([
      row({
        icon: '✍️',
        title: '今日待报工',
        mark: !!count && tag(`${count} 个`, 'amber'),
        text: count
          ? '请及时提交，以免影响工时统计'
          : tasks.length
            ? '派给你的工序在下方「生产任务列表」'
            : '今天没有分配给你的工序',
        open: () => report(count ? undefined : tasks?.[0]),
      }),
    ]),
  )
}

export function taskList(title: string): View {
  return !!tasks?.length && card(title, rows(tasks, taskRow))
}

function taskRow({ no, prod, step, machine, qty, done, unit, code, isStarted }: Task) {
  return row({
    title: no,
    mark: isStarted ? tag('进行中', 'green') : tag('待开工', 'amber'),
    text: [
      `${prod} · ${step}`,
      `${worded('机台')}：${machine || '—'} ｜ 计划 ${fmt(qty)} ${unit} ｜ 已完成 ${fmt(done)} ${unit}`,
    ],
    buttons: button('去报工', () => report({ code }), 'small main'),
  })
}

/** A dispatched step has a page of its own. */
const report = (task?: Pick<Task, 'code'>) => (task?.code ? show('vStepScan', task.code) : show('vReport'))
