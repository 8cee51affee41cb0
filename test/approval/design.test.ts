/*
 * Drives the approval designers through browser pages and checks the result on screen and through
 * the API, with one house opened once and shared by the tests. `opened` yields a signed-in page on
 * a given screen, and the canvas helpers draw a form and its approvals on it. The first test draws
 * one flow in both designers, files documents with `request` and compares who is asked in what
 * order. The others cover two editors colliding on a flow, and a form filed straight from the
 * designer.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type ApprovalDocument, awaited } from '../../api/approval/documents/record'
import { DEMO_PEOPLE } from '../../api/demo'
import { agree, openHouse, OTHER_COMPANY, type PHONES, signIn, tap, tapInSheet } from '../browser'
import { answer, tapOnTop } from './steps'

const house = await openHouse()
/**
 * Relies on the first three demo people coming in this order. The names serve both as texts to tap
 * in the pickers and as keys of `devices`, so they must equal what the API returns for an awaited
 * person.
 */
const [boss, buyer, accountant] = DEMO_PEOPLE.map(({ name }) => name) as [string, string, string]

/**
 * Signs in before visiting, because the screen needs a session and `request` later reads that
 * page's token.
 */
async function opened(role: keyof typeof PHONES, screen: string, size: 'phone' | 'desktop' = 'phone') {
  const page = await house.open({ size })
  await signIn(page, role, OTHER_COMPANY)
  await visit(page, screen)
  return page
}

const visit = (page: Page, screen: string) => page.goto(`${house.address}local.html?fn=${screen}`)

/**
 * Leaves a form with a single 金额 field and ends on the flow step, so `drawApproval` can follow
 * directly. That label is also the key used later in `vals` and in the condition.
 */
async function newTemplate(page: Page, name: string) {
  await tap(page, '+ 新建模板')
  await answer(page, name)
  await page.click('.palette [title="金额"]')
  await answer(page, '金额')
  await tap(page, '流程设计')
}

/** Adds an approval at the end of the canvas, and leaves its editor open. */
async function drawApproval(page: Page, name: string, ...people: string[]) {
  // The last plus sits at the end of the flow, so successive calls append nodes in the order they
  // are made.
  await page.locator('.flow-plus').last().click()
  await tapOnTop(page, '审批人')
  await page.getByLabel('节点名称').fill(name)
  await tapOnTop(page, '+ 从通讯录选择')
  for (const person of people) await tapOnTop(page, person)
  await tapOnTop(page, '确定')
}

/**
 * Fetches from inside the page, so whoever is signed in there is the caller. With a body it is a
 * POST, without one a GET, and only the reply's `data` is handed back.
 */
function request(page: Page, path: string, body?: object) {
  return page.evaluate(
    async ([path, body]) => {
      // This function runs in the browser and cannot see variables of the test, which is why path
      // and body are passed in as one argument.
      const headers = { authorization: `Bearer ${localStorage.ly_token}`, 'content-type': 'application/json' }
      const reply = await fetch(`/api${path}`, {
        method: body ? 'POST' : 'GET',
        headers,
        body: JSON.stringify(body),
      })
      return (await reply.json()).data
    },
    [path, body] as const,
  )
}

