/** The printed certificate of a document, with its signatures, a watermark and a code against forgery. */
import { svg } from 'lit-html'
import type { ApprovalDocument, LogEntry } from '../../../../api/approval/documents/record'
import { namesOf } from '../../../../api/approval/flows'
import { ask } from '../../../kit/dialogs'
import { pictureUrl } from '../../../kit/links'
import { printPage, printTable } from '../../../kit/print'
import { html, minuteOf } from '../../../kit/page'
import { BRAND, PRODUCT } from '../../../shell/session/user'
import { changesOf } from '../detail/document'
import { LOG_HEADINGS, logCells, resultOf } from './log'
import './trace.css'

const TITLE = BRAND + PRODUCT

/**
 * Waits for the signature pictures, then prints. Log entries without a signature add an empty
 * list, which flatMap drops, so an unsigned document prints without a question.
 */
export async function printTrace(doc: ApprovalDocument) {
  // The print dialog takes the page as it stands, so the signatures must be there before.
  const loads = await Promise.allSettled(
    doc.log.flatMap(({ sign }) =>
      sign ? Object.assign(new Image(), { src: pictureUrl(sign) }).decode() : [],
    ),
  )
  // allSettled doesn't reject, so one broken picture leads to the question below and not to an
  // error that ends the printing.
  const isWhole = loads.every(({ status }) => status === 'fulfilled')
  if (isWhole || (await ask('部分签名图片未能加载，仍要打印吗？')))
    printPage(`${doc.no} 审批流水`, certificate(doc))
}

function certificate(doc: ApprovalDocument) {
  const { no, type, by, st, vals, log, urges, nodes, resubmitOf, rejection } = doc
  const signed = log.filter(({ sign }) => sign)
  // Worked out once, so the printed code and the pattern beside it come from the same value.
  const code = fingerprintOf(doc)
  return html`<div class="certificate">
    <div class="certificate-mark">
      ${Array.from({ length: 24 }, () => html`<span>${TITLE} · 内部审批文件</span>`)}
    </div>
    <h1>${type} · 审批流水</h1>
    <p>单号 ${no} ｜ 提交人 ${by} ｜ ${minuteOf(doc.at)} ｜ 状态 ${st}</p>
    <h2>单据信息</h2>
    <table>
      ${Object.entries(vals).map(
        ([label, value]) =>
          html`<tr>
            <th scope="row">${label}</th>
            <td>${value}</td>
          </tr>`,
      )}
    </table>
    <h2>审批流水（共 ${log.length} 条）</h2>
    ${printTable([[...LOG_HEADINGS, '签名'], ...log.map((entry, at) => [...logCells(entry, at), signatureOf(entry)])])}
    ${!log.length && html`<p class="no-lines">暂无审批记录</p>`}
    ${
      signed.length > 0 &&
      html`<h2>手写签名（${signed.length} 个）</h2>
        <div class="signatures">${signed.map(signatureFigure)}</div>`
    }
    <h2>全程留痕</h2>
    ${printTable([
      ['动作', '操作人', '时间'],
      ...(rejection
        ? [[`驳回原单 ${resubmitOf}：${rejection.op}`, rejection.user, minuteOf(rejection.at)]]
        : []),
      [rejection ? '重新提交' : '提交', by, minuteOf(doc.at)],
      ...urges.map((urge) => ['催办', urge.by, minuteOf(urge.at)]),
      ...changesOf(doc),
      ...log.map((entry) => [...actionOf(entry), minuteOf(entry.at)]),
    ])}
    <h2>流程节点</h2>
    ${printTable([
      ['序号', '节点', '模式', '审批人'],
      ...nodes.map(({ name, mode, users, state }, at) => [
        at + 1,
        name + (state === 'skipped' ? '（已跳过）' : ''),
        mode,
        namesOf(users),
      ]),
    ])}
    <div class="seal">
      <div>
        <p>防伪码：<b>${code}</b></p>
        <p>打印时间：${new Date().toLocaleString('zh-CN')}</p>
        <p>本文件由${TITLE}生成，含手写签名与全程留痕，可作为审批凭证</p>
      </div>
      <figure>
        ${pseudoQR(`${no}|${code}`)}
        <figcaption>扫码核验</figcaption>
      </figure>
    </div>
    <p class="last-line">${BRAND} · 审批凭证</p>
  </div>`
}

