/** The points that are patrolled, and the form types that give them their check items. */
import { isEdit } from '../../../api/edits'
import {
  NewCheck,
  NewForm,
  OfPoint,
  type PatrolPoint,
  type PlanApi,
  PointFields,
  PointSwitch,
  PointUsers,
} from '../../../api/equipment/patrols'
import { Editing, Saving } from '../../../api/schemas'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { dependOnPeople } from '../../org/duties'
import { activeMembers, checkedName, memberById } from '../../org/people'
import { deleting } from '../../base/plain-lists'
import { CHANGING, PATROL_FORMS, PATROL_POINTS } from './records'

const MOST_CHECKS = 100

export const plan: Endpoints<PlanApi> = {
  'POST /patrol/point/save': {
    right: CHANGING,
    body: Saving(OfPoint, PointFields),
    // New points and edits share one path. For an edit, the changed fields are first laid over the
    // stored point, so the checks below see a whole point either way, including values the user
    // did not touch.
    async run(change, body) {
      const before = isEdit(body) ? await pointOf(change, body.id) : undefined
      // The edit is refused when a field no longer holds the value the user started from.
      const typed = isEdit(body)
        ? await PATROL_POINTS.edited(change, body.id, PointFields, body, READINGS)
        : body
      // A name of blanks is caught here and gets its own message before checkedName sees it.
      const point = checkedName(typed.point.trim() || refuse('请填写巡检点名称'), '巡检点名称')
      const users = await membersAmong(change, typed.users, '请至少选择 1 名可用人员')
      const owner = (await memberById(change, typed.ownerId)) ?? refuse('请选择在职的负责人')
      // The hour is not among the typed fields: an edit carries the stored one over, since put
      // receives the whole point, and a new point has none. A point is switched on unless the user
      // says otherwise.
      const { id } = await PATROL_POINTS.put(change, {
        id: before?.id ?? (await PATROL_POINTS.newKey(change, Number)),
        point,
        area: typed.area.trim(),
        ...(await checklistOf(change, typed.typeId, before)),
        freq: typed.freq.trim() || refuse('请填写巡检频次'),
        hour: before?.hour,
        owner: owner.name,
        ownerId: owner.id,
        users,
        on: typed.on ?? true,
      })
      await audit(change, before ? '编辑巡检点' : '新增巡检点', point)
      return { id }
    },
  },

  'POST /patrol/point/switch': {
    right: CHANGING,
    body: PointSwitch,
    async run(change, { id, on }) {
      // Reading the point first refuses an unknown id, and on has to follow the spread to replace
      // the stored value.
      const { point } = await PATROL_POINTS.put(change, { ...(await pointOf(change, id)), on })
      await audit(change, on ? '启用巡检点' : '停用巡检点', point)
    },
  },

  'POST /patrol/point/users': {
    right: CHANGING,
    body: Editing(OfPoint, PointUsers),
    async run(change, body) {
      const point = await PATROL_POINTS.edited(change, body.id, PointUsers, body)
      // The merged list is checked again, because members may have left since the point was saved;
      // if nobody remains, nothing is stored.
      const users = await membersAmong(change, point.users, '请至少选择 1 人')
      await PATROL_POINTS.put(change, { ...point, users })
      await audit(change, '设置巡检人员', `${point.point} ${users.length} 人`)
    },
  },

  'POST /patrol/form/add': {
    right: CHANGING,
    body: NewForm,
    again: true,
    async run(change, body) {
      const name = checkedName(body.name, '类型名称')
      // The placeholder keeps a new type from being without check items until real ones are added.
      await PATROL_FORMS.put(change, {
        id: await PATROL_FORMS.newKey(change, Number),
        name,
        items: ['待补充检查项'],
      })
      await audit(change, '新增巡检单类型', name)
    },
  },

  'POST /patrol/form/item': {
    right: CHANGING,
    body: NewCheck,
    async run(change, body) {
      const form = (await PATROL_FORMS.get(change, body.id)) ?? refuse('巡检单类型不存在')
      const item = checkedName(body.item, '检查项')
      // A form with 99 items takes one more; one with 100 is refused.
      if (form.items.length >= MOST_CHECKS) refuse(`一种类型最多 ${MOST_CHECKS} 个检查项`)
      // This changes the form alone. A point gets its own copy of the items through checklistOf
      // when it is saved.
      await PATROL_FORMS.put(change, { ...form, items: [...form.items, item] })
      await audit(change, '新增检查项', `${form.name} ${item}`)
    },
  },

  'POST /patrol/form/del': deleting(PATROL_FORMS, {
    right: CHANGING,
    what: '巡检单类型',
    describe: ({ name }) => name,
  }),
}

/** Their values are ids, which say nothing to a user. */
const READINGS = { typeId: () => undefined, ownerId: () => undefined }

/**
 * As refuse does not return, callers can use the result without checking it.
 */
async function pointOf(change: InCompany, id: number) {
  return (await PATROL_POINTS.get(change, id)) ?? refuse('巡检点不存在')
}

/** People who have left since the form was opened are passed over. */
async function membersAmong(change: InCompany, chosen: number[], none: string) {
  // The result follows the order of the members, not of the choice, and an id chosen twice appears
  // once. Choosing [987] when no such member is active leaves nothing and is refused.
  const ids = (await activeMembers(change)).map(({ id }) => id).filter((id) => chosen.includes(id))
  return ids.length ? ids : refuse(none)
}

/** A point whose form type has been deleted keeps what it had. */
async function checklistOf(change: InCompany, typeId: number, before?: PatrolPoint) {
  // An existing form wins, so saving a point also refreshes its type name and items. A missing
  // form is accepted only if the point already had that typeId; a new point has no before and is
  // refused.
  const form = await PATROL_FORMS.get(change, typeId)
  if (form) return { typeId, type: form.name, checks: form.items }
  if (before?.typeId !== typeId) refuse('请选择巡检单类型')
  return { typeId, type: before.type, checks: before.checks }
}

/**
 * Points are handed on for two reasons, ownership and patrolling, and one point may count for
 * both.
 */
export const patrolDuty = dependOnPeople('巡检点', {
  // Somebody without an account has none, nor those that nobody is named for.
  find: async (reading, { userId }) =>
    userId
      ? (await PATROL_POINTS.all(reading)).filter((point) => [point.ownerId, ...point.users].includes(userId))
      : [],
  name: ({ point }) => point,
  right: CHANGING,
  pass(change, point, { id, name }, { userId }) {
    // Somebody who merely patrolled the point leaves its owner unchanged.
    const owner = point.ownerId === userId ? { owner: name, ownerId: id } : {}
    // The set merges a successor who patrols there already: with users 2 and 3, passing 2 on to 3
    // leaves just 3.
    const users = new Set(point.users.map((user) => (user === userId ? id : user)))
    return PATROL_POINTS.put(change, { ...point, ...owner, users: [...users] })
  },
})
