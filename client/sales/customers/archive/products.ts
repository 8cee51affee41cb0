/** The products that a customer buys at agreed prices, or that a supplier sells. */
import type { PartyFile, Product } from '../../../../api/sales/customers/archive'
import type { Party } from '../../../../api/sales/customers/parties'
import { partyName, isCustomer } from '../../../../api/sales/customers/party-rules'
import { html, button, link, card } from '../../../kit/page'
import { ask } from '../../../kit/dialogs'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { worded } from '../../../shell/words/industry-words'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { saved } from '../../../shell/requests/service'
import { priceText } from '../party-details'
import { backToRecord, foot, type From, openFile, showRecord } from './context'

/**
 * Lists a record's products and leads to a form that adds, changes or deletes one. Customers and
 * suppliers share the table and the form, but a customer's product carries a remark where a
 * supplier's carries a delivery time, which is also an extra column. The add and edit screens load
 * the record again through `openFile` instead of relying on the table's rows. After a save or a
 * deletion, `showRecord` leads back to the record.
 */
export function productsSection({ party, products }: PartyFile, from: From) {
  const sells = isCustomer(party)
  return card(
    `${sells ? '销售' : '供应'}产品明细（${products.length}）`,
    table<Product>(
      products,
      [
        ['品名', ({ name }) => html`<b>${name}</b>`],
        ['规格', ({ spec }) => spec],
        [sells ? '协议价' : '单价', priceText, 'sum'],
        ['起订', ({ moq }) => moq],
        ...(sells ? [] : [['交期', ({ lead }: Product) => lead] as const]),
      ],
      { none: '暂无产品明细', open: ({ id }) => show('vProductEdit', party.id, id, from) },
    ),
    link('＋ 添加产品', () => show('vProductNew', party.id, from)),
  )
}

export async function vProductNew(party: string, from: From = 'erp') {
  const file = await openFile(party, from)
  // Leaving out the third argument makes `productForm` add a product instead of changing one.
  if (file) productForm(file.party, from)
}

export async function vProductEdit(party: string, id: number, from: From = 'erp') {
  const file = await openFile(party, from)
  // The product is looked up only among those of this record, so an id that belongs to another
  // party finds nothing.
  const product = file?.products.find((each) => each.id === id)
  // The `!` holds because a product can only have come from a loaded file. If the file is there
  // but the product is not, for example after its deletion, the user is taken to the record.
  if (product) productForm(file!.party, from, product)
  else if (file) await showRecord(party, from)
}

/**
 * The order is fixed by the destructuring in `productForm`: name, specification, unit, price,
 * minimum order, and last the remark.
 */
const SALE_HINTS = [
  worded('如 春联大礼包（金红）'),
  worded('如 1.3m 对联+福字+红包'),
  '套 / 张 / 个',
  '如 12.8',
  '如 500 套',
  '如 正红底金字',
]
/**
 * Same order as the sale hints, except that the last entry is an example of a delivery time.
 */
const SUPPLY_HINTS = [
  worded('如 铜版纸 128g'),
  '如 787×1092mm',
  '吨 / kg / 张',
  '如 6800',
  '如 1 吨',
  '如 3 天',
]

/**
 * `held` is the product being changed, and without it a new one is made. It decides the title, the
 * hints, what is posted and whether the delete button appears.
 */
function productForm(party: Party, from: From, held?: Product) {
  const sells = isCustomer(party)
  // For an existing product the empty array leaves every hint undefined, so examples appear only
  // in a new form.
  const [name, spec, unit, price, moq, extra] = held ? [] : sells ? SALE_HINTS : SUPPLY_HINTS
  // One field is built with two meanings; the form below files it as `note` for a customer and as
  // `lead` for a supplier.
  const note = field.text(sells ? '备注' : '交期', {
    value: sells ? held?.note : held?.lead,
    hint: extra,
    max: 200,
  })
  const product = form({
    name: field.text('产品名称', { value: held?.name, hint: name, required: true, max: 100 }),
    spec: field.text('规格', { value: held?.spec, hint: spec, max: 100 }),
    unit: field.text('单位', { value: held?.unit, hint: unit, max: 20 }),
    price: field.number(sells ? '协议单价（元）' : '采购单价（元）', {
      value: held?.price,
      hint: price,
      required: '单价需大于 0',
      // The check answers the words of refusal, or `false` when the value will do: 0 is refused
      // and 0.01 passes.
      check: (value) => value <= 0 && '单价需大于 0',
    }),
    moq: field.text('最小起订量', { value: held?.moq, hint: moq, max: 40 }),
    ...(sells ? { note } : { lead: note }),
  })
  // Shared by saving and deleting, so both lead back to the record afterwards.
  const afterwards = { alert: true, next: () => showRecord(party.id, from) }
  // The question comes first, and a no ends the chain before any request is made.
  const remove = async (id: number) =>
    (await ask('确认删除该产品明细？')) && saved(apiPost('/archive/product/del', { id }), afterwards)
  // A change posts the product's own id with what `edit()` yields, while a new product posts all
  // values with the party's id.
  drawPage(
    {
      back: backToRecord(party.id, from),
      title: held ? '✏️ 编辑产品明细' : '＋ 添加产品明细',
      sub: partyName(party),
    },
    product.panel(
      held ? '保存修改' : '保存产品',
      (values) =>
        saved(
          apiPost(
            '/archive/product/save',
            held ? { id: held.id, ...product.edit() } : { party: party.id, ...values },
          ),
          { ...afterwards, done: held ? '产品已更新' : `产品已添加：${values.name}` },
        ),
      { beside: held && button('删除', () => remove(held.id), 'danger') },
    ),
    foot(from),
  )
}
