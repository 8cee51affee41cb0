/*
 * Walks through the shell of the app in a real browser: signing in and out, tabs, links, changes
 * of company, and what happens when the server, the session or the device's storage fails. The
 * tests share one house, while each opens its own pages in it. The small helpers at the top wait
 * for a heading, a dialog or a toast, so most steps need no assertion of their own: a text that
 * doesn't appear ends in a timeout. Where a test listens for a request or a response, it does so
 * before the step that causes it.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { COMPANY, openHouse, openTab, OTHER_COMPANY, signIn } from '../browser'

const house = await openHouse()

/**
 * The text goes into a quoted selector and matches as a part of the heading. A text with a double
 * quote in it would break the selector.
 */
const heading = (page: Page, text: string) => page.waitForSelector(`#content h1:has-text("${text}")`)
const says = (page: Page, text: string) => page.waitForSelector(`dialog:has-text("${text}")`)
const toast = (page: Page, text: string) => page.waitForSelector(`.toast:has-text("${text}")`)

// Each row is a role, a window size and a tile which that role finds on its workbench.
test.each([
  ['admin', 'desktop', '客户管理'],
  ['manager', 'phone', '客户管理'],
  ['staff', 'phone', '审批'],
] as const)('%s works at a %s: signs in, opens every tab, goes back, signs out', async (role, size, tile) => {
  const page = await house.open({ size })
  await signIn(page, role)
  await page.click(`.tile:has-text("${tile}")`)
  await page.click('#content button:has-text("返回")')
  await page.waitForSelector(`.tile:has-text("${tile}")`)
  // Pairs of a tab's label and a text in the heading it opens; they differ for the to-do list and
  // for the user's own page.
  for (const [tab, title] of [
    ['消息', '消息'],
    ['待办', '待办中心'],
    ['通讯录', '通讯录'],
    ['我的', '未实名'],
  ] as const) {
    await openTab(page, tab)
    await heading(page, title)
  }
  // count() doesn't wait, but the loop has already waited for the last heading. Staff get no
  // button for administration, the other two roles get exactly one.
  expect(await page.locator('#side button:has-text("管理后台")').count()).toBe(role === 'staff' ? 0 : 1)
  // The first attempt is cancelled. That the button can be pressed again shows that cancelling
  // left the session alone.
  await page.click('text=退出登录')
  await page.click('dialog button:has-text("取消")')
  await page.click('text=退出登录')
  await page.click('dialog button:has-text("确定")')
  await page.waitForSelector('#u')
  // Signing out must outlast the page: a reload may not bring the session back.
  await page.reload()
  expect(await page.isVisible('#u')).toBe(true)
})

test('a user moves to another company, and a reload stays there', async () => {
  const page = await house.open()
  await signIn(page, 'admin')
  // This company has a finance department and the other one has no departments, so the same screen
  // tells at the end whose data is shown.
  await page.goto(`${house.address}local.html?fn=vOrg`)
  await page.waitForSelector('.dept:has-text("财务部")')
  await openTab(page, '我的')
  await page.click('text=切换企业')
  // The company the user is in can't be chosen again.
  expect(await page.isDisabled(`#swOv .row:has-text("${COMPANY}")`)).toBe(true)
  await page.click(`#swOv .row:has-text("${OTHER_COMPANY}")`)
  await toast(page, `已切换到 ${OTHER_COMPANY}`)
  await page.waitForSelector('.page:has-text("青禾包装") .tiles')
  await page.reload()
  await page.waitForSelector('.page:has-text("青禾包装") .tiles')
  await page.goto(`${house.address}local.html?fn=vOrg`)
  await page.waitForSelector('#content:has-text("还没有部门")')
})

test('a device without room for anything keeps its user signed in, also in another company', async () => {
  const page = await house.open()
  await page.evaluate(() => {
    // Fills the storage with ever smaller pieces, from 4,194,304 characters down to one. The size
    // is part of the key, so no round overwrites an earlier one.
    for (let size = 2 ** 22; size >= 1; size /= 2) {
      try {
        // Has no end condition: the loop ends when setItem throws because the quota is reached.
        for (let at = 0; ; at++) localStorage.setItem(`full-${size}-${at}`, 'x'.repeat(size))
      } catch {
        // Less of it may still fit.
      }
    }
  })
  await signIn(page, 'admin')
  await page.reload()
  await page.waitForSelector('.tiles')
  await openTab(page, '我的')
  await page.click('text=切换企业')
  await page.click(`#swOv .row:has-text("${OTHER_COMPANY}")`)
  await page.waitForSelector('.page:has-text("青禾包装") .tiles')
})

