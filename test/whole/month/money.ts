/** The month's money: the books, what suppliers get and the customer pays, and the wages. */
import { editOf } from '../../../api/edits'
import { addPhotos } from '../../purchasing/steps'
import { accountant, everybody, keeper, owner, seller, worker } from './factory'
import { agree, choose, fill, go, press, sees, shows, tap, tapInRow } from './hands'

/**
 * Enrolling comes first: the records read next are searched by user id, and a person without one
 * would stop the step at `record.no`.
 */
export async function takeOnThePeople() {
  await owner.send('POST /hr/emp/enrol')
  const records = await owner.send('GET /hr/emps')
  for (const [{ id }, pos, salary] of [
    [owner, '总经理', 13_050],
    [seller, '业务主管', 8700],
    [keeper, '仓管', 6525],
    [accountant, '会计', 8700],
    [worker, '操作工', 3000],
  ] as const) {
    const record = records.find(({ userId }) => userId === id)!
    await owner.send('POST /hr/emp/save', { no: record.no, ...editOf(record, { pos, salary }) })
  }
  // This right goes by the user's id, whereas the attendance group below lists employee numbers.
  await owner.send('POST /stock/perm/set', { user_id: keeper.id, see_price: 1 })
  // The month's punches at 07:40 and 17:10 lie just outside these hours, so nobody comes late or
  // leaves early.
  const hours = {
    in: '08:00',
    out: '17:00',
    rest: '',
    flex: 0,
    late: 5,
    latePen: '',
    absent: 60,
    absentPen: '',
  }
  const place = { place: '厂区', range: 200, coord: '' }
  await owner.send('POST /att/group/save', {
    id: 0,
    name: '白班',
    ...hours,
    ...place,
    users: records.map(({ no }) => no),
  })
}

/**
 * One debit and one credit of 100,000 keep the two subjects in balance, as the message must
 * confirm.
 */
export async function openTheBooks() {
  const books = await go(accountant, '费控中心', '数据体检', '📥 导入期初')
  await fill(books, { 科目余额表: '1002,银行存款,100000,\n4001,实收资本,,100000' })
  await press(books, '覆盖导入')
  await sees(books, '已录 2 个科目，借贷平衡')
  await press(books, '关闭')
}

/**
 * Enters a voucher of two lines with the same amount on both sides, so it balances. The wait for
 * its row at the end shows that it was saved.
 */
async function bookByHand(summary: string, debit: string, credit: string, amount: number) {
  const books = await go(accountant, '费控中心', '财务报表', '记账凭证', '+ 新建凭证')
  await fill(books, { 摘要: summary })
  for (const [line, subject, side] of [
    [1, debit, '借方'],
    [2, credit, '贷方'],
  ] as const) {
    // Both lines have fields with the same labels, so these are looked up within the line's own
    // group.
    const fields = books.getByRole('group', { name: `第 ${line} 行` })
    await choose(fields, '科目', subject)
    await fill(fields, { [side]: amount })
  }
  await press(books, '保存凭证')
  await books.locator('.row', { hasText: summary }).waitFor()
}

/**
 * The 29,500 owed is 600 sheets of steel at 40, which makes 24,000, and 110 bags of powder at 50,
 * which makes 5,500. The steel is paid through a payment order, and 3,000 of the powder by a
 * voucher.
 */
export async function payTheSuppliers() {
  const phone = await go(keeper, '费控中心', '采购付款', '生成付款单')
  await fill(phone, { 发票号码: '25330000000000000777' })
  await addPhotos(phone)
  await press(phone, '发票验真')
  await sees(phone, '未连接税务查验平台')
  // Without the tax platform the invoice stays unverified, but the sheet still lets the keeper go
  // on.
  await press(phone, '下一步')
  await press(phone, '确认生成')
  await sees(phone, '待付款')

  // A payment order is no payment yet.
  await shows(await go(owner, '业务全链路', /^全链路/), { 应付账款: '¥29,500' })

  const books = await go(accountant, '费控中心', '采购付款', /^付款单/)
  // The order that was open before has a button of the same name, which only leads here.
  await books.getByRole('button', { name: /预付款冲抵/ }).waitFor()
  await tap(books, '上传打款凭证')
  await books.getByLabel('实付金额').waitFor()
  await addPhotos(books)
  await press(books, '确认已付款')
  await sees(books, '打款凭证 1 张')
  // The warehouse's orders have no payment orders.
  await bookByHand('付喷塑粉货款', '应付账款', '银行存款', 3000)
}

