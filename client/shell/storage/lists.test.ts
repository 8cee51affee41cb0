import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { RowChanges, StoredRow } from '../../../api/shell/records'
import { companyKey, device } from './device'
import { keep, reloadLists } from './lists'
import { shared, type SharedList } from './shared'

const enter = (id: number, name = '') => device.write('ly_company', { id, name })

beforeEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
  device.remove('ly_company')
  reloadLists()
})

describe('a list on this device', () => {
  test('belongs to one company, and is one object for all of them', () => {
    enter(9)
    const list = keep<string>({ key: 'ly_test_v1', demo: () => ['demo'] })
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
    const list = keep<string>({ key: 'ly_full_v1' })
    list.push('old')
    list.save()
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError')
    })
    list.push('new')
    expect(list.save()).toBe('full')
    expect(document.querySelector('.toast.bad')!.textContent).toBe('设备存储空间已满，未能保存')
    expect(localStorage.getItem('ly_full_v1')).toBe('["old"]')
    // Until there is room, the browser asks before the page is left.
    const leave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
    expect(leave()).toBe(false)
    vi.restoreAllMocks()
    expect([list.save(), leave()]).toEqual(['kept', true])
  })
})

describe('a list that is open in two windows', () => {
  interface Note {
    text: string
    done?: boolean
  }
  /** Both windows begin with the same three notes. */
  function open() {
    localStorage.setItem('ly_notes_v1', '[{"text":"a"},{"text":"b"},{"text":"c"}]')
    return [keep<Note>({ key: 'ly_notes_v1' }), keep<Note>({ key: 'ly_notes_v1' })] as const
  }
  const stored = () =>
    device.read<Note[]>('ly_notes_v1', []).map(({ text, done }) => (done ? `${text} done` : text))

  test('keeps what either window enters, changes and deletes', () => {
    const [one, two] = open()
    const held = two[2]!
    one.unshift({ text: 'one' })
    one[1]!.done = true
    one.save()
    two.unshift({ text: 'two' })
    two.splice(2, 1)
    two.save()
    expect(stored()).toEqual(['two', 'one', 'a done', 'c'])
    // Whoever still holds a row from before changes the list by it.
    held.done = true
    two.save()
    expect(stored()).toEqual(['two', 'one', 'a done', 'c done'])
    one.save()
    expect(one).toEqual(two)
  })

  test('keeps both forms of a row that both have changed, and all of it when the storage is cleared', () => {
    const [one, two] = open()
    one[0]!.text = 'mine'
    one.save()
    two[0]!.text = 'ours'
    two.save()
    expect(stored()).toEqual(['ours', 'mine', 'b', 'c'])
    localStorage.clear()
    two.save()
    expect(stored()).toEqual(['ours', 'mine', 'b', 'c'])
  })
})

test('another window that enters a company changes nothing for this one', () => {
  enter(8)
  device.set('ly_token', 'mine')
  localStorage.setItem('ly_company', '{"id":9}')
  localStorage.setItem('ly_token', 'theirs')
  expect([companyKey('ly_x'), device.get('ly_token')]).toEqual(['ly_x@8', 'mine'])
})

