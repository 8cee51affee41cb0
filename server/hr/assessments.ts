/** Assessments, and the types and rules from which they are filled. */
import type { Static } from '@sinclair/typebox'
import {
  type Assessment,
  type AssessmentsApi,
  type AssessType,
  NewAssessment,
  type Rule,
  RuleEdit,
  RuleOf,
  TypeFields,
  TypeGone,
  TypeSaving,
} from '../../api/hr/assessments'
import { isEdit, saysSame } from '../../api/edits'
import { round } from '../../api/money'
import { inScope } from '../../api/org/employee-rules'
import type { Employee } from '../../api/org/people'
import { ByNumber } from '../../api/schemas'
import type { Hears } from '../base/hears'
import { checkedDay } from '../base/days'
import { edited } from '../base/edits'
import { type Endpoints, refuse } from '../base/endpoints'
import { type Acting, type InCompany, list, type Owner } from '../base/lists'
import { monthly } from '../base/numbers'
import { renewRows } from '../base/upgrades'
import { notify, settleNoticesOf } from '../messaging/notices'
import { departmentNamed, departmentNames } from '../org/department-ids'
import { employeeByNo, employeesOf, scopeOf } from '../org/employees'
import { keepPictures } from '../base/files'
import { EDIT, mayTouch, personOf, READ } from './staff'

export const ASSESSMENTS = list('assess', {
  read: 'member',
  sight: assessedInSight,
  // Whoever entered an assessment goes on seeing it, even when the employee is no longer among the
  // people they head.
  visible: (row, { user }, { all, emps }) => all || row.byId === user || emps.includes(row.emp),
  of: ({ emp }) => emp,
  at: ({ date }) => date,
})

const TEMPLATES = list('assessTypes', {
  read: READ,
  initial: firstTypes,
  demo: () => firstTypes({ industry: 'print' }),
})

