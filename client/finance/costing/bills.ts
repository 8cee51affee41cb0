/** The editor of the products' bills of materials: lines are pasted in, and deleted one by one. */
import { editOf } from '../../../api/edits'
import type { Reply } from '../../../api/contract'
import { billLinesOf, byProduct, twoCodesIn } from '../../../api/finance/costing/bill-rules'
import type { ListedBill } from '../../../api/finance/costing/sheets'
import type { BillLine } from '../../../api/sales/orders/mrp'
import { html, link, callout, card, stack, toast } from '../../kit/page'
import { sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { manyCards } from '../../kit/long-list'
import { inTrade } from '../../shell/words/industry-words'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { screenNow, redraw } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { line } from './lines-and-choices'

/**
 * Each product code with the lines of its bill. The cards take the product's name from the first
 * line, so a code without lines must not occur.
 */
export type Products = [code: string, lines: ListedBill[]][]

/**
 * A failed reply is passed on as it is; only a successful one has its list grouped by product.
 */
export async function loadBills(): Promise<Reply<Products>> {
  const reply = await apiGet('/cost/bom')
  return reply.ok ? { ...reply, data: byProduct(reply.data.list) } : reply
}

/**
 * `products` is a function so that the sheet and each import read the bills as they are after the
 * latest reload.
 */
export function openBill(products: () => Products) {
  const pasted = form({
    text: field.text('一行一条物料：产品编码 | 产品名称 | 物料SKU | 用量 | 损耗%', {
      lines: 5,
      note: '用逗号或 Tab 分隔',
      hint: inTrade(
        'P001\t画册\tM001\t1\t3\nP001\t画册\tM002\t2\t0',
        'P001\t支架\tM001\t1\t3\nP001\t支架\tM002\t2\t0',
        'P001\t套装\tM001\t1\t3\nP001\t套装\tM002\t2\t0',
      ),
    }),
  })
  // Kept outside the function that draws the sheet, so the message is still there after the redraw
  // that ends an import.
  let problem = ''
  const stillShown = screenNow()

  // Does nothing once the user has left the screen from which the sheet was opened.
  const refresh = async () => stillShown() && redraw()

  /** What was not imported stays in the field, to be mended and sent again. */
  async function importBill(text: string) {
    if (!text) return toast('请粘贴 BOM 数据', false)
    const lines = billLinesOf(text)
    const left: string[] = []
    problem = ''
    const keyOf = ({ product_code, sku }: BillLine) => `${product_code}\t${sku}`
    const all = products().flatMap(([, own]) => own)
    // A material may be pasted by its name. Where that is another one's code, the code counts.
    const known = new Map([
      ...all.map((each) => [keyOf({ ...each, sku: each.mat_name }), each] as const),
      ...all.map((each) => [keyOf(each), each] as const),
    ])
    // One line after the other, since each may change what `known` holds for the next.
    for (const { typed, bill } of lines) {
      const before = bill && known.get(keyOf(bill))
      // A line already in the bill is sent as an edit under its id. Code and name stay the stored
      // ones, so a material pasted by its name doesn't have that name written over its code.
      const edit = before && {
        id: before.id,
        ...editOf<BillLine>(before, { ...bill, sku: before.sku, mat_name: before.mat_name }),
      }
      // A line that couldn't be read has no `bill`, so nothing is sent and `reply` is undefined;
      // it then gets the general message about columns.
      const reply = bill && (await settled(apiPost('/cost/bom/save', edit ?? bill)))
      if (reply?.ok) {
        const { sku } = before ?? bill!
        // Noted with its id, so the same material pasted twice for a product becomes an edit the
        // second time and not a second line.
        known.set(keyOf(bill!), { rev: 0, ...before, ...bill!, sku, id: reply.data.id })
        continue
      }
      left.push(typed)
      // Keeps the first problem only; later ones don't replace it.
      problem ||= reply?.msg || '每行至少四列，用制表符或逗号分隔'
    }
    // With 3 lines of which 1 is left, this reports 2 imported. It counts as a failure only when
    // no line got through.
    toast(`已导入 ${lines.length - left.length} 行`, left.length < lines.length)
    // Adds the number of lines left, and stays empty if there was no problem.
    problem &&= `${left.length} 行未导入，已留在上方：${problem}`
    // The field has to be refilled before the redraw, so that the sheet shows the lines left over.
    pasted.set({ text: left.join('\n') })
    await refresh()
  }

  const deleteBillLine = (id: number) =>
    saved(apiPost('/cost/bom/del', { id }), { done: '已删除', next: refresh })

  sheet(
    'BOM 维护',
    () =>
      stack(
        pasted.view('导入 BOM', ({ text }) => importBill(text)),
        problem && callout(problem, 'amber'),
        unknownIn(products()),
        calledAlikeIn(products()),
        manyCards(
          products(),
          ([code, lines]) =>
            card(
              html`${lines[0]!.product_name || code}（${code}）`,
              lines.map(({ id, sku, mat_name, qty, loss_pct, isUnknown }) =>
                line(
                  `${isUnknown ? '⚠ ' : ''}${mat_name || sku} ×${qty} 损耗${loss_pct}%`,
                  link('删除', () => deleteBillLine(id)),
                ),
              ),
            ),
          { line: 300 },
        ),
      ),
    { id: 'csBom' },
  )
}

/** Planning would buy what the company makes itself, as the bill of that has another code. */
function calledAlikeIn(products: Products) {
  const twins = twoCodesIn(products)
  if (!twins.length) return false
  const named = twins.map(({ name, codes }) => `「${name}」（${codes.join('、')}）`).join('、')
  return callout(
    `${named} 有不止一个编码：用料和它自己的 BOM 对不上，会被当成外购件。请统一用一个编码。`,
    'amber',
  )
}

/** A bill with the codes of another program would cost nothing, and planning would buy all of it. */
function unknownIn(products: Products) {
  // A set, so a material used in several bills counts once.
  const codes = new Set(
    products.flatMap(([, lines]) => lines.flatMap(({ isUnknown, sku }) => (isUnknown ? sku : []))),
  )
  if (!codes.size) return false
  // At most ten codes are named: with 12 unknown ones the text says 12, lists ten and adds 等.
  const named = [...codes].slice(0, 10).join('、')
  return callout(
    `原料档案里没有 ${codes.size} 种物料：${named}${codes.size > 10 ? ' 等' : ''}。它们的成本按 0 元算，也领不到料。请先在原料档案新增，再删除这些行，用档案里的编码或名称重新导入。`,
    'amber',
  )
}
