/** How each thing on the to-do board is settled by whoever reads it there, with nothing but what its line says. */
import type { TodoItems } from '../../api/workbench/todos'
import { dayText } from '../../api/times'
import { OWNER } from './factory'
import { blank, PHOTO } from './hand-overs'

/**
 * Builds one function for each kind of thing on the board. Given the person and the item, it sends
 * the requests that settle it through `by`, mostly in that person's name. Many kinds need a single
 * request, while others first read a list or a document for the id, revision or step that the item
 * lacks. Only `false` means that the work has to wait: `ship`, `rectify` and `request` resolve
 * with undefined though they have done theirs, so a caller has to compare with `false` itself.
 */
type By = (who: string, key: string, body?: object) => Promise<any>

/** Answers false where the work has to wait for a colleague. */
type Settling = { [Type in keyof TodoItems]: (who: string, item: TodoItems[Type]) => Promise<unknown> }

export function settling(by: By, idOf: (who: string) => number): Settling {
  // Read as the owner, whoever settles the item, so that finding an id doesn't hang on what that
  // person may see.
  const rows = async (list: string): Promise<any[]> =>
    (await by(OWNER, `GET /lists/window?list=${list}`)).rows
  // The item names the order by its number, but the requests take its id. If the person's list
  // lacks the order, `.id` throws, so nothing is posted with an undefined id.
  const orderNamed = async (who: string, no: string) =>
    (await by(who, 'GET /so/list')).list.find(({ order_no }: { order_no: string }) => order_no === no).id
  // Lacks a date, because `appr` adds the day on which it runs; one put here would stay that of
  // the call to `settling`.
  const proof = { amt: 1, way: '银行转账', serial: '', imgs: [PHOTO] }
  // Raised before use, so the first invoice is 20000001 and the next 20000002.
  let invoices = 20_000_000

  return {
    alarm: (who, { id }) => by(who, 'POST /park/fire/alarm/handle', { id, action: 'resolve' }),
    camera: (who, { id }) => by(who, 'POST /park/cam/alarm/handle', { id }),
    ticket: (who, { id }) => by(who, 'POST /home/ticket/handle', { id, status: '已解决', note: '' }),
    inside: (who, { id }) => by(who, 'POST /park/access/visitor/out', { id }),
    visitor: (who, { id }) => by(who, 'POST /park/access/visitor/approve', { id, pass: 1 }),
    booking: (who, { id }) => by(who, 'POST /meet/approve', { id, action: 'ok' }),
    // The item knows the meeting and the guest's name, but not the invitation's id. Of two guests
    // with the same name the first one is taken.
    async guest(who, { meeting, name }) {
      const { invites } = await by(who, `GET /meet/session/replies?session_id=${meeting}`)
      const { id } = invites.find(({ to_name }: { to_name: string }) => to_name === name)
      return by(who, 'POST /meet/session/invite/handle', { id, action: 'ok' })
    },

    // Reports all that is left as good in one go, so one call is enough for the operation.
    async task(who, { no, op, left }) {
      const work = { wo_no: no, op_id: op, op_seq: 1, op_name: '', good_qty: left, bad_qty: 0, remark: '' }
      return by(who, 'POST /prodreport/save', work)
    },
    report: (who, { id }) => by(who, 'POST /prodreport/confirm', { id, action: 'pass' }),
    record: (who, { id }) => by(who, 'POST /ops/handle', { id, action: 'reject' }),
    async wo(who, { no, qty, chained }) {
      if (chained) {
        const { id: wo_id, unissued } = (await by(who, 'GET /wo/list')).list.find(
          ({ wo_no }: { wo_no: string }) => wo_no === no,
        )
        const { mats } = await by(who, `GET /wo/detail?id=${wo_id}`)
        // Checked before anything is issued, so waiting changes nothing: with 5 in stock and 8
        // needed the answer is false.
        if (mats.some(({ stock, need_qty }: Record<string, number>) => stock! < need_qty!)) return false
        // An order may have been issued already; only otherwise is this done, and before the
        // finish.
        if (unissued) await by(who, 'POST /wo/issue', { wo_id })
        return by(who, 'POST /wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
      }
      const { ops } = await by(who, `GET /prod/wo?no=${no}`)
      const worker = { owner: '操作工', ownerId: idOf('操作工') }
      // An order without operations gets one for the worker. `ops` still holds the empty list read
      // before, so the next line answers false, and the order waits until that operation has been
      // reported.
      if (!ops.length) await by(who, 'POST /prod/op/add', { no, name: '冲压', machine: '', ...worker, qty })
      // Each operation has to reach the whole quantity: of 10 pieces, operations with 10 and 7
      // done still wait for the second.
      if (!ops.length || ops.some(({ done }: { done: number }) => done < qty)) return false
      return by(who, 'POST /prod/wo/report', { no, qty })
    },
    receive: (who, { no, qty }) =>
      by(who, 'POST /prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' }),
    pick: (who, { no }) => by(who, 'POST /floor/pick/issue', { no }),
    async qc(who, { no }) {
      const { list } = await by(who, 'GET /qc/insp/list')
      const { id, qty } = list.find(({ qc_no }: { qc_no: string }) => qc_no === no)
      // The whole quantity passes. It is sent as text, and the rejected quantity is left blank.
      const found = { defect_type: '', note: '', ok_qty: String(qty), ng_qty: '' }
      return by(who, 'POST /qc/insp/submit', { id, ...found })
    },

    mend: (who, { no }) => by(who, 'POST /device/repair/done', { id: no }),
    // Takes two rounds: without an assignee the repair is only given to the worker, and once it
    // comes with one it is reported as done.
    repair(who, { no: id, assignee }) {
      const mender = { assignee: '操作工', assigneeId: idOf('操作工') }
      return assignee
        ? by(who, 'POST /device/repair/done', { id })
        : by(who, 'POST /device/repair/assign', { id, ...mender, estH: 1, sku: '', qty: 0 })
    },
    check: (who, { id }) => by(who, 'POST /device/check', { id, by: '', results: ['合格'], note: '' }),
    // The plan's `rev` isn't part of the item, so it is read just before it is sent back.
    async upkeep(who, { id }) {
      const { rev } = (await rows('maintenancePlans')).find((plan) => plan.id === id)
      return by(who, 'POST /device/maintenance/done', { id, rev })
    },
    async patrol(who, { id }) {
      const { items } = await by(who, `GET /patrol/task?id=${id}`)
      // `keys()` gives the positions, and position 0 is falsy: of three items the first is
      // answered 异常 and the other two 正常, so a patrol with items has exactly one finding.
      for (const item of items.keys())
        await by(who, 'POST /patrol/task/answer', { id, item, r: item ? '正常' : '异常' })
      await by(who, 'POST /patrol/task/photo', { id, data: PHOTO })
      return by(who, 'POST /patrol/task/submit', { id })
    },
    async rectify(who, { no }) {
      // One request after the other, in this order, each naming its own state; sent at once they
      // could arrive the wrong way round.
      for (const st of ['待整改', '整改中']) await by(who, 'POST /patrol/rectify/next', { no, st })
    },

    order: async (who, { no }) => by(who, 'POST /so/to-wo', { order_id: await orderNamed(who, no) }),
    async ship(who, { no }) {
      const order_id = await orderNamed(who, no)
      // One delivery for each distinct store: goods in WH-01, WH-01 and WH-02 make two. Without
      // goods the list holds a single undefined, so one request is still sent, without a store.
      const { goods }: { goods: { wh: string }[] } = await by(who, `GET /so/detail?id=${order_id}`)
      // What lies in another store is chosen there.
      for (const wh of new Set(goods.length ? goods.map(({ wh }) => wh) : [undefined]))
        await by(who, 'POST /so/deliver', { order_id, wh })
    },
    invoice: (who, { no: id }) => by(who, 'POST /sales/invoice/issue', { id }),
    overdue: (who, { id, amt }) => by(who, 'POST /ar/receive', { id, amount: String(amt) }),
    follow: (who, { party }) => by(who, 'POST /archive/follow', { party, txt: '已电话联系' }),
    async contract(who, { party, no, node }) {
      // An item with a node concerns that node alone; the contract is renewed only when there is
      // none.
      if (node) return by(who, 'POST /ctr/node/done', { id: node, done: true })
      const { contract } = await by(who, `GET /contract/detail?party=${party}&no=${no}`)
      return by(who, 'POST /contract/renew', { id: contract.id })
    },
    review: (who, { id }) => by(who, 'POST /ctrreview/step', { id, action: 'pass', opinion: '' }),
    async shop(who, { no }) {
      const orders = await by(who, 'GET /shop/orders')
      const { id, status } = orders.find(({ order_no }: { order_no: string }) => order_no === no)
      return by(who, 'POST /shop/order/update', { id, was: { status }, now: { status: '已接单' } })
    },
    // An inquiry that has a quote is marked as called; one without gets the quote 99, and `was`
    // states the values it is taken to have until then.
    inquiry: (who, { id, quote }) =>
      quote
        ? by(who, 'POST /portal/orders/called', { id })
        : by(who, 'POST /portal/orders/update', {
            id,
            was: { status: '待报价', quote: 0 },
            now: { status: '已报价', quote: 99 },
          }),

    stock: (who) => by(who, 'POST /wms/doc/replenish', {}),
    lot: (who, { id }) => by(who, 'POST /lot/dispose', { id, way: '报废' }),
    transit: (who, { no }) => by(who, 'POST /wms/move/receive', { no }),
    return: (who, { no }) => by(who, 'POST /pur/return/close', { no, way: '退款' }),
    count: (who, { no }) => by(who, 'POST /wms/count/approve', { no }),
    async request(who, { goods }) {
      const [{ id: supId }] = await by(who, 'GET /pur/po/suppliers')
      const terms = { supId, price: 90, expectDate: dayText(1), ...blank('contractNo', 'payTerm', 'terms') }
      for (const line of goods) {
        // A line is split at its spaces: "端子 30 件" gives name, quantity and unit. One that holds
        // just a name has no quantity, and its unit becomes 桶. The order is for 500 either way.
        const [name, qty, unit] = line.split(' ')
        await by(who, 'POST /pur/po/save', { ...terms, name, qty: 500, unit: qty ? unit : '桶' })
      }
    },
    /** The supplier sends the goods, and the storekeeper takes them in. */
    async late(_, { no, hub }) {
      const place = { wh: 'WH-01', loc: '' }
      if (!hub) {
        // Without `hub`, each line of the order is received in full by a request of its own. The
        // lines are returned, and even an empty list differs from `false`.
        const lines = (await rows('purchases')).filter((line) => line.no === no)
        for (const { iid, qty } of lines)
          await by('仓管员', 'POST /pur/receipt/create', { iid, ...place, total: qty, good: qty, why: '—' })
        return lines
      }
      // What is still to come is asked for first, since `counts` has to follow the lines in the
      // order in which the arrival lists them.
      const awaited = await by('仓管员', `GET /pur/po/arrival?no=${no}`)
      const signed = { name: '王强', img: PHOTO }
      return by('仓管员', 'POST /pur/po/receive', {
        po: no,
        date: dayText(),
        whId: 'WH-01',
        bin: 'A-02',
        counts: awaited.lines.map(({ toReceive: ok }: { toReceive: number }) => ({ ok, bad: 0 })),
        photos: { delivery: [PHOTO], receipt: [PHOTO] },
        signs: { delivery: signed, receiver: signed, reviewer: signed },
      })
    },
    async purchase(who, { no }) {
      // The list holds lines, not orders. Those of one order are taken to share its `oid`, so the
      // first will do.
      const { oid: id } = (await rows('purchases')).find((line) => line.no === no)
      return by(who, 'POST /pur/order/status', { id, status: 1 })
    },
    payable(who, { no: po, amt }) {
      // Counted up before anything is awaited, so payables settled side by side get different
      // numbers too.
      const no = String(++invoices)
      const invoice = { type: '电子发票', code: '', no, date: dayText(), amt, img: [PHOTO] }
      const request = { planDate: '', budgetItem: '', memo: '', invoice }
      return by(who, 'POST /pur/pay/request', { po, seen: { open: amt }, ...request })
    },
    payment(who, { no, amt: cash }) {
      const paid = { date: '', way: '银行转账', serial: '', proof: [PHOTO] }
      return by(who, 'POST /pur/pay/confirm', { no, cash, ...paid })
    },

    async appr(who, { no }) {
      // The step is read anew each time, because the decision has to name the one at which the
      // document stands now.
      const { step } = await by(who, `GET /approval/doc?no=${no}`)
      return by(who, 'POST /approval/decide', {
        no,
        step,
        ok: true,
        op: '',
        proof: { ...proof, date: dayText() },
      })
    },
    expense: (who, { no }) => by(who, 'POST /expense/claim/decide', { no, act: 'pass' }),
    budget: (who, { id }) => by(who, 'POST /expense/request/decide', { id, act: 'pass' }),
    field: (who, { no }) => by(who, 'POST /att/field/decide', { no, ok: true, op: '' }),
    fix: (who, { id }) => by(who, 'POST /att/fix/decide', { no: id, ok: true }),
    move: (who, { no }) => by(who, 'POST /hr/transfer/done', { no }),
    labour: (who, { emp, due }) =>
      by(who, 'POST /hr/emp/save', { no: emp, was: { ce: due }, now: { ce: dayText(700) } }),
    lent: (who, { no }) => by(who, 'POST /hr/archive/return', { no }),
    ann: (who, { id }) => by(who, 'POST /ann/confirm', { id }),
    join(who, { id, name, dept: deptName }) {
      const newcomer = { name, phone: '13900000009', deptName, pos: '操作工', role: 'staff' }
      return by(who, 'POST /company/invite/approve', { id, action: 'approve', ...newcomer })
    },
    release: (who, { id }) => by(who, 'POST /msg/force/decide', { id, pass: true }),
    // Only the platform's operator has these.
    case: async () => false,
  }
}
