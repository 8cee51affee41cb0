/*
 * Runs the notification dialog against canned replies and checks the last request that it sends.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { answer, enter, openPage } from '../../testing/page'
import { setChannels } from './channels'

beforeEach(() => openPage())

test('a robot that was only tested is switched off again by whoever saves without its tick', async () => {
  enter()
  const stored = {
    app: 1,
    targets: '',
    dingtalk: 0,
    dingtalk_url: '',
    wecom: 0,
    wecom_url: '',
    robot: 'dingtalk',
  } as const
  const sent = answer({
    'GET /park/fire/notify': stored,
    'POST /park/fire/notify/save': null,
    'POST /park/fire/notify/test': null,
  })
  await setChannels()
  await page.getByLabelText('Webhook 地址').fill('https://oapi.dingtalk.com/robot/send?access_token=1')
  await page.getByText('发送测试消息').click()
  await expect.element(page.getByText('测试消息已发送，请查看群')).toBeVisible()
  await page.getByText('保存通知配置').click()
  await expect.element(page.getByText('通知配置已保存')).toBeVisible()
  // The stored dingtalk was 0, yet was says 1, because the successful test has been merged into
  // the stored settings. Without that merge both sides would be 0 and the save would not switch
  // the robot off.
  expect(sent.at(-1)).toEqual(['POST /park/fire/notify/save', { was: { dingtalk: 1 }, now: { dingtalk: 0 } }])
})
