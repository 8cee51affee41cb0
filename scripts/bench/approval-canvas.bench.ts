/** The free designer's canvas with 200 nodes, on the main line and in groups of both kinds. */
import type { FlowNode } from '../../api/approval/model'
import { nodeOf } from '../../api/approval/flows'
import { FLOWS } from '../../server/approval/forms/lists'
import { bench, row } from './harness'
import { median } from './figures.mjs'

/** Of every five nodes, one stands on the main line and four in the two columns of a group. */
const nodes = Array.from({ length: 200 }, (_, at): FlowNode => {
  const [group, place] = [Math.floor(at / 5), at % 5]
  const lanes = place
    ? [{ group: `g${group}`, col: place > 2 ? 1 : 0, parallel: group % 2 === 0 }]
    : undefined
  const conds = place === 1 ? [{ field: '请假天数', op: '>' as const, val: group }] : undefined
  return nodeOf(`节点 ${at}`, { id: 1, name: '审批人' }, { lanes, conds })
})

await bench(
  async (change) => FLOWS.put(change, { ...(await FLOWS.get(change, 'leave'))!, nodes }),
  async ({ page, visit }) => {
    await visit('fn=vFlowConfig')
    await page.click('button:has-text("请假申请")')
    await page.click('.tab:has-text("流程设计")')
    await page.waitForSelector('.canvas')

    /** The times of 21 taps, each with its script and layout, on a card or button near the top. */
    const redraw = (...selectors: string[]) =>
      page.evaluate(async (selectors) => {
        const times: number[] = []
        for (let turn = 0; turn < 21; turn++) {
          const canvas = document.querySelector<HTMLElement>('.canvas')!
          const before = `${canvas.scrollHeight}${canvas.textContent}`
          const since = performance.now()
          document.querySelector<HTMLElement>(selectors[turn % selectors.length]!)!.click()
          await new Promise((drawn) => setTimeout(drawn))
          const height = canvas.scrollHeight
          times.push(performance.now() - since)
          if (`${height}${canvas.textContent}` === before) throw new Error('the canvas did not change')
          await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)))
        }
        return times
      }, selectors)

    const zoom = await redraw('[aria-label="缩小"]', '[aria-label="放大"]')
    row('Canvas of 200 nodes: a step of zoom', median(zoom), 'at most 16 ms')
    const deletion = await redraw('.flow-node[data-at="0"] [aria-label^="删除"]')
    row('  redraw after deleting the first node', median(deletion), 'at most 16 ms')
  },
)
