/** The register of fixed assets. */
import { isEdit } from '../../../../api/edits'
import { ASSET_CATEGORIES } from '../../../../api/finance/ledger/asset-categories'
import {
  AssetFields,
  type AssetRecord,
  type AssetsApi,
  OfPeriod,
} from '../../../../api/finance/ledger/assets'
import { BOOKKEEPING } from '../../../../api/finance/duties'
import { round, sum, toYuan, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { userOf } from '../../../../api/production/floor/crews'
import { ById, Id, Saving } from '../../../../api/schemas'
import { dayText } from '../../../../api/times'
import type { Hears } from '../../../base/hears'
import { checkedDay } from '../../../base/days'
import { edited } from '../../../base/edits'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { padded } from '../../../base/numbers'
import { wasMistyped } from '../../../base/mistyped'
import { type Entry, isSame } from '../../../base/same-event'
import { renewRows } from '../../../base/upgrades'
import { dependOn } from '../../../org/endings'
import { whoSeesTo } from '../../../org/people'
import { LINES } from '../../../production/structure/records'
import { holdersOf } from './holders'
import {
  assetsOf,
  bookedByAsset,
  correctCharges,
  depreciate,
  everyAsset,
  FIXED_ASSETS,
  isHere,
  leftToDepreciate,
} from './depreciation'
import { checkedPeriod, EDIT, figureOf, READ, typedCents } from '../requests'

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
      return { cats: Object.fromEntries(ASSET_CATEGORIES), depts, people }
    },
  },

  'POST /fin/asset/save': {
    right: EDIT,
    body: Saving({ id: Id }, AssetFields),
    async run(change, body) {
      const holders = await holdersOf(change)
      const before = isEdit(body) ? await assetOf(change, body.id) : undefined
      const opened = before && holders.shown(before)
      const typed = isEdit(body) ? edited<AssetFields>(AssetFields, opened!, body) : body
      const category = ASSET_CATEGORIES.get(typed.cat) ?? refuse('请选择资产类别')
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
      const corrected =
        before && (await isCorrected(change, before, fields)) ? await correctCharges(change, id) : 0
      const booked = toYuan((await bookedByAsset(change)).get(id) ?? 0)
      if (leftToDepreciate({ ...fields, acc_dep: booked }) < 0)
        refuse(`应计折旧总额不能小于已计提的 ${yuan(booked)}`)
      await audit(change, before ? '编辑固定资产' : '新增固定资产', `${code} ${fields.name}`)
      return { id, code, corrected }
    },
  },

  // What was charged for it stays, with its vouchers, and so does its cost in the books.
  'POST /fin/asset/del': {
    right: EDIT,
    body: ById,
    async run(change, { id }) {
      const asset = await assetOf(change, id)
      const { code, name } = asset
      await FIXED_ASSETS.put(change, { ...asset, disposed: dayText() })
      await audit(change, '删除固定资产', `${code} ${name}`)
    },
  },

  'GET /fin/asset/dep': {
    right: READ,
    async run(reading, query) {
      const period = checkedPeriod(query.period)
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
    async run(change, { period }) {
      const run = await depreciate(change, checkedPeriod(period))
      if (run.count) await audit(change, '计提折旧', `${period} ${run.count} 项 ${run.vno}`)
      return run
    },
  },

  'POST /fin/asset/import-equip': {
    right: EDIT,
    async run(change) {
      const taken = new Set((await FIXED_ASSETS.all(change)).filter(isHere).map(({ machine }) => machine))
      const { years, salvage } = ASSET_CATEGORIES.get('machine')!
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

/** Its cost and its day are facts. How long it will last is an estimate, which may be another one from now on. */
async function isCorrected(change: Acting & { entry?: Entry }, before: AssetRecord, now: Terms) {
  if (now.origin_value !== before.origin_value || now.buy_date !== before.buy_date) return true
  const figure =
    (now.dep_years !== before.dep_years && '折旧年限') ||
    (now.salvage_rate !== before.salvage_rate && '残值率')
  if (!figure) return false
  const [charged] = await change.sql<{ months: number }>`select count(*) as months from fin_depreciations
    where company = ${change.session.company} and asset = ${before.id}`
  const used = `${charged!.months} 个月折旧`
  return charged!.months > 0 && wasMistyped(change, { what: before.name, used, figure })
}
type Terms = Pick<AssetRecord, 'origin_value' | 'buy_date' | 'dep_years' | 'salvage_rate'>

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
export const assetsOfDevice = dependOn('device', {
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

export const moveAssets: Hears['departmentsJoined'] = (change, gone, into) =>
  renewRows(change, FIXED_ASSETS, (asset) => (asset.deptId === gone ? { ...asset, deptId: into } : undefined))

export async function addAsset(change: InCompany, fields: Omit<AssetRecord, 'id' | 'code'>) {
  const id = await FIXED_ASSETS.newKey(change, Number)
  return FIXED_ASSETS.put(change, { ...fields, id, code: `FA-${padded(id, 4)}` })
}

async function assetOf(reading: InCompany, id: number) {
  const asset = await FIXED_ASSETS.get(reading, id)
  return asset && isHere(asset) ? asset : refuse('资产不存在，可能已被删除')
}
