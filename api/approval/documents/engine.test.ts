/*
 * Drives the engine's pure functions over small flows held in memory and compares who is awaited,
 * and how the document ends, with what is expected. `file` builds a document and starts it, `does`
 * applies one action and throws on a refusal, and `story` lets the first awaited person approve
 * until the document is no longer pending. Tables and single tests cover payouts, branches, jumps,
 * edits and refusals. The closing property draws random flows, has `publish` flatten them for the
 * engine and checks the log against `required`, which works out the same answer from the drawing
 * alone.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import type { Condition, FlowNode, Lane } from '../model'
import type { Who } from '../../org/who'
import { act, type Action, askedAhead, type Decision, standIn, start } from './engine'
import { type ApprovalDocument, awaited, mayAddSigner, turnOf } from './record'

type Doc = Omit<ApprovalDocument, 'hours'>

/**
 * Filing and, by default, every action happen at this moment, so handling times come out as 0
 * unless a test passes a later `at`.
 */
const AT = '2026-03-05 09:00:00'
/**
 * Nobody in the flows below has this id, so the filer's actions never fall together with an
 * approver's turn.
 */
const FILER = 9
const who = (id: number): Who => ({ id, name: `人${id}` })
const above = (val: number): Condition[] => [{ field: '金额', op: '>', val }]
/**
 * `file` fills in 金额 alone, so this condition has no value to compare and neither holds nor fails.
 */
const MISSING: Condition[] = [{ field: '数量', op: '>', val: 5 }]
/**
 * The group is the same for all, so nodes built with different `col` values are columns of one
 * branching.
 */
const lane = (col: number, parallel = false): Lane[] => [{ group: 'g', col, parallel }]

/**
 * The name comes from the user ids: `node([2])` is 节点2, which a test below looks for in a refusal.
 */
function node(users: number[], more: Partial<FlowNode> = {}): FlowNode {
  return { name: `节点${users.join('')}`, kind: '审批', mode: '单人', users: users.map(who), ...more }
}

/**
 * The result has already been started: it waits at its first stop or, if nothing stops it, has
 * already ended. `more` is spread last and so replaces any default, `vals` included.
 */
function file(nodes: FlowNode[], amount = 100, more: Partial<Doc> = {}) {
  const empty = {
    coords: {},
    files: {},
    attach: [],
    log: [],
    valsLog: [],
    urges: [],
    readers: [],
    ccs: [],
    viewers: [],
  }
  const filer = { by: '人9', byId: FILER, dept: '', pos: '' }
  const counts = { cur: 0, step: 0, urgeReadCount: 0, limit: 24 }
  const about = {
    no: 'C-1',
    type: '采购',
    st: '待审批' as const,
    at: AT,
    startedAt: AT,
    noInv: false,
    rules: {},
  }
  return start({ ...empty, ...filer, ...counts, ...about, nodes, vals: { 金额: String(amount) }, ...more })
}

function does(doc: Doc, user: number, action: Action, at = AT) {
  const after = act(doc, who(user), action, at)
  if (typeof after === 'string') throw new Error(after)
  return after
}

/**
 * `seen` is taken from the document passed in here. Handing over an older state than the one acted
 * on imitates an approver with an outdated screen.
 */
const pass = (doc: Doc, more: Partial<Decision> = {}): Decision => ({
  do: 'decide',
  seen: doc.step,
  ok: true,
  op: '',
  ...more,
})
const PROOF = { amt: 100, date: '2026-03-05', way: '现金', serial: '', imgs: [] }
const payout = (user: number, conds?: Condition[]) => node([user], { pays: true, conds })
const turn = (doc: Doc) => awaited(doc).map(({ id }) => id)

/** Who was awaited at each moment while the first of them always approved, and how the document ended. */
function story(doc: Doc) {
  const turns: string[] = []
  // The awaited people are recorded before the first of them decides, so whoever still has to
  // agree shows up again: a countersigning of 1 and 2 reads "1+2 2".
  for (; doc.st === '待审批'; doc = does(doc, turn(doc)[0]!, pass(doc))) turns.push(turn(doc).join('+'))
  return [...turns, doc.st].join(' ')
}

