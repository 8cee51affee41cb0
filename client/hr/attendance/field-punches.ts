/** Punching away from the plant, and the head's confirmation. */
import { groupBy } from '../../../api/groups'
import { isCoord } from '../../../api/hr/attendance-rules'
import { FIELD_TYPES, PUNCH_KINDS } from '../../../api/hr/choices'
import { FIELD_PUNCH_STATES } from '../../../api/hr/states'
import type { FieldPunch } from '../../../api/hr/punch-requests'
import { shortDay } from '../../../api/times'
import {
  html,
  actionBar,
  actions,
  button,
  buttons,
  decision,
  callout,
  card,
  panel,
  facts,
  note,
  stack,
} from '../../kit/page'
import { today } from '../../kit/dates'
import { askText, say } from '../../kit/dialogs'
import { kpi, kpis, toned, row, rows } from '../../kit/records'
import { chooseFiles } from '../../kit/files'
import { field, form, section } from '../../kit/form'
import { photoRow, scalePicture } from '../../kit/pictures'
import { locate } from '../../kit/position'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, here, show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { stateTag } from '../employees-in-sight'
import { onMap, plant } from '../position'

/**
 * Handles punches made away from the plant: one page submits them, one sums up the user's own, and
 * one lets the approver pass or reject a single punch. A submission joins three sources, namely
 * the form, the last position found and the photo, the latter two being kept in local variables
 * outside the form. The state of a punch is looked up in FIELD_PUNCH_STATES, whose passed and
 * waiting flags drive both the counts and whether a decision is still offered.
 */
export async function vFieldPunch() {
  const [group] = await ready([], apiGet('/att/rule'))
  /** What the device said of its position, while the field holds that place. */
  let found = { loc: '', source: '', unlocated: false }
  // Stays undefined until a picture has been read successfully, which is what the submit step
  // tests.
  let photo: { photo: string; picture: string } | undefined
  const entry = form({
    reason: field.text('事由', {
      hint: '如 客户现场送货 / 外出采购 / 设备外修',
      max: 500,
      required: '请填写外勤事由',
    }),
    type: field.select('外勤类型', FIELD_TYPES, { value: '客户拜访', required: true }),
    kind: field.one('打卡类型', PUNCH_KINDS, { value: '上班打卡', required: true }),
    loc: field.text('位置', { hint: '点击下方获取当前位置', max: 200, required: '请先获取或填写位置' }),
  })

  // Falls back to the plant's coordinate when the device gives none, and gives up only if that is
  // empty too. The source text tells a failed reading from a device without geolocation.
  async function fillInPlace() {
    const position = await here(locate(5000))
    const loc = position?.coord ?? plant().coord
    if (!loc) return say('定位不可用，请开启定位权限，或手动填写位置')
    // Recorded before the field is set, so that a redraw caused by the change already finds both
    // places equal and shows the source.
    found = {
      loc,
      unlocated: !position,
      source: position ? 'GPS' : navigator.geolocation ? '定位不可用，使用厂区坐标' : '设备不支持定位',
    }
    entry.set({ loc })
  }

  async function typePlace() {
    const typed = await askText('输入位置\n可填地址，或「经度,纬度」')
    // Null means the prompt was cancelled and keeps the present place; an empty answer clears it.
    // The found position is left untouched, so it simply stops matching the field.
    if (typed !== null) entry.set({ loc: typed.trim() })
  }

  // Cancelling the choice or failing to read the picture leaves an earlier photo in place.
  async function takePhoto() {
    const [file] = await chooseFiles({ accept: 'image/*', camera: true })
    if (!file) return
    const picture = await here(scalePicture(file))
    if (!picture) return say('这张照片无法读取，请重新拍摄')
    // Cuts a long file name from the front, keeping the last 200 characters and with them the file
    // extension.
    photo = { photo: file.name.slice(-200), picture }
  }

  // The photo is not a form field, so it is checked here, after the form has accepted its own
  // values. The unlocated mark is sent as true only while the field still holds the fallback
  // coordinate: typing an address over it turns the mark to false.
  const submitFieldPunch = () =>
    entry.submit((values) =>
      photo
        ? saved(
            apiPost('/att/field/submit', {
              ...values,
              ...photo,
              unlocated: found.unlocated && found.loc === values.loc,
            }),
            {
              alert: true,
              // The photo named here is the one in the server's reply and hides the local variable
              // of that name.
              done: ({ no, hm, reason, type, loc, photo }) =>
                `外勤打卡已提交，等待主管确认\n单号：${no}\n时间：${hm}\n事由：${reason}（${type}）\n位置：${loc}\n照片：${photo}\n\n⚠️ 主管确认后才计入考勤`,
              next: () => show('vAtt'),
            },
          )
        : say('请拍照上传现场照片'),
    )

  // The empty case must come first: found.loc starts out empty, so an empty field would otherwise
  // be announced as the current position. A typed place gets a map link only if it reads as a
  // coordinate once spaces are removed.
  function tip(loc: string) {
    if (!loc) return '未获取位置'
    if (loc === found.loc) return html`当前位置：${loc}${onMap(loc)}（${found.source}）`
    return html`位置：${loc}${isCoord(loc.replace(/\s/g, '')) ? onMap(loc) : '（无坐标）'}`
  }
  // Passed as a function so that each redraw reads the present place and photo.
  drawPage(() => [
    {
      back: backTo('返回考勤打卡', 'vAtt'),
      title: '🛵 外勤打卡',
      sub: `${today()} · ${state.user} · ${group.name}`,
    },
    callout('外勤打卡需上传当前位置与现场照片，提交后同步给部门主管确认'),
    section('外勤事由', entry.fields('reason', 'type', 'kind')),
    section(
      '位置信息',
      entry.fields('loc'),
      buttons(button('📍 定位', fillInPlace, 'small', '定位中…'), button('✎ 手动', typePlace, 'small')),
      note(tip(entry.draft.loc)),
    ),
    card(
      '现场照片',
      stack(
        buttons(button('📷 拍照上传', takePhoto, 'small')),
        photo ? [photoRow([photo.picture]), toned(`已上传：${photo.photo}`, 'green')] : note('未上传'),
      ),
    ),
    actionBar(button('提交外勤打卡', submitFieldPunch, 'main')),
  ])
}

