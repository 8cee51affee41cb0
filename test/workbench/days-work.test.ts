/** In a new company, whatever four people do most often lies at most one scroll away, on a phone. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { material } from '../../server/testing/materials'
import { openHouse } from '../browser'
import { newCompany } from '../company'
import { entrust } from '../purchasing/steps'

/**
 * The house, the owner and the stock are set up once and shared by the four cases, each of which
 * hires its own person into this company.
 */
const house = await openHouse()
const owner = await newCompany(house, '沈海棠', 'metal')
/**
 * A minimum of 100 against the 30 bags booked next leaves this material short, and the
 * storekeeper's last way, from 待办中心 to 生成采购申请, counts on that.
 */
const { sku } = await owner.send('POST /mat/save', material({ name: '喷塑粉', unit: '袋', min: 100 }))
const stock = { kind: '入库', sku, qty: 30, wh: 'WH-01', loc: 'A-01', rel: '', by: '' } as const
await owner.send('POST /wms/doc/book', stock)

/** From the workbench to the button that does it, which is only looked at. */
type Way = (string | RegExp)[]

// In each way, every name but the last is clicked. A plain string matches any control whose name
// contains it, and an empty role leaves the person without one.
test.each<[who: string, level: '员工' | '中层', role: string, ways: Way[]]>([
  [
    'a worker',
    '员工',
    '',
    [
      ['考勤打卡', '上班打卡'],
      ['考勤打卡', /补卡/, /提交补卡/],
      ['请假申请', '提交申请'],
      ['加班申请', /提交/],
      ['工资条'],
      ['扫一扫'],
      ['通知公告'],
      ['我的申请'],
      ['工作日志'],
      ['费控中心', /报销/],
    ],
  ],
  [
    'a storekeeper',
    '员工',
    '仓管员',
    [
      ['WMS 仓储', '库存台账'],
      ['WMS 仓储', /领料单/],
      ['WMS 仓储', '采购订单'],
      ['WMS 仓储', '出入库管理', /入库/, /提交单据/],
      ['WMS 仓储', '出入库管理', /出库/, /提交单据/],
      ['WMS 仓储', '原料档案', '新增原料', '保存原料档案'],
      ['WMS 仓储', '多仓库管理', /盘点/],
      ['WMS 仓储', '多仓库管理', /调拨/],
      ['WMS 仓储', '物流管理'],
      ['待办中心', '处理', /生成采购申请/],
    ],
  ],
  [
    'a supervisor',
    '中层',
    '车间主任',
    [
      ['待办中心'],
      ['MES 生产', '生产工单管理'],
      ['MES 生产', '生产线派工'],
      ['MES 生产', '工艺路线'],
      ['MES 生产', '报工汇总'],
      ['MES 生产', '缺料预警'],
      ['MES 生产', '停机记录'],
      ['设备管理', '新增设备'],
      ['日常巡检', '巡检计划', /新增巡检点/],
      ['请假申请', '提交申请'],
    ],
  ],
  [
    'an accountant',
    '中层',
    '会计',
    [
      ['费控中心', /新增费用报销/],
      ['费控中心', '待审批'],
      ['费控中心', '年度预算'],
      ['费控中心', '采购付款'],
      ['费控中心', '工资发放'],
      ['费控中心', '应收账款', '应收单'],
      ['费控中心', '发票管理', /录入|新增/],
      ['费控中心', '固定资产', /新增|登记/],
      ['费控中心', '成本核算'],
      ['费控中心', '财务报表', '记账凭证', '新建凭证'],
    ],
  ],
])('%s', async (who, level, role, ways) => {
  const person = await owner.hire(who, level)
  // The role has to equal a template's `n` exactly, or reading `p` fails before any way is tried.
  if (role) await entrust(owner, person, role, ROLE_TEMPLATES.find(({ n }) => n === role)!.p)
  const page = await person.open()
  // Ways that are too long are gathered, so one run reports them all. A control that never appears
  // still ends the case at once.
  const far: string[] = []
  for (const way of ways) {
    await page.goto(`${house.address}local.html`)
    const scrolls = await followed(page, way)
    // The limit holds for the whole way: one scroll on each of two screens makes two, and is too
    // far.
    if (scrolls > 1) far.push(`${way.join(' › ')}: ${scrolls} scrolls`)
  }
  expect(far).toEqual([])
})

/** Counts the scrolls on the way. */
async function followed(page: Page, way: Way) {
  const content = page.locator('#content')
  let scrolls = 0
  for (const [at, name] of way.entries()) {
    const control = content.getByRole('button', { name }).or(content.getByRole('tab', { name })).first()
    await control.waitFor()
    // With the bottom bar at 744, a scroll is 644 pixels, which keeps 100 of the previous view. A
    // control ending at 700 needs none, at 1000 one (256 / 644, rounded up), and at 1400 two. A
    // bar that isn't displayed has its top at 0, so the window's height counts instead.
    scrolls += await control.evaluate((element) => {
      const floor = document.querySelector('#bottom')!.getBoundingClientRect().top || innerHeight
      const below = element.getBoundingClientRect().bottom - floor
      return Math.max(0, Math.ceil(below / (floor - 100)))
    })
    if (at < way.length - 1) await control.click()
  }
  return scrolls
}
