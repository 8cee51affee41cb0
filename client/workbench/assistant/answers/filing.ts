/** Files what a sentence asks for, after the user has confirmed it, by the same requests as the floor's screens. */
import type { Reply } from '../../../../api/contract'
import { RAW_STORE } from '../../../../api/warehouse/rules'
import { singleUnit } from '../../../../api/measures'
import { inUnit } from '../../../../api/warehouse/units'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost, settled } from '../../../shell/requests/rest'
import {
  commandKind,
  goodsIn,
  type Movement,
  type ReportCommand,
  reportIn,
  similarGoods,
} from '../understanding/commands'
import { afterReading, confirmFirst, leaveFor, tell, wayTo } from '../conversation'

const MOVEMENTS = { pick: '领料', in: '入库', out: '出库' }

/** Answers a sentence that fills in a form. False for any other sentence. */
export async function answerCommand(text: string): Promise<boolean> {
  const kind = commandKind(text)
  if (!kind) return false
  if (kind !== 'report') return may({ module: ['mes', 'wms'], edit: true }) && offerMovement(kind, text)
  const report = reportIn(text)
  if (!report) return false
  const { wo, qty, unit = '件' } = report
  if (qty) confirmFirst(`收到：${wo} 报工 ${qty} ${unit}，确认提交？`, '确认提交', () => fileReport(report))
  else tell(`${wo} 做了多少？请带上数量再说一次，比如「${wo}做了8000」。`)
  return true
}

async function offerMovement(kind: Movement, text: string) {
  const stock = await settled(apiGet('/ai/goods'))
  if (!stock.ok) {
    tell(stock.offline ? '网络错误，查不到库存' : `库存查询失败：${stock.msg || '未知错误'}`)
    return true
  }
  const inStock = stock.data
  const goods = goodsIn(text, inStock)
  const similar = goods ? [] : similarGoods(text, inStock)
  if (similar.length > 1) {
    tell(`有 ${similar.length} 种物料都像，请说全名：\n${similar.slice(0, 8).join('\n')}`)
    return true
  }
  if (!goods) {
    if (!may('mes.edit')) return false
    tell('没在物料台账里找到对应物料。可以去领料页选，或者用台账里的准确名称。', [
      wayTo('打开领料', ['vFieldOps', 'pick']),
      wayTo('查库存', ['vStock'], false),
    ])
    return true
  }
  if (!goods.qty) return false
  const what = `${goods.mat_name} ${goods.qty}${goods.unit}`
  if (!may('mes.edit')) {
    // The storekeeper books goods by the warehouse's own form.
    const paper = kind === 'in' ? '入库' : '出库'
    tell(`好的，${what}已填入${paper}单，核对后提交`)
    afterReading(700, () => leaveFor(['vWNewDoc', paper, goods]))
    return true
  }
  confirmFirst(`收到：${MOVEMENTS[kind]} ${what}，确认提交？`, '确认提交', async () => {
    tell('正在提交…')
    // What goes out is taken from wherever it lies.
    const wh = kind === 'in' ? RAW_STORE : ''
    const reply = await settled(apiPost('/ops/save', { kind, ...goods, wh, note: '' }))
    tell(reply.ok ? `✅ 已提交${MOVEMENTS[kind]}：${what}，等主管处理` : failure(reply))
  })
  return true
}

async function fileReport({ wo, qty, unit: typed }: ReportCommand) {
  tell('正在提交…')
  const found = await ownOperation(wo)
  if (!found.ok) return tell(found.offline ? '网络错误，提交失败' : failure(found))
  if (!found.data) {
    tell(`今天没有分配给你的 ${wo} 工序，去报工页手动选一下`)
    return afterReading(700, () => leaveFor(['vReport']))
  }
  const { wo_no, op_seq, op_name, machine, unit } = found.data
  // Of an order of 1 万本, "5000" are single ones.
  const good_qty = inUnit(qty, typed ?? singleUnit(unit), unit)
  if (good_qty === undefined) {
    tell(`${wo_no} 按「${unit}」计量，无法按「${typed}」登记，去报工页填一下`)
    return afterReading(700, () => leaveFor(['vReport']))
  }
  const report = { wo_no, op_seq, op_name, machine, good_qty, bad_qty: 0, remark: '' }
  const reply = await settled(apiPost('/prodreport/save', report))
  tell(reply.ok ? `✅ 已提交报工：${wo_no} · ${op_name} ${good_qty} ${unit}，等主管确认` : failure(reply))
}

type Operation = { wo_no: string; op_seq: number; op_name: string; machine: string; unit: string }

/** The operation of that work order on which the user last reported today, or else the first that is theirs. */
async function ownOperation(wo: string): Promise<Reply<Operation | undefined>> {
  const isMeant = (no: string) => no.replace(/\D/g, '') === wo.replace(/\D/g, '')
  const [reports, reportable] = await Promise.all([
    settled(apiGet('/prodreport/list?mine=1&limit=50')),
    settled(apiGet('/prodreport/orders')),
  ])
  if (!reports.ok) return reports
  if (!reportable.ok) return reportable
  const last = reports.data.list.find(({ wo_no }) => isMeant(wo_no))
  const order = reportable.data.orders.find(({ no }) => isMeant(no))
  const mine = order?.ops.find(({ isMine }) => isMine)
  const op =
    last ?? (mine && { wo_no: order!.no, op_seq: mine.seq, op_name: mine.name, machine: mine.machine })
  return { ok: true, data: op && { ...op, unit: order?.unit ?? '件' } }
}

/** Without an answer, the message says that it may have been submitted. */
const failure = ({ offline, msg }: { offline?: boolean; msg?: string }) =>
  (offline && msg) || `提交失败：${msg || '未知错误'}`
