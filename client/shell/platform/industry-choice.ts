/** The device's industry, which decides the words and rows of the demonstration. */
import { html } from '../../kit/page'
import { ask, layer } from '../../kit/dialogs'
import { row, rows } from '../../kit/records'
import { BRAND } from '../session/user'
import { companyKey, device } from '../storage/device'
import { isDemoCompany } from '../storage/lists'
import { reloadPage } from '../routing/reload'

/**
 * The key is what the device stores under `ly_industry`, and the rows of the choice follow the
 * order here. A fourth entry is a shorter name that industryName prefers to the title: `general`
 * is listed as 通用制造业 but named 通用制造, while `food` is 食品加工 in both places.
 */
const INDUSTRIES: Record<string, [icon: string, title: string, about: string, label?: string]> = {
  general: ['⚙', '通用制造业', '通用 · 离散/五金/注塑/装备 等', '通用制造'],
  print: ['📄', '印刷包装', '印刷 · 包装 · 纸品 · 春联 等'],
  electron: ['⚡', '电子组装', '电子 · 组装 · 电器 · 线束 等'],
  shop: ['🏪', '小微商家门店版', '零售 · 餐饮 · 便利店 · 门店接单 等', '小微商家'],
  textile: ['🧵', '纺织服装', '服装 · 面料 · 制衣 等'],
  food: ['🍱', '食品加工', '食品 · 饮料 · 烘焙 等'],
  metal: ['🔨', '五金机械', '五金 · 机加工 · 模具 等'],
  chem: ['🧪', '化工新材料', '化工 · 塑料 · 涂料 等'],
}

export function industryName(key: string) {
  const industry = INDUSTRIES[key]
  // A key that isn't in the table comes back as it is, and an empty one gives 未设.
  return industry ? (industry[3] ?? industry[1]) : key || '未设'
}

export function askIndustry() {
  layer(
    () =>
      html`<div class="box-body">
        <h2>👋 欢迎使用${BRAND}</h2>
        <p class="note">
          请选择你的<b>行业类型</b>，系统自动加载对应演示数据<br /><small
            >行业仅影响初始演示数据，功能完全一致</small
          >
        </p>
        <div id="indList">
          ${rows(Object.entries(INDUSTRIES).map(([key, [icon, title, about]]) => row({ icon, title, text: about, open: () => choose(key) })))}
        </div>
        <p class="note"><small>可上下滑动查看更多行业 · 选择后可在「我的」里修改</small></p>
      </div>`,
    { id: 'indWrap', as: 'box', firm: true },
  )
}

/**
 * The key is stored first, because beginAfresh ends by reloading the page.
 */
function choose(key: string) {
  device.set('ly_industry', key)
  beginAfresh()
}

export async function rePickIndustry() {
  const own = '\n\n改变的只是这台设备上的用词：公司登记的行业、已录入的数据和同事看到的都不变。'
  // A refusal returns here, before anything on the device has changed. Outside the demonstration
  // company the question also says that the company's own data stays.
  if (!(await ask(`重新选择行业会清空当前演示数据，确定继续？${isDemoCompany() ? '' : own}`))) return
  device.remove('ly_industry')
  beginAfresh()
}

/** Lists that start from the demonstration rows of the device's industry. */
const SEEDED = ['prod', 'mat', 'roster', 'ctr', 'fin', 'semi', 'dev'].map((name) => `ly_${name}_v1`)

/** The demonstration starts again in the new industry. What a company of its own has entered stays. */
function beginAfresh() {
  for (const key of SEEDED) {
    // The plain key goes in any company, but the key of the company itself only in the
    // demonstration, so that rows entered by a real company survive.
    device.remove(key)
    if (isDemoCompany()) device.remove(companyKey(key))
  }
  reloadPage()
}
