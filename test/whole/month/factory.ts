/**
 * A newly registered factory with five people, in a December of its own. The back end and the devices go by the
 * road's calendar, so a whole month passes in minutes, and today's date doesn't matter.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll } from 'vitest'
import { dayText, instantOf } from '../../../api/times'
import { type Looks, openHouse } from '../../browser'
import { newCompany } from '../../company'
import { agree, go } from './hands'

export const folder = mkdtempSync(join(tmpdir(), 'factory-month-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

let today = '2031-11-30'
export const house = await openHouse({ clock: `${today} 10:00` })

const company = await newCompany(house, '沈海棠')
const devices = new Map<string, Page>()

function atWork(person: Omit<typeof company, 'hire'>, name: string, size: Looks['size']) {
  return {
    ...person,
    name,
    /** The days on which they don't come. */
    away: [] as string[],

    /** Their own device, which stays on until the clock jumps. */
    async device() {
      if (devices.has(name)) return devices.get(name)!
      const page = await house.open({ size })
      devices.set(name, page)
      await page.evaluate((token) => localStorage.setItem('ly_token', token), person.token)
      await page.goto(`${house.address}local.html`)
      await page.waitForSelector('.tiles')
      return page
    },
  }
}

export const owner = atWork(company, '沈海棠', 'desktop')
/** Sells, plans the work and inspects it. */
export const seller = atWork(await company.hire('方立', '中层'), '方立', 'phone')
/** Buys, and keeps the warehouse. */
export const keeper = atWork(await company.hire('顾明', '中层'), '顾明', 'phone')
export const accountant = atWork(await company.hire('林岚', '管理层'), '林岚', 'desktop')
export const worker = atWork(await company.hire('何小川', '员工'), '何小川', 'phone')
export const everybody = [owner, seller, keeper, accountant, worker]

/** The worker punches on his phone on the first day. The month's other punches are sent as requests. */
async function punch(time: string, out: boolean) {
  await moveOnTo(time)
  const isWorkday = new Date(today).getUTCDay() % 6 > 0 && today.startsWith('2031-12')
  const button = out ? '下班打卡' : '上班打卡'
  for (const person of everybody.filter(({ away }) => isWorkday && !away.includes(today))) {
    if (person === worker && today === '2031-12-01')
      await agree(await go(worker, '考勤打卡', button), `${button}成功`)
    else await person.send('POST /att/punch', { coord: '', out })
  }
}

/** A device that stayed on while the clock jumps would end its idle session, so they are all put away. */
async function moveOnTo(time: string) {
  for (const page of devices.values()) await page.context().close()
  devices.clear()
  house.setClock(`${today} ${time}`)
}

/** Lets the days up to `day` pass with their punches, and has the steps done on that day's morning. */
export async function on(day: string, ...steps: (() => Promise<void>)[]) {
  while (today < day) {
    today = dayText(1, instantOf(today))
    await punch('07:40', false)
    await moveOnTo('10:00')
    if (today === day) for (const step of steps) await step()
    await punch('17:10', true)
  }
}