// Each row gives the expected order of user ids for a claim of 100. In the first, neither payout
// condition (above 500, above 900) holds, yet the last payout is still asked. In the third, the
// jump goes from 1 to 3 and the payout it passed over comes afterwards.
test.each([
  ['none of whose payouts fits', [node([1]), payout(2, above(500)), payout(3, above(900))], '1 3'],
  ['that is passed by rule', [node([1]), { ...payout(2, above(5)), action: 'approve' as const }], '1 2'],
  [
    'that jumps over its payout',
    [node([1], { bconds: above(5), branch: { target: 2 } }), payout(2), node([3])],
    '1 3 2',
  ],
  ['of which one payout fits', [payout(2, above(5)), payout(3, above(900)), node([1])], '2 1'],
])('a claim %s is paid once before it is approved', (_, nodes, turns) => {
  let doc = file(nodes, 100, { template: 'claim' })
  const asked: number[] = []
  // The push runs before the loop's update, so `asked.at(-1)` is the person just recorded. The
  // proof goes along with every decision, but the engine stores it only at a node that pays.
  for (; doc.st === '待审批'; doc = does(doc, asked.at(-1)!, pass(doc, { proof: PROOF })))
    asked.push(turn(doc)[0]!)
  expect([asked.join(' '), doc.payProof?.amt]).toEqual([turns, 100])
  // The forecast for a freshly filed claim has to name the same people in the same order as the
  // real run.
  expect(askedAhead(file(nodes, 100, { template: 'claim' })).flatMap(({ users }) => users[0]!.id)).toEqual(
    asked,
  )
})

// Each row holds a title, the nodes, the expected story for an amount of 100 and optional rules.
// For example, columns above 500, 50 and 5 give "2": the first fails, the second holds, and the
// third isn't asked although it holds too.
test.each<[string, FlowNode[], string, Doc['rules']?]>([
  ['no node', [], '已通过'],
  ['a first node whose condition fails', [node([1], { conds: above(500) }), node([2])], '2 已通过'],
  ['a first node that only informs', [node([1], { kind: '抄送' }), node([2], { kind: '处理' })], '2 已通过'],
  ['all of several', [node([1, 2], { mode: '多人会签' })], '1+2 2 已通过'],
  ['one of several', [node([1, 2], { mode: '多人或签' })], '1+2 已通过'],
  ['one after another', [node([1, 2], { mode: '依次审批' })], '1 2 已通过'],
  ['a jump', [node([1], { bconds: above(50), branch: { target: 2 } }), node([2]), node([3])], '1 3 已通过'],
  ['a jump to nowhere', [node([1], { bconds: above(50), branch: { target: 7 } }), node([2])], '1 2 已通过'],
  [
    'parallel columns',
    [node([1], { lanes: lane(0, true) }), node([2], { lanes: lane(1, true) }), node([3])],
    '1+2 2 3 已通过',
  ],
  ['a node beside the one before', [node([1]), node([2], { parallel: true }), node([3])], '1+2 2 3 已通过'],
  [
    'the first column that holds',
    [500, 50, 5].map((val, at) => node([at + 1], { lanes: lane(at), conds: above(val) })),
    '2 已通过',
  ],
  [
    'a column without conditions',
    [node([1], { lanes: lane(0) }), node([2], { lanes: lane(1), conds: above(5) })],
    '1+2 2 已通过',
  ],
  [
    'a last column without conditions, where another one holds',
    [50, 0].map((val, at) => node([at + 1], { lanes: lane(at), conds: val ? above(val) : [] })),
    '1 已通过',
  ],
  [
    'a last column without conditions, where no other one holds',
    [500, 0].map((val, at) => node([at + 1], { lanes: lane(at), conds: val ? above(val) : [] })),
    '2 已通过',
  ],
  [
    'columns that a missing value leaves open',
    [node([1], { lanes: lane(0), conds: MISSING }), node([2], { lanes: lane(1) })],
    '1+2 2 已通过',
  ],
  [
    'a rule that a missing value leaves open',
    [node([1], { conds: MISSING, approveType: 'autoPass' })],
    '1 已通过',
  ],
  [
    'somebody who only stands in and has agreed before',
    [node([1]), node([2, 1], { mode: '多人会签', standIns: [1] }), node([1], { standIns: [1] }), node([1])],
    '1 2 1 已通过',
  ],
  ['rejecting by a condition', [node([1]), node([2], { conds: above(50), action: 'reject' })], '1 已驳回'],
  [
    'rejecting by a failed condition',
    [node([1], { lanes: lane(0), conds: above(500), elseAction: 'reject' })],
    '已驳回',
  ],
  ['passing by a condition', [node([1], { conds: above(50), action: 'approve' }), node([2])], '2 已通过'],
  ['the same person twice', [node([1]), node([2]), node([1]), node([1])], '1 2 1 1 已通过'],
  [
    'asking a person once',
    [node([1]), node([2]), node([1, 3], { mode: '多人会签' })],
    '1 2 3 已通过',
    { dedupSelf: true },
  ],
  [
    'not asking twice in a row',
    [node([1]), node([2]), node([1]), node([1])],
    '1 2 1 已通过',
    { dedupPrev: true },
  ],
])('%s', (_, nodes, expected, rules = {}) => {
  expect(story(file(nodes, 100, { rules }))).toBe(expected)
})

