/** What has been said. It lasts as long as the page, which loads anew for another user or company. */
import { Timers } from '../../kit/timers'
import { toast } from '../../kit/page'
import { endings } from '../../shell/routing/endings'
import { type PlainScreen, show } from '../../shell/routing/routing'
import type { Opening } from './understanding/replies'

export interface Choice {
  label: string
  act: () => unknown
  main?: boolean
}

export interface Message {
  by: 'me' | 'ai'
  text: string
  choices?: Choice[]
  /** Its buttons have done their work, or a newer command has replaced theirs. */
  spent?: boolean
}

export const messages: Message[] = []

/** The panel sets these while it is open. */
export const panel: { redraw?(): void; close?(): void } = {}

export function enter(by: Message['by'], text: string, choices?: Choice[]) {
  const message: Message = { by, text, choices }
  messages.push(message)
  panel.redraw?.()
  return message
}

export const tell = (text: string, buttons?: Choice[]) => void enter('ai', text, buttons)

/** The question whose command waits. There is one at most. */
let pending: Message | undefined

/** Asks before something is filed or switched. The buttons act on this command alone, and once. */
export function confirmFirst(question: string, yes: string, carryOut: () => Promise<void>) {
  const decide = (act: () => unknown) => () => {
    if (asked.spent) return undefined
    asked.spent = true
    panel.redraw?.()
    return act()
  }
  if (pending) pending.spent = true
  const asked = enter('ai', question, [
    { label: yes, main: true, act: decide(carryOut) },
    { label: '取消', act: decide(() => tell('已取消')) },
  ])
  pending = asked
}

/** A button that leaves the conversation for a screen. */
export const wayTo = (label: string, screen: Opening, main = true): Choice => ({
  label,
  main,
  act: () => leaveFor(screen),
})

export const declining = (label: string): Choice => ({ label, act: () => tell('已取消') })

export function leaveFor(screen: Opening) {
  panel.close?.()
  const [name, ...values] = screen
  return show(name as PlainScreen, ...(values as []))
}

const timers = new Timers()
endings.add(() => timers.stop())

/** Acts when the user has had time to read the reply, unless the session ends first. */
export function afterReading(ms: number, act: () => unknown) {
  timers.after(ms, async () => {
    try {
      await act()
    } catch (error) {
      toast(`执行失败：${(error as Error).message}`, false)
    }
  })
}
