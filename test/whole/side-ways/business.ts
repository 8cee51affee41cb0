/** Ways through approvals, money, purchases and production. */
import type { Flow } from '../../../api/approval/model'
import { nodeOf } from '../../../api/approval/flows'
import type { DingApproval } from '../../../api/enterprise/dingtalk'
import type { ListChanges } from '../../../api/lists'
import { agree, fill, press, tap } from '../../browser'
import { newCompany } from '../../company'
import { answerFor, blank, demoAdmin, type SideWays } from './way'
import { material } from '../../../server/testing/materials'

/**
 * Each form value is a string, as the type of a synchronised record wants it: the amount is '860',
 * and the list of attachments is JSON inside one string.
 */
const SYNCHRONISED: DingApproval = {
  title: '罗小川提交的报销',
  processName: '报销',
  status: 'COMPLETED',
  createTime: '2031-12-15 09:12:00',
  finishTime: '2031-12-15 14:30:00',
  formValues: [
    { name: '金额', value: '860' },
    { name: '附件', value: JSON.stringify([{ fileId: 'f1', fileName: '发票.pdf', fileSize: 48_000 }]) },
  ],
  operations: [
    { type: 'START_PROCESS_INSTANCE', result: 'NONE', time: '2031-12-15 09:12:00', remark: '' },
    { type: 'EXECUTE_TASK_NORMAL', result: 'agree', time: '2031-12-15 14:30:00', remark: '属实' },
  ],
}

const NEWS = {
  title: '蜂蜡本周报价',
  src: '行情网',
  url: 'https://example.test/1',
  content: '主流成交 52 元/公斤',
}

