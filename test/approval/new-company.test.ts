/*
 * Takes a newly made company from drawing a flow to filing, deciding in batches and filing again.
 * The owner designs on a desktop, the worker files on a phone and the buyer decides, each on a
 * page of their own. The steps must keep their order, because the expected numbers C-1001 to
 * C-1003 follow from the order of filing in a company without earlier documents.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agree, openHouse, openTab, tap } from '../browser'
import { newCompany } from '../company'
import { answer, tapOnTop } from './steps'

const house = await openHouse()
const owner = await newCompany(house)
const [buyer, worker] = [await owner.hire('顾采薇', '员工'), await owner.hire('罗小川', '员工')]

const visit = (page: Page, screen: string) => page.goto(`${house.address}local.html?fn=${screen}`)

/**
 * Stops with the editor open, because a role still has to be picked before saving.
 */
async function drawApproval(page: Page, name: string, type: string) {
  await page.locator('.flow-plus').last().click()
  await tapOnTop(page, '审批人')
  await page.getByLabel('节点名称').fill(name)
  await page.getByLabel(type, { exact: true }).check()
}

test('a new company draws a flow of a chosen approver and a role, and decides its documents in batches', async () => {
  // The personnel record ties the buyer's account to the post 采购员. The flow offers that post as a
  // role, and it resolves to 顾采薇.
  await owner.send('POST /hr/emp/save', {
    no: 'E100',
    name: '顾采薇',
    dept: '总经办',
    pos: '采购员',
    userId: buyer.id,
  })
  const desk = await owner.open('fn=vFlowConfig', { size: 'desktop' })
  await tap(desk, '+ 新建模板')
  await answer(desk, '采购申请')
  await desk.click('.palette [title="金额"]')
  await answer(desk, '金额')
  await tap(desk, '流程设计')
  await drawApproval(desk, '同事复核', '发起人自选')
  await tapOnTop(desk, '保存')
  await drawApproval(desk, '采购确认', '角色')
  await tapOnTop(desk, '采购员')
  await tapOnTop(desk, '保存')
  await tap(desk, '发布')
  await agree(desk, '已发布到审批')

  const phone = await worker.open('fn=vNewDoc')
  for (const amount of ['800', '900']) {
    await phone.click('.tile:has-text("采购申请")')
    await phone.getByLabel('金额').fill(amount)
    await tap(phone, '选择审批人')
    await tapOnTop(phone, '顾采薇')
    // The filer must not be offered as approver. The check comes after tapping 顾采薇, when the list
    // is certain to be shown.
    expect(await phone.locator('#peoplePicker :text("罗小川")').count()).toBe(0)
    await tapOnTop(phone, '确定添加')
    // A double click must file only one document, as the count of 2 after two rounds confirms.
    await phone.dblclick('.bar-below .main')
    // The same person appears twice: once chosen by the filer, once through the role.
    await agree(phone, '审批链：顾采薇 → 顾采薇')
  }

  const approver = await buyer.open('', { theme: 'dark' })
  await approver.waitForSelector('.tile:has-text("审批") .count:text-is("2")')
  await openTab(approver, '消息')
  await approver.click('.row:has-text("审批通知") .opens')
  await tap(approver, '批量处理')
  await tap(approver, '批量通过')
  await approver.waitForSelector('text=请先选择单据')
  for (const no of ['C-1001', 'C-1002']) await approver.click(`.row:has-text("${no}")`)
  await tap(approver, '批量通过')
  await approver.waitForSelector('text=已通过 2 单')

  // Passing the first node hands both documents to the second, again to 顾采薇, so they are listed
  // here once more.
  await visit(approver, 'vBatchApprove')
  await approver.click('.row:has-text("C-1002")')
  await tap(approver, '批量驳回（1）')
  await answer(approver, '重复申请')
  await agree(approver, '确认驳回 1 张单据')
  await agree(approver, '已批量驳回 1 张单据')
  await approver.waitForSelector('.row:has-text("C-1001")')

  await visit(phone, 'vMytask')
  await phone.click('.tile:has-text("我的申请")')
  await phone.waitForSelector('.row:has-text("C-1002"):has-text("已驳回")')
  await phone.click('.row:has-text("C-1002") .opens')
  await tap(phone, '修改并重新提交')
  await agree(phone, '以原单据内容重新提交')
  await agree(phone, '新单号：C-1003')
  await visit(approver, 'vApprovalCenter')
  await approver.click('.row:has-text("C-1003") .opens')
  // Filing again starts at the first node and keeps the approver chosen originally, without
  // opening the picker.
  await approver.waitForSelector('text=当前节点：同事复核 · 顾采薇')
})
