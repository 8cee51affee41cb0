/*
 * Drives the endpoints for templates, flows, rights and documents through one shared test app, as
 * an administrator, a manager and an ordinary employee. A test usually publishes a template under
 * a name of its own, files documents on it and then checks who is asked, who may read it or which
 * message refuses a request. Whatever a test stores stays for those after it, so new names must
 * not collide, and a test that renames a person has to put the name back. The helpers read the
 * current state before they write, which keeps the revision checks quiet unless a test hands in an
 * older state on purpose.
 */
import { describe, expect, test } from 'vitest'
import { editOf } from '../../../api/edits'
import type { DesignFields } from '../../../api/approval/forms/flows'
import { ALL_DESIGNERS } from '../../../api/approval/templates'
import { awaited } from '../../../api/approval/documents/record'
import type { Field, FlowNode } from '../../../api/approval/model'
import { flowOf, nodeOf } from '../../../api/approval/flows'
import type { TemplateSettings } from '../../../api/approval/forms/settings'
import { DEMO_PEOPLE } from '../../../api/demo'
import type { ListName, Stored } from '../../../api/records'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { templateSettings } from '../../testing/template-settings'

const app = await shareTestApp()
/**
 * The order matters: the first person signs in with the admin token, the second with the manager's
 * and the third with the staff's. Reduced to id and name, they can be compared by toEqual with the
 * people whom a document awaits.
 */
const [boss, supervisor, worker] = DEMO_PEOPLE.map(({ id, name }) => ({ id, name })) as FlowNode['users']

const AMOUNT: Field = { l: '金额', t: '金额', req: true }
/**
 * Above, not from: 50,000 itself doesn't meet it. A document of 100 ends with the first approver,
 * and one of 60,000 goes on to the node that has this condition.
 */
const ABOVE: Partial<FlowNode> = { conds: [{ field: '金额', op: '>', val: 50_000 }] }
const SETTINGS = templateSettings()

/**
 * Acts as the administrator unless another token is given, so a test about somebody's rights has
 * to name the token.
 */
const post = (path: string, body: unknown, token = app.admin) =>
  app.call(`POST /approval/${path}` as string, { token, body })

/**
 * The rows are turned round so that the oldest comes first. The test of the history relies on it
 * when it expects the oldest kept save at index 0.
 */
async function rowsOf<Name extends ListName>(list: Name, token = app.admin) {
  const { data } = await app.call(`GET /lists/window?list=${list}` as string, { token })
  return (data.rows as Stored<Name>[]).toReversed()
}
/**
 * The exclamation mark only quiets the type checker. For a name that isn't there the result is
 * undefined, which publish and the test of refused nodes count on.
 */
const templateNamed = async (name: string) => (await rowsOf('templates')).find((each) => each.name === name)!
const flowFor = async (name: string) => flowOf(await rowsOf('flows'), name)!

/**
 * Sends just the changed fields, each with the value that stands now, so that the save doesn't
 * clash with anybody's. The current flow is read as the administrator, and the token applies to
 * the saving alone. That lets a test see a sender refused for the saving itself.
 */
async function saveFlow(type: string, change: Partial<DesignFields> = {}, token = app.admin) {
  return post('flow/save', { type, ...editOf<DesignFields>(await flowFor(type), change) }, token)
}

/** Publishes over whatever stands there now. */
async function publish(name: string, more: object = {}) {
  // Revision 0 says that the sender saw no such template or flow, which is what a first
  // publication has to claim.
  const revs = {
    templateRev: (await templateNamed(name))?.rev ?? 0,
    flowRev: (await flowFor(name))?.rev ?? 0,
  }
  // The supervisor's node has no condition and so is asked about every amount. The second joins in
  // above 50,000.
  const nodes = [nodeOf('主管', supervisor!), nodeOf('总经理', boss!, ABOVE)]
  // What a test passes comes last and wins over the defaults and the revisions just read. Old
  // revisions can be handed in that way, and an explicit undefined takes the default nodes out, so
  // that the flow already in force is used.
  return post('template/publish', {
    name,
    fields: [AMOUNT],
    nodes,
    limit: 24,
    settings: SETTINGS,
    ...revs,
    ...more,
  })
}

