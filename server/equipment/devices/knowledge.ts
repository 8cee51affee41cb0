/** Known faults with their causes and remedies. */
import { FaultEntry, type KnowledgeApi, ById } from '../../../api/equipment/devices'
import { type Endpoints, refuse } from '../../base/endpoints'
import { audit } from '../../messaging/notices'
import { edit, FAULT_KB } from './records'

export const knowledge: Endpoints<KnowledgeApi> = {
  'POST /device/knowledge/save': {
    right: edit,
    body: FaultEntry,
    async run(change) {
      const { body } = change
      const before = body.id ? await FAULT_KB.unchanged(change, body.id, body.rev) : undefined
      const fault = body.fault.trim() || before?.fault || refuse('请填写故障现象')
      const id = before?.id ?? (await FAULT_KB.newKey(change, (count) => `FK-${count}`))
      await FAULT_KB.put(change, {
        id,
        fault,
        cat: body.cat.trim() || before?.cat || '其他',
        cause: body.cause.trim() || before?.cause || '待补充',
        solution: body.solution.trim() || before?.solution || '待补充',
        level: before?.level ?? body.level,
      })
      await audit(change, '故障知识库', before ? `编辑 ${id}` : `新增 ${fault}`)
      return { id }
    },
  },

  'POST /device/knowledge/del': {
    right: edit,
    body: ById,
    async run(change) {
      const { id } = (await FAULT_KB.get(change, change.body.id)) ?? refuse('这条记录不存在，可能已被删除')
      await FAULT_KB.remove(change, id)
      await audit(change, '故障知识库', `删除 ${id}`)
      return null
    },
  },
}
