/*
 * Checks how a kept list passes between memory and the device: per company, on a full device, and
 * when two windows change it. Two lists under one key play the windows. Each changes its rows in
 * memory, and `save` brings them together with what is stored by then.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { companyKey, device } from './device'
import { following } from '../../kit/following'
import { keep, reloadLists } from './lists'

const enter = (id: number, name = '') => device.write('ly_company', { id, name })

// Clearing `localStorage` isn't enough: `device` also holds the session in memory, so the company
// is removed through it. The lists are reloaded last, to follow both.
beforeEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
  device.remove('ly_company')
  reloadLists()
})

describe('a list on this device', () => {
  test('belongs to one company, and is one object for all of them', () => {
    enter(9)
    const list = keep<string>('ly_test_v1', { key: null, demo: () => ['demo'] })
    expect(list).toEqual([])
    list.push('nine')
    list.save()
    enter(8)
    reloadLists()
    expect(list).toEqual(['demo'])
    enter(9)
    reloadLists()
    expect(list).toEqual(['nine'])
  })

  test('a full device keeps what stands, and says so', () => {
    const list = keep<string>('ly_full_v1', { key: null })
    list.push('old')
    list.save()
    // Replaced on the prototype, where `localStorage` has its methods. `device.set` catches the
    // error and answers `full`.
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError')
    })
    list.push('new')
    expect(list.save()).toBe('full')
    expect(document.querySelector('.toast.bad')!.textContent).toBe('设备存储空间已满，未能保存')
    expect(localStorage.getItem('ly_full_v1')).toBe('["old"]')
    // Until there is room, the browser asks before the page is left.
    const leave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
    // `dispatchEvent` gives false when a listener has prevented the event, which is what makes a
    // browser ask.
    expect(leave()).toBe(false)
    vi.restoreAllMocks()
    expect([list.save(), leave()]).toEqual(['kept', true])
  })
})

describe('a list that is open in two windows', () => {
  interface Goods {
    no: number
    name: string
    qty: number
    note?: string
  }
  const START = [
    { no: 1, name: 'a', qty: 100 },
    { no: 2, name: 'b', qty: 100 },
  ]
  /** Each list stands for a window. Both begin with the same goods. */
  function open() {
    localStorage.setItem('ly_goods_v1', JSON.stringify(START))
    const window = () => keep<Goods>('ly_goods_v1', { key: 'no' })
    return [window(), window()] as const
  }
  const stored = () => device.read<Goods[]>('ly_goods_v1', [])
  type Window = ReturnType<typeof open>[0]

  test('an action reckons from what the other window has left', async () => {
    const [one, two] = open()
    const [here, there] = [one[0]!, two[0]!]
    for (const [list, goods, qty] of [
      [one, here, 10],
      [two, there, 20],
    ] as const) {
      // `now` gives the row as it is stored by then. The second window still holds 100, but
      // reckons from 90 and gets to 70.
      list.now(goods)!.qty -= qty
      list.save()
    }
    expect(stored()).toEqual([{ ...START[0], qty: 70 }, START[1]])
    // The browser tells the first window, which shows it in the row that it already holds.
    const draw = vi.fn()
    following.add(draw)
    // A browser sends this event to other windows and not to the one that wrote. Both lists live
    // in one page, so the test sends it itself.
    dispatchEvent(new StorageEvent('storage', { key: 'ly_goods_v1' }))
    expect([here.qty, one[0] === here]).toEqual([70, true])
    await expect.poll(() => draw.mock.calls.length).toBe(1)
  })

  // The second window saves without having seen the first one's change. Different fields are
  // merged, in the same field the later save wins, and a deleted row stays deleted. Two new rows
  // numbered 3 both survive: the later one becomes 4.
  test.each<[string, (one: Window) => unknown, (two: Window) => unknown, string[]]>([
    [
      'different fields of one row',
      (one) => (one[0]!.qty = 90),
      (two) => (two[0]!.note = 'dry'),
      ['1 a 90 dry', '2 b 100'],
    ],
    ['the same field', (one) => (one[0]!.qty = 90), (two) => (two[0]!.qty = 80), ['1 a 80', '2 b 100']],
    [
      'a row that the other has deleted',
      (one) => one.shift(),
      (two) => Object.assign(two[0]!, { qty: 1 }),
      ['2 b 100'],
    ],
    [
      'the list, by a new row each, under one number',
      (one) => one.push({ no: 3, name: 'c', qty: 1 }),
      (two) => two.push({ no: 3, name: 'd', qty: 1 }),
      ['4 d 1', '1 a 100', '2 b 100', '3 c 1'],
    ],
  ])('both may change %s', (_, change, changeToo, rows) => {
    const [one, two] = open()
    change(one)
    one.save()
    changeToo(two)
    two.save()
    expect(stored().map((row) => Object.values(row).join(' '))).toEqual(rows)
    // The first window has nothing new to add; saving brings it what the second has left.
    one.save()
    expect(one).toEqual(two)
  })

  test('a row that the other window has deleted is not found, and one from before a reload is', () => {
    const [one, two] = open()
    const [deleted, held] = [...two]
    one.shift()
    one.save()
    expect(two.now(deleted!)).toBeUndefined()
    reloadLists()
    // `held` is the object from before the reload. It is found by its number, and the answer is
    // the row that the list holds now.
    expect(two.now(held!)).toBe(two[0])
  })

  test('what earlier versions have doubled stands once, and no row of its own is lost', () => {
    // Two different rows share number 1, so the later one moves to 3, the next free number. In the
    // codes below, the second row says nothing that the first doesn't, and is dropped.
    localStorage.setItem('ly_goods_v1', JSON.stringify([START[0], START[1], { no: 1, name: 'c', qty: 5 }]))
    expect(keep<Goods>('ly_goods_v1', { key: 'no' }).map(({ no, name }) => `${no} ${name}`)).toEqual([
      '1 a',
      '2 b',
      '3 c',
    ])
    localStorage.setItem('ly_codes_v1', '[{"code":"7","told":true},{"code":"7"}]')
    const meetings = keep<{ code: string; told?: true }>('ly_codes_v1', { key: 'code' })
    expect([...meetings]).toEqual([{ code: '7', told: true }])
  })

  test('names and log entries are told apart by what they say, and a cleared storage costs none', () => {
    localStorage.setItem('ly_names_v1', '["a","a","b"]')
    const window = () => keep<string>('ly_names_v1', { key: null })
    const [one, two] = [window(), window()]
    one.push('c')
    one.save()
    two.pop()
    two.push('c', 'd')
    two.save()
    // Both windows added `c`, which stands once, while the two `a` from the beginning stay two.
    // The `b` that the second window removed is gone.
    expect([...two]).toEqual(['d', 'a', 'a', 'c'])
    // An empty storage must not be read as if another window had deleted each entry: the next save
    // writes them back.
    localStorage.clear()
    two.save()
    expect(device.read('ly_names_v1', [])).toEqual(['d', 'a', 'a', 'c'])
  })
})

test('another window that enters a company changes nothing for this one', () => {
  enter(8)
  device.set('ly_token', 'mine')
  // Written past `device`, as another window would do it. This page goes on with the session it
  // holds in memory.
  localStorage.setItem('ly_company', '{"id":9}')
  localStorage.setItem('ly_token', 'theirs')
  expect([companyKey('ly_x'), device.get('ly_token')]).toEqual(['ly_x@8', 'mine'])
})
