/** Shows a page of the back end over the application, which stays as it is underneath. */
import { layer } from '../../kit/dialogs'
import { html, link } from '../../kit/page'
import { safeUrl } from '../../kit/links'
import { backend } from '../../kit/backend'
import './page-viewer.css'

/** The operator's list of what waits for a decision. */
export const vPlatReview = () => vPlatWeb('/factory/local.html?fn=vDecisions&embed=1', '平台审核')

export function vPlatWeb(url: string, title: string) {
  const address = safeUrl(url.startsWith('/') ? backend(url) : url)
  layer(
    (viewer) =>
      html`<div class="web-page">
        <header class="sheet-head always-dark">
          <button class="icon" aria-label="返回" @click=${viewer.close}>‹</button>
          <h2>${title}</h2>
          ${link('新窗口 ↗', () => open(address, '_blank', 'noopener'))}
        </header>
        <iframe src=${address} title=${title}></iframe>
      </div>`,
    { id: 'platWeb', as: 'full' },
  )
}
