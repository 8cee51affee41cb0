/** Ways that need colleagues, guests or friends. */
import type { Page } from 'playwright-core'
import { renderSVG } from 'uqr'
import { agree, fill, openTab, press, tap } from '../../browser'
import { newCompany } from '../../company'
import { blank, demoAdmin, PICTURE, type SideWays } from './way'

/** Gives the scanner a picture of that code. */
async function scan(page: Page, code: string) {
  // The wait for the chooser begins before the press that opens it and is awaited after it. Begun
  // afterwards, it could miss the event.
  await page.click('#scanBtn')
  const chooser = page.waitForEvent('filechooser')
  await press(page, '从相册选择二维码')
  // A width and a height give the picture a fixed size of 400 by 400, rather than one left to
  // whatever draws it. `replace` changes the first `<svg` only.
  const picture = renderSVG(code, { border: 4 }).replace('<svg', '<svg width="400" height="400"')
  await (
    await chooser
  ).setFiles({ name: 'code.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(picture) })
}

export const OF_PEOPLE: SideWays = {
  'scanned codes': {
    screens: ['vJoinInvite', 'vFriendAdd', 'vFriendChat', 'vDeviceClaim'],
    async go(house, check) {
      // Two companies are needed, as both the invitation and the friend have to come from outside
      // the owner's own.
      const [owner, neighbour] = [await newCompany(house), await newCompany(house, '韩松')]
      const page = await owner.open()
      const invitation = await neighbour.send('POST /company/invite/create', { deptName: '', expireDays: 7 })
      await scan(page, invitation.code)
      await check(page, 'vJoinInvite')

      const own = await owner.send('GET /friend/qr')
      // The neighbour asks first, with the id and the code that the owner's own QR code stands
      // for. When the owner then scans the neighbour's code, a request is already waiting, and the
      // screen offers 同意加好友.
      await neighbour.send('POST /friend/add', { uid: own.id, code: own.code })
      await scan(page, (await neighbour.send('GET /friend/qr')).code)
      await check(page, 'vFriendAdd')
      await tap(page, '同意加好友')
      await agree(page, '你们已成为好友')
      // One message from each side, sent once the two are friends, so that the chat shows both
      // directions.
      await neighbour.send('POST /friend/msg', { fid: owner.id, content: '样品明天寄出' })
      await owner.send('POST /friend/msg', { fid: neighbour.id, content: '好的，收到后告诉你' })
      await tap(page, '韩松')
      await check(page, 'vFriendChat')

      const lamp = {
        id: 0,
        name: '工位台灯',
        type: 'light',
        room: '办公室',
        protocol: 'demo',
        dev_id: '',
      } as const
      const { id } = await owner.send('POST /home/device/save', lamp)
      const { url } = await owner.send('POST /home/device/qr', { id })
      // `new URL` takes either form: a relative link is completed with the address of the house,
      // and an absolute one stays as it is.
      await page.goto(new URL(url, house.address).href)
      await check(page, 'vDeviceClaim')
    },
  },

  'a copied document': {
    screens: ['vDocView'],
    async go(house, check) {
      const { page } = await demoAdmin(house)
      await openTab(page, '消息')
      await page.click('summary:has-text("传阅/抄送我的单据")')
      // The selector asks for an open `details`, so it matches only after the click on the
      // summary. Of several matching rows, `page.click` takes the first.
      await page.click('details[open] .row .opens')
      await check(page, 'vDocView')
    },
  },

  'a worker’s day': {
    screens: ['vVisitorApprove', 'vSysNotices', 'vFieldStats', 'vReportQty'],
    async go(house, check) {
      const owner = await newCompany(house)
      const worker = await owner.hire('罗小川', '员工')
      // The owner registers the guest, but the host is the worker, by name and by id. The request
      // to receive the guest therefore shows up on the worker's page, which is the one opened
      // below.
      await owner.send('POST /park/access/visitor/save', {
        ...blank('plate_no', 'idcard'),
        name: '何远',
        phone: '13600000012',
        org: '晨光印务',
        reason: '看样',
        host: '罗小川',
        host_id: worker.id,
      })
      await worker.send('POST /att/field/submit', {
        reason: '给晨光印务送样',
        type: '送货',
        kind: '上班打卡',
        loc: '30.27, 120.15',
        unlocated: false,
        photo: '门口.png',
        picture: PICTURE,
      })
      const page = await worker.open()
      await page.click('#aiFab')
      // No button leads to this screen here: the sentence typed into the field has to be
      // understood as a report of production.
      await page.fill('#aiText', '生产了500个')
      await page.press('#aiText', 'Enter')
      await check(page, 'vReportQty')

      await openTab(page, '消息')
      // More than one card has a 查看全部, so the card is picked by its text first and the link is
      // looked for inside it.
      await page.locator('.card', { hasText: '系统通知' }).getByText('查看全部').click()
      await check(page, 'vSysNotices')
      await tap(page, '返回消息')
      await page.locator('.card', { hasText: '✓ 同意接待' }).getByText('查看全部').click()
      await check(page, 'vVisitorApprove')

      await openTab(page, '工作台')
      await tap(page, '考勤打卡')
      await tap(page, '统计 ›')
      await check(page, 'vFieldStats')
    },
  },

  'a colleague’s records': {
    screens: ['vMemberEdit', 'showAssessSaved', 'vAssessDetail'],
    async go(house, check) {
      const owner = await newCompany(house)
      await owner.hire('罗小川', '员工')
      // This follows the hire, so that the new worker is already there when it runs.
      await owner.send('POST /hr/emp/enrol')
      const page = await owner.open('go=hr')
      await tap(page, '员工考核')
      await tap(page, '新增考核单')
      await page.getByLabel('考核事项').fill('设备防护罩未复位')
      await tap(page, '保存考核单')
      await check(page, 'showAssessSaved')
      await tap(page, '查看考核记录')
      await tap(page, '总经办')
      await check(page, 'vAssessDetail')

      await openTab(page, '通讯录')
      await tap(page, '罗小川')
      await tap(page, '编辑员工资料')
      await check(page, 'vMemberEdit')
    },
  },

  'a meeting and a stream': {
    screens: ['vMeetRoom', 'replayLive'],
    async go(house, check) {
      const page = await (await newCompany(house)).open()
      await openTab(page, '消息')
      await tap(page, '发起直播')
      // The test's browser flags supply a fake camera and microphone and grant their use, so
      // neither the stream nor the meeting stops at a prompt. The stream is ended at once, because
      // the replay is opened from its record.
      await press(page, '开始直播')
      await press(page, '结束直播')
      await press(page, '看记录')
      await tap(page, '查看回放')
      await check(page, 'replayLive')

      await openTab(page, '消息')
      await tap(page, '视频会议')
      await tap(page, '预约会议')
      await fill(page, { 会议主题: '排产会' })
      await tap(page, '创建会议')
      await press(page, '立即发起')
      await check(page, 'vMeetRoom')
    },
  },
}