describe('a list that the company shares', () => {
  interface Stock {
    sku: string
    qty: number
    loc?: string
  }
  let stored: Map<string, StoredRow>
  let applied: Set<string>
  /** What happens to the next requests: the reply is lost, or the request never arrives. */
  let network: ('lost reply' | 'down' | Promise<void>)[]

  beforeEach(() => {
    stored = new Map()
    applied = new Set()
    network = []
    enter(9)
    vi.spyOn(window, 'fetch').mockImplementation(async (_, init) => {
      const fault = network.shift()
      if (fault === 'down') throw new TypeError('offline')
      const data = init!.method === 'POST' ? merge(JSON.parse(init!.body as string)) : { quotes: all() }
      const answer = Response.json({ ok: true, data })
      if (fault === 'lost reply') throw new TypeError('offline')
      await fault
      return answer
    })
  })

  const all = () => [...stored].map(([id, row]) => ({ id, row }))

  /** The rules of the back end, without its database. */
  function merge({ once, rows, gone }: RowChanges) {
    if (!applied.has(once)) {
      for (const id of gone) stored.delete(id)
      for (const { id, set, add = {}, first, place } of rows) {
        const old = stored.get(id)
        if (!old && !first && !place) continue
        const row = { ...(old ?? first), ...set }
        for (const [field, more] of Object.entries(add)) row[field] = Number(row[field] ?? 0) + more
        stored.set(id, row)
      }
    }
    applied.add(once)
    return all().filter(({ id }) => rows.some((row) => row.id === id))
  }

  const onDevice = (initial?: () => Stock[]): SharedList<Stock> =>
    shared<Stock>({ kind: 'quotes', id: 'sku', sums: ['qty'], initial })

  test('takes the entries of two devices, and adds up what both have moved', async () => {
    const [one, two] = [onDevice(), onDevice()]
    one.push({ sku: 'paper', qty: 100 })
    await one.save()
    await two.load()
    one[0]!.qty -= 30
    two[0]!.qty += 5
    two[0]!.loc = 'A-02'
    two.push({ sku: 'ink', qty: 1 })
    await Promise.all([one.save(), two.save()])
    await one.load()
    expect(one).toEqual([
      { sku: 'paper', qty: 75, loc: 'A-02' },
      { sku: 'ink', qty: 1 },
    ])
  })

  test('the rows with which a company begins never undo a colleague’s change', async () => {
    const initial = () => [
      { sku: 'paper', qty: 10 },
      { sku: 'ink', qty: 10 },
    ]
    const [one, two] = [onDevice(initial), onDevice(initial)]
    one[0]!.qty = 4
    await one.save()
    two[1]!.loc = 'B-01'
    await two.save()
    expect([...stored.values()]).toEqual([
      { sku: 'paper', qty: 4 },
      { sku: 'ink', qty: 10, loc: 'B-01' },
    ])
  })

  test('what got no answer goes again and counts once, also when the list is loaded first', async () => {
    const list = onDevice()
    list.push({ sku: 'paper', qty: 100 })
    await list.save()
    network = ['lost reply']
    list[0]!.qty -= 30
    expect((await list.save()).ok).toBe(false)
    list.push({ sku: 'ink', qty: 1 })
    network = ['down']
    expect((await list.load()).ok).toBe(false)
    expect(list).toHaveLength(2)
    await list.load()
    expect(list).toEqual([
      { sku: 'paper', qty: 70 },
      { sku: 'ink', qty: 1 },
    ])
  })

  test.each([['down'], ['lost reply']] as const)(
    'what a page couldn’t save before it ended (%s) goes out with the next page, once',
    async (fault) => {
      const before = onDevice()
      before.push({ sku: 'paper', qty: 100 })
      await before.save()
      before[0]!.qty -= 30
      network = [fault]
      await before.save()
      const after = onDevice()
      network = ['down']
      expect((await after.load()).ok).toBe(false)
      await after.load()
      await after.load()
      expect(after).toEqual([{ sku: 'paper', qty: 70 }])
    },
  )

  test('a form that holds a row changes it also after the list was loaded again, and can empty a field', async () => {
    const list = onDevice()
    list.push({ sku: 'paper', qty: 1, loc: 'A-01' })
    await list.save()
    const held = list[0]!
    await list.load()
    held.qty = 2
    delete held.loc
    await list.save()
    expect([...stored.values()]).toEqual([{ sku: 'paper', qty: 2, loc: null }])
  })

  test('a save that is answered after another company was entered touches none of its rows', async () => {
    const list = onDevice()
    list.push({ sku: 'paper', qty: 1 })
    let arrive = () => {}
    network = [new Promise((go) => (arrive = go))]
    const saving = list.save()
    await vi.waitFor(() => expect(network).toEqual([]))
    enter(7)
    reloadLists()
    arrive()
    await saving
    list.push({ sku: 'ink', qty: 1 })
    await list.save()
    expect([...stored.keys()]).toEqual(['paper', 'ink'])
  })

  test('an older load never undoes a newer save', async () => {
    const list = onDevice()
    let arrive = () => {}
    network = [new Promise((go) => (arrive = go))]
    const loading = list.load()
    await vi.waitFor(() => expect(network).toEqual([]))
    list.push({ sku: 'paper', qty: 1 })
    await list.save()
    arrive()
    await loading
    expect(list).toEqual([{ sku: 'paper', qty: 1 }])
  })

  test('a row that a colleague has deleted is not half made again', async () => {
    const list = onDevice()
    list.push({ sku: 'paper', qty: 1 }, { sku: 'ink', qty: 1 })
    await list.save()
    stored.delete('paper')
    list[0]!.loc = 'C-03'
    expect((await list.save()).msg).toContain('1 条记录已被同事删除')
    expect([list.map(({ sku }) => sku), [...stored.keys()]]).toEqual([['ink'], ['ink']])
  })
})
