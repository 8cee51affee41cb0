/** What must not show in a newly registered company: the demonstration's names, and figures that no record gives. */
import { DEMO_CUSTOMERS, DEMO_PEOPLE, DEMO_STAFF, DEMO_SUPPLIERS } from '../../api/demo'
import type { ScreenName } from '../../client/shell/routing/routing'
import { COMPANY } from '../browser'
import type { Look } from './inspector'

const DEMO_NAMES = [
  COMPANY,
  ...Object.values(DEMO_STAFF),
  ...DEMO_CUSTOMERS,
  ...DEMO_SUPPLIERS,
  // The owner's name is also the product's.
  ...DEMO_PEOPLE.slice(1).map(({ name }) => name),
]

/** The company has one or two people, each with an account and a department. */
const HEAD_COUNT = /^[12][人个份]$/

const ANY = /./

/** The figures that a screen rightly shows without any record. */
const GIVEN: Partial<Record<ScreenName, RegExp>> = {
  // Calculators reckon from the values that their fields begin with.
  vQuote: ANY,
  vPaperCalc: ANY,
  vPlate: ANY,
  vPoNew: /¥40,000/,
  // Rates and reference prices that every company begins with.
  vAsmReport: /¥32$/,
  vAttendBoard: /¥0.12/,
  vEmpNew: /¥6,000/,
  vEmpEdit: /10%/,
  vEnergy: /¥0.85/,
  vFactories: /¥0.85/,
  vFreightHome: ANY,
  vMarketHome: ANY,
  vMarketDetail: ANY,
  vLeave: /^(5|10)天/,
  vRoutingNew: /85%/,
  vRtEdit: /85%/,
  // Limits and weights, which the screen explains.
  vCost: /^(50|80|100)%/,
  vExpenseStat: /^¥(500|[12],000)$/,
  vNewDocForm: /^¥(500|[12],000)$/,
  vFinReport: /^(8|12|20)%/,
  vHourWarn: /^(15|30)%/,
  vMatAudit: /^3%/,
  vOEELegacy: /^(60|70|85)%/,
  vProfit: /^(15|30)%/,
  vPurchases: /¥50,000/,
  vQCTrend: /^9[0579]%/,
  vVendorRating: /^[23]0%/,
  // The three warehouses that every company begins with.
  vWarehouses: /^(3个|1,500单位)/,
  vWhDetail: /^(堆位|500\/0)/,
  vWhStacks: /^(6|18|24)个/,
  // Where nothing was inspected or planned, nothing has failed. The audit log counts the sign-ins.
  vExecDash: /^(100%|\d条)$/,
  vSchedHome: /100%/,
  // The walk itself calls a colleague, and opens a room, which has a number.
  vCallLog: /^\d次$/,
  vMeetVideo: /^[0-9A-Z]{6}$/,
  // What the company's own settings score.
  vSecurity: /\/100$/,
  // The zoom of the flow's drawing, and the month's working days.
  vFreeDoc: /%$/,
  vAccess: /^23$/,
  // The walk itself starts a stream, which the device keeps.
  vLiveLog: ANY,
}

export function invented({ text, figures }: Look, place: string) {
  const given = GIVEN[place.split(' ')[0] as ScreenName]
  return [
    ...DEMO_NAMES.filter((name) => text.includes(name)),
    ...figures.filter((figure) => !HEAD_COUNT.test(figure) && !given?.test(figure)),
  ]
}
