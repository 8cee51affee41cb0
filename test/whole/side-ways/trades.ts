/** Ways of companies that are no printers, and of those that sell or operate the platform. */
import { agree, fill, type House, openTab, press, tap } from '../../browser'
import { newCompany } from '../../company'
import { blank, demoAdmin, PICTURE, type SideWays } from './way'

/** The administrator of the company that operates the platform, with a device. */
async function theOperator(house: House) {
  const { page, send } = await demoAdmin(house)

  /** Passes the case of that name through all its stages. */
  async function pass(name: string, idno?: string) {
    // The case is looked up again before each decision, because `version` has to be the current
    // one. A case of two stages takes two decisions, and the third lookup finds nothing and ends
    // the recursion. A name that has no case at all returns just as quietly, so a mistake shows
    // only in a later step.
    const waiting = (await send('GET /operator/cases')).cases.find((each) => each.name === name)
    if (!waiting) return
    const { kind, id, version } = waiting
    await send('POST /operator/decide', { kind, id, version, pass: true, idno })
    await pass(name, idno)
  }
  return { page, pass }
}

/** The cards of an industry's workbench that open a calculator. */
const CALCULATORS = [
  ['textile', { 裁床排料: 'vCutPlan' }],
  ['electron', { 线束线长: 'vWireLen' }],
  ['chem', { 配料单计算: 'vFormula', 效期预警: 'vShelfLife', 模具寿命: 'vMoldLife' }],
] as const

export const OF_TRADES: SideWays = {
  'a service provider and the operator': {
    screens: [
      'agPendingPage',
      'agProfilePage',
      'agNew',
      'vLeadFile',
      'vLeadEdit',
      'agStaffPage',
      'agStaffAddPage',
      'vISV',
      'vPlatReview',
      'vFace',
    ],
    async go(house, check) {
      const owner = await newCompany(house)
      // The phone is that of the owner's own account. The form's remaining fields are sent empty
      // by `blank`.
      await owner.send('POST /agent/apply', {
        ...blank('owner_phone', 'addr', 'scale', 'emp_count', 'biz_years', 'experience', 'website'),
        ...blank('contact', 'city', 'region', 'remark'),
        name: '海棠渠道',
        phone: (await owner.send('GET /me')).user.phone,
        level: 'city',
        province: '重庆',
        license_no: '91500',
        license_img: PICTURE,
        owner_name: '沈海棠',
      })
      const page = await owner.open('go=agent')
      await check(page, 'agPendingPage')

      // The operator works on a page of its own, next to the owner's. Both of the operator's
      // screens are inspected before `pass`, while the application is still waiting to be decided.
      const operator = await theOperator(house)
      await tap(operator.page, '支付服务商')
      await check(operator.page, 'vISV')
      await tap(operator.page, '返回工作台')
      await tap(operator.page, '平台审核')
      await check(operator.page, 'vPlatReview')
      await operator.pass('海棠渠道')

      // The owner's page was loaded while the application was pending, so it is loaded again to
      // show the approved provider.
      await page.goto(`${house.address}local.html?go=agent`)
      await tap(page, '新增客户')
      await check(page, 'agNew')
      await fill(page, { 企业名称: '晨光印务', 联系人: '何远', 电话: '13600000012', 省: '重庆' })
      await tap(page, '保存并报备')
      await agree(page, '报备')
      await tap(page, '晨光印务')
      await check(page, 'vLeadFile')
      await tap(page, '编辑资料')
      await check(page, 'vLeadEdit')
      // The first return leads from the editor to the customer's file, the second from there to
      // the page that has 我的档案.
      await tap(page, '返回')
      await tap(page, '返回')
      await tap(page, '我的档案')
      await check(page, 'agProfilePage')
      await tap(page, '返回')
      await tap(page, '我的员工')
      await tap(page, '添加员工')
      await check(page, 'agStaffAddPage')
      await page.getByLabel('员工姓名').fill('小周')
      await page.getByLabel('也是登录账号').fill('13600000011')
      await page.getByLabel('登录密码').fill('zhou-123')
      await tap(page, '确认添加')
      await agree(page, '13600000011')
      await check(page, 'agStaffPage')

      // The case is found by the person's name this time, not by the provider's. The same number
      // goes with the application and with each decision on it, and the face is recorded only
      // after these.
      const idno = '11010519491231002X'
      await owner.send('POST /me/realname', { name: '沈海棠', idno })
      await operator.pass('沈海棠', idno)
      await page.goto(`${house.address}local.html?fn=vRealname`)
      await tap(page, '开始录脸')
      await check(page, 'vFace')
    },
  },

  'a store': {
    screens: ['vStoreDash', 'shWizard', 'shImportOpen'],
    async go(house, check) {
      // The industry is given twice: the company is founded with it, and the page is opened with
      // it.
      const page = await (await newCompany(house, '林芳', 'shop')).open('', { industry: 'shop' })
      await tap(page, '立即开通')
      await check(page, 'shWizard')
      await press(page, '卤味熟食')
      await press(page, '下一步')
      await page.getByLabel('店名').fill('林记卤味')
      await press(page, '创建店铺')
      await press(page, '先跳过')
      await press(page, '继续')
      await press(page, '进入我的网店')
      await openTab(page, '工作台')
      await check(page, 'vStoreDash')
      await tap(page, '批量导入')
      await check(page, 'shImportOpen')
    },
  },

  'other industries': {
    screens: CALCULATORS.flatMap(([, cards]) => Object.values(cards)),
    async go(house, check) {
      // `screens` above is drawn from the same table, so a card added there is both tapped here
      // and required by the test. As it stands, that makes five screens: one each for textile and
      // electron, and three for chem.
      for (const [industry, cards] of CALCULATORS) {
        const page = await (await newCompany(house, '沈海棠', industry)).open('', { industry })
        for (const [card, screen] of Object.entries(cards)) {
          await tap(page, card)
          await press(page, '开始计算')
          await check(page, screen)
          // Escape closes the calculator, so that the next card of the same workbench can be
          // tapped; chem has three in a row.
          await page.keyboard.press('Escape')
        }
      }
    },
  },
}
