/** Devices as assets, with purchase and warranty, and the board that sums the register up. */
import { percent, sum, toCents, toYuan } from '../../../api/money'
import { AssetFields, type AssetsApi, type Ledger } from '../../../api/park/office'
import { warrantyOf } from '../../../api/park/office/warranty'
import { ById, Editing } from '../../../api/schemas'
import { dayText, instantOf } from '../../../api/times'
import type { Reminder } from '../../../api/workbench/workbench'
import { edited } from '../../base/edits'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Teller } from '../../base/subsystem'
import { RUNS_OFFICE } from '../rights'
import { type DeviceRow, deviceSeenBy, devicesSeenBy } from './devices'
import { storedSettings } from './settings'
import { countTickets } from './tickets'

export const assets: Endpoints<AssetsApi> = {
  'GET /home/assets': {
    right: { module: 'office' },
    run: async ({ sql, session }) => ledgerOf(await devicesSeenBy(sql, session)),
  },

  'POST /home/asset/save': {
    right: RUNS_OFFICE,
    body: Editing(ById.properties, AssetFields),
    async run({ sql, session }, body) {
      const { id, ...device } = await deviceSeenBy(sql, session, body.id)
      // The stored row is turned into the form's text before the edit is applied, so stored and
      // submitted values have the same type and the checks below run on the merged result.
      const asset = edited(AssetFields, asTyped(device), body)
      const [bought, months, price] = [
        asset.buy_date.trim(),
        asset.warranty_months.trim(),
        asset.price.trim(),
      ]
      // An empty date is allowed and clears the purchase date. Otherwise it must begin with 19 or
      // 20 and also be something `instantOf` can read.
      if (bought && !(/^(19|20)/.test(bought) && instantOf(bought)))
        refuse('购买日期请按 2026-01-15 的样子填写')
      // Empty passes here and in the price check, and `Number('')` makes it 0. So 0 in the table
      // stands for "not given", and `asTyped` shows it as an empty field again.
      if (!/^\d{0,3}$/.test(months)) refuse('保修月数请填 0 到 999 的整数')
      // Up to nine digits, with decimals only after a digit: "12.5" passes, while "12.", ".5" and
      // "-3" are refused.
      if (!/^(\d{1,9}(\.\d+)?)?$/.test(price)) refuse('单价请填不小于 0 的数字')
      await sql`update office_devices set buy_date = ${bought}, warranty_months = ${Number(months)},
          price_cents = ${toCents(Number(price))}, vendor = ${asset.vendor.trim()}, sn = ${asset.sn.trim()},
          location = ${asset.location.trim()}, remark = ${asset.remark.trim()}
        where company = ${session.company} and id = ${id}`
    },
  },

  'GET /home/board': {
    right: { module: 'office' },
    async run({ sql, session }) {
      const devices = await devicesSeenBy(sql, session)
      const { tuya_secret, hass_token, mqtt_url, http_base } = await storedSettings(sql, session.company)
      // What must be filled in before a protocol counts as real. Two need no setting and so always
      // count; `demo` never does. `count` below tests only whether the value is truthy, so an
      // empty setting means not set up.
      const isSetUp = {
        tuya: tuya_secret,
        hass: hass_token,
        mqtt: mqtt_url,
        http_gw: http_base,
        ewelink: true,
        modbus_tcp: true,
        demo: false,
      }
      const count = (fits: (device: DeviceRow) => unknown) => devices.filter(fits).length
      // `demo` in the answer is `total` less `real`, so it also holds devices whose protocol isn't
      // set up. With 10 devices, 3 of them `demo` and 2 on `mqtt` without a URL, `real` is 5 and
      // `demo` is 5.
      const [total, real, online] = [
        devices.length,
        count(({ protocol }) => isSetUp[protocol]),
        count(({ online }) => online),
      ]
      const { expiring, expired, totalValue } = ledgerOf(devices).stats
      return {
        total,
        real,
        demo: total - real,
        rate: percent(real, total),
        online,
        offline: total - online,
        claimable: count(({ claimable }) => claimable),
        personal: count(({ owner_id }) => owner_id),
        byProto: tally(devices.map(({ protocol }) => protocol)),
        byRoom: tally(devices.map(({ room }) => room)),
        tickets: await countTickets(sql, session),
        assets: { expiring, expired, value: totalValue },
      }
    },
  },
}

/** Faults are reported to the seller while that costs nothing. */
export const endingWarranties: Teller<Reminder> = {
  right: RUNS_OFFICE,
  async tell({ sql, session }) {
    // Only warranties about to end are kept; those already over have a status of their own and
    // aren't mentioned here.
    const ending = ledgerOf(await devicesSeenBy(sql, session)).list.filter(
      ({ warranty_status }) => warranty_status === '即将到期',
    )
    // With nothing ending there is no reminder at all. Otherwise the title gives the full number
    // while the lines name at most three devices.
    if (!ending.length) return undefined
    return {
      icon: '🛡',
      title: `${ending.length} 台办公设备的保修 30 天内到期`,
      lines: ending.slice(0, 3).map(({ name, warranty_end }) => `${name}（${warranty_end}）`),
      view: 'vOfficeAssets',
    }
  },
}

/** What is registered of a device, as its form shows it. */
function asTyped({ warranty_months, price_cents, ...device }: Omit<DeviceRow, 'id'>): AssetFields {
  const { buy_date, vendor, sn, location, remark } = device
  // A figure of 0 becomes an empty field, which the save endpoint turns back into 0, so saving an
  // untouched form changes nothing here.
  const typed = (figure: number) => (figure ? String(figure) : '')
  const figures = { warranty_months: typed(warranty_months), price: typed(toYuan(price_cents)) }
  return { buy_date, vendor, sn, location, remark, ...figures }
}

function ledgerOf(devices: DeviceRow[]): Ledger {
  // Taken once, so that the whole list is judged against the same day even if midnight passes
  // meanwhile.
  const today = dayText()
  const list = devices.map(
    ({ id, name, room, location, buy_date, warranty_months, price_cents, vendor, sn, remark }) => ({
      id,
      name,
      room,
      location,
      buy_date,
      warranty_months,
      vendor,
      sn,
      remark,
      price: toYuan(price_cents),
      ...warrantyOf(buy_date, warranty_months, today),
    }),
  )
  // The status labels double as the keys of the tally. A status that no device has is missing from
  // it, hence the defaults of 0; if `warrantyOf` worded a label differently, its count here would
  // stay 0 without an error.
  const { 即将到期: expiring = 0, 已过保: expired = 0 } = tally(
    list.map(({ warranty_status }) => warranty_status),
  )
  return {
    list,
    stats: { total: list.length, totalValue: sum(list, ({ price }) => price), expiring, expired },
  }
}

/**
 * Counts how often each name occurs: two "车间" and one "前台" give 2 and 1, and an empty list gives
 * an empty object. Counting in a map keeps a name such as "constructor" from meeting an inherited
 * property. In the resulting object, names that are whole numbers, such as room "301", come before
 * the others, so the order isn't that of the devices.
 */
function tally(names: string[]) {
  const counts = new Map<string, number>()
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1)
  return Object.fromEntries(counts)
}