/**
 * The template's id is looked up as the administrator, and the token decides merely who files. The
 * amount is text, as a form would send it.
 */
const file = async (name: string, amount = '100', token = app.staff) =>
  post('docs', { template: (await templateNamed(name)).id, vals: { 金额: amount } }, token)

describe('publishing', () => {
  // The request names neither an id nor readers, so both have to come from what was stored before.
  // The nodes do come with it, and replace the old ones.
  test('over a template replaces its flow, and keeps its id, its readers, its columns and its attachment limits', async () => {
    const [template, flow] = [await templateNamed('报价审批'), await flowFor('报价审批')]
    const fields: Field[] = [
      AMOUNT,
      { l: '明细', t: '明细', req: false, cols: ['品名', '金额'] },
      { l: '图纸', t: '附件', req: false, acc: 'pdf', size: 3, max: 10 },
    ]
    expect(await publish('报价审批', { fields })).toMatchObject({ ok: true, data: { id: template.id } })
    expect(await templateNamed('报价审批')).toMatchObject({ fields, order: 7 })
    expect(await flowFor('报价审批')).toMatchObject({
      id: flow.id,
      readers: flow.readers,
      nodes: [{ name: '主管' }, { name: '总经理' }],
    })
  })

  // toEqual compares the whole row with its revision, so even a rewrite of the other flow with the
  // same content would fail here.
  test('a template whose name begins with the type of another’s flow gives it a flow of its own', async () => {
    const before = await flowFor('请假申请')
    await publish('请假销假')
    expect(await flowFor('请假申请')).toEqual(before)
    expect((await file('请假销假')).data.nodes).toMatchObject([{ name: '主管' }, { name: '总经理' }])
  })

  // Each case is laid over a node that would be valid with the boss as its approver, so the fault
  // is the one thing wrong. Nodes count from 0: in a flow of one node, target 1 points past the
  // end, while target 0 exists, and there it is the parallel lane that rules out the jump.
  test.each<[Partial<FlowNode>, string]>([
    [{ users: [] }, '节点「关卡」：还没有选择人员'],
    [{ users: [boss!, worker!] }, '单人模式只能选 1 人'],
    [{ users: [{ id: 4711, name: '外人' }] }, '外人 已不是本企业的在职成员'],
    [{ atype: 'role' }, '还没有选择角色'],
    [{ conds: [{ field: '发起人部门', op: '>', val: 1 }] }, '不能比较大小'],
    [{ atype: 'formDept' }, '表单里没有部门控件'],
    [{ conds: [{ field: '总额', op: '>', val: 1 }] }, '字段「总额」不在表单中'],
    [{ conds: [{ field: '金额', op: '>', val: '50,000' }] }, '只能和数字比较'],
    [{ conds: [{ field: '发起人', op: '=', val: '' }] }, '还没有填写值'],
    [{ bconds: ABOVE.conds, branch: { target: 1 } }, '目标节点已不存在'],
    [
      { bconds: ABOVE.conds, branch: { target: 0 }, lanes: [{ group: 'g', col: 0, parallel: true }] },
      '不能再跳转',
    ],
  ])('refuses a node with %j and stores nothing', async (fault, message) => {
    const reply = await publish('走不通', { nodes: [nodeOf('关卡', boss!, fault)] })
    expect(reply.msg).toContain(message)
    // The form itself had no fault. That it is missing too shows that a template isn't kept when
    // its flow is refused.
    expect(await templateNamed('走不通')).toBeUndefined()
  })

  // The first publication notes the worker's id beside the name in the condition. After the rename
  // nobody bears that name, so the second saving passes only because the noted person is looked up
  // before the colleagues are searched. The worker's document then meets the condition. The
  // manager's doesn't, no node is left for it, and it goes to the main administrator.
  test('a condition on the filer holds whatever nickname they take, also after the next saving', async () => {
    const conds = [{ field: '发起人', op: '=' as const, val: worker!.name }]
    await publish('借支', { nodes: [nodeOf('总经理', boss!, { conds })] })
    const rename = (name: string) =>
      app.database.change(({ sql }) => sql`update members set name = ${name} where user_id = ${worker!.id}`)
    await rename('小满子')
    const saving = await saveFlow('借支', { limit: 8 })
    const [own, other] = [await file('借支'), await file('借支', '1', app.manager)]
    // The app is shared, so the worker gets the old name back before anything is asserted. Both
    // documents were filed while the nickname was in force.
    await rename(worker!.name)
    const asked = [own, other].map(({ data }) => data.nodes[data.cur].name)
    expect([saving.ok, ...asked]).toEqual([true, '总经理', '主管理员审批'])
  })

  test('the control from which a node takes its people can’t be deleted', async () => {
    const fields = [AMOUNT, { l: '承担部门', t: '部门', req: true }]
    const { id } = (
      await publish('分摊', { fields, nodes: [nodeOf('负责人', boss!, { atype: 'formDept' })] })
    ).data
    expect((await post('field/delete', { id, label: '承担部门' })).msg).toContain('表单里没有部门控件')
  })

  // The last request tries a different template: a name such as 费用报销补贴 makes overtime a claims
  // form, and it lacks the required amount. A template that is newly added under such a name is
  // given the field from the start, as its second one.
  test('a claims form keeps the amount by which claims are routed, charged and paid', async () => {
    const { id, fields } = await templateNamed('费用报销')
    const renamed = fields.map((each) => (each.l === '报销金额' ? { ...each, l: '总额' } : each))
    const replies = [
      await publish('费用报销', { fields: renamed }),
      await post('field/delete', { id, label: '报销金额' }),
      await post('template/rename', { id: 'overtime', name: '费用报销补贴' }),
    ]
    for (const { msg } of replies) expect(msg).toContain('必填的金额字段「报销金额」')
    await post('template/add', { name: '费用报销（市场部）' })
    expect((await templateNamed('费用报销（市场部）')).fields).toMatchObject([{}, { l: '报销金额' }])
  })

  // The administrator files, and the worker, who has no part in the document, looks for it. Range
  // and permission must both fit: export without view finds nothing, and neither does view within
  // the worker's own department.
  test.each([
    ['all', ['view'], 1],
    ['all', ['export'], 0],
    ['dept', ['view'], 0],
  ])(
    'a permission group of the range %s with %j finds %i of another department’s documents',
    async (scope, perms, count) => {
      // Each case gets a template of its own, since documents of earlier cases remain and would
      // add to the count.
      const name = `组${scope}${perms}`
      const perm = { ...SETTINGS.perm, groups: [{ name: '稽核', members: [worker], scope, perms }] }
      await publish(name, { settings: { ...SETTINGS, perm } })
      await file(name, '1', app.admin)
      const { data } = await app.call(`GET /approval/docs?scope=cc&type=${name}` as string, {
        token: app.staff,
      })
      expect(data.count).toBe(count)
    },
  )

  // In the third case the worker is in a group that grants nothing. The result is 0 although
  // outsiders may view: membership in a group takes the place of the outsiders' right and doesn't
  // add to it.
  test.each([
    ['view', [], 1],
    ['none', [], 0],
    ['view', [worker], 0],
  ])(
    'where outsiders have the right %s, who is in the groups as %j finds %i documents',
    async (outsider, members, count) => {
      const name = `组外${outsider}${members.length}`
      const groups = [{ name: '稽核', members, scope: 'all', perms: [] }]
      await publish(name, { settings: { ...SETTINGS, perm: { ...SETTINGS.perm, groups, outsider } } })
      await file(name, '1', app.admin)
      const { data } = await app.call(`GET /approval/docs?scope=cc&type=${name}` as string, {
        token: app.staff,
      })
      expect(data.count).toBe(count)
    },
  )

  // A member with id 0 and this special name stands for whoever may design templates, not for a
  // person. The administrator therefore may file, and the worker may not.
  test('the first permission group, by which those may file who design', async () => {
    const perm: Partial<TemplateSettings['perm']> = {
      visible: { type: 'group', list: [{ id: 0, name: '默认权限组' }] },
      groups: [{ name: '默认权限组', members: [{ id: 0, name: ALL_DESIGNERS }], scope: 'all', perms: [] }],
    }
    await publish('调薪', { settings: templateSettings(perm) })
    const replies = [await file('调薪', '1', app.admin), await file('调薪')]
    expect(replies.map(({ ok }) => ok)).toEqual([true, false])
  })

  // Filing and reading are separate. The worker is outside the group and can't file, yet reads the
  // manager's document through the data scope.
  test('puts into force who may file and who sees every document', async () => {
    const perm: TemplateSettings['perm'] = {
      ...SETTINGS.perm,
      visible: { type: 'group', list: [{ id: 0, name: '主管们' }] },
      groups: [{ name: '主管们', members: [supervisor!], scope: 'all', perms: [] }],
      dataScope: { type: 'custom', users: [worker!] },
    }
    await publish('用车', { settings: { ...SETTINGS, perm } })
    expect((await file('用车')).ok).toBe(false)
    const { data } = await file('用车', '1', app.manager)
    expect((await app.call(`GET /approval/doc?no=${data.no}` as string, { token: app.staff })).ok).toBe(true)
  })
})