test('an added signer is asked even when the node jumps, and the jump still finds its target', () => {
  // Adding signer 7 inserts a node at position 1, so the jump's target has to move from 2 to 3 to
  // keep pointing at person 3.
  const doc = file([node([1], { bconds: above(50), branch: { target: 2 } }), node([2]), node([3])])
  expect(story(does(doc, 1, { do: 'addSigner', to: who(7) }))).toBe('1 7 3 已通过')
})

test('a jump backwards asks again', () => {
  let doc = file([node([1], { editable: ['金额'] }), node([2], { bconds: above(50), branch: { target: 0 } })])
  for (const user of [1, 2]) doc = does(doc, user, pass(doc))
  // Lowering the amount to 40 makes the condition "above 50" fail, so 2 approves without jumping
  // back again. At 100 the two nodes would go round without end.
  expect(story(does(doc, 1, pass(doc, { vals: { 金额: '40' } })))).toBe('2 已通过')
})

// In each row, person 2's node is passed without asking at 100, but would ask or reject at 900.
test.each<[string, FlowNode[]]>([
  ['a skipped node', [node([2], { conds: above(500) })]],
  [
    'a node that passed by its rule',
    [node([2], { conds: [{ field: '金额', op: '<', val: 500 }], action: 'approve', elseAction: 'reject' })],
  ],
  ['a rule that rejects', [node([2], { conds: above(500), action: 'reject' })]],
  [
    'a jump',
    [node([3], { bconds: [{ field: '金额', op: '<', val: 500 }], branch: { target: 2 } }), node([2])],
  ],
  [
    'another column',
    [node([2], { lanes: lane(0), conds: above(500) }), node([3], { lanes: lane(1), conds: above(5) })],
  ],
])('an approver can’t raise an amount behind %s', (_, earlier) => {
  let doc = file([...earlier, node([1], { editable: ['金额'] }), node([4], { conds: above(300) })])
  // In two of the rows person 3 comes first and has to approve before it is person 1's turn.
  if (turn(doc)[0] === 3) doc = does(doc, 3, pass(doc))
  const raised = { vals: { 金额: '900' } }
  expect(act(doc, who(1), pass(doc, raised), AT)).toContain('需要经过「节点2」')
  // The same raise is accepted along with a rejection, because only an approval could carry the
  // document past the missed node.
  expect(does(doc, 1, pass(doc, { ...raised, ok: false, op: '改大' })).vals).toEqual(raised.vals)
  // 400 stays below the 500 of the earlier rules but exceeds 300, so it is accepted and brings in
  // person 4.
  expect(story(does(doc, 1, pass(doc, { vals: { 金额: '400' } })))).toBe('4 已通过')
})

test('a transfer or a departure hands over only the own part of a countersigning', () => {
  const doc = file([node([1, 2], { mode: '多人会签' })])
  expect(story(does(doc, 1, { do: 'transfer', to: who(7) }))).toBe('7+2 2 已通过')
  // Person 1 has already agreed and then stands in for 2. That earlier agreement is dropped, so 1
  // is asked once more.
  expect(story(standIn(does(doc, 1, pass(doc)), 2, who(1), AT))).toBe('1 已通过')
})

test('the following node gets the named people, never a column that runs beside', () => {
  const doc = file([
    node([1], { lanes: lane(0, true), pickNext: true }),
    node([2], { lanes: lane(1, true) }),
    node([3]),
  ])
  // The node drawn for person 3 goes to 7 and 8. With two people its single mode becomes a
  // countersigning, so both have to agree.
  expect(story(does(doc, 1, pass(doc, { next: [who(7), who(8)] })))).toBe('2 7+8 8 已通过')
})

test('a decision counts only for what its approver has seen', () => {
  const both = file([node([1, 2], { mode: '多人会签', editable: ['金额'] }), node([2])])
  const unchanged = does(both, 1, pass(both))
  // The first approval changed no value, so person 2's decision on the older state still counts.
  // It is refused once the document has moved to the next node or a value was edited.
  const moved = does(unchanged, 2, pass(both))
  expect(act(moved, who(2), pass(both), AT)).toContain('新的变动')
  expect(act(does(both, 1, pass(both, { vals: { 金额: '900' } })), who(2), pass(both), AT)).toContain(
    '新的变动',
  )
})

