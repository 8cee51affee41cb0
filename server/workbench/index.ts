/*
 * Builds the subsystem that shows what the others contribute. It flattens their optional lists
 * once, when it is called, and passes them on: the to-do kinds go to both the home page and the
 * board, while reminders and figures go to the home page alone.
 */
import { joined } from '../../api/joined'
import type { WorkbenchApi } from '../../api/workbench'
import type { Subsystem } from '../base/subsystem'
import { answers } from './assistant/answers'
import { assistantTables, learning, pruneAssistantLog } from './assistant/learning'
import { cockpit } from './cockpit/cockpit'
import { reports } from './reports/reports'
import { todos } from './todos'
import { home, workbenchTables } from './workbench'

/** The workbench and the to-do board show what the other subsystems have to tell. */
export function workbenchOver(others: readonly Subsystem[]): Subsystem<WorkbenchApi> {
  // A subsystem that leaves a list out adds nothing to it.
  const waiting = others.flatMap((each) => each.waiting ?? [])
  const reminders = others.flatMap((each) => each.reminders ?? [])
  const figures = others.flatMap((each) => each.figures ?? [])
  return {
    endpoints: joined(home(waiting, reminders, figures), todos(waiting), cockpit, reports, learning, answers),
    tables: { workbench: workbenchTables, assistant: assistantTables },
    jobs: { pruneAssistantLog },
  }
}
