/*
 * Pins what `templatesOf` makes of an array with one entry lacking fields, one lacking a name and
 * one complete. The match allows further properties in an object but no further elements in an
 * array, so the single expected template also proves that the other two were dropped.
 */
import { expect, test } from 'vitest'
import { templatesOf } from './transfer'

test('a pasted file is read in either designer’s words, and entries without a name or fields are left out', () => {
  const above = { field: '金额', op: '>', val: 5 }
  const free = { logic: 'or', items: [{ ...above, op: '≥' }], action: 'enter', elseAction: 'reject' }
  // 甲 has its condition directly in `cond`, 乙 a record with `items`.
  const nodes = [
    { name: '甲', users: ['王'], cond: above, branch: { ...above, target: 1 } },
    { name: '乙', kind: '抄送人', mode: 'all', users: [], cond: free, conds: [free], branch: null },
  ]
  const entry = { name: '采购', fields: [{ l: '金额', t: '评分' }], nodes, readers: ['李'] }
  expect(templatesOf([{ name: '空' }, { fields: [] }, entry])).toMatchObject([
    {
      fields: [{ l: '金额', t: '单行文本', req: false }],
      readers: [{ id: 0, name: '李' }],
      limit: 24,
      nodes: [
        {
          kind: '审批',
          mode: '单人',
          users: [{ name: '王' }],
          conds: [above],
          bconds: [above],
          branch: { target: 1 },
        },
        {
          kind: '抄送',
          mode: '多人会签',
          conds: [{ op: '>=' }],
          logic: 'or',
          elseAction: 'reject',
          bconds: [],
        },
      ],
    },
  ])
})