test('the same purchase flow, drawn in each designer, runs alike', async () => {
  const [desk, phone] = [await opened('admin', 'vTplManage', 'desktop'), await opened('admin', 'vFlowConfig')]

  // The classic designer, on a desktop.
  await desk.locator('button:has-text("编辑字段")').first().click()
  await tap(desk, '返回模板列表')
  await tap(desk, '+ 新增单据类型')
  await answer(desk, '采购申请')
  await agree(desk, '已新增单据类型：采购申请')
  await desk.click('.card:has(h2:has-text("采购申请")) button:has-text("设计字段")')
  // The new type arrives with a 申请事由 field. Deleting it leaves 金额 as the sole field, as on the
  // canvas.
  await desk.click('.row:has-text("申请事由") .link')
  await tapOnTop(desk, '确认删除')
  await agree(desk, '已删除字段')
  await desk.getByLabel('字段名称').fill('金额')
  await desk.getByLabel('控件类型').selectOption('金额')
  await tap(desk, '+ 添加字段')
  await agree(desk, '已添加字段：金额（金额）')
  await tap(desk, '配置此单据的审批流程')
  await desk.getByLabel('节点名称').fill('采购与财务')
  await desk.getByLabel('选择模式').selectOption('多人会签')
  // Both people go into one countersigned node, so the second is still awaited after the first has
  // approved.
  for (const name of [buyer, accountant]) await desk.getByLabel('审批人（可多选）').getByText(name).click()
  await tap(desk, '+ 添加节点')
  await agree(desk, '已添加节点')
  // The added node stands second. Dropping it on the first turns 一级审批 into number 2, which the
  // next selector depends on.
  await desk.locator('.node-card').nth(1).dragTo(desk.locator('.node-card').first())
  await desk.click('.node-card:has-text("2. 一级审批") .link:has-text("编辑")')
  // The comparison keeps its preset here, while the canvas picks > itself. The runs with 50000 and
  // 50000.01 show that both are strict.
  await desk.click('.card:has-text("进入条件") .link')
  await desk.getByLabel('条件字段').selectOption('金额（金额）')
  await desk.getByLabel('值', { exact: true }).fill('50000')
  await tap(desk, '保存节点')
  await agree(desk, '节点已保存')
  await tap(desk, '保存流程')
  await agree(desk, '采购申请 ｜ 2 个节点')

  // The canvas, on a phone: two columns side by side, then a condition.
  await newTemplate(phone, '物资申购')
  await drawApproval(phone, '采购', buyer)
  await tapOnTop(phone, '保存')
  await phone.getByLabel('在「采购」后添加').click()
  await tapOnTop(phone, '并行分支')
  // Cancelling the editor keeps the new branch but leaves nobody in it, so the publish that
  // follows must name 并行节点2 as incomplete.
  await tapOnTop(phone, '取消')
  await tap(phone, '发布')
  await agree(phone, '节点「并行节点2」：还没有选择人员')
  await phone.click('.flow-node.faulty .flow-body')
  await tapOnTop(phone, '+ 从通讯录选择')
  await tapOnTop(phone, accountant)
  await tapOnTop(phone, '确定')
  await tapOnTop(phone, '保存')
  // The editor stays open after this call, so the condition goes into the same node before it is
  // saved.
  await drawApproval(phone, '总经理', boss)
  await tapOnTop(phone, '高级设置')
  await tapOnTop(phone, '+ 添加条件')
  await phone.getByLabel('条件字段').selectOption('金额')
  await phone.getByLabel('比较').selectOption('>')
  // Narrows the label's matches to the text box, since Playwright refuses to fill a locator that
  // matches several elements.
  await phone.getByLabel('值', { exact: true }).and(phone.locator('input')).fill('50000')
  await tapOnTop(phone, '保存')
  // The draft outlives the page.
  await visit(phone, 'vFlowConfig')
  await tap(phone, '继续编辑')
  await tap(phone, '发布')
  // 采购, its parallel branch and 总经理 make three nodes, against two in the classic flow, where one
  // node holds both buyer and accountant.
  await agree(phone, '字段 1 个 ｜ 审批节点 3 个')

  // Decisions have to come from the person awaited, so each name leads to the page signed in as
  // that person.
  const devices = {
    [boss]: desk,
    [buyer]: await opened('manager', 'vNewDoc'),
    [accountant]: await opened('staff', 'vNewDoc'),
  }
  const { rows: templates } = await request(desk, '/lists/window?list=templates')

  /** Whose turn it is after filing and after each approval. */
  async function turns(name: string, amount: string) {
    const template = templates.find((each: { name: string }) => each.name === name).id
    let doc: ApprovalDocument = await request(devices[boss]!, '/approval/docs', {
      template,
      vals: { 金额: amount },
    })
    const all = []
    // Each round notes everyone awaited and lets the first of them approve. The reply replaces
    // `doc`, so the next decision carries the current step and the loop ends once the status moves
    // on.
    while (doc.st === '待审批') {
      const names = awaited(doc).map((who) => who.name)
      all.push(names)
      doc = await request(devices[names[0]!]!, '/approval/decide', {
        no: doc.no,
        step: doc.step,
        ok: true,
        op: '',
      })
    }
    return [...all, doc.st]
  }
  for (const name of ['采购申请', '物资申购']) {
    // 50000 is not above the limit, so the flow ends after buyer and accountant. One cent more
    // brings in the boss as a third turn.
    expect(await turns(name, '50000')).toEqual([[buyer, accountant], [accountant], '已通过'])
    expect(await turns(name, '50000.01')).toEqual([[buyer, accountant], [accountant], [boss], '已通过'])
  }
})

