/** Many employees at once: in from a table, and out into one. */
import { decodeText, isWorkbook, SAVE_AS_CSV } from '../../kit/file-text'
import { type ImportRow, parseImport, personKey } from '../../../api/hr/import-rules'
import { contractState } from '../../../api/org/employee-rules'
import { yuan } from '../../../api/money'
import { dayText } from '../../../api/times'
import { html, actions, button, buttons, card, locked, note, stack, twoLines, dotted } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { kpi, kpis, tag } from '../../kit/records'
import { chooseFiles } from '../../kit/files'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { DEPTS, loadDepts } from '../../org/departments/departments'
import { type Employee, EMPLOYEES } from '../../org/people/employees'
import { myRecord } from '../../org/people/myself'
import { reword } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, here, show } from '../../shell/routing/routing'
import { backToHr, freshEmployees, myScope, saveTable } from '../employees-in-sight'

/**
 * Inside a template string the array joins itself with commas, so the hint shows "姓名,手机号,部门" and
 * so on, like the first line of a CSV file. The examples have to keep the same order of columns.
 */
const HEADINGS = ['姓名', '手机号', '部门', '岗位', '入职日期', '基本工资']
/**
 * A function, so that the join date is today's at each call and not that of the moment the module
 * was loaded.
 */
const examples = () =>
  reword([
    ['王建国', '13800001111', '印刷车间', '机长', dayText(), 7000],
    ['刘春梅', '13800002222', '后道车间', '模切工', dayText(), 6500],
  ])

/**
 * Text is pasted, or read from a file into the same field; checkRows turns it into parsed, and the
 * draw function shows the preview once parsed is set. Nothing is sent until the button in the
 * preview is pressed.
 */
export async function vEmpImport() {
  // The parser compares the rows with EMPLOYEES and DEPTS, so both have to be there before
  // anything can be checked.
  await ready([], freshEmployees(), loadDepts())
  if (!myScope().all) return drawPage({ back: backToHr() }, locked('员工档案的增删改需管理层权限'))
  let parsed: ImportRow[] | undefined
  const pasted = form({
    text: field.text(`字段顺序：${HEADINGS}`, {
      lines: 8,
      hint: `${HEADINGS}\n${examples()[0]}`,
      note: '每行一人，逗号/制表符分隔；首行为表头会自动跳过；后两项可留空',
    }),
  })

  function checkRows() {
    if (!pasted.draft.text) return say('请先粘贴或上传数据')
    parsed = parseImport(pasted.draft.text, EMPLOYEES, DEPTS)
    const { name = '', ph = '' } = myRecord()
    // An owner may set their own pay, so no row is looked up for them. For others the row is found
    // by the same key from name and phone that the parser's rows have.
    const myRow = may('owner') ? undefined : parsed.find((row) => personKey(row) === personKey({ name, ph }))
    // The error keeps the row out of the import. It applies only where a salary is given: one's
    // own row with 8000 is refused, and with an empty salary it may pass. An error found by the
    // parser is kept.
    if (myRow?.salary) myRow.err ||= '自己的月薪请由主管理员调整'
  }

  async function readFile() {
    const [file] = await chooseFiles({ accept: '.csv,.txt,text/csv' })
    // Nothing was chosen, so the text and the last preview stay as they are.
    if (!file) return
    const bytes = await here(file.arrayBuffer())
    // Has to come before decoding, since the bytes of a workbook are not text.
    if (isWorkbook(bytes)) return say(SAVE_AS_CSV)
    pasted.set({ text: decodeText(bytes) })
    // checkRows reads the form's draft, so the text must be set first. From here on an uploaded
    // file is treated like pasted text.
    await checkRows()
  }

  drawPage(() => [
    { back: backToHr(), title: '批量导入员工', sub: '粘贴表格 或 上传 CSV' },
    buttons(
      button('⬇ 下载模板', saveTemplate, 'small'),
      button('📂 上传 CSV', readFile, 'small'),
      button('⬆ 导出全部', exportEmployees, 'small'),
    ),
    pasted.panel('解析并预览', checkRows),
    parsed && preview(parsed),
  ])
}

/**
 * Shows every parsed row, faulty ones with their error, but sends only the good ones. Of 10 rows
 * with 2 errors the figures read 10, 8 and 2.
 */
function preview(parsed: ImportRow[]) {
  const good = parsed.filter(({ err }) => !err)
  const importPeople = () =>
    saved(apiPost('/hr/emp/import', { rows: good }), {
      alert: true,
      // With count 0 and filled 2 only the line about completed records appears; with both 0 it
      // still says "成功 0 人", so the message is never without a result. The filter drops the parts
      // that don't apply.
      done: ({ count, filled }) =>
        [
          '导入完成',
          (count || !filled) && `成功 ${count} 人`,
          filled && `已为 ${filled} 位已有账号的员工补上工资和入职日期`,
        ]
          .filter(Boolean)
          .join('\n'),
      // An import can create departments, so their list is loaded again; the way back to the home
      // page doesn't wait for it.
      next: () => (void loadDepts(), show('vHr')),
    })
  return [
    kpis(
      kpi('解析行数', parsed.length),
      kpi('可导入', good.length),
      kpi('有问题', parsed.length - good.length),
    ),
    card(
      '预览',
      stack(
        table(parsed, [
          ['#', (_, at) => at + 1],
          ['姓名', ({ name }) => name, 'name'],
          ['手机号', ({ ph }) => ph],
          [
            '部门/岗位',
            ({ dept, pos, deptWarn, isMerged }) =>
              twoLines(
                `${dept} · ${pos}`,
                dotted(isMerged && '部门同上一行', deptWarn && '部门不存在，将新建'),
              ),
          ],
          ['基本工资', ({ salary }) => (salary ? yuan(salary) : '未填：0 元'), 'n'],
          [
            '校验',
            ({ err, isFilled }) =>
              err ? tag(err, 'red') : isFilled ? tag('已有账号，补全档案', 'blue') : tag('可导入', 'green'),
            'state',
          ],
        ]),
        actions(
          good.length
            ? button(`确认导入 ${good.length} 人`, importPeople, 'main')
            : html`<button class="btn main" disabled>确认导入 0 人</button>`,
        ),
        note(
          '工号自动生成；有问题的行将被跳过。工资未填按 0 元：计件员工不填即可，其他人请补上，否则没有底薪',
        ),
      ),
    ),
  ]
}

function saveTemplate() {
  saveTable('员工导入模板.csv', [HEADINGS, ...examples(), []])
  return say(`模板已下载\n请按「${HEADINGS}」填写`)
}

/**
 * Takes the whole list, whatever department is chosen on the home page.
 */
export const exportEmployees = () => saveEmployees(EMPLOYEES, `员工档案-${dayText()}.csv`)

/**
 * The headings and the values below are matched by position alone. A new column has to go into
 * both at the same place.
 */
export function saveEmployees(people: Employee[], file: string) {
  saveTable(file, [
    '工号 姓名 部门 岗位 入职日期 手机号 身份证号 合同编号 合同起始 合同到期 合同状态 基本工资 紧急联系人 在职状态'.split(
      ' ',
    ),
    ...people.map((employee) => {
      // Only a missing status is written as "在职". The contract's state is no stored field here but
      // worked out at the time of the export.
      const { no, name, dept, pos, join, ph, id, cno, cs, ce, salary, emg, st = '在职' } = employee
      return [no, name, dept, pos, join, ph, id, cno, cs, ce, contractState(employee), salary, emg, st]
    }),
  ])
  return say(`已导出 ${people.length} 名员工\n文件：${file}`)
}
