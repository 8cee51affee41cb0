/** What several of the logistics screens draw alike. */
import { say } from '../../kit/dialogs'
import { html, spread } from '../../kit/page'
import { tag, toned } from '../../kit/records'
import './logistics.css'

export function carrierTypeTag(type: string) {
  return type === '个人' ? tag(type, 'amber') : type === '公司' ? tag(type, 'blue') : tag('物流商', 'pur')
}

/** A price that stands out, green when it is the cheapest, and a remark at the right. */
export function priceLine(price: string, aside: unknown, colour: 'green' | 'blue' | 'gray' = 'blue') {
  return spread(toned(price, colour), aside)
}

/** A line of a row that may run over several lines, where a row would cut it. */
export const whole = (text: string) => text && html`<span class="lines">${text}</span>`

export const sayTel = (tel: string) => say(`联系电话：${tel || '未填写'}`)
