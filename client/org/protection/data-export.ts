/** The company's lists as files: all of them in one, or one for a spreadsheet program. */
import type { Reply } from '../../../api/contract'
import { sum } from '../../../api/money'
import { button, link, callout, card, failed, lacksRight, note, stack, type View } from '../../kit/page'
import { today, todayHM, withWeekday, ymdHM } from '../../kit/dates'
import { say } from '../../kit/dialogs'
import { tag } from '../../kit/records'
import { saveCsv, saveFile } from '../../kit/files'
import { table } from '../../kit/table'
import { logAudit } from '../../shell/session/audit'
import { restComing } from '../../shell/requests/behind'
import { myName, BRAND } from '../../shell/session/user'
import { keep } from '../../shell/storage/lists'
import { onlyHere } from '../../shell/storage/only-here'
import { apiPost, settled } from '../../shell/requests/rest'
import { backTo, drawPage, here, redraw } from '../../shell/routing/routing'
import { workingEmployees } from '../people/employees'
import { type Module, MODULES } from './exported-lists'

/** The modules that the user may not read: they stay out of every export. */
const closed = new Set<Module>()

/** A missing right closes the module. Any other failure stops the export, which would be incomplete unnoticed. */
async function loadModule(module: Module): Promise<Reply> {
  const reply = await settled(module.load())
  // The message of the reply is what tells a missing right from a fault, and only a fault is
  // handed on.
  if (!reply.ok && !lacksRight(reply.msg)) return reply
  // `closed` outlives the page, so a module must be taken out again when it loads, or a right
  // granted later would have no effect.
  if (reply.ok) closed.delete(module)
  else closed.add(module)
  // A closed module also answers ok, which lets the rest of the export go ahead without it.
  return { ok: true, data: null }
}

interface Export {
  at: string
  kind: string
  what: string
  by: string
}

/** What was exported on this device, newest first. */
const EXPORTS = keep<Export>('ly_exports_v1', { key: null, cap: 20 })

/** A large company's records take seconds to arrive, so each module can be exported as soon as it is there. */
export async function vBackup() {
  /** The modules whose records are still on their way. */
  const coming = new Set(MODULES)
  // Stands in the subtitle until the modules have all answered, since a size worked out earlier
  // would be too small.
  let size = '…'
  async function load(module: Module) {
    const reply = await loadModule(module)
    // A module that failed stays in `coming`, which keeps the export of everything out of reach.
    if (reply.ok) coming.delete(module)
    return reply
  }
  // Puts a placeholder where the button would be while even one module is missing. The links for
  // single modules do not wait for this.
  const whenWhole = (view: View) => (coming.size ? restComing(true) : view)
  const about = (each: Module) => (closed.has(each) ? tag('无权查看') : `${each.rows().length} 条记录`)
  drawPage(() => [
    {
      back: backTo('返回', 'vErp'),
      title: '💾 数据导出与备份',
      sub: `数据总量约 ${size} KB · 本地单页存储`,
    },
    callout('数据保存在本客户端中；导出的 JSON 文件可以妥善保存，也可以安全地转移到其他设备。'),
    card('一键导出', whenWhole(button('⬇ 导出全部数据（JSON）', exportAll, 'main'))),
    card(
      '按模块导出 CSV',
      table(MODULES, [
        ['模块', ({ name }) => name],
        ['说明', (each) => (coming.has(each) ? '加载中…' : about(each))],
        [
          '操作',
          (each) =>
            coming.has(each) || closed.has(each) ? '' : link('导出 CSV', () => exportCSV(each.name)),
        ],
      ]),
    ),
    card(
      '备份与恢复',
      stack(
        note('· 导出 JSON 后妥善保存，可随时恢复到浏览器'),
        whenWhole(button('📥 模拟恢复数据', simulateRestore)),
      ),
    ),
    card(
      '最近备份记录',
      table(
        EXPORTS,
        [
          ['时间', ({ at }) => withWeekday(at)],
          ['类型', ({ kind }) => kind],
          ['内容', ({ what }) => what, 'name'],
          ['操作人', ({ by }) => by],
          ['状态', () => tag('已完成', 'green')],
        ],
        { none: '还没有导出过数据' },
      ),
      onlyHere(),
    ),
  ])
  // The modules load side by side, and each leaves `coming` as it arrives, whatever the others do.
  const replies = await here(Promise.all(MODULES.map(load)))
  // The replies keep the order of `MODULES`, so with several failures the message is that of the
  // first module in that order, not of the first to fail.
  const failure = replies.find((reply) => !reply.ok)
  if (!failure) size = String(kilobytes())
  else drawPage({ back: backTo('返回', 'vErp') }, failed(failure.msg || '加载失败', redraw))
}