export const OF_BUSINESS: SideWays = {
  approvals: {
    screens: ['vTodoDetail', 'vFlowInfo', 'vFlowDiff', 'vApprDetail'],
    async go(house, check) {
      const owner = await newCompany(house)
      const worker = await owner.hire('罗小川', '员工')
      const boss = await owner.send('GET /approval/owner')
      // The flow for 请假 is saved twice, first with one node and then with two, so that the history
      // holds an earlier version that differs from the current one. Without the second round, the
      // comparison further down would have no such pair to show.
      for (const names of [['主管审批'], ['厂长审批', '人事备案']]) {
        const { flows } = await owner.send('GET /lists?flows=' as 'GET /lists')
        const { rows } = flows as ListChanges<Flow>
        // The nodes are read anew in each round, because the second save has to send as `was` what
        // the first one left. A row may come without a flow, hence `flow?.`, but a flow of this
        // type must exist.
        const { nodes: was } = rows.find(([, flow]) => flow?.type === '请假')![1]!
        const nodes = names.map((name) => nodeOf(name, boss))
        await owner.send('POST /approval/flow/save', { type: '请假', was: { nodes: was }, now: { nodes } })
      }
      // The leave is submitted after both saves, so it runs under the flow of two nodes. The
      // worker sends it and both nodes name the boss, which is why the owner's approval centre has
      // a row for 罗小川 to open.
      const leave = { type: '事假', from: '2031-12-18', to: '2031-12-19', reason: '搬家' } as const
      await worker.send('POST /hr/leave/submit', leave)

      const page = await owner.open('fn=vApprovalCenter')
      await page.locator('.row', { hasText: '罗小川' }).locator('.opens').click()
      await check(page, 'vTodoDetail')
      await tap(page, '审批流程 ›')
      await check(page, 'vFlowInfo')
      // The way to the history starts at the document and not at the flow's screen, so the page
      // has to go back first.
      await tap(page, '返回单据')
      await tap(page, '签名 / 转交 / 加签')
      await tap(page, '查看流程图')
      await tap(page, '变更历史')
      await press(page, '与当前对比')
      await check(page, 'vFlowDiff')

      // The answer must be in place before the page loads, because the list is filled from it. The
      // next tap then finds the record by its title.
      await answerFor(page, '/biz/approval', { data: [SYNCHRONISED] })
      await page.goto(`${house.address}local.html?fn=vDingApproval`)
      await tap(page, SYNCHRONISED.title)
      await check(page, 'vApprDetail')
    },
  },

  'a budget and a contract': {
    screens: ['vBudgetDetail', 'vCtrReviewDetail'],
    async go(house, check) {
      const owner = await newCompany(house)
      // The budget refers to the item by its name, 差旅费, so the item has to exist first. Its own
      // budget stays 0, and the 60,000 belong to the department 总经办.
      await owner.send('POST /expense/item/add', { name: '差旅费', budget: 0 })
      await owner.send('POST /expense/budget/add', { dept: '总经办', item: '差旅费', amt: 60_000 })
      const page = await owner.open('go=cost')
      await tap(page, /总经办.*差旅费/)
      await check(page, 'vBudgetDetail')

      // The owner is the only person named, as the legal user, with no leader levels and no
      // further leaders. One account can thus bring the review to its detail screen, and nobody
      // else has to be hired.
      const review = {
        legal_enabled: 1,
        legal_user_id: owner.id,
        leader_levels: 0,
        leader_users: [] as [],
      } as const
      await owner.send('POST /ctrreview/flow', { was: {}, now: { flow: review } })
      const { id } = await owner.send('POST /ctrreview/save', {
        case_key: '',
        name: '纸张采购合同',
        text: '甲方：海棠制造厂。乙方：晨光纸业。乙方向甲方供应铜版纸 100 令，合同金额 40000 元，货到验收后 30 日内付款。',
        advice: [{ t: '补充违约责任' }],
      })
      // Confirming needs the id that the save has answered, and the list is loaded only after
      // both.
      await owner.send('POST /ctrreview/confirm', { id, note: '' })
      await page.goto(`${house.address}local.html?fn=vCtrReviewList`)
      await tap(page, '纸张采购合同')
      await check(page, 'vCtrReviewDetail')
    },
  },

  purchases: {
    screens: ['vReturnDeal', 'vMarketCustom'],
    async go(house, check) {
      const owner = await newCompany(house)
      const { sku } = await owner.send(
        'POST /mat/save',
        material({ name: '蜂蜡', cat: '辅料', unit: 'kg', price: 50 }),
      )
      // The price and the unit are those of the material saved above, and the answered `sku` ties
      // the order to it.
      const items = [{ sku, qty: 20, price: 50 }]
      await owner.send('POST /pur/order/save', {
        ...blank('supplier_id', 'expect_date'),
        wh: 'WH-01',
        items,
        seen: { newest: 0 },
      })
      const page = await owner.open('go=wms')
      await tap(page, '采购订单')
      await tap(page, '到货质检')
      // Of the 20 kg ordered, 17 pass and 3 are left over. This is what calls for a reason and
      // brings about the return that 处理 opens; a full 20 would leave nothing to return.
      await fill(page, { 合格数量: '17' })
      await page.getByLabel('不合格原因').selectOption({ label: '外观破损' })
      await tap(page, '提交质检')
      await agree(page, '退货')
      await tap(page, '处理')
      await check(page, 'vReturnDeal')

      await answerFor(page, '/market', { list: [NEWS] })
      await page.goto(`${house.address}local.html?go=wms`)
      await tap(page, '采购比价')
      await tap(page, '市场行情')
      await tap(page, '查询')
      await check(page, 'vMarketCustom')
    },
  },

  production: {
    screens: ['vLineOps', 'vOpFlow'],
    async go(house, check) {
      const owner = await newCompany(house)
      // The tree is fetched at each call, since each save adds a level whose id the next request
      // needs: the factory's for the workshop, the workshop's for the line, the line's for its
      // operations. A tree kept from an earlier call would lack the newest level. Taking the first
      // entry of each list works because the company is new and gets one of each.
      const plant = async () => (await owner.send('GET /fac/tree')).factories[0]!
      await owner.send('POST /fac/save', { level: 'factory', name: '一厂' })
      await owner.send('POST /fac/save', {
        level: 'workshop',
        name: '机加车间',
        factory_id: (await plant()).id,
      })
      const workshop_id = (await plant()).workshops[0]!.id
      await owner.send('POST /fac/save', { level: 'line', name: '机箱线', workshop_id })
      const line_id = (await plant()).workshops[0]!.lines[0]!.id
      await owner.send('POST /fac/op/apply', { line_id, code: 'general' })
      const page = await owner.open('fn=vFactories')
      await tap(page, '机箱线')
      await check(page, 'vLineOps')

      const sheets = { web_width_mm: 0, meters_per_pcs: 0 }
      const rates = { power_kw: 5, speed: 100, speed_unit: 'pcs_h', man_count: 1, wage: 30 } as const
      // `at` counts from 0, so 下料 gets segment 1 and 装配 gets segment 2, each named like its
      // operation.
      const ops = ['下料', '装配'].map((name, at) => ({
        ...sheets,
        ...rates,
        name,
        seg_no: at + 1,
        seg_name: name,
        is_checkpoint: 1,
      }))
      await owner.send('POST /cost/wizard/line', {
        rev: 0,
        line: { ...sheets, name: '机箱线', workshop: '' },
        ops,
      })
      const customer = await owner.send('POST /crm/customer/save', {
        id: 0,
        name: '北岸茶业',
        credit_limit: '50000',
      })
      // Each request feeds the next: the customer's id goes into the order, and the order's id
      // into the work orders made from it. The costs are calculated last, when those work orders
      // exist.
      const { id: order_id } = await owner.send('POST /so/save', {
        ...blank('customer_name', 'order_date', 'deliver_date'),
        customer_id: customer.id,
        items: [{ product_code: 'P1', product_name: '机箱', unit: '台', qty: 300, price: 90 }],
        seen: { newest: 0 },
      })
      await owner.send('POST /so/to-wo', { order_id })
      await owner.send('POST /cost/wo/calc')
      await page.goto(`${house.address}local.html?fn=vCostSheet`)
      await tap(page, '工单成本核算')
      // The number of the work order is not known beforehand, so the tap goes by its prefix.
      await tap(page, /^MO-/)
      await press(page, '查看工序流转')
      await check(page, 'vOpFlow')
    },
  },

  'a finished work order': {
    screens: ['vFinishIn'],
    async go(house, check) {
      const { page, send } = await demoAdmin(house)
      // This way leans on the demonstration's own WO-2202. The report of 48,000 goes out with the
      // state that it was based on, 32,000 done and none bad, and the page is loaded afterwards.
      await send('POST /prod/wo/report', { no: 'WO-2202', qty: 48_000, seen: { done: 32_000, bad: 0 } })
      await page.goto(`${house.address}local.html?go=mes`)
      await tap(page, '生产工单管理')
      // Both ends are anchored, so a longer label that merely contains these words does not match.
      await tap(page, /^成品入库$/)
      await check(page, 'vFinishIn')
    },
  },
}
