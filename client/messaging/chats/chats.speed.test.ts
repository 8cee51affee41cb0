/*
 * Fills the device with 40 chats and 20,000 messages, then times three things in a laid-out page:
 * opening the tab, opening a chat and sending. Each is judged by its quickest run. The network
 * fails throughout, so the times are those of storage and drawing alone.
 */
import { expect, test, vi } from 'vitest'
import { device } from '../../shell/storage/device'
import { reloadLists } from '../../shell/storage/lists'
import { useScreens } from '../../shell/routing/routing'
import { CHATS, directChat, openChat, saveChats } from './chats'
import { saveMessages, type Message, openMessages } from './messages'
import { screens } from '../screens'
import '../../kit/look.css'
import '../../kit/kit.css'
import '../../shell/frame/frame.css'
import { layOut } from '../../testing/page'

/** Begins as the page does for somebody who has signed in. */
function enter() {
  device.write('ly_user', { id: 1 })
  device.write('ly_company', { id: 9, name: '青禾包装' })
  device.set('ly_token', 't')
  reloadLists()
}

test('with 20,000 messages the tab opens within 200 ms, a chat within 100 ms, and sending costs nothing', async () => {
  layOut('<div id="content"></div><div id="bottom"></div><div id="side"></div><i id="msgdot"></i>')
  useScreens({ screens: async () => screens, afterDraw() {}, buildBars() {} })
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('no network'))
  enter()
  // About five and a half hours ago: the longest chat spans 10,250 seconds, so no message lies in
  // the future.
  const day = Date.now() - 20_000_000
  for (let chat = 0; chat < 40; chat++) {
    const { id } = directChat(`同事${chat}`)
    // One chat of 10,250 and 39 of 250 make 20,000.
    const count = chat ? 250 : 10_250
    const messages = Array.from({ length: count }, (_, at): Message => {
      return { n: '王敏', t: `第 ${at} 条`, time: '08:00', ts: day + at * 1000, id: at + 1 }
    })
    ;(await openMessages(id)).push(...messages)
    await saveMessages(id, ...messages)
  }
  await saveChats()
  // Fetches the code of both screens beforehand, so that loading it isn't part of the first
  // measurement.
  await Promise.all([screens.vChatList(), screens.renderChat()])

  /** Until the browser has laid it out. */
  const time = async (work: () => unknown, shown: string) => {
    const start = performance.now()
    void work()
    // Reading `offsetHeight` makes the browser lay out the page, and a height above zero means
    // that the element is really shown.
    while (!document.querySelector<HTMLElement>(shown)?.offsetHeight)
      await new Promise((go) => setTimeout(go))
    return performance.now() - start
  }
  // The quickest of ten, each from storage: what else the machine does isn't measured.
  const tabs: number[] = []
  const openings: number[] = []
  // Counts down so that the longest chat, 同事0, is opened last and is still on the screen for the
  // sendings.
  for (let at = 9; at >= 0; at--) {
    // Empties the lists in memory, so that this round has to read from storage.
    enter()
    tabs.push(await time(async () => (await screens.vChatList()).vChatList(), '.chat-row'))
    openings.push(await time(() => openChat(`dm_同事${at}`), '.bubble'))
  }
  // Kept from before the sendings: at the end it must still be in the page, which shows that
  // sending didn't replace the field.
  const field = document.querySelector<HTMLTextAreaElement>('.chat textarea')!
  const { send } = await import('./delivery')
  const sendings: number[] = []
  for (const t of ['出发了', '快到了', '到了']) {
    const start = performance.now()
    send(
      CHATS.find(({ id }) => id === 'dm_同事0')!,
      { t },
    )
    while ([...document.querySelectorAll('.own .bubble')].at(-1)?.textContent !== t)
      await new Promise((go) => setTimeout(go))
    sendings.push(performance.now() - start)
  }
  expect(Math.min(...tabs)).toBeLessThan(200)
  expect(Math.min(...openings)).toBeLessThan(100)
  expect(Math.min(...sendings)).toBeLessThan(50)
  expect(field.isConnected).toBe(true)
})