test('a link opens its screen once the session is there, and what shows no counts asks for none', async () => {
  const page = await house.open()
  const asked: string[] = []
  page.on('request', (request) => {
    // Only the path and the query are kept, so that expectations don't depend on the house's
    // address.
    const { pathname, search } = new URL(request.url())
    asked.push(pathname + search)
  })
  // A screen is drawn again where the user's rights become known only after it, so what it asks for may come twice.
  const counts = (of: RegExp) => [...new Set(asked.splice(0).filter((path) => of.test(path)))]
  await signIn(page, 'admin', OTHER_COMPANY)
  // Forgets what signing in has asked for. After this, each call of counts empties the list as
  // well, so it tells only what was asked since the call before.
  asked.length = 0
  await openTab(page, '待办')
  await page.waitForSelector('#content:has-text("暂无待办")')
  expect(counts(/^\/api\/.*todo/)).toEqual(['/api/todo/board'])
  await openTab(page, '工作台')
  await page.waitForSelector('.tiles')
  // The workbench brings the count with it.
  await expect.poll(() => counts(/^\/api\/(dashboard|todo)/)).toEqual(['/api/dashboard/cfg'])

  await page.goto(`${house.address}?go=hr&embed=1`)
  await page.waitForSelector('#content:has-text("智能人事")')
  // The page takes go out of its address once it has opened the screen, but keeps embed, which
  // also hides the top bar.
  expect([await page.isVisible('.top'), new URL(page.url()).search]).toEqual([false, '?embed=1'])
  // The next line expects that something did not happen, so late requests must have had their
  // chance first.
  await page.waitForLoadState('networkidle')
  expect(counts(/^\/api\/.*(corp|notice|todo)/)).toEqual([])
})

test('while the server is away, screens say so and keep what was typed; then they go on', async () => {
  // One page has a session when the server goes away, the other still shows the sign-in card.
  const [page, card] = [await house.open(), await house.open()]
  // The tabs load by themselves soon after the start of a session.
  const tabs = page.waitForResponse(/\/mine-/)
  await signIn(page, 'manager')
  // The code of the tabs has to be there before the server stops, or the tabs opened below
  // couldn't be drawn at all.
  await tabs
  await openTab(page, '通讯录')
  await page.fill('.search', '国梁')
  await house.stop()
  await card.fill('#u', '13800000001')
  await card.fill('#p', 'whatever')
  await card.click('#loginBtn')
  await toast(card, '❌ 账号或密码错误（连续失败 5 次将锁定 10 分钟）')
  // A failed attempt must leave both fields as they were typed.
  expect([await card.inputValue('#u'), await card.inputValue('#p')]).toEqual(['13800000001', 'whatever'])
  expect(await page.inputValue('.search')).toBe('国梁')
  await openTab(page, '我的')
  await page.click('text=切换企业')
  await says(page, '网络错误')
  await page.keyboard.press('Escape')
  await openTab(page, '消息')
  await page.waitForSelector('#content:has-text("网络错误")')
  await house.start()
  // The screen may have asked again by itself.
  page.click('#content button:has-text("重试")').catch(() => {})
  // Holds whether the button or the screen itself asked again, which is why the click above isn't
  // awaited and may fail.
  await page.waitForSelector('#content:not(:has-text("网络错误"))')
})

test('who signs in on another phone ends the session on the first, which leads back to the card', async () => {
  const [first, second] = [await house.open(), await house.open()]
  await signIn(first, 'staff')
  await signIn(second, 'staff')
  // The first phone learns that its session has ended when it next opens something.
  await openTab(first, '通讯录')
  await says(first, '登录已失效')
  // Whoever holds it may copy what is in sight, and no more.
  await first.click('dialog button:has-text("取消")')
  // Cancelling left the old content in place; the next step away from it leads to the card.
  await openTab(first, '消息')
  await first.waitForSelector('#u')
  expect(await second.isVisible('.tiles')).toBe(true)
})

