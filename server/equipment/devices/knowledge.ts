/** Known faults with their causes and remedies. */
import { isEdit } from '../../../api/edits'
import { ByKey, type KnowledgeApi } from '../../../api/equipment/devices'
import { FaultEntry } from '../../../api/equipment/devices/records'
import { Saving } from '../../../api/schemas'
import { trimmed } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { typedRow } from '../../base/plain-lists'
import { edit, FAULT_KNOWLEDGE } from './records'

export const knowledge: Endpoints<KnowledgeApi> = {
  'POST /device/knowledge/save': {
    right: edit,
    body: Saving(ByKey.properties, FaultEntry),
    async run(change, body) {
      // The count that newKey hands over becomes the tail of the key, so a count of 12 gives
      // FK-12.
      const fresh = async () => ({ id: await FAULT_KNOWLEDGE.newKey(change, (count) => `FK-${count}`) })
      const entry = await typedRow(change, FAULT_KNOWLEDGE, FaultEntry, fresh)
      const { id, fault } = await FAULT_KNOWLEDGE.put(change, trimmed(entry))
      if (!fault) refuse('请填写故障现象')
      // An edited entry is logged by its key and a new one by its fault. The body has to tell the
      // two apart, because the stored row has an id in both cases.
      await audit(change, '故障知识库', isEdit(body) ? `编辑 ${id}` : `新增 ${fault}`)
      return { id }
    },
  },

  'POST /device/knowledge/del': {
    right: edit,
    body: ByKey,
    async run(change, body) {
      // Reading the entry first turns a key that is already gone into a refusal, so a second click
      // on delete neither removes nor logs anything.
      const { id } = (await FAULT_KNOWLEDGE.get(change, body.id)) ?? refuse('这条记录不存在，可能已被删除')
      await FAULT_KNOWLEDGE.remove(change, id)
      await audit(change, '故障知识库', `删除 ${id}`)
    },
  },
}