describe('two administrators', () => {
  // Both edits start from the same earlier limit, and either may come first. So the message is
  // matched against 5 or 6, and the limit that must stand is worked out from which reply
  // succeeded.
  test('who save one flow at once: one is told, and the other’s flow stands', async () => {
    const { limit: was } = await flowFor('调岗')
    const edit = (now: object) => post('flow/save', { type: '调岗', was: { limit: was, readers: [] }, now })
    const replies = await Promise.all([5, 6].map((limit) => edit({ limit, readers: [] })))
    expect(replies.map(({ msg }) => msg).filter(Boolean)).toEqual([
      expect.stringMatching(/「审批时限」刚被其他人改为「[56]」/),
    ])
    expect((await flowFor('调岗')).limit).toBe(replies[0]!.ok ? 5 : 6)
  })

  test('the field that a template names for it stands in the title', async () => {
    await publish('垫付', { settings: { ...SETTINGS, adv: { ...SETTINGS.adv, titleField: '金额' } } })
    await file('垫付', '1200')
    const { data } = await app.call('GET /approval/docs?scope=submit&type=垫付', { token: app.staff })
    expect(data!.list).toMatchObject([{ type: '垫付', about: '¥1,200' }])
  })

  // The first document, of 100, is agreed to by the supervisor alone and so is closed to changes.
  // The second is raised from 100 to 60,000, which brings in the boss after the supervisor. The
  // two refused attempts before that don't use up the single change allowed, or the valid one
  // would fail.
  test('who has filed a waiting document may change it as its template allows, and all are asked again', async () => {
    const adv = { ...SETTINGS.adv, allowModify: true, modifyTimes: 1 }
    await publish('借物', { settings: { ...SETTINGS, adv } })
    const { no, step } = (await file('借物')).data
    const decided = await post('decide', { no, step, ok: true, op: '' }, app.manager)
    expect(decided.data.st).toBe('已通过')

    const second = (await file('借物')).data
    const change = (amount: string, token = app.staff, doc = second) =>
      post('modify', { no: doc.no, vals: { 金额: amount } }, token)
    expect((await change('60,000')).msg).toBe('金额请填数字')
    expect((await change('60000', app.manager)).msg).toBe('只能修改自己提交的单据')
    const changed = (await change('60000')).data
    expect(changed).toMatchObject({ vals: { 金额: '60000' }, valsLog: [{ from: '100', to: '60000' }] })
    // This decision carries the step from before the change, when the amount was still 100. It has
    // to fail, so that nobody agrees to a figure they haven't seen. The same decision with the new
    // step goes through.
    expect(
      (await post('decide', { no: second.no, step: second.step, ok: true, op: '' }, app.manager)).ok,
    ).toBe(false)
    const agreed = await post('decide', { no: second.no, step: changed.step, ok: true, op: '' }, app.manager)
    expect(awaited(agreed.data)).toEqual([boss])
    expect((await change('1')).msg).toContain('可修改次数')
    expect((await change('1', app.staff, decided.data)).msg).toContain('当前状态不可修改')
  })

  // The new place isn't refused but left out: the amount becomes 5 while the place stays 厂内. The
  // supervisor's condition is thus still judged by the place that was filed.
  test('a changed document can’t get past its approvers by a value that it won’t take', async () => {
    const place: Field = { l: '地点', t: '位置', req: false }
    const node = nodeOf('主管', supervisor!, { conds: [{ field: '地点', op: '包含', val: '厂外' }] })
    const adv = { ...SETTINGS.adv, allowModify: true }
    await publish('外修', { fields: [AMOUNT, place], nodes: [node], settings: { ...SETTINGS, adv } })
    const { id } = await templateNamed('外修')
    const { no } = (await post('docs', { template: id, vals: { 金额: '1', 地点: '厂内' } }, app.staff)).data
    const changed = await post('modify', { no, vals: { 金额: '5', 地点: '厂外' } }, app.staff)
    expect(changed.data).toMatchObject({ st: '待审批', vals: { 金额: '5', 地点: '厂内' } })
  })

  test('who has chosen no approver may do so after filing, where the template allows that', async () => {
    const nodes = [nodeOf('自选', boss!, { atype: 'pick' })]
    await publish('会务', { nodes, settings: { ...SETTINGS, adv: { ...SETTINGS.adv, pickAfter: true } } })
    const doc = (await file('会务')).data
    expect(awaited(doc)).toEqual([boss])
    const pick = (who: { id: number }, token = app.staff) =>
      post('pick', { no: doc.no, node: 0, users: [who.id] }, token)
    expect((await pick(worker!)).msg).toContain('不能选自己')
    expect((await pick(supervisor!, app.admin)).msg).toContain('不能再指定')
    expect(awaited((await pick(supervisor!)).data)).toEqual([supervisor])
    expect((await pick(boss!)).msg).toContain('不能再指定')
  })

  // The form has no field for the urgency. The setting alone lets the value be sent with the
  // others and carries it to the approver's board.
  test('a form that asks how urgent it is tells its approvers so among their to-dos', async () => {
    await publish('抢修', { settings: { ...SETTINGS, adv: { ...SETTINGS.adv, prioTodo: true } } })
    const { id } = await templateNamed('抢修')
    const { no } = (await post('docs', { template: id, vals: { 金额: '1', 优先级: '特急' } }, app.staff)).data
    const { groups } = (await app.call('GET /todo/board', { token: app.manager })).data!
    const { items } = groups.find(({ type }) => type === 'appr')!
    expect(items).toContainEqual(expect.objectContaining({ no, urgency: '特急' }))
  })

  // The decision follows the filing at once, hence 0 hours. Switched off, the whole part about the
  // time is gone and not just its number.
  test('the message of a decision tells how long it took, where the template asks for that', async () => {
    for (const showDurCard of [true, false]) {
      const name = `会签${showDurCard}`
      await publish(name, { settings: { ...SETTINGS, adv: { ...SETTINGS.adv, showDurCard } } })
      const { no, step } = (await file(name)).data
      await post('decide', { no, step, ok: true, op: '' }, app.manager)
      const { list } = (await app.call('GET /notice/list', { token: app.staff })).data!
      const { content } = list.find(({ title }) => title.includes(name))!
      expect(content).toBe(`单号 ${no}${showDurCard ? ' · 审批耗时 0h' : ''}`)
    }
  })

  // The reply to a publication holds the revisions it led to. Adding two fields moves the template
  // past them, so handing them in again stands for a draft opened before. The labels are sorted
  // because either addition may come first.
  test('who add fields at once keep both, and a draft from before is not published over them', async () => {
    const { id, ...revs } = (await publish('领料')).data
    await Promise.all(['甲', '乙'].map((l) => post('field/add', { id, field: { ...AMOUNT, l } })))
    expect((await publish('领料', revs)).msg).toContain('刚被其他人修改过')
    expect((await templateNamed('领料')).fields.map(({ l }) => l).sort()).toEqual(['乙', '甲', '金额'])
  })
})