export async function invoiceAndCollect() {
  const books = await go(accountant, 'ERP 业务', '成品销售', '发票管理')
  await tapInRow(books, '北岸家具', '开票')
  await agree(books, '确认开具发票')
  await agree(books, '发票已开具')
  await go(accountant, '费控中心', '应收账款')
  await shows(books, { 应收余额: '¥113,000' })
  // `tap` takes the first match, and a plain string would also match longer names that contain it.
  await tap(books, /^收款$/)
  await fill(books, { 收款金额: 80_000 })
  await agree(books, '收款金额')
  await shows(books, { 应收余额: '¥33,000' })
}

export async function askForLeave() {
  const phone = await go(worker, '请假申请')
  await fill(phone, { 开始日期: '2031-12-25', 结束日期: '2031-12-26', 请假事由: '搬家' })
  await tap(phone, '提交申请')
  await agree(phone, '请假申请已提交')
  await agree(await go(owner, '智能人事', '请假审批', /^通过$/), '何小川 的请假单 已通过')
  // `punch` reads this list for each day, so the dates must be in it before `on` reaches them.
  // They are a Thursday and a Friday, two of the month's 23 workdays.
  worker.away.push('2031-12-25', '2031-12-26')
}

/**
 * The piece wage is 50,000 at 0.12, or 6,000: 2,400 from the first shift, 1,200 from the report on
 * the screen and 40 times 60 from the small ones. The two payouts, 29,811 and 7,808, add up to the
 * 37,619 that was approved.
 */
export async function payTheWages() {
  const books = await go(accountant, '费控中心', '工资发放', '部门工资核算')
  await sees(books, '完成 50,000 件，报工工资合计 ¥6,000', '月薪 ¥6,525，出勤 23 天')
  await tap(books, '自动核算')
  await sees(books, '已按考勤与工单自动核算 4 人工资')
  // A worker who is paid by the piece came on more days than were reported.
  await agree(books, '何小川')
  await tap(books, '提交工资核算')
  await agree(books, '工资核算单已提交')

  // In a new company the owner stands in for everybody: one approval serves all nodes up to the payment.
  async function passTheCalculation() {
    const office = await go(owner, '待办中心')
    await office.locator('.todos', { hasText: 'SAL-203112-01' }).getByRole('button', { name: '处理' }).click()
    await tap(office, '✅ 通过')
    return office
  }
  await agree(await passTheCalculation(), '流转至：财务打款')
  // The first pass ended at the payment node. This one opens the payment itself, which wants its
  // photos before it can be confirmed.
  const office = await passTheCalculation()
  await sees(office, '应打款 ¥37,619')
  await addPhotos(office)
  await press(office, '确认打款')
  await agree(office, '单据已通过')

  await go(accountant, '费控中心', '工资发放', '一键发放')
  await agree(books, '合计实发 ¥29,811')
  await agree(books, `已发放 ${everybody.length - 1} 人`)
  // Nobody but the owner pays their own wage.
  await go(owner, '费控中心', '工资发放', '一键发放')
  await agree(office, '合计实发 ¥7,808')
  await agree(office, '已发放 1 人')

  const phone = await go(worker, '工资条')
  await sees(phone, '¥4,950')
  await tap(phone, '确认签收')
  await agree(phone, '确认签收 2031-12')
  await agree(phone, '已确认签收')
}
