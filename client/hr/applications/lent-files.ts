/** The register of paper files that were lent out of the office. */
import { FILE_KINDS } from '../../../api/hr/choices'
import { dayText } from '../../../api/times'
import { step, card, twoLines } from '../../kit/page'
import { tag } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { loadEmployees } from '../../org/people/choices'
import { begunBy, may } from '../../shell/session/user'
import { mirror } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage } from '../../shell/routing/routing'
import { backToHr, employeeField, waitingTag } from '../employees-in-sight'

/**
 * The page's counts and rows are read from this mirror after vArchive has awaited ready for it.
 */
const ARCHIVES = mirror('archives')

/**
 * Waits for the register and the employees, then draws the lending form above the records. The
 * form appears for those with 'hr.edit', while the table is drawn either way. toReversed makes a
 * reversed copy, so the mirror itself keeps its order.
 */
export async function vArchive() {
  await ready([ARCHIVES], loadEmployees())
  const entry = form({
    emp: employeeField(({ name, dept }) => `${name}（${dept}）`),
    file: field.select('档案类型', FILE_KINDS, { value: FILE_KINDS[0], required: true }),
    out: field.date('调出日期', { value: dayText(), required: true }),
    due: field.date('预计归还', { value: dayText(2) }),
    use: field.text('用途', { hint: '如 社保办理 / 外部审核', max: 200 }),
  })
  // Needs nothing but the record's number. The state column offers it for a file still out, and
  // only to a user with 'hr.edit'; others see a plain tag there.
  const returnA = (no: string) =>
    saved(apiPost('/hr/archive/return', { no }), { alert: true, done: '档案已归还登记' })
  // Compares with the same word as the table's last two columns, so a changed state name has to be
  // changed in all three places.
  const lent = ARCHIVES.filter(({ st }) => st === '调出中').length
  drawPage(
    { back: backToHr(), title: '档案调出', tools: waitingTag(lent, '份调出中') },
    begunBy(
      'hr.edit',
      entry.panel('提交调出申请', (values) =>
        saved(apiPost('/hr/archive/lend', values), {
          alert: true,
          // Number, name and file are taken from the server's reply, since the form has no number
          // and knows the employee just by the emp field.
          done: ({ no, name, file }) => `档案调出已登记\n单号：${no}\n${name} · ${file}`,
        }),
      ),
    ),
    card(
      '调出记录',
      table(
        ARCHIVES.toReversed(),
        [
          ['单号', ({ no }) => no],
          ['员工 / 档案', ({ name, file }) => twoLines(name, file), 'name'],
          ['用途', ({ use }) => use],
          ['调出', ({ out }) => out],
          ['归还', ({ back, due, st }) => (st === '调出中' && due ? twoLines(back, `预计 ${due}`) : back)],
          [
            '状态',
            ({ no, st }) =>
              st !== '调出中'
                ? tag('已归还', 'green')
                : may('hr.edit')
                  ? step('调出中·点此归还', () => returnA(no), true)
                  : tag('调出中', 'amber'),
            'state',
          ],
        ],
        { key: ({ no }) => no },
      ),
    ),
  )
}