test('two editors of one flow are told of each other, and neither loses a draft', async () => {
  const [classic, canvas] = [
    await opened('admin', 'vCondMgr', 'desktop'),
    await opened('admin', 'vFlowConfig'),
  ]
  await classic.click('.card:has(h2:has-text("加班")) button:has-text("流程设计")')
  await classic.getByLabel('节点审批时限（小时）').fill('6')
  await tap(classic, '保存时限')
  await agree(classic, '审批时限已保存')
  // This move stays unsaved while the canvas publishes, which is what makes the later 保存流程
  // collide.
  await classic.getByLabel('上移二级审批').click()

  await tap(canvas, '加班申请')
  await tap(canvas, '流程设计')
  await canvas.getByLabel('删除二级审批').click()
  // Going offline makes the publish fail. The same draft must then go out on the second attempt
  // without being drawn again.
  await canvas.context().setOffline(true)
  await tap(canvas, '发布')
  await agree(canvas, '草稿已保留')
  await canvas.context().setOffline(false)
  await tap(canvas, '发布')
  await agree(canvas, '已存在同名模板「加班申请」')
  await agree(canvas, '审批节点 1 个')

  await tap(classic, '保存流程')
  await agree(classic, '刚被其他人修改过')
  await tap(classic, '载入最新流程')
  await tapInSheet(classic, '放弃')
  // Waiting for the count of one node proves that the canvas's version has replaced the local one
  // before it is saved again.
  await classic.waitForSelector('.head :text("1 个审批节点")')
  await tap(classic, '保存流程')
  await agree(classic, '流程已保存')

  // The classic page has saved since the canvas published, so another publish from the canvas must
  // bring the notice about someone else's change.
  await visit(canvas, 'vApprovalCenter')
  await canvas.click('.appr-tabs button:has-text("设置")')
  await tap(canvas, '创建审批表单')
  await tap(canvas, '发布')
  await canvas.waitForSelector('.box-body:has-text("在你编辑期间被其他人修改过")')
})

test('a free document publishes its form and files it; a worker is kept out of the designers', async () => {
  const page = await opened('admin', 'vFlowConfig')
  await newTemplate(page, '备用金')
  // The designer goes on working after the next screen has refused to open.
  await page.click('.flow-plus')
  await tapOnTop(page, '审批人')
  await tapOnTop(page, '取消')
  await tap(page, '下一步')
  await agree(page, '还没有选择人员')
  // With the unstaffed node gone the flow has no nodes, and that is accepted. The filed document
  // still gets 一级审批 by the boss.
  await page.getByLabel('删除审批人').click()
  await page.waitForSelector('text=审批流程图 · 0 个节点')
  await tap(page, '下一步')
  await page.getByLabel('金额').fill('800')
  await tap(page, '提交单据')
  await agree(page, `审批链：一级审批（${boss}）`)
  await page.waitForSelector('.tile:has-text("备用金")')

  const worker = await opened('staff', 'vTplManage')
  await agree(worker, '仅限管理层管理员操作')
  // `count` does not wait, so it is read only after the refusal has appeared. Earlier, zero could
  // just mean that nothing was drawn yet.
  expect(await worker.locator('text=模板管理').count()).toBe(0)
})