test('a withdrawn document begins again, and the handling time is measured', () => {
  let doc = file([node([1]), node([2])])
  doc = does(doc, 1, pass(doc), '2026-03-05 11:30:00')
  expect(doc.log[0]).toMatchObject({ hours: 2.5, op: '同意' })
  expect(story(does(does(doc, FILER, { do: 'withdraw' }), FILER, { do: 'resubmit' }))).toBe('1 2 已通过')
})

test.each<[string, Partial<FlowNode>, number, Action | Partial<Decision>, Partial<Doc>?]>([
  ['当前不是由您审批', {}, 2, {}],
  ['驳回必须填写审批意见', {}, 1, { ok: false }],
  ['请上传打款凭证截图', { name: '财务打款' }, 1, {}],
  ['金额请填数字', { editable: ['金额'] }, 1, { vals: { 金额: '60,000' } }],
  ['需要更高一级审批', { editable: ['金额'] }, 1, { vals: { 金额: '501' } }, { template: 'claim' }],
  ['本节点不允许转交', { perms: { transfer: false } }, 1, { do: 'transfer', to: who(2) }],
  ['只能撤回自己提交的单据', {}, 1, { do: 'withdraw' }],
  ['该类单据不允许撤回', {}, FILER, { do: 'withdraw' }, { rules: { allowRevoke: false } }],
  ['仅已撤回的单据可重新提交', {}, FILER, { do: 'resubmit' }],
])('refuses: %s', (reason, drawn, user, action, more) => {
  const doc = file([node([1], drawn)], 100, more)
  // The row's action is spread over a plain approval, so a row may give just the fields that
  // differ, or replace `do` altogether.
  expect(act(doc, who(user), { ...pass(doc), ...action } as Action, AT)).toContain(reason)
})

/** A flow as a designer shows it. The property below reads this drawing, not the list that the engine runs. */
type Drawn = DrawnNode | { parallel: boolean; columns: [DrawnNode, ...Drawn[]][] }
interface DrawnNode extends Pick<FlowNode, 'kind' | 'mode'> {
  people: number[]
  above: number | null
  /** On the main line: jumps so many steps ahead above that amount. */
  jump: { above: number; ahead: number } | null
}

const amounts = fc.integer({ min: 0, max: 9 })
const drawnNode = fc.record<DrawnNode>({
  kind: fc.constantFrom('审批', '审批', '处理', '抄送', '传阅'),
  mode: fc.constantFrom('单人', '多人会签', '多人或签', '依次审批'),
  people: fc.uniqueArray(fc.integer({ min: 1, max: 5 }), { minLength: 1, maxLength: 3 }),
  above: fc.option(amounts, { freq: 2 }),
  jump: fc.option(fc.record({ above: amounts, ahead: fc.integer({ min: 1, max: 3 }) }), { freq: 2 }),
})

/**
 * Depth limits the nesting: at 0 no groups are drawn, which ends the recursion. Every column
 * begins with a node, since its head's condition decides whether the column runs.
 */
function drawnSteps(depth: number): fc.Arbitrary<Drawn[]> {
  if (!depth) return fc.array(drawnNode, { maxLength: 2 })
  const column = fc
    .tuple(drawnNode, drawnSteps(depth - 1))
    .map(([head, rest]): [DrawnNode, ...Drawn[]] => [head, ...rest])
  const group = fc.record({
    parallel: fc.boolean(),
    columns: fc.array(column, { minLength: 2, maxLength: 3 }),
  })
  return fc.array(fc.oneof(drawnNode, group), { maxLength: depth * 2 })
}

function publish(line: Drawn[]) {
  const nodes = new Map<DrawnNode, FlowNode>()
  let groups = 0
  const add = (step: Drawn, lanes: Lane[]): unknown => {
    if ('people' in step) {
      const conds = step.above === null ? [] : above(step.above)
      // The size is read before the insertion, so names run n0, n1 and so on in list order. They
      // have to be unique, because the property finds a node's decisions in the log by name.
      return nodes.set(
        step,
        node(step.people, { name: `n${nodes.size}`, kind: step.kind, mode: step.mode, conds, lanes }),
      )
    }
    const group = `g${++groups}`
    return step.columns.map((column, col) =>
      column.map((each) => add(each, [...lanes, { group, col, parallel: step.parallel }])),
    )
  }
  // The size is read before `add` enlarges the map, which gives the position of each step's first
  // node. A node, a group of three nodes and another node yield 0, 1 and 4.
  const starts = line.map((step) => [nodes.size, add(step, [])][0] as number)
  for (const [at, step] of line.entries()) {
    // A jump drawn inside a column isn't published; `required` ignores it likewise through
    // `isMain`.
    if (!('people' in step) || !step.jump) continue
    Object.assign(nodes.get(step)!, {
      bconds: above(step.jump.above),
      branch: { target: starts[at + step.jump.ahead] ?? -1 },
    })
  }
  return nodes
}

