/** What a notice of each kind looks like, and what it opens. */
import { type Right, RUNS_COMPANY } from '../../../api/rights'
import type { NoticeKind } from '../../../api/messaging/notice-kinds'
import { SEES_BUDGETS } from '../../../api/finance/expenses/duties'
import { MRP } from '../../../api/purchasing/duties'
import { kindOf } from '../../../api/sales/customers/party-rules'
import { SEES_CHAIN_WORK, SEES_INVOICES } from '../../../api/sales/orders/duties'
import type { Colour } from '../../kit/colours'
import { bringIntoSight } from '../../shell/routing/in-sight'
import { may } from '../../shell/session/user'
import { type PlainScreen, show } from '../../shell/routing/routing'
import { openChatOf } from '../chats/receiving'

interface About {
  /** Stands before a title that begins without a sign of its own; otherwise 🔔. */
  sign?: string
  /** The edge of an unread broadcast; otherwise gray. */
  colour?: Colour
  /** Whoever lacks this right would only be refused there: to them, the notice is just a text. */
  needs?: Right
  /** Opens the record with this key, or its list where the notice names no record. */
  open?: (record?: string) => unknown
}

/** Whoever is asked decides there at once; everyone else reads what has become of it. */
const openDocument = (no?: string) => (no ? show('vTodoDetail', no) : show('vApprovalCenter'))
/** Here the readers confirm that they have read the document. */
const openReading = (no?: string) => (no ? show('vDocView', no) : show('vApprovalChat'))

const openChatWith = (ckey?: string) => (ckey ? openChatOf(ckey) : show('vChatList'))

/** Opens the list in which the record stands, and brings it into sight. */
const inList = (screen: PlainScreen) => (record?: string) => bringIntoSight(show(screen), record)

