/** Group robots of DingTalk and WeCom. A robot's address holds its key, so no message or log names the address. */
import { refuse } from '../base/endpoints'

const ROBOTS = {
  dingtalk: { name: '钉钉机器人', address: 'https://oapi.dingtalk.com/robot/send' },
  wecom: { name: '企业微信机器人', address: 'https://qyapi.weixin.qq.com/cgi-bin/webhook/send' },
}
export type Robot = keyof typeof ROBOTS

/** Refuses every address but that service's own: users type it, and the back end calls it. */
export function checkWebhook(robot: Robot, webhook: string) {
  const { name, address } = ROBOTS[robot]
  if (!webhook) refuse(`未配置${name} Webhook`)
  if (!webhook.startsWith(`${address}?`)) refuse(`这不是${name}的地址，应以 ${address}? 开头`)
}

/** `ROBOT_RELAY` is a server that takes these requests in the services' place, for a network without a way out. */
export async function tellRobot(robot: Robot, webhook: string, content: string) {
  checkWebhook(robot, webhook)
  const { name } = ROBOTS[robot]
  const { origin, pathname, search } = new URL(webhook)
  const reply = await fetch(new URL(pathname + search, process.env.ROBOT_RELAY || origin), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ msgtype: 'text', text: { content } }),
    redirect: 'error',
    signal: AbortSignal.timeout(10_000),
  }).catch(() => refuse(`无法连接${name}`))
  // Both services tell a failure inside a reply of status 200.
  const answer = (await reply.json().catch(() => null)) as { errcode?: number; errmsg?: string } | null
  if (answer?.errcode === 0) return
  const hint = answer?.errcode === 310000 ? '。机器人的安全设置请用关键词「消防」或 IP 地址，不支持加签' : ''
  refuse(`${name}拒绝了消息：${answer?.errmsg ?? `HTTP ${reply.status}`}${hint}`)
}