/**
 * Counts rejected punches as the remainder: of 10 punches with 6 passed and 3 waiting, 1 is shown
 * as 已驳回. A state that is neither passed nor waiting therefore lands there.
 */
export async function vFieldStats() {
  const [mine] = await ready([], apiGet('/att/field/mine'))
  const states = mine.map(({ st }) => FIELD_PUNCH_STATES[st])
  const passed = states.filter((state) => state.passed).length
  const waiting = states.filter((state) => state.waiting).length
  const punchRow = ({ type, kind, st, date, hm, no, approver, reason, loc, photo }: FieldPunch) =>
    row({
      title: `${type} · ${kind}`,
      mark: stateTag(st),
      text: [
        `${shortDay(date)} ${hm} ｜ ${no} ｜ 确认人 ${approver}`,
        `事由：${reason}`,
        `位置：${loc} ｜ 照片：${photo}`,
      ],
    })
  drawPage(
    {
      back: backTo('返回考勤打卡', 'vAtt'),
      title: '🛵 外勤打卡统计',
      sub: `${state.user} · 共 ${mine.length} 次`,
    },
    kpis(
      kpi('已通过', passed, '次', '计入考勤'),
      kpi('待确认', waiting, '次', '等待主管'),
      kpi('已驳回', mine.length - passed - waiting, '次', '不计入'),
    ),
    card(
      '按类型',
      rows(
        [...groupBy(mine, ({ type }) => type)],
        ([type, { length }]) => row({ title: type, end: `${length} 次` }),
        '暂无记录',
      ),
    ),
    card('明细', rows(mine, punchRow, '暂无外勤打卡记录')),
  )
}

export async function vFieldConfirm(no: string) {
  // Encoding keeps characters such as & or # in the number from breaking the query.
  const [punch] = await ready([], apiGet(`/att/field/one?no=${encodeURIComponent(no)}`))
  const { name, dept, date, hm, kind, type, reason, loc, photo, photoUrl, st, anomaly, approver } = punch
  const opinion = form({
    op: field.text('确认意见（驳回必填）', { hint: '如 情况属实 / 事由不清，请补充', max: 500 }),
  })
  // Reads the opinion from the draft at the moment of the click, so both answers send whatever has
  // been typed by then.
  const doFieldConfirm = (ok: boolean) =>
    saved(apiPost('/att/field/decide', { no, ok, op: opinion.draft.op }), {
      alert: true,
      done: `${ok ? '已通过，计入考勤' : '已驳回'}\n${no} · ${name} ${hm}`,
      next: () => show('vApprovalCenter'),
    })
  const answers = decision(
    ['驳回', () => doFieldConfirm(false)],
    ['✅ 通过，计入考勤', () => doFieldConfirm(true)],
  )
  // The answer buttons need a waiting punch and the server's mayConfirm. A punch already handled
  // shows who decided instead, and one that waits for somebody else shows neither.
  drawPage(
    {
      back: backTo('返回审批中心', 'vApprovalCenter'),
      title: '🛵 外勤打卡确认',
      sub: `${no} · ${name} · ${dept}`,
    },
    panel([
      facts(
        ['提交人', `${name}（${dept}）`],
        ['打卡时间', `${shortDay(date)} ${hm}`],
        ['打卡类型', kind],
        ['外勤类型', type],
        ['事由', reason],
        ['位置', html`${loc}${onMap(loc)}`],
        ['现场照片', `📷 ${photo}`],
        ['当前状态', stateTag(st)],
      ),
      photoUrl && photoRow([photoUrl]),
    ]),
    anomaly.length > 0 &&
      callout(`⚠️ 异常提示：${anomaly.join(' ｜ ')}\n请核实外勤真实性后再决定是否通过`, 'red'),
    !FIELD_PUNCH_STATES[st].waiting
      ? callout(`该记录已处理（${st}），确认人 ${approver}`, 'gray')
      : punch.mayConfirm && section('确认操作', opinion.fields(), actions(answers)),
  )
}