const KINDS = {
  info: {},

  审批: { open: openDocument },
  submit: { colour: 'blue', open: openDocument },
  pass: { colour: 'green', open: openDocument },
  reject: { colour: 'red', open: openDocument },
  传阅: { open: openReading },
  催阅: { open: openReading },
  合同: { open: (id) => (id ? show('vCtrReviewDetail', Number(id)) : show('vCtrReviewList')) },

  外勤: { open: (no) => (no ? show('vFieldConfirm', no) : show('vApprovalCenter')) },
  补卡: { open: (id) => inList(may('hr.edit') ? 'vFixApprove' : 'vFixCard')(id) },
  排班: { open: () => show('vMyRoster') },
  调岗: { open: inList('vTransfer') },
  工资: { open: (month) => show('vMyPayslip', month) },
  // Somebody's slip of a month, for who may correct it.
  工资表: {
    needs: { role: 'admin', module: 'hr' },
    open(record = '') {
      const [month, no] = record.split(' ')
      return bringIntoSight(show('vSalary', month), no)
    },
  },
  assess: { colour: 'amber', open: (id) => (id ? show('vAssessDetail', id) : show('vMyAssess')) },
  // Administrators decide about accounts; everyone else is told of their own.
  账号: { open: (id) => inList(may(RUNS_COMPANY) ? 'vAccount' : 'vMine')(id) },
  角色: { open: () => show('vPerm') },
  手机号: { open: inList('vMine') },
  实名认证: { open: () => show('vRealname') },
  企业认证: { needs: RUNS_COMPANY, open: () => show('vCompanyVerify') },
  平台审核: { sign: '✅', needs: RUNS_COMPANY, open: inList('vDecisions') },
  服务商: { open: () => show('vAgent') },

  公告: { open: (id) => (id ? show('vAnnDetail', Number(id)) : show('vAnnList')) },
  消息: { needs: 'chat.view', open: openChatWith },
  催读: { needs: 'chat.view', open: openChatWith },
  好友: { sign: '👥', open: inList('vFriendList') },
  放行: { needs: RUNS_COMPANY, open: inList('vReleases') },
  社区: { needs: 'chat.view', open: inList('vCommunity') },
  日志: { open: (id) => (id ? show('vWorklogView', Number(id)) : show('vWorklog')) },
  会议: { open: (id) => (id ? show('vMeet', Number(id)) : show('vMeet')) },
  // Who keeps the room decides about the booking; who booked it is told.
  会议室: { open: (id) => bringIntoSight(show('vMeet', 'bookings'), id) },

  // Whoever was given an operation reports on it, also where they may not see the work order.
  生产: {
    open(no) {
      // The chain's work orders have a list of their own.
      if (no?.startsWith('MO-') && may(SEES_CHAIN_WORK)) return bringIntoSight(show('vChain', 'wo'), no)
      return !may('mes.view') ? show('vReport') : no ? show('vWoOps', no) : show('vWorkOrders')
    },
  },
  派工: {
    needs: 'mes.view',
    open: (line) => (line ? show('vLineDispatchDetail', line) : show('vLineDispatch')),
  },
  报工: { open: inList('vReport') },
  现场: { needs: 'mes.view', open: (id) => bringIntoSight(show('vFieldOps'), id) },
  领料: { needs: 'wms.view', open: inList('vPickAdmin') },
  // Whoever has asked for the goods finds their request at its step.
  领料结果: {
    needs: 'mes.view',
    open(record) {
      const [no, code] = record?.split(' ') ?? []
      return code ? bringIntoSight(show('vStepPick', code), no) : show('vShiftLedger')
    },
  },

  订单: {
    needs: { module: ['erp', 'chain'] },
    // The goods are made and sent in the chain. Whoever has only the orders looks at them.
    open: (no) =>
      no && !may('chain.view') ? show('openOrder', no) : bringIntoSight(show('vChain', 'so'), no),
  },
  仓储: { needs: 'wms.view', open: inList('vWInOut') },
  盘点: { needs: 'wms.view', open: inList('vWhCheck') },
  调拨: { needs: 'wms.view', open: inList('vWMove') },
  批次: { needs: 'wms.view', open: inList('vLotExpiry') },
  采购: { needs: { module: 'wms', prices: true }, open: inList('vPurchases') },
  // An order of the purchasing hub.
  采购单: { needs: 'prices', open: (no) => (no ? show('vPoDetail', no) : show('vPurchase')) },
  缺料: { needs: MRP, open: inList('vMRP') },
  // What somebody has asked for was agreed to, and is to be ordered.
  补货: {
    needs: 'wms.view',
    open: (no) => (no ? show('vDocTrace', no) : bringIntoSight(show('vReplenish'), 'low')),
  },
  报价: { needs: 'prices', open: inList('vQuotation') },
  财务: { needs: SEES_INVOICES, open: inList('vInvoices') },
  应收: { needs: 'fin.view', open: inList('vAR') },
  // What the warehouse has bought is owed by a voucher, whose number begins with its month.
  应付: {
    needs: 'fin.view',
    open(vno) {
      const [, year, month] = /^记-(\d{4})(\d\d)-/.exec(vno ?? '') ?? []
      return bringIntoSight(show('vFinReport', 'vch', year && `${year}-${month}`), vno)
    },
  },
  // The fee of toll work becomes a receivable by a tap there.
  加工费: { needs: 'fin.view', open: () => bringIntoSight(show('vFinHealth'), 'tollFees') },
  // Whoever is put in charge of a customer or supplier.
  档案: {
    open: (id = '') =>
      /\d/.test(id) ? show('vEntityDetail', kindOf(id), id) : show('vEntityAdmin', kindOf(id)),
  },
  // Somebody is to see to a step of a contract: the party, the step's id and the contract's number.
  履约: {
    open(record = '') {
      const [, party, node, no] = /^(\S+) (\d+) (.+)$/.exec(record) ?? []
      return party && no
        ? bringIntoSight(show('vContractDetail', party, no, 'contracts'), node)
        : show('vContracts')
    },
  },
  费控: { open: (no) => bringIntoSight(show('vCost', '全部'), no) },
  预算: { needs: SEES_BUDGETS, open: (id) => bringIntoSight(show('vBudgetReq', '全部'), id) },
  质检: { needs: 'qc.view', open: (no) => bringIntoSight(show('vQCInsp'), no) },
  网店: { sign: '🏪', needs: 'shop.view', open: (no) => bringIntoSight(show('vShop', 'orders'), no) },
  询价: { sign: '🌐', needs: 'crm.view', open: inList('vPortal') },

  设备: { open: (id) => (id && may('device.view') ? show('vEquipDetail', id) : show('vDevices')) },
  报修: { needs: 'device.view', open: (id) => (id ? show('vFixAssign', id) : show('vDevices')) },
  // Whoever repairs a device reports there that it works again.
  维修: { open: inList('vDevices') },
  // What a patrol has found, for whom it is to put right.
  巡检: { open: inList('vRectify') },
  dev: { open: (id) => bringIntoSight(show('vHome'), id) },
  办公报修: { open: (id) => bringIntoSight(show('vHome', 'ticket'), id) },
  fire: { sign: '🔥', open: (id) => bringIntoSight(show('vParkFire', 'alm'), id) },
  告警结果: { open: (id) => bringIntoSight(show('vParkFire', 'alm'), id) },
  消防设备: { sign: '🧯', open: (id) => bringIntoSight(show('vParkFire', 'dev'), id) },
  摄像头: { sign: '📹', needs: 'park.view', open: (id) => bringIntoSight(show('vParkCam', 'live'), id) },
  门禁: {
    sign: '🚪',
    needs: 'park.view',
    open: (id) => bringIntoSight(show('vAccess', 'rec'), id),
  },
  visitor: {
    sign: '🚪',
    open: (id) => bringIntoSight(may('park.view') ? show('vAccess', 'vis') : show('vVisitorApprove'), id),
  },
  接待: { sign: '🚪', open: inList('vVisitorApprove') },
} satisfies Record<NoticeKind, About>

/** An old notice may be of a kind that no longer exists. It shows, and opens nothing. */
function about(kind: string): About {
  return Object.hasOwn(KINDS, kind) ? KINDS[kind as NoticeKind] : {}
}

export const signOf = (kind: string) => about(kind).sign ?? '🔔'
export const edgeOf = (kind: string) => about(kind).colour ?? 'gray'

/** Opens what the notice speaks of; `undefined` where there is nothing to open for this user. */
export function subjectOf(kind: string, record?: string | null): (() => unknown) | undefined {
  const { needs, open } = about(kind)
  return open && (!needs || may(needs)) ? () => open(record ?? undefined) : undefined
}
