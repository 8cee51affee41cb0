/** What the costing screens share. */
import './costing.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { live } from 'lit-html/directives/live.js'
import type { Option } from '../../../api/finance/costing/choices'
import type { TemplateStep } from '../../../api/finance/costing/templates'
import { tag } from '../../kit/records'
import { html, spread, type View } from '../../kit/page'
import { costsLocked } from '../../production/orders/fields-and-marks'

export const lock = () => costsLocked('材料、人工和制造费用属于敏感数据。')

export const line = (name: View, figure: View, look: '' | 'sum' = '') =>
  html`<div class="cost-line ${look}">${spread(name, figure)}</div>`

export const consumeOnlyTag = (shown: boolean) => shown && html` ${tag('纯消耗')}`
export const unpricedTag = (shown?: boolean) => shown && html` ${tag('无单价，未计入', 'amber')}`

/** `unit` is what the line's output is counted in. */
export const stepRating = ({ power_kw, speed, speed_unit, man_count }: TemplateStep, unit: string) =>
  `${power_kw}kW · ${speed}${speed_unit === 'm_min' ? 'm/min' : `${unit}/h`} · ${man_count}人`

/** One of several options, each with its description. `advised` marks the one that the industry is advised. */
export function choices<Key extends string>(
  label: string,
  options: readonly Option<Key>[],
  chosen: NoInfer<Key>,
  choose: (key: Key) => unknown,
  advised?: NoInfer<Key>,
) {
  // A radio button that still is checked when it joins another group unchecks that group's own choice.
  return keyed(
    label,
    html`<div class="rows" role="radiogroup" aria-label=${label}>
      ${options.map(
        ({ k, n, d }) =>
          html`<label class="row taps ${k === chosen ? 'on' : ''}">
            <input type="radio" name=${label} .checked=${live(k === chosen)} @click=${() => choose(k)} />
            <span class="main">
              <b>${n}${k === advised && tag('行业推荐', 'green')}</b>
              ${d && html`<p>${d}</p>`}
            </span>
          </label>`,
      )}
    </div>`,
  )
}