test('a field that a condition names can be dropped in no way', async () => {
  const { id } = (await publish('付款')).data
  const fields = [{ ...AMOUNT, l: '总额' }]
  const seen = {
    templateRev: (await templateNamed('付款')).rev,
    flowRev: (await flowFor('付款')).rev,
  }
  // The revisions are current, so the refusal can't be about somebody else's change. Although the
  // entry has no nodes, the message names one from the stored flow: the new fields are checked
  // against the flow that stays in force.
  const entry = { name: '付款', fields, nodes: [], readers: [], ccs: [], limit: 24, ...seen }
  for (const reply of [
    await post('field/delete', { id, label: '金额' }),
    await post('template/import', { templates: [entry] }),
    await publish('付款', { fields, nodes: undefined }),
  ])
    expect(reply.msg).toContain('字段「金额」是流程节点「总经理」的条件')
})

// The second template is published without nodes and relies on the flow of 借款. Renaming must
// therefore leave both names with a flow that leads to the supervisor, and the document filed
// earlier takes on the new name.
test('a renamed template keeps its documents and its approvers, and so does one that shared its flow', async () => {
  const { id } = (await publish('借款')).data
  await publish('借款续期', { nodes: undefined })
  const { no } = (await file('借款')).data
  expect((await post('template/rename', { id, name: '预支' })).ok).toBe(true)
  expect((await app.call(`GET /approval/doc?no=${no}` as string, { token: app.staff })).data.type).toBe(
    '预支',
  )
  for (const name of ['预支', '借款续期']) expect(awaited((await file(name)).data)).toEqual([supervisor])
})