export const assessments: Endpoints<AssessmentsApi> = {
  'POST /hr/assess/add': {
    right: EDIT,
    body: NewAssessment,
    limit: 20_000_000,
    again: true,
    async run(change, body) {
      const { session } = change
      const people: Employee[] = []
      // The set gives somebody who was chosen twice one record. Numbers without an employee are
      // passed over, and the request is refused only if nobody remains.
      for (const no of new Set(body.emps)) {
        const employee = await employeeByNo(change, no)
        if (employee) people.push(employee)
      }
      if (!people.length) refuse('请从通讯录选择被考核员工')
      // One person whom the caller may not assess stops the whole request, before any picture or
      // record is stored.
      if (!people.every(await mayTouch(change))) refuse('不能考核自己，请由企业负责人登记')
      // The record copies the name of the type, not its id, so renaming or deleting the type later
      // leaves old records as they are.
      const { name: type } = (await TEMPLATES.get(change, body.type)) ?? refuse('请选择考核类型')
      const { loc, result } = body
      // Worked out once for everybody, so the pictures are kept once and shared by the records.
      // Points come without regard to the result: 5 points become -5 for 处罚 and stay 5 otherwise.
      const shared = {
        type,
        item: body.item.trim() || refuse('请填写考核事项'),
        score: round(result === '处罚' ? -body.points : body.points),
        result,
        date: checkedDay(body.date, '考核日期'),
        by: session.name,
        byId: session.user,
        note: body.note.trim(),
        imgs: await keepPictures(change, body.imgs),
        loc: loc && { lat: loc.lat, lng: loc.lng, addr: loc.addr, at: loc.at, mock: loc.mock, acc: loc.acc },
      }
      const records: Assessment[] = []
      for (const employee of people) {
        // No record is stored until the loop is over, so newKey has to give a new number each time
        // without finding the previous one in the list.
        const id = await ASSESSMENTS.newKey(change, monthly('K'))
        records.push({ id, ...personOf(employee), ...shared })
        const title = `【考核】${employee.name} · ${type}：${shared.item}`
        const text = `${shared.score > 0 ? '+' : ''}${shared.score} 分（${result}，考核人 ${session.name}）`
        // An employee without an account gives an empty list of receivers, and the record is made
        // all the same.
        await notify(change, employee.userId ?? [], title, text, 'assess', id)
      }
      // Screens show the newest row first, and the first person chosen is to stand on top.
      for (const record of records.toReversed()) await ASSESSMENTS.put(change, record)
      // In the order in which the people were chosen, the reverse of the order of storing.
      return records
    },
  },

  'POST /hr/assess/void': {
    right: EDIT,
    body: ByNumber,
    async run(change, { no }) {
      // Looked up among the records the caller may see, so one outside their sight is answered
      // like one that doesn't exist.
      const record = (await ASSESSMENTS.seen(change, no)) ?? refuse('考核单不存在')
      if (record.st === '已作废') refuse('这张考核单已作废')
      if (!(await mayTouch(change))({ no: record.emp })) refuse('自己的考核单请由企业负责人作废')
      await ASSESSMENTS.put(change, { ...record, st: '已作废' })
      const { id, item, score } = record
      // Must come before the new notice, which carries the same kind and id and would otherwise be
      // settled along with the old ones.
      await settleNoticesOf(change, 'assess', id)
      const { userId } = (await employeeByNo(change, record.emp)) ?? {}
      // Nobody is told who has no account, or who voided the record themselves.
      if (userId && userId !== change.session.user)
        await notify(change, userId, `【考核】已作废：${item}`, `${score} 分不再计入`, 'assess', id)
    },
  },

  'POST /hr/assess/type/save': {
    right: EDIT,
    body: TypeSaving,
    async run(change, body) {
      const all = await TEMPLATES.all(change)
      const old = isEdit(body)
        ? (all.find(({ id }) => id === body.id) ?? refuse('该考核类型已被删除'))
        : undefined
      const names = await departmentNames(change)
      // Types stored without these details, or with some of them lacking, are filled up from the
      // defaults.
      const stored = { ...FIRST_META, ...old?.meta }
      // The department is given by its present name, found by id, as it may have been renamed
      // since the type was saved. The stored name serves when the id finds nothing. For a new
      // type, old is undefined and spreads to nothing.
      const before = { ...stored, dept: names.get(stored.deptId ?? 0) ?? stored.dept, ...old! }
      const given = isEdit(body) ? edited(TypeFields, before, body) : body
      const { dept, cycle, base, note } = given
      const name = given.name.trim() || refuse('请填写类型名称')
      // Compares objects, not ids. That works because old was taken from this same array; a type
      // read separately would clash with itself.
      if (all.some((type) => type.name === name && type !== old))
        refuse(old ? '该类型名称已存在' : '该类型已存在')
      // With orders 1 to 5 the next is 6, and with no types at all it is 1. A renamed type goes to
      // the end like a new one, while other edits keep its place.
      const last = Math.max(0, ...all.map(({ order }) => order)) + 1
      // Rules in the body count for a new type only. An existing type keeps its stored rules,
      // which are changed through the rule endpoints.
      await TEMPLATES.put(change, {
        id: old?.id ?? (await TEMPLATES.newKey(change, Number)),
        name,
        meta: { dept, deptId: await departmentNamed(change, dept), cycle, base, note },
        order: name === old?.name ? old.order : last,
        rules: old?.rules ?? (isEdit(body) ? [] : body.rules.map(checkedRule)),
      })
    },
  },

  'POST /hr/assess/type/del': {
    right: EDIT,
    body: TypeGone,
    run: (change) => TEMPLATES.remove(change, change.body.id),
  },

  'POST /hr/assess/rule/save': {
    right: EDIT,
    body: RuleEdit,
    async run(change, body) {
      const { old } = body
      const rule = checkedRule(body)
      const type = (await TEMPLATES.get(change, body.type)) ?? refuse('该考核类型已被删除')
      if (!old && type.rules.some(({ name }) => name === rule.name)) refuse('该类型下已存在同名规则')
      // Refuses if the old rule has been changed or removed meanwhile, so below this line an edit
      // has its place in replaced.
      const replaced = old && (await findRule(change, old))
      const stays = old?.type === type.id
      // A rule that moves to another type is taken out of its old one first. These are two
      // different rows, so the type read above is still current when it is stored next.
      if (replaced && !stays) await TEMPLATES.put(change, replaced.without)
      // With rules a, b and c, editing b within its type keeps it second, while a new rule or one
      // from another type goes last. For a new rule old is undefined, so stays is false.
      await TEMPLATES.put(change, {
        ...type,
        rules: stays ? type.rules.with(replaced!.at, rule) : [...type.rules, rule],
      })
    },
  },

  'POST /hr/assess/rule/del': {
    right: EDIT,
    body: RuleOf,
    async run(change, body) {
      await TEMPLATES.put(change, (await findRule(change, body)).without)
    },
  },
}

