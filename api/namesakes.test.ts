/*
 * Checks how `toldApart` words the names of people who share one.
 */
import { expect, test } from 'vitest'
import { toldApart } from './namesakes'

test('only namesakes get marks, and only those that differ among them', () => {
  const row = (name: string, dept: string, ph: string) => ({ name, dept, ph })
  const people = [
    row('王伟', '生产部', '1'),
    row('王伟', '生产部', '2'),
    row('李娜', '生产部', '3'),
    row('周强', '销售部', '4'),
    row('周强', '生产部', '4'),
  ]
  const names = toldApart(
    people,
    ({ name }) => name,
    ({ dept }) => dept,
    ({ ph }) => `尾号${ph}`,
  )
  // Both 王伟 share a department and both 周强 a phone ending, so each pair shows just the other mark.
  expect([...names.values()]).toEqual([
    '王伟（尾号1）',
    '王伟（尾号2）',
    '李娜',
    '周强（销售部）',
    '周强（生产部）',
  ])
})
