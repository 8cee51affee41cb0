/** The archive is reached from two sides. `from` says from which, and so where its screens lead back to. */
import type { PartyFile } from '../../../../api/sales/customers/archive'
import { kindOf } from '../../../../api/sales/customers/party-rules'
import { approvalTabBar } from '../../../approval/forms/tab-bar'
import { locked } from '../../../kit/page'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawGone, drawPage, show } from '../../../shell/routing/routing'
import { KIND_WORD } from '../party-details'

/** The ERP pages, the approval settings, the contract ledger or the contracts hub. The archive treats the last three alike. */
export type From = 'erp' | 'appr' | 'contracts' | 'costctr'

/** The last part of every archive page. */
export const foot = (from: From) => from !== 'erp' && approvalTabBar('设置')

/** Opens the record's page, to which its forms return. */
export function showRecord(id: string, from: From): Promise<void> {
  const kind = kindOf(id)
  return from === 'erp' && kind === 'customer'
    ? show('vCustomerDetail', id)
    : show('vEntityDetail', kind, id, from)
}

export const backToRecord = (id: string, from: From) =>
  [`返回${KIND_WORD[kindOf(id)]}档案`, () => showRecord(id, from)] as const

/** The record with all that hangs on it. Where it is gone or closed to the user, the screen says so and nothing comes back. */
export async function openFile(id: string, from: From): Promise<PartyFile | undefined> {
  const [file] = await ready([], apiGet(`/archive/detail?id=${encodeURIComponent(id)}`))
  const showList = () => show('vEntityAdmin', kindOf(id), from)
  if (!file) return void drawGone(`${KIND_WORD[kindOf(id)]}档案`)
  if ('lockedBy' in file) {
    const whose = `该档案由 ${file.lockedBy || '其他员工'} 负责`
    drawPage(
      { back: ['返回', showList] },
      locked('无查看权限', whose, '如需查看请联系负责人或管理层添加协同'),
      foot(from),
    )
    return undefined
  }
  return file
}
