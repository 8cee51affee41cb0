/*
 * Checks the rules for departments and for employees' tags against lists that are set back before
 * each test. The tests change `EMPLOYEES` and `DEPTS` directly or through `takeDepts`, then ask
 * the department functions for heads, levels and possible parents. They rely on the departments
 * that exist after `reloadLists`.
 */
import { beforeEach, expect, test } from 'vitest'
import { reloadLists } from '../../shell/storage/lists'
import {
  deptHeadsOf,
  deptLevel,
  DEPTS,
  isDescendant,
  possibleParents,
  takeDepts,
} from '../departments/departments'
import { joinTags } from './employee-tags'
import { EMPLOYEES } from './employees'

beforeEach(() => {
  localStorage.clear()
  // Clearing the storage does not touch lists already in memory; the reload is there so that one
  // test's rows do not reach the next.
  reloadLists()
})

const dept = (name: string) => DEPTS.find((each) => each.n === name)!

test('a department names its heads, else its people’s records do', () => {
  const hire = (name: string, more: object) =>
    EMPLOYEES.push({ no: name, name, dept: '行政部', pos: '', ...more })
  hire('甲', { isHead: true, st: '离职' })
  hire('乙', { isHead: true })
  hire('丙', {})
  expect(deptHeadsOf('行政部')).toEqual(['乙'])
  // Names set on the department replace the search through the records: 甲, passed over above as
  // having left, is now listed, and in the order given.
  dept('行政部').head = ['丙', '甲']
  expect(deptHeadsOf('行政部')).toEqual(['丙', '甲'])
  expect(deptHeadsOf('没有')).toEqual([])
})

test('no department comes to stand under itself', () => {
  expect(isDescendant('印刷车间', '总经办')).toBe(true)
  expect(isDescendant('总经办', '印刷车间')).toBe(false)
  expect(possibleParents(dept('生产部'))).toEqual(['总经办', '销售部', '财务部', '行政部'])
})

test('under a parent that is gone a department stands at the top, and a circle in old data ends', () => {
  const row = (id: number, name: string, parent: number) => ({
    id,
    name,
    parent,
    posts: [],
    heads: [],
    wages: '' as const,
  })
  // Parent 9 does not exist, so 甲 has level 0. 乙 and 丙 name each other as parent, and the climb
  // stops at 50 for both.
  takeDepts({ ok: true, data: [row(1, '甲', 9), row(2, '乙', 3), row(3, '丙', 2)] })
  expect(DEPTS.map(deptLevel)).toEqual([0, 50, 50])
  expect(isDescendant('甲', '乙')).toBe(false)
  expect(isDescendant('乙', '甲')).toBe(false)
})

test('tags come once, the preset ones first', () => {
  // The text mixes three separators, a stray space and two repeats, and comes down to two new
  // tags.
  expect(joinTags(['质检'], '叉车证，质检、 夜班,叉车证')).toEqual(['质检', '叉车证', '夜班'])
})
