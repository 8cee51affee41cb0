/** The form that enters a device into the ledger, or edits one. */
import type { DeviceForm } from '../../../../api/equipment/devices/records'
import { DEVICE_CATEGORIES, SET_BY_HAND } from '../../../../api/equipment/devices/rules'
import { round } from '../../../../api/money'
import { dayText } from '../../../../api/times'
import { field, form } from '../../../kit/form'
import { panel } from '../../../kit/page'
import { LINES } from '../../../production/structure/records'
import { asStored } from '../../../shell/words/demo-words'
import { ready, saved } from '../../../shell/requests/service'
import { apiPost } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { missing, toHome } from '../device-notes'
import { categoryName, DEVICES, isLineMeant, lineName } from '../records'

/**
 * An empty id stands for a device that doesn't exist yet, and the shared form then opens with its
 * presets.
 */
export const vEquipNew = () => vEquipEdit('')

export async function vEquipEdit(id: string) {
  await ready([DEVICES, LINES])
  const device = DEVICES.by('id').get(id)
  // Only an id that was given and not found stops here. Without this test a mistyped id would open
  // the form for a new device.
  if (id && !device) return missing('设备不存在')
  // Undefined for a new device. It is kept as the text first shown, so that both the body and the
  // check before saving can tell whether the user changed the line.
  const shownLine = device && lineName(device)
  const entry = form({
    name: field.text('设备名称', { value: device?.name, required: '请填写设备名称', max: 40 }),
    cat: field.select(
      '设备分类',
      DEVICE_CATEGORIES.map((cat) => [cat, categoryName({ cat })] as const),
      { value: DEVICE_CATEGORIES.find((cat) => cat === device?.cat) ?? '印刷机', required: true },
    ),
    brand: field.text('品牌', { value: device?.brand, max: 40 }),
    model: field.text('型号', { value: device?.model, max: 40 }),
    kw: field.number('装机功率 kW', { value: device?.kw ?? 10, min: 0 }),
    val: field.number('设备价值（万元）', {
      value: device?.val === undefined ? undefined : device.val / 10_000,
      hint: '如 120',
      min: 0,
    }),
    step: field.text('关联工序', { value: device?.step ?? asStored('印刷'), max: 40 }),
    line: field.text('所在产线', {
      // A fault stops the device's line, so none is proposed.
      value: shownLine,
      suggest: LINES,
      max: 40,
    }),
    y: field.text('投产年份', { value: device?.y ?? dayText().slice(0, 4), keys: 'numeric', max: 10 }),
    cycle: field.number('点检周期（天）', {
      value: device?.cycle ?? 7,
      min: 1,
      max: 3650,
      whole: true,
      required: true,
    }),
    // A status that the form can't set, such as a fault, stays unless another is chosen.
    st: field.select('初始状态', SET_BY_HAND, {
      value: device ? SET_BY_HAND.find((st) => st === device.st) : '待机',
      none: device && !SET_BY_HAND.some((st) => st === device.st) ? `保持「${device.st}」` : false,
    }),
  } satisfies Record<keyof DeviceForm, unknown>)
  // Turns the form's values back into those of the ledger. The value is edited in ten thousands of
  // yuan, so 1,200,000 appears as 120 and is multiplied again here; rounding removes what floating
  // point leaves over. Power or value left blank becomes 0.
  const body = () =>
    entry.body(device && { id }, ({ kw = 0, val = 0, st, ...rest }) => {
      // The field shows the line's name, while the ledger may hold an id. Text left untouched
      // therefore sends the stored value back, and only a changed text is sent as typed.
      const line = device && rest.line === shownLine ? device.line : rest.line
      // The form shows no status that it can't set, so leaving it means keeping it.
      return { ...rest, kw, line, val: round(val * 10_000, 0), st: st ?? (device?.st as '待机') }
    })
  // An unchanged line isn't questioned again. For a new device `shownLine` is undefined, so the
  // line entered goes through isLineMeant, and a refusal returns before anything is sent.
  const view = entry.view(device ? '保存修改' : '确认新增', async ({ name, line }) => {
    if (line !== shownLine && !(await isLineMeant(line))) return
    await saved(apiPost('/bizdata/device/save', body()), {
      alert: true,
      // A new device's id is known only from the reply, as the form neither asks for one nor sends
      // one.
      done: (stored) => `${device ? '已保存' : `已新增设备 ${stored.id}`}\n${name}`,
      next: () => (device ? show('vEquipDetail', id) : show('vEquipHome')),
    })
  })
  const head = device
    ? { title: '✏️ 编辑设备', sub: '更新设备档案' }
    : { title: '＋ 新增设备', sub: '登记新设备入台账' }
  drawPage({ back: toHome(), ...head }, panel(view))
}
