/*
 * Talks to the assistant in its panel and checks both what it answers and which screen it opens.
 * The first test follows one phrase from not being understood, through an administrator's
 * teaching, to a worker's use of it, and ends with a request for material. The second says every
 * keyword of a table as an administrator and as a worker, and expects either the screen or a
 * refusal. Both go through `say`, which opens the panel only when it is closed.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openHouse, signIn } from '../browser'
import { newCompany } from '../company'
import { material } from '../../server/testing/materials'

const house = await openHouse()

async function say(page: Page, text: string) {
  if (!(await page.isVisible('#aiPanel'))) await page.click('#aiFab')
  await page.fill('#aiText', text)
  await page.press('#aiText', 'Enter')
}

/**
 * Looks only at bubbles that are not the speaker's own, as a question may contain the words that
 * are expected in the answer.
 */
const hears = (page: Page, text: string) =>
  page.locator('.ai-log .bubble:not(.own)', { hasText: text }).last().waitFor()

test('an administrator teaches a phrase; the worker then hears of the stock without amounts, and asks for paper', async () => {
  const owner = await newCompany(house)
  const worker = await owner.hire('周小禾', '员工')
  // 40 rolls at 120 make the ¥4,800 that the owner is told below; the worker hears of the same
  // stock without the amount.
  const paper = material({ name: '铜版纸', cat: '纸张', unit: '卷', spec: '250g', price: 120 })
  const { sku } = await owner.send('POST /mat/save', paper)
  await owner.send('POST /wms/doc/book', {
    kind: '入库',
    sku,
    qty: 40,
    wh: 'WH-01',
    loc: 'A-01',
    rel: '',
    by: '',
  })

  const phone = await worker.open()
  await say(phone, '还剩啥')
  await hears(phone, '我暂时没听懂')
  await phone.getByRole('button', { name: '关闭', exact: true }).click()
  // The phrase must be on the server's list before the administrator opens the page to teach it.
  await expect.poll(async () => (await owner.send('GET /ai/learn/list')).bad).toBe(1)

  const desk = await owner.open('fn=vAccount', { size: 'desktop' })
  await desk.getByRole('button', { name: '安全中心' }).click()
  await desk.getByText('AI 学习中心').click()
  await desk.getByRole('button', { name: '教它' }).click()
  await desk.getByRole('button', { name: '查库存' }).click()
  await desk.getByText('暂时没有没听懂的话').waitFor()
  await say(desk, '还剩啥')
  await hears(desk, '当前库存共 1 个品类。估值约 ¥4,800。')

  // Longer than the taught phrase, which it contains, so understanding must not depend on the
  // exact words.
  await say(phone, '仓库还剩啥？')
  await hears(phone, '当前库存共 1 个品类。（金额按权限隐藏')
  expect(await phone.textContent('#aiPanel')).not.toContain('¥')

  // Name, specification and quantity come in one sentence. The request is made only after the
  // confirmation, and the list must then hold exactly this one.
  await say(phone, '领铜版纸 250g 5卷')
  await phone.getByRole('button', { name: '确认提交' }).click()
  await hears(phone, '✅ 已提交领料：铜版纸 5卷')
  expect((await worker.send('GET /ops/list')).list).toMatchObject([{ sku, qty: 5, status: '待处理' }])
})

/**
 * A keyword of each row of the table, and a text of its screen. The assistant refuses a worker some, by their position or
 * because their role lacks the module.
 */
const ROWS: [keyword: string, shows: string | RegExp, toWorker?: 'refused'][] = [
  ['合同审查', '合同审查', 'refused'],
  ['库存台账', '库存台账'],
  ['库存审查', '库存台账'],
  ['领原材料', '现场作业'],
  ['入库', '现场作业'],
  ['出库', '现场作业'],
  ['工作日志', '现场作业'],
  ['现场作业', '现场作业'],
  ['仓库', '多仓库管理'],
  ['物料', '原料档案'],
  ['采购单', '采购付款管理', 'refused'],
  ['销售订单', '成品销售', 'refused'],
  ['客户', '客户档案', 'refused'],
  ['供应商', '供应商档案', 'refused'],
  ['合同', '合同管理', 'refused'],
  ['费用报销', '费控中心'],
  ['费控中心', '费控中心', 'refused'],
  ['发票', '发票管理', 'refused'],
  ['考勤', '考勤打卡'],
  ['请假', '请假申请'],
  ['加班', /加班(申请|审批)/],
  ['工资', '工资'],
  ['人事', '智能人事', 'refused'],
  ['巡检', '日常巡检'],
  ['整改', '整改单跟踪'],
  ['审批', '审批', 'refused'],
  ['待办', '待办中心'],
  ['消息', '消息'],
  ['通讯录', '通讯录'],
  ['驾驶舱', '全局经营分析', 'refused'],
  ['报表', '生产订单进度表', 'refused'],
  ['生产', 'MES 生产执行'],
  ['排产', '生产排程'],
  ['质量', '生产质检'],
  ['设备', '生产设备管理'],
  ['消防', '消防管理'],
  ['门禁', '门禁通行', 'refused'],
  ['监控', '视频监控', 'refused'],
  ['园区', '智慧园区', 'refused'],
  ['智能办公', '智能办公设备'],
  ['组织架构', '组织架构', 'refused'],
  ['账户', '人员账户管理', 'refused'],
  ['会议', '多人会议'],
  ['文件', '文件中心'],
  ['物流', '物流管理'],
  ['能源', '能耗管理'],
  ['权限', '角色与权限', 'refused'],
  ['操作日志', '操作日志', 'refused'],
  ['我的', '退出登录'],
  ['工作台', '工作台'],
]

test('every row of the keyword table opens its screen for who may, and refuses who may not', async () => {
  // Each role has its own page, so the two walks can run side by side without sharing a panel.
  const walk = async (role: 'admin' | 'staff') => {
    const page = await house.open()
    await signIn(page, role)
    for (const [keyword, shows, toWorker] of ROWS) {
      await say(page, keyword)
      if (role === 'staff' && toWorker) {
        // The refusal must be the newest bubble, or one from an earlier keyword would pass for it.
        await page.waitForSelector('.ai-log .bubble:not(.own):last-child:has-text("没有")')
        continue
      }
      // Several rows in succession lead to the same screen, whose text is then already there. The
      // panel's closing shows that this keyword, too, has been acted upon.
      await page.waitForSelector('#aiPanel', { state: 'detached' })
      await page.locator('#content', { hasText: shows }).waitFor()
    }
  }
  await Promise.all([walk('admin'), walk('staff')])
})