const FIRST_META: NonNullable<AssessType['meta']> = { dept: '全部', cycle: '月度', base: 100, note: '' }

/**
 * Only the id is changed. The stored department name may stay behind, because saving a type looks
 * the name up by id first.
 */
export const moveAssessments: Hears['departmentsJoined'] = (change, gone, into) =>
  renewRows(change, TEMPLATES, (type) =>
    type.meta?.deptId === gone ? { ...type, meta: { ...type.meta, deptId: into } } : undefined,
  )

/** Where the rule stands by now, and its type without it. Colleagues may have moved it, but not changed it. */
async function findRule(change: InCompany, { type: id, rule }: Static<typeof RuleOf>) {
  const type = (await TEMPLATES.get(change, id)) ?? refuse('该考核类型已被删除')
  const at = type.rules.findIndex((each) => saysSame(each, rule))
  // If nothing matches, at is -1 and there is no such element, so this also catches a rule that is
  // gone.
  if (!type.rules[at]) refuse('该规则刚被其他人修改或删除，请重新打开后再操作')
  // toSpliced makes a copy, so the type that was read keeps its rules.
  return { at, without: { ...type, rules: type.rules.toSpliced(at, 1) } }
}

/** The caller and the people whom they head now. A record's own department may have been renamed since. */
async function assessedInSight(reading: Acting) {
  const scope = await scopeOf(reading)
  // Staff are read just for somebody who heads a department. With the whole company in scope the
  // list isn't needed, since all alone makes every row visible.
  const isHead = !scope.all && scope.dept !== undefined
  const people = isHead ? await employeesOf(reading.sql, reading.session.company) : []
  return {
    all: scope.all,
    emps: [scope.no, ...people.filter((each) => inScope(scope, each)).map(({ no }) => no)],
  }
}

/**
 * Returns these three fields and no others, so what else a RuleEdit carries, such as its type,
 * isn't stored with the rule. A score of 0 is falsy and is refused.
 */
function checkedRule({ name, score, note }: Rule): Rule {
  return {
    name: name.trim() || refuse('请填写规则名称'),
    score: score || refuse('请输入非 0 的整数分值'),
    note,
  }
}

function firstTypes({ industry }: Pick<Owner, 'industry'>): AssessType[] {
  const types = {
    巡检考核: {
      设备防护罩未复位: -5,
      消防通道堵塞: -10,
      [industry === 'print' ? '油墨存放不合规' : '物料存放不合规']: -5,
      巡检未按时提交: -8,
      巡检记录完整规范: 5,
    },
    日常考核: { 迟到: -2, 早退: -3, 未按时报工: -5, 工作台脏乱: -3, 全勤无异常: 5 },
    安全考核: { 未戴防护用品: -10, 违规操作设备: -15, 危险品乱放: -10, 安全隐患主动上报: 8 },
    质量考核: { 产品批量返工: -10, 客户质量投诉: -15, 零差错完成批次: 10 },
    纪律考核: { 旷工: -20, 上班玩手机: -5, 不服从工作安排: -10, 月内零违纪: 5 },
  }
  // Ids and orders follow the order of writing above, from 1: 日常考核 is second and gets 2 for both.
  // Moving a group therefore changes the id it starts with.
  return Object.entries(types).map(([name, rules], at) => ({
    id: at + 1,
    name,
    order: at + 1,
    rules: Object.entries(rules).map(([name, score]) => ({ name, score, note: '' })),
  }))
}