// Whether the name comes back by adding a template or by renaming another, the template gets its
// built-in id again. The renamed one brings along the flow with which it was published. A name
// under which a flow still stands is refused.
test('the name of a deleted template can be given again, and a built-in one then is what it was', async () => {
  const remove = async (name: string) => post('template/delete', { id: (await templateNamed(name)).id })
  await remove('来往传阅')
  await post('template/add', { name: '来往传阅' })
  expect((await templateNamed('来往传阅')).id).toBe('circular')

  await publish('收文')
  await remove('来往传阅')
  const { id } = await templateNamed('收文')
  expect((await post('template/rename', { id, name: '档案调出' })).msg).toContain('已有同名的审批流程')
  expect((await post('template/rename', { id, name: '来往传阅' })).ok).toBe(true)
  expect((await templateNamed('来往传阅')).id).toBe('circular')
  expect((await flowFor('来往传阅')).nodes).toMatchObject([{ name: '主管' }, { name: '总经理' }])
})

// The two approvers need the joint mode, as a single-person node takes exactly one. People arrive
// with id 0: the supervisor's id is filled in from the name, while the person without an account
// keeps 0.
test('an import finds people by name, and one faulty entry leaves everything as it was', async () => {
  const entry = (name: string, users: string[]) => ({
    name,
    fields: [AMOUNT],
    nodes: [{ ...nodeOf('审核', boss!), mode: '多人会签', users: users.map((name) => ({ id: 0, name })) }],
    readers: [],
    ccs: [],
    limit: 24,
    templateRev: 0,
    flowRev: 0,
  })
  const good = entry('外协', [supervisor!.name, '无账号'])
  const half = await post('template/import', { templates: [good, entry('空节点', [])] })
  expect(half.msg).toContain('「空节点」导入失败')
  // The first entry counts as added, which proves that the failed import before left nothing
  // behind. Its duplicate counts as an update despite revision 0, but a later import with revision
  // 0 is refused.
  expect((await post('template/import', { templates: [good, good] })).data).toEqual({ added: 1, updated: 1 })
  expect((await post('template/import', { templates: [good] })).msg).toContain('刚被其他人修改过')
  expect((await flowFor('外协')).nodes[0]!.users).toEqual([supervisor, { id: 0, name: '无账号' }])
})

