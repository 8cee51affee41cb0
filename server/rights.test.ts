/** Keeps docs/rights.md true: who may call what, at a glance and in every review. `npx vitest run rights -u` rewrites it. */
import { expect, test } from 'vitest'
import { SERVER_ROLES } from '../api/shell/session'
import { type Holder, mayUse, permissionsFor, type Right, ROLE_PERMS } from '../api/rights'
import type { AnyEndpoint } from './base/endpoints'
import { sources } from './base/lists'
import { endpoints } from './subsystems'

/**
 * The order has to match the column headings written in the test below: staff, manager, admin,
 * owner. The owner is given no permissions, so a yes in that column comes from the role or from
 * being the owner.
 */
const CALLERS = [
  ...SERVER_ROLES.toReversed().map((role) => ({ role, owner: false, perms: ROLE_PERMS[role] })),
  { role: 'admin' as const, owner: true, perms: [] },
]

const HEAD = `# Who may call what

Rights bind on the back end. This table is made from its endpoints (\`npx vitest run rights -u\` after a change).
A member to whom the company has given a role of its own has that role's permissions instead of those of the
columns; what an endpoint needs stands at the right. Some endpoints look closer, at the row that is asked for.
"prices" marks a role whose members may only once they have been given the price right; administrators always have it.

\`\`\`
`

test('the table of roles and endpoints is up to date', async () => {
  const all = Object.entries(endpoints) as unknown as [string, AnyEndpoint][]
  const paths = all.map(([key, { right }]) => {
    const [method = '', path = ''] = key.split(' ')
    return { what: `${path} ${method}`, right }
  })
  const lists = [...sources].map(([name, { read }]) => ({ what: `/lists ${name}`, right: read }))
  // Path comes before method, so the endpoints of one path stand together. Comparing with `<`
  // keeps the order independent of the machine's language.
  const lines = [...paths, ...lists]
    .toSorted((a, b) => (a.what < b.what ? -1 : 1))
    .map(({ what, right }) =>
      line(
        what,
        CALLERS.map((caller) => mark(caller, right)),
        needed(right),
      ),
    )
  const text = `${HEAD}${line('', ['staff', 'manager', 'admin', 'owner'], 'needs')}\n${lines.join('\n')}\n\`\`\`\n`
  await expect(text).toMatchFileSnapshot('../docs/rights.md')
})

/**
 * Answers true, false or 'prices'. The right is tried first without the price right, which only an
 * admin holds from the start; a caller refused then but let in with it gets 'prices'.
 */
function mark(given: Omit<Holder, 'seesPrices' | 'hasOwnRole'>, right: Right) {
  const caller = { ...given, hasOwnRole: false }
  if (mayUse({ ...caller, seesPrices: caller.role === 'admin' }, right)) return true
  return mayUse({ ...caller, seesPrices: true }, right) && 'prices'
}

/** Columns of a fixed width: a new endpoint changes one line. */
function line(what: string, marks: (string | boolean)[], needs: string) {
  // Cells are padded to 8 characters, so that 'yes', 'prices' and '–' all leave the next column in
  // its place.
  const cells = marks.map((mark) => (mark === true ? 'yes' : mark || '–').padEnd(8))
  return `${what.padEnd(42)} ${cells.join('')}${needs}`
}

/**
 * Empty parts drop out before joining: two permissions a and b with `prices` set read "a or b, and
 * prices", without a gap for the absent role.
 */
function needed(right: Right) {
  if (right === 'everyone') return 'no session'
  if (typeof right === 'string') return right
  const who = [right.role && `role ${right.role}`, permissionsFor(right).join(' or ')]
  return [...who, right.prices && 'prices'].filter(Boolean).join(', and ')
}