/** The nodes at which a document of this amount has to be approved. */
function required(steps: Drawn[], amount: number, isMain = true): DrawnNode[] {
  const [step, ...rest] = steps
  if (!step) return []
  const holds = ({ above }: DrawnNode) => above === null || amount > above
  if ('columns' in step) {
    // The first column whose own condition holds wins. At amount 6, with columns above 7, above 3
    // and without a condition, the second is taken and the last is dropped.
    const taken = step.columns.find(([head]) => head.above !== null && holds(head))
    const running = step.columns.filter(
      (column) =>
        step.parallel ||
        column === taken ||
        // The last one without a condition means "otherwise".
        (column[0].above === null && !(taken && column === step.columns.at(-1))),
    )
    return [
      ...running.flatMap((column) => required(column, amount, false)),
      ...required(rest, amount, isMain),
    ]
  }
  // A node that fails its condition or merely informs is left out, and its jump doesn't take
  // effect either.
  if (!holds(step) || !['审批', '处理'].includes(step.kind)) return required(rest, amount, isMain)
  const jumps = isMain && step.jump && amount > step.jump.above && step.jump.ahead <= rest.length
  return [step, ...required(jumps ? steps.slice(step.jump!.ahead) : rest, amount, isMain)]
}

test('whoever comes after a payout that was skipped may still correct the claim', () => {
  const nodes = [payout(1, above(500)), node([2], { editable: ['金额'] })]
  const doc = file(nodes, 100, { template: 'claim' })
  // The correction is accepted although the payout was skipped, because the check for missed nodes
  // counts the claim as paid. The payout is then asked after all.
  const after = does(doc, 2, pass(doc, { vals: { 金额: '90' } }))
  expect([after.vals['金额'], turn(after)]).toEqual(['90', [1]])
})

test('no flow lets a document pass an approver who was drawn into it, whoever acts in whatever order', () => {
  // User 6 is never drawn into a flow, so some moves must be refused. User 7 makes no moves, so
  // added signers decide in the closing loop.
  const moves = fc.array(
    fc.tuple(fc.integer({ min: 1, max: 6 }), fc.constantFrom('pass', 'pass', 'pass', 'sign', 'again')),
    { maxLength: 15 },
  )
  fc.assert(
    fc.property(drawnSteps(2), amounts, moves, (line, amount, moves) => {
      const nodes = publish(line)
      let doc = file([...nodes.values()], amount)
      for (const [user, move] of moves) {
        if (move === 'again' && doc.st === '待审批')
          doc = does(does(doc, FILER, { do: 'withdraw' }), FILER, { do: 'resubmit' })
        // Whoever only handles a document names no further approver.
        const own = doc.nodes[turnOf(doc, user)]
        const signs = move === 'sign' && own && mayAddSigner(own)
        const after = act(doc, who(user), signs ? { do: 'addSigner', to: who(7) } : pass(doc), AT)
        // An action has to succeed exactly when its user is awaited, which also covers documents
        // that have already ended.
        expect(typeof after !== 'string').toBe(turn(doc).includes(user))
        if (typeof after !== 'string') doc = after
      }
      // A pending document always waits for somebody.
      while (doc.st === '待审批') doc = does(doc, turn(doc).at(-1)!, pass(doc))

      // Decisions before the last resubmission no longer count. Without one the index is -1, and
      // the slice takes the whole log.
      const round = doc.log.slice(doc.log.findLastIndex(({ kind }) => kind === 'resubmission') + 1)
      const decided = round.filter(({ kind }) => kind === 'decision')
      const wanted = required(line, amount)
      for (const [drawn, { name }] of nodes) {
        const agreed = decided.filter(({ node }) => node === name).map(({ userId }) => userId)
        if (!wanted.includes(drawn)) expect(agreed).toEqual([])
        else if (drawn.mode === '多人或签')
          expect([drawn.people]).toContainEqual(expect.arrayContaining([agreed[0]]))
        else if (drawn.mode === '依次审批') expect(agreed).toEqual(drawn.people)
        else expect(agreed.toSorted()).toEqual(drawn.people.toSorted())
      }
      // Signers are counted over the whole log, their decisions over the last round alone: an
      // added node stays in the document through a resubmission and is asked again.
      const signers = doc.log.filter(({ kind }) => kind === 'signer')
      expect(decided.filter(({ userId }) => userId === 7)).toHaveLength(signers.length)
    }),
    { numRuns: 400 },
  )
}, 60_000)