// The archive flow comes first in the failing copy and would be written before overtime is
// refused. The second copy sends the archive's revision from before, so it succeeds only if that
// first write was undone.
test('a flow is copied to all of its targets or, when one lacks a field of its conditions, to none', async () => {
  const [source, archive, overtime] = [
    await flowFor('请假申请'),
    await flowFor('档案调出'),
    await flowFor('加班'),
  ]
  const copy = (...to: object[]) => post('flow/copy', { ...source, from: source.type, to })
  expect((await copy(archive, overtime)).msg).toContain('「加班」的流程无法按设计流转')
  expect((await copy(archive)).ok).toBe(true)
  expect(await flowFor('档案调出')).toMatchObject({
    id: archive.id,
    nodes: source.nodes,
    readers: source.readers,
  })
})

// The limit of 40 holds for the history as a whole and not for each flow, so 41 saves also push
// out whatever earlier tests left. The save with limit 1 goes as well, and limit 2 is the oldest
// that remains.
test('the history keeps the newest 40 saves', async () => {
  for (let limit = 1; limit <= 41; limit++) await saveFlow('加班', { limit })
  const history = await rowsOf('flowHistory', app.staff)
  expect(history).toHaveLength(40)
  expect(history[0]).toMatchObject({ flow: 'overtime', limit: 2, by: boss!.name })
})

