/** The banner that announces a message. */
import { html } from '../../kit/page'
import { render } from 'lit-html'
import { avatar } from '../avatar'
import { openChat } from './chats'
import './new-message.css'

/** Slides in from above and goes after a while; a tap opens the chat. */
export function announceMessage(name: string, text: string, chat: string) {
  const banner = document.createElement('button')
  banner.className = 'new-message'
  render(html`${avatar({ name })} <span class="one-line"><b>${name}</b>${text}</span>`, banner)
  banner.addEventListener('click', () => {
    banner.remove()
    void openChat(chat)
  })
  document.body.append(banner)
  setTimeout(() => banner.classList.add('in'), 20)
  setTimeout(() => banner.classList.remove('in'), 4500)
  setTimeout(() => banner.remove(), 4850)
}
