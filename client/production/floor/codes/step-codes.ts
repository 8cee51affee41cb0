/** The QR code of one step, and those of a whole routing. */
import { stepCode } from '../../../../api/production/floor/step-codes'
import { stepOutKind } from '../../../../api/production/structure/routing-rules'
import { html, notes, actionBar, button, buttons, callout, card } from '../../../kit/page'
import { printPage } from '../../../kit/print'
import { qrCanvas } from '../../../kit/qr'
import { ready } from '../../../shell/requests/service'
import { drawPage, show } from '../../../shell/routing/routing'
import { drawGone } from '../../structure/layout'
import { routingOf, ROUTINGS } from '../../structure/records'
import { capacityOf, rateOf, stepTitle } from '../labels'
import { downloads } from './downloads'

/**
 * Shows step codes on screen and offers them as pictures, PDF or print. Both screens wait for the
 * routings, look theirs up by code and end in `drawGone` when it isn't there. Each then makes its
 * own `downloads()`, whose buttons fill the panel that the same page draws. The text in a QR code
 * comes from `stepCode` throughout, so screen, files and the simulated scan agree.
 */
export async function vStepQR(rtCode: string, id: number) {
  await ready([ROUTINGS])
  const routing = routingOf(rtCode)
  // Found by `id`; the `seq` is only shown.
  const step = routing?.steps.find((each) => each.id === id)
  // A missing routing leaves `step` undefined too, so the routing is tested first to name the
  // right thing as gone.
  if (!routing || !step) return drawGone(routing ? '工序' : '工艺')
  const code = stepCode(rtCode, step)
  const files = downloads()
  // The code appears three times from one value: as the picture, as readable text beneath it, and
  // as what the simulated scan opens with. A step whose kind of output is 'none' is described as
  // pure consumption, even if it has an `outName`.
  drawPage(
    { back: backToRouting(rtCode), title: '工序二维码', sub: `${routing.prod} · 第 ${step.seq} 道` },
    html`<div class="two">
      <section class="card coded">
        <h2>${step.name}</h2>
        <p class="note">${rtCode} · 工序 ${step.seq} · ${step.workMode}</p>
        ${qrCanvas(code, 200)} <code>${code}</code>
        <p class="note">员工扫码 → 直接进入本工序报工</p>
      </section>
      ${card(
        '工序信息',
        notes(
          `产能 ${capacityOf(step) ?? '未设'}`,
          `作业方式 ${step.workMode}${step.labor ? ` · 定员 ${step.labor.n} 人` : ''}`,
          `计价 ${step.mode} ${rateOf(routing, step)}`,
          `产出 ${stepOutKind(step) === 'none' ? '不产出（纯消耗）' : step.outName || '—'}`,
        ),
      )}
    </div>`,
    buttons(
      button('⬇ 下载图片', () => files.dlStepQR(routing, step), 'main'),
      button('📋 全部工序码', () => show('vStepQRAll', rtCode)),
      button('🖼 下载全部（一页图）', () => files.dlStepQRAll(routing)),
      button('📄 导出 PDF（每页一张 A4）', () => files.dlStepQRPdf(routing)),
      button('🔍 模拟扫码报工', () => show('vStepScan', code)),
    ),
    files.panel(),
  )
}

export async function vStepQRAll(rtCode: string) {
  await ready([ROUTINGS])
  const routing = routingOf(rtCode)
  // Must come before anything below, which reads the routing's steps and product, also from the
  // buttons' handlers later.
  if (!routing) return drawGone('工艺')
  const files = downloads()
  // A function, because the labels are built twice: once for the screen and again when printing is
  // asked for, so the print doesn't take over the ones on the page.
  const codes = () =>
    html`<div class="labels">
      ${routing.steps.map(
        (step) =>
          html`<section class="card coded">
            <h2>${stepTitle(step)}</h2>
            <p class="note">${step.workMode}</p>
            ${qrCanvas(stepCode(rtCode, step), 96)} <code>${stepCode(rtCode, step)}</code>
          </section>`,
      )}
    </div>`
  drawPage(
    {
      back: backToRouting(rtCode),
      title: '全部工序二维码',
      sub: `${routing.prod} · ${routing.steps.length} 道工序`,
    },
    callout('· 打印后贴到每台设备/工位\n· 员工用手机扫一下就能报工，不用登录找菜单'),
    codes(),
    button('⬇ 下载一页图（PNG）', () => files.dlStepQRAll(routing)),
    files.panel(),
    actionBar(
      button('打印全部', () => printPage(`${routing.prod} · 工序二维码`, codes())),
      button('📄 导出 PDF（每页一张 A4）', () => files.dlStepQRPdf(routing), 'main'),
    ),
  )
}

/**
 * `as const` keeps this a pair of label and handler instead of an array of either. The routing is
 * opened only on the click.
 */
const backToRouting = (rtCode: string) => ['返回工艺详情', () => show('vRoutingDetail', rtCode)] as const
