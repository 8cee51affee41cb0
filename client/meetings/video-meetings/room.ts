/** A meeting while it runs. In a real company the user is alone in it; the demonstration acts the members out. */
import { toast } from '../../kit/page'
import { show } from '../../shell/routing/routing'
import { showsDemo } from '../../shell/storage/lists'
import { SimulatedCall } from '../chat-calls/call'
import { logCall } from '../history/logs'
import { clockText } from '../../../api/times'
import { Captions } from './captions'
import type { Meeting } from './meetings'
import type { Said } from './minutes'
import { summarise } from './summary'

export class RunningMeeting extends SimulatedCall {
  readonly chatId: string
  readonly name: string
  readonly chat: Said[] = []
  /** Only a mark: simulated members make no sound. */
  readonly mutedMembers = new Set<string>()
  readonly captions = new Captions(this)

  constructor(readonly meeting: Meeting) {
    super(meeting.mode)
    this.chatId = `meet_${meeting.code}`
    this.name = meeting.title
  }

  get group() {
    return this.meeting.members.length > 1
  }

  others() {
    return showsDemo() ? this.meeting.members : []
  }

  /** Who speaks a simulated line: the members in turn. */
  speaker(turn: number) {
    const { members } = this.meeting
    return members[turn % members.length] ?? '陈国梁'
  }

  enter() {
    void this.begin()
    const entering = (this.status = `${this.present()} · 正在进入…`)
    this.timers.after(1200, () => {
      if (this.status === entering) this.tell(this.mode === 'video' ? '视频会议中' : '语音会议中')
      this.startClock()
    })
  }

  /** Shows what goes on in the line under the subject, or else who is there. */
  tell(what = this.present()) {
    this.setStatus(`${this.name} · ${what}`)
  }

  private present() {
    return showsDemo() ? `${this.meeting.members.length} 人参会` : '仅本机'
  }

  say(line: Said) {
    this.chat.push(line)
    this.draw()
  }

  hangup() {
    // The microphone doesn't wait for the next screen.
    this.leave()
    return show('vMeeting')
  }

  /** The minutes are made however the room is left. */
  leave() {
    if (!this.stop()) return
    this.captions.stop()
    logCall(this)
    const files = this.share?.files.map(({ name }) => name) ?? []
    summarise(this.meeting, this.dur, files, this.chat)
    toast(`会议已结束 · 时长 ${clockText(this.dur)}`)
  }
}