test('signing out in one window tells the others', async () => {
  const page = await house.open({ size: 'desktop' })
  await signIn(page, 'admin')
  // A page of the same context shares its storage with the first one, so it opens signed in.
  const other = await page.context().newPage()
  await other.goto(house.address)
  await openTab(other, '我的')
  // The back end already refuses the first window while the second one still waits for its answer.
  await other.route('**/api/auth/logout', async (route) => {
    const response = await route.fetch()
    // The answer to the sign-out is held back until the first window has been refused. Waiting for
    // the 401 starts before the event that makes the window ask, so it can't be missed.
    await Promise.all([
      page.waitForResponse((each) => each.status() === 401),
      // The test may have reloaded that window before this answer is back.
      page.evaluate(() => document.dispatchEvent(new Event('visibilitychange'))).catch(() => {}),
    ])
    await route.fulfill({ response })
  })
  await other.click('text=退出登录')
  await other.click('dialog button:has-text("确定")')
  await says(page, '已在其他窗口退出登录')
  // The window hears of the sign-out twice, by its own 401 and from the other window, but may show
  // only one dialog.
  expect(await page.locator('dialog').count()).toBe(1)
  await page.click('dialog button:has-text("重新进入")')
  await page.waitForSelector('#u')
  await other.unrouteAll({ behavior: 'ignoreErrors' })
})

test('a link that is refused leaves the user at the workbench', async () => {
  const page = await house.open()
  await signIn(page, 'staff')
  await page.goto(`${house.address}local.html?fn=vFlowConfig`)
  await says(page, '权限不足')
  await page.click('dialog button')
  await page.waitForSelector('#content .tiles')
})

test('a name with quotes and markup shows as text', async () => {
  const name = `<img src=x onerror="alert(1)"> O'Hara`
  const page = await house.open()
  await signIn(page, 'admin', OTHER_COMPANY)
  // The function runs in the browser, where the test's variables don't exist, so the name is
  // handed over as an argument.
  const saved = await page.evaluate(async (name) => {
    const reply = await fetch('/api/hr/emp/save', {
      method: 'POST',
      headers: {
        authorization: `Bearer ${localStorage.getItem('ly_token')}`,
        'content-type': 'application/json',
      },
      body: JSON.stringify({ no: 'E900', name, dept: '"<b>部门</b>', pos: '' }),
    })
    return reply.json()
  }, name)
  expect(saved).toMatchObject({ ok: true })
  await page.reload()
  // Without the list of members, the address book shows the employees.
  await page.route('**/api/member/list', (route) => route.abort())
  await openTab(page, '通讯录')
  await page.waitForSelector('.dept-name:has-text("<b>部门</b>")')
  // Had the name been read as markup, the image would be an element and only the text after it
  // would be left in the row.
  expect(await page.locator('.row .opens').allTextContents()).toContain(name)
})

test('a page that was open while the system was updated offers to start afresh', async () => {
  const page = await house.open()
  await page.route('**/phone-sign-in-*.js', (route) => route.fulfill({ status: 404 }))
  // After a part of the code fails to load, the page fetches local.html to find out whether it has
  // changed.
  const looked = page.waitForResponse('**/local.html')
  await page.click('text=手机验证码登录')
  await toast(page, '网络错误，请重试')
  // Waits for the whole body, so that the page has what it needs to decide. It is unchanged here,
  // so no dialog may follow.
  await (await looked).finished()
  expect(await page.locator('dialog').count()).toBe(0)

  // A page that names another script is what an update looks like from the browser. It is served
  // once, so that entering again loads the real one.
  const updated = '<script type="module" src="/factory/assets/local-new.js"></script>'
  await page.route('**/local.html', (route) => route.fulfill({ body: updated }), { times: 1 })
  await page.click('text=手机验证码登录')
  await says(page, '系统已更新')
  // Has to come before entering afresh, or the code for signing in by phone would be refused
  // again.
  await page.unroute('**/phone-sign-in-*.js')
  await page.click('dialog button:has-text("重新进入")')
  await page.click('text=手机验证码登录')
  await page.waitForSelector('#lgov')
  // The refused script leaves faults of its own, which are expected. Any other fault fails the
  // test.
  const faults = house.faults()
  expect(faults.filter((fault) => !/404|phone-sign-in/.test(fault))).toEqual([])
})