// The document of 60,000 is passed by the supervisor and then waits for the boss: one pending. The
// two of 10 are finished, one agreed to and one refused. That makes three decisions at the first
// node, two of them passes. The boss's node has no row, as nothing was decided there yet.
test('the statistics count the decisions of the flow’s documents by node', async () => {
  await publish('用印')
  for (const [amount, ok] of [
    ['60000', true],
    ['10', true],
    ['10', false],
  ] as const) {
    const { no, step } = (await file('用印', amount)).data
    await post('decide', { no, step, ok, op: '意见' }, app.manager)
  }
  const stats = (token: string) =>
    app.call(`GET /approval/flow/stats?type=${encodeURIComponent('用印')}` as string, { token })
  expect((await stats(app.admin)).data).toEqual({
    documents: 3,
    pending: 1,
    overdue: 0,
    overdueNumbers: [],
    nodes: [{ name: '主管', count: 3, pass: 2, sum: 0, max: 0 }],
  })
  // An administrator elsewhere asks for the same type and finds nothing, since each count is
  // confined to the caller's company.
  expect((await stats(await app.signIn('admin', OTHER_COMPANY))).data).toMatchObject({
    documents: 0,
    nodes: [],
  })
  expect((await stats(app.staff)).status).toBe(403)
})

// This has to stay the last test. It ends with the worker as the one designer, after which the
// administrator can no longer publish or save, and the helpers do both as the administrator.
test('only those whom the rights name may design, and only an administrator changes the rights', async () => {
  const { id, ...revs } = (await publish('外出')).data
  const flow = await flowFor('外出')
  const requests = {
    'template/add': { name: '私设' },
    'template/rename': { id, name: '私改' },
    'template/delete': { id },
    'field/add': { id, field: AMOUNT },
    'field/delete': { id, label: '金额' },
    'template/import': { templates: [] },
    'template/publish': { name: '外出', fields: [AMOUNT], limit: 1, settings: SETTINGS, ...revs },
    'flow/save': { type: '外出', was: {}, now: { limit: 5 } },
    'flow/copy': { ...flow, from: '外出', to: [flow] },
    'flow/conds': { flows: [{ type: '外出', was: {}, now: { cond: null } }] },
  }
  for (const [path, body] of Object.entries(requests))
    expect((await post(path, body, app.manager)).status, path).toBe(403)

  // All the changes below start from this one reading. The first is refused and alters nothing,
  // the second takes effect, and the third is then out of date.
  const [before] = await rowsOf('approvalRights')
  const change = (now: object) => editOf(before!, { roles: [], viewRoles: [], ...now })
  expect((await post('rights', change({ users: [] }))).msg).toBe('至少授权 1 个角色或 1 个人')
  expect((await post('rights', change({ users: [worker] }))).ok).toBe(true)
  expect((await post('rights', change({ users: [boss] }))).msg).toContain('刚被其他人修改过')
  // Being named as a designer doesn't extend to the rights themselves: the worker may now save
  // flows but not say who else may.
  expect((await post('rights', change({ users: [worker] }), app.staff)).status).toBe(403)
  expect((await saveFlow('外出', { limit: 5 })).status).toBe(403)
  expect((await saveFlow('外出', { limit: 5 }, app.staff)).ok).toBe(true)
})