/** What was done, and by whom. A transfer and an added signer are no approval by the person whom they name. */
function actionOf(entry: LogEntry) {
  const { kind, node, user, op } = entry
  // A decision with `ok` set reads 审批通过, and otherwise 审批驳回, both with the user as the one who
  // acted.
  if (kind === 'decision' || kind === 'auto') return [`审批${resultOf(entry)}`, user]
  // For a transfer or an added signer, `user` is the person named, so the operator column takes
  // the entry's `op` text.
  return [node, kind === 'transfer' || kind === 'signer' ? op : user]
}

const signatureOf = ({ sign, user }: LogEntry) =>
  sign ? html`<img src=${pictureUrl(sign)} alt="${user}的签名" />` : ''

/**
 * Blank parts are filtered out, so a signature without `signDev` leaves no separator at the end.
 */
const signatureFigure = (entry: LogEntry) =>
  html`<figure>
    ${signatureOf(entry)}
    <figcaption>${[entry.user, minuteOf(entry.at), entry.signDev].filter(Boolean).join(' ｜ ')}</figcaption>
  </figure>`

/** Eight hexadecimal digits. They change with the document's status and with each entry of its log. */
function fingerprintOf({ no, type, by, log, st }: ApprovalDocument) {
  // Each letter's code is added to 33 times the hash so far. For the single letter "a" that is
  // 5381 × 33 + 97 = 177670, hexadecimal 2B606, padded to 0002B606.
  return hashOf([no, type, by, log.length, st].join('|'), 5381, 33)
    .toString(16)
    .toUpperCase()
    .padStart(8, '0')
}

/**
 * Math.imul keeps the product within 32 bits, where a plain multiplication would lose its low
 * digits as numbers grow. `>>> 0` makes the result unsigned, so its hexadecimal form has no minus
 * sign and at most eight digits.
 */
function hashOf(text: string, start: number, factor: number) {
  return text
    .split('')
    .reduce((hash, letter) => (Math.imul(hash, factor) + letter.charCodeAt(0)) >>> 0, start)
}

/** A decoration that looks like a QR code and is the same for the same text. It encodes nothing. */
function pseudoQR(text: string) {
  const side = 25
  // The centres of the three square marks, at (3,3), (21,3) and (3,21). Each mark reaches 3 cells
  // from its centre and so touches the edges of the grid.
  const corners = [
    [3, 3],
    [side - 4, 3],
    [3, side - 4],
  ] as const
  let seed = hashOf(text, 0, 31)
  const cells = Array.from({ length: side * side }, (_, at) => {
    const [x, y] = [at % side, Math.floor(at / side)]
    // The mask keeps 31 bits, so the seed is never negative and the division below gives a share
    // between 0 and 1. It advances for each cell, those in the corner marks included.
    seed = (Math.imul(seed, 1_103_515_245) + 12_345) & 0x7f_ff_ff_ff
    // The distance to the nearest centre, counted in square rings. Cell (5,3) is in ring 2 and
    // stays light, (6,3) is in ring 3 and is dark, and (7,3) in ring 4 is left to the seed.
    const ring = Math.min(...corners.map(([cx, cy]) => Math.max(Math.abs(x - cx), Math.abs(y - cy))))
    const isDark = ring <= 3 ? ring !== 2 : seed / 0x7f_ff_ff_ff > 0.52
    // Each dark cell is a closed square of side 1 in one shared path, and a light cell adds
    // nothing to it.
    return isDark ? `M${x} ${y}h1v1h-1z` : ''
  })
  return html`<svg width="110" height="110" viewBox="0 0 ${side} ${side}" shape-rendering="crispEdges">
    ${svg`<path d=${cells.join('')} />`}
  </svg>`
}
