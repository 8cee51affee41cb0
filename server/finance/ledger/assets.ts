/** The register of fixed assets, and each month's depreciation with its voucher. */
import { isEdit } from '../../../api/edits'
import {
  type Asset,
  AssetFields,
  type AssetRecord,
  type AssetsApi,
  OfPeriod,
} from '../../../api/finance/ledger/assets'
import { monthOfTerm, straightLine } from '../../../api/finance/ledger/depreciation'
import type { SubjectCode } from '../../../api/finance/ledger/subjects'
import { BOOKKEEPING } from '../../../api/finance/duties'
import { groupBy } from '../../../api/groups'
import { round, sum, toCents, toYuan, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { userOf } from '../../../api/production/floor/crews'
import { ById, Id, Saving } from '../../../api/schemas'
import { dayText, lastDayOf, monthBefore, thisMonth } from '../../../api/times'
import { checkedDay } from '../../base/days'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import { type Acting, type InCompany, list } from '../../base/lists'
import { padded } from '../../base/numbers'
import { type Entry, isSame } from '../../base/twins'
import { renewRows } from '../../base/upgrades'
import { audit } from '../../base/audit'
import { onDepartmentsJoined } from '../../org/departments'
import { dependOn } from '../../org/endings'
import { whoSeesTo } from '../../org/people'
import { LINES } from '../../production/structure/records'
import { holdersOf } from './asset-holders'
import { firstMonth } from './balances'
import { checkedPeriod, EDIT, figureOf, READ, typedCents } from './requests'
import { onVoucherGone, postVoucher } from './vouchers'

export const depreciationTables = [
  `create table fin_depreciations (
    company bigint not null, asset bigint not null, period text not null, amount bigint not null,
    voucher bigint not null, primary key (company, asset, period));
  create index fin_depreciations_by_voucher on fin_depreciations (company, voucher)`,
]

export const ACCUMULATED_DEPRECIATION = '1602'

interface Category {
  name: string
  years: number
  salvage: number
  /** The account that the depreciation is charged to. */
  subject: SubjectCode
}

const CATEGORIES = new Map<string, Category>([
  ['machine', { name: '机器设备', years: 10, salvage: 5, subject: '5101' }],
  ['building', { name: '房屋建筑物', years: 20, salvage: 5, subject: '6602' }],
  ['vehicle', { name: '运输工具', years: 4, salvage: 5, subject: '6602' }],
  ['electronics', { name: '电子设备', years: 3, salvage: 5, subject: '6602' }],
  ['furniture', { name: '办公家具', years: 5, salvage: 5, subject: '6602' }],
  ['tool', { name: '工具器具', years: 5, salvage: 5, subject: '5101' }],
])

const FIXED_ASSETS = list('fixedAssets', { key: 'id', read: READ })
export const isHere = ({ disposed }: AssetRecord) => !disposed

export const assets: Endpoints<AssetsApi> = {
  'GET /fin/asset/list': {
    right: READ,
    async run(reading) {
      const all = await assetsOf(reading)
      const { shown } = await holdersOf(reading)
      return {
        list: all.toReversed().map(shown),
        sum: {
          count: all.length,
          origin: sum(all, ({ origin_value }) => origin_value),
          acc: sum(all, ({ acc_dep }) => acc_dep),
          net: sum(all, ({ net_value }) => net_value),
          monthly: sum(all, (asset) => (leftToDepreciate(asset) > 0 ? asset.monthly : 0)),
        },
      }
    },
  },

  'GET /fin/asset/cats': {
    right: READ,
    async run(reading) {
      const { depts, people } = await holdersOf(reading)
      return { cats: Object.fromEntries(CATEGORIES), depts, people }
    },
  },

  'POST /fin/asset/save': {
    right: EDIT,
    body: Saving({ id: Id }, AssetFields),
    async run(change) {
      const { body } = change
      const holders = await holdersOf(change)
      const before = isEdit(body) ? await assetOf(change, body.id) : undefined
      const opened = before && holders.shown(before)
      const typed = isEdit(body) ? edited<AssetFields>(AssetFields, opened!, body) : body
      const category = CATEGORIES.get(typed.cat) ?? refuse('请选择资产类别')
      const fields = {
        name: typed.name.trim() || refuse('请填资产名称'),
        cat: typed.cat,
        spec: typed.spec.trim(),
        origin_value: toYuan(typedCents(typed.origin_value, '原值')),
        buy_date: typed.buy_date,
        location: typed.location.trim(),
        dep_years: figureOf(typed.dep_years, category.years),
        salvage_rate: figureOf(typed.salvage_rate, category.salvage),
      }
      if (fields.origin_value <= 0) refuse('原值要大于 0')
      checkedDay(fields.buy_date, '购置日期')
      if (!(fields.dep_years >= 0.1 && fields.dep_years <= 100)) refuse('折旧年限请填 0.1 到 100 之间的数字')
      if (!(fields.salvage_rate >= 0 && fields.salvage_rate <= 100)) refuse('残值率请填 0 到 100 之间的数字')

      const [use_dept, keeper] = [typed.use_dept.trim(), typed.keeper.trim()]
      const asset = {
        ...fields,
        ...(use_dept !== opened?.use_dept && holders.department(use_dept)),
        ...(keeper !== opened?.keeper && holders.keeper(keeper)),
      }
      if (!before) await refuseRegistered(change, fields)
      const { id, code } = before
        ? await FIXED_ASSETS.put(change, { ...before, ...asset })
        : await addAsset(change, { use_dept, keeper, ...asset, by: change.session.name })
      const booked = toYuan((await bookedByAsset(change)).get(id) ?? 0)
      if (leftToDepreciate({ ...fields, acc_dep: booked }) < 0)
        refuse(`应计折旧总额不能小于已计提的 ¥${booked}`)
      await audit(change, before ? '编辑固定资产' : '新增固定资产', `${code} ${fields.name}`)
      return { id, code }
    },
  },

  // What was charged for it stays, with its vouchers, and so does its cost in the books.
  'POST /fin/asset/del': {
    right: EDIT,
    body: ById,
    async run(change) {
      const asset = await assetOf(change, change.body.id)
      const { code, name } = asset
      await FIXED_ASSETS.put(change, { ...asset, disposed: dayText() })
      await audit(change, '删除固定资产', `${code} ${name}`)
      return null
    },
  },

  'GET /fin/asset/dep': {
    right: READ,
    async run(reading) {
      const period = checkedPeriod(reading.query.period)
      const rows = await reading.sql<{ asset: number; amount: number; acc: number }>`
        select asset, sum(case when period = ${period} then amount else 0 end) as amount, sum(amount) as acc
        from fin_depreciations where company = ${reading.session.company} and period <= ${period}
        group by asset having max(period) = ${period}`
      const openings = new Map((await everyAsset(reading)).map(({ id, opening_dep }) => [id, opening_dep]))
      return {
        list: rows.map(({ asset, amount, acc }) => ({
          asset_id: asset,
          amount: toYuan(amount),
          acc_after: round((openings.get(asset) ?? 0) + toYuan(acc)),
        })),
      }
    },
  },

  'POST /fin/asset/depreciate': {
    right: EDIT,
    body: OfPeriod,
    async run(change) {
      const run = await depreciate(change, checkedPeriod(change.body.period))
      if (run.count) await audit(change, '计提折旧', `${change.body.period} ${run.count} 项 ${run.vno}`)
      return run
    },
  },

  'POST /fin/asset/import-equip': {
    right: EDIT,
    async run(change) {
      const taken = new Set((await FIXED_ASSETS.all(change)).filter(isHere).map(({ machine }) => machine))
      const { years, salvage } = CATEGORIES.get('machine')!
      let imported = 0
      for (const line of await LINES.all(change)) {
        const { name: leader } = line.leader
        const [id, emp] = [userOf(line.leader) ?? 0, /^e(.+)/.exec(line.leader.id)?.[1]]
        for (const name of new Set(line.machines)) {
          const machine = `${line.id} ${name}`
          if (taken.has(machine) || name === '—') continue
          await addAsset(change, {
            name,
            machine,
            cat: 'machine',
            spec: '',
            origin_value: 0,
            buy_date: '',
            use_dept: '',
            location: line.name,
            keeper: leader === '—' ? '' : leader,
            keeperIs: id || emp ? { id, emp } : undefined,
            dep_years: years,
            salvage_rate: salvage,
          })
          imported++
        }
      }
      if (imported) await audit(change, '导入设备', `${imported} 台`)
      return { imported }
    },
  },
}

/** Asks where an asset of that name and cost is registered: several may have been bought, or a colleague has entered it. */
async function refuseRegistered(
  change: Acting & { entry?: Entry },
  { name, origin_value, buy_date }: Pick<AssetRecord, 'name' | 'origin_value' | 'buy_date'>,
) {
  const alike = (await FIXED_ASSETS.all(change)).findLast(
    (asset) =>
      isHere(asset) &&
      foldedName(asset.name) === foldedName(name) &&
      asset.origin_value === origin_value &&
      (!buy_date || !asset.buy_date || asset.buy_date === buy_date) &&
      asset.by !== change.session.name,
  )
  if (!alike) return
  const about = [`原值 ${yuan(origin_value)}`, alike.buy_date && `购置于 ${alike.buy_date}`]
    .filter(Boolean)
    .join('，')
  const question = `${alike.by ?? '台账中'}已登记 ${alike.code} ${alike.name}（${about}）。是同一项吗？`
  await isSame(change, { id: `asset ${alike.id}`, question, same: '同一项', drops: true })
}

/** Only the bookkeeper can take a scrapped machine out of the books. Until then, it goes on losing value there. */
dependOn('device', {
  async find(reading, { name, line }) {
    const own = (await FIXED_ASSETS.all(reading)).filter(
      (asset) =>
        isHere(asset) && (asset.machine === `${line} ${name}` || foldedName(asset.name) === foldedName(name)),
    )
    const people = own.length ? await whoSeesTo(reading, BOOKKEEPING) : []
    return own.map((asset) => ({
      label: `固定资产 ${asset.code} ${asset.name} 仍在计提折旧，请在「固定资产」中删除`,
      people,
    }))
  },
})

onDepartmentsJoined((change, gone, into) =>
  renewRows(change, FIXED_ASSETS, (asset) =>
    asset.deptId === gone ? { ...asset, deptId: into } : undefined,
  ),
)

export async function addAsset(change: InCompany, fields: Omit<AssetRecord, 'id' | 'code'>) {
  const id = await FIXED_ASSETS.newKey(change, Number)
  return FIXED_ASSETS.put(change, { ...fields, id, code: `FA-${padded(id, 4)}` })
}

/** Books the month's depreciation of every asset that hasn't had it, in one voucher. */
export async function depreciate(change: InCompany, period: string) {
  const { due, done } = await dueDepreciation(change, period)
  if (!due.length) {
    const begin = await firstMonth(change)
    const msg = begin && period < begin ? `账簿从 ${begin} 开始，此前的折旧在期初累计折旧中` : '无可计提资产'
    return { count: 0, amount: 0, vno: '', msg: done ? `${period} 已计提过折旧` : msg }
  }
  const total = sum(due, ({ cents }) => cents)
  const charges = [...groupBy(due, ({ asset }) => asset.subject_code)].map(([code, own]) => ({
    code,
    debit: sum(own, ({ cents }) => cents),
  }))
  const { id, vno } = await postVoucher(change, {
    source: 'depreciation',
    date: lastDayOf(period),
    summary: `计提 ${period} 固定资产折旧`,
    lines: [...charges, { code: ACCUMULATED_DEPRECIATION, credit: total }],
  })
  for (const { asset, cents } of due)
    await change.sql`insert into fin_depreciations (company, asset, period, amount, voucher)
      values (${change.session.company}, ${asset.id}, ${period}, ${cents}, ${id})`
  return { count: due.length, amount: toYuan(total), vno, msg: '' }
}

/** What each asset still has to be charged for the month, and how many have been charged. */
export async function dueDepreciation(reading: InCompany, period: string) {
  const rows = await reading.sql<{ asset: number }>`
    select asset from fin_depreciations where company = ${reading.session.company} and period = ${period}`
  const done = new Set(rows.map(({ asset }) => asset))
  const begin = (await firstMonth(reading)) ?? period
  const due = (await assetsOf(reading, begin))
    .filter((asset) => !done.has(asset.id) && period >= begin && isInTerm(asset, period))
    .map((asset) => {
      const [left, monthly] = [toCents(leftToDepreciate(asset)), toCents(asset.monthly)]
      // Rounding leaves up to half a cent a month. The last month takes that too.
      const isLast = left <= monthly + Math.min(monthly - 1, (asset.dep_years * 12) / 2)
      return { asset, cents: isLast ? left : monthly }
    })
  return { due: due.filter(({ cents }) => cents > 0), done: done.size }
}

/** The first month until `last` whose depreciation nobody has booked, and how many assets still want it. */
export async function missedDepreciation(reading: InCompany, last: string) {
  const begin = await firstMonth(reading)
  if (!begin || begin > last) return undefined
  const rows = await reading.sql<{ asset: number; months: number }>`
    select asset, count(*) as months from fin_depreciations
    where company = ${reading.session.company} and period <= ${last} group by asset`
  const booked = new Map(rows.map(({ asset, months }) => [asset, Number(months)]))
  const lacksSome = (await assetsOf(reading, begin)).some(
    (asset) => leftToDepreciate(asset) > 0 && (booked.get(asset.id) ?? 0) < monthsInTerm(asset, begin, last),
  )
  for (let month = lacksSome ? begin : last; month <= last; month = monthBefore(month, -1)) {
    const { due } = await dueDepreciation(reading, month)
    if (due.length) return { month, count: due.length }
  }
  return undefined
}

/** After its voucher is deleted, a month's depreciation can be run again. */
onVoucherGone(
  ({ sql, session }, voucher) =>
    sql`delete from fin_depreciations where company = ${session.company} and voucher = ${voucher}`,
)

/** An asset is charged from the month after its purchase until the end of its term. */
function isInTerm({ buy_date, dep_years }: AssetRecord, period: string) {
  if (!buy_date) return true
  const month = monthOfTerm(buy_date, period)
  return month >= 1 && month < dep_years * 12 + 1
}

/** In how many of these months an asset is charged; none where nobody knows since when it is there. */
function monthsInTerm({ buy_date, dep_years }: AssetRecord, from: string, to: string) {
  if (!buy_date) return 0
  const [first, last] = [monthOfTerm(buy_date, from), monthOfTerm(buy_date, to)]
  return Math.min(last, Math.ceil(dep_years * 12)) - Math.max(first, 1) + 1
}

/** The register as it is today. */
const assetsOf = async (reading: InCompany, begin?: string) =>
  (await everyAsset(reading, begin)).filter(isHere)

/**
 * The fixed assets, oldest first, with those that have left the register. What a machine lost in value before the books `begin`
 * counts, but is never booked.
 */
export async function everyAsset(reading: InCompany, begin?: string): Promise<Asset[]> {
  const first = begin ?? (await firstMonth(reading)) ?? thisMonth()
  const booked = await bookedByAsset(reading)
  return (await FIXED_ASSETS.all(reading)).map((record) => {
    const { name, subject } = CATEGORIES.get(record.cat)!
    const { base, monthly, months } = straightLine(record.origin_value, record.dep_years, record.salvage_rate)
    const charged = toYuan(booked.get(record.id) ?? 0)
    const before = record.buy_date ? Math.max(0, monthOfTerm(record.buy_date, first) - 1) : 0
    const lost = before < months ? round(monthly * before) : base
    const opening_dep = Math.max(0, Math.min(lost, round(base - charged)))
    const acc_dep = round(opening_dep + charged)
    return {
      ...record,
      cat_name: name,
      subject_code: subject,
      acc_dep,
      opening_dep,
      net_value: round(record.origin_value - acc_dep),
      monthly,
      dep_pct: base ? round((acc_dep / base) * 100, 1) : 0,
    }
  })
}

async function bookedByAsset({ sql, session }: InCompany) {
  const rows = await sql<{ asset: number; amount: number }>`
    select asset, sum(amount) as amount from fin_depreciations where company = ${session.company} group by asset`
  return new Map(rows.map(({ asset, amount }) => [asset, amount]))
}

function leftToDepreciate(asset: Pick<Asset, 'origin_value' | 'dep_years' | 'salvage_rate' | 'acc_dep'>) {
  return round(straightLine(asset.origin_value, asset.dep_years, asset.salvage_rate).base - asset.acc_dep)
}

async function assetOf(reading: InCompany, id: number) {
  const asset = await FIXED_ASSETS.get(reading, id)
  return asset && isHere(asset) ? asset : refuse('资产不存在，可能已被删除')
}