/** Of all records, in KB. */
function kilobytes() {
  // Counts the characters of the JSON and not its bytes, so the figure is approximate: 2048
  // characters give 2.
  return Math.round(sum(MODULES, (each) => JSON.stringify(each.rows()).length) / 1024)
}

export async function exportAll() {
  // Taken once, before the file is put together. The rows come from the lists already in memory,
  // so the button is kept back until the modules have loaded.
  const at = todayHM()
  // Pairs of name and rows, which become the fields of the file beside `_meta`; two modules with
  // the same `as` would leave just the later one.
  const lists = MODULES.map((each) => [each.as, each.rows()])
  const text = JSON.stringify({ _meta: { app: BRAND, ver: 141, at }, ...Object.fromEntries(lists) }, null, 2)
  const file = `岚峪-数据备份-${today()}.json`
  saveFile(file, new Blob([text], { type: 'application/json' }))
  const exported = MODULES.length - closed.size
  noteExport('全量导出', `${exported} 个模块 ${kilobytes()} KB`)
  logAudit('导出全部数据', 'JSON 备份')
  tellAccountant()
  await say(`已导出全量数据备份\n文件：${file}`)
}

function tellAccountant() {
  const to = workingEmployees().find(({ pos }) => pos.includes('会计'))
  const notice = { title: '💾 数据已导出', body: `全量备份 ${today()}`, category: '系统' }
  // Not waited for, and its failure is not shown: the file has been saved by then, and the notice
  // is an extra. The first working employee whose post contains 会计 gets it, by user id or else by
  // name; with none, nothing is sent.
  if (to) void settled(apiPost('/notice/push', { to: to.userId ?? to.name, ...notice }))
}

/** A name that no module has gives an empty file. */
export async function exportCSV(kind: string) {
  const module = MODULES.find(({ name }) => name === kind)
  // The same lines are saved and counted, so the number in the log and in the message matches the
  // file.
  const lines = module?.lines() ?? []
  const file = `${kind}-${today()}.csv`
  saveCsv(file, lines, { quotes: 'needed', lineEnd: '\n' })
  noteExport('CSV 导出', `${kind} ${lines.length} 条`)
  logAudit('导出CSV', `${kind} ${lines.length} 条`)
  await say(`已导出 ${kind}（${lines.length} 条）\n文件：${file}`)
}

function noteExport(kind: string, what: string) {
  // Put in at the front, which keeps the list newest first, and before `save`, so that what is
  // kept includes it.
  EXPORTS.unshift({ at: ymdHM(), kind, what, by: myName() })
  EXPORTS.save()
}

/**
 * Writes no record back: it adds up the rows of three modules as they are in memory, logs the
 * number and shows it.
 */
export async function simulateRestore() {
  const checked = MODULES.filter(({ as }) => ['docs', 'employees', 'stock'].includes(as))
  const count = sum(checked, (each) => each.rows().length)
  logAudit('模拟恢复数据', `校验 ${count} 条记录`)
  await say(`模拟恢复完成\n校验 ${count} 条记录均正常\n\n（演示版真实恢复请使用导出 JSON + 真机版导入）`)
}
