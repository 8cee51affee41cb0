import { beforeEach, describe, expect, test, vi } from 'vitest'
import { companyKey, device } from './device'
import { keep, reloadLists } from './lists'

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
