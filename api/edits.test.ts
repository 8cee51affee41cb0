/*
 * Pins down when two field values count as the same, and which fields `editOf` therefore puts into
 * an edit.
 */
import { expect, test } from 'vitest'
import { editOf, saysSame } from './edits'

// As soon as one side is a number, both compare as numbers, so 0 equals "0"; "1" and "01" are both
// texts and differ.
test.each([
  ['', undefined, true],
  [0, '', true],
  [false, null, true],
  [[], undefined, true],
  // A form's first, empty line.
  [[{ name: '', qty: undefined }], [], true],
  [' 王伟 ', '王伟', true],
  [1, true, true],
  [0, '0', true],
  ['1', '01', false],
  ['甲', '乙', false],
  [8000, 8500, false],
  [[1, 2], [2, 1], false],
  [[{ name: '印刷', wage: 0 }], [{ name: '印刷' }], true],
  [[{ name: '印刷' }], [{ name: '印刷' }, { name: '覆膜' }], false],
])('%j and %j say the same: %s', (one, other, same) => {
  // Both orders are tried, since the answer must not depend on which side is the older value.
  expect([saysSame(one, other), saysSame(other, one)]).toEqual([same, same])
})

test('an edit holds only what was changed, also a field that was cleared', () => {
  const was = { name: '王伟', pay: 8000, note: '夜班', phone: undefined }
  expect(editOf<typeof was>(was, { name: '王伟', pay: 8500, note: undefined, phone: undefined })).toEqual({
    was: { pay: 8000, note: '夜班' },
    now: { pay: 8500, note: undefined },
  })
})

// `saysSame` takes 0 and nothing as equal, so these cases rest on `isUnsaid`.
test('a 0 that is typed where nothing stood is an edit, and so is a 0 that is cleared', () => {
  const was = { late: undefined, days: 0, fee: 0 }
  const now = { late: 0, days: undefined, fee: 0 }
  expect(editOf<Record<string, unknown>>(was, now)).toEqual({
    was: { late: undefined, days: 0 },
    now: { late: 0, days: undefined },
  })
})
