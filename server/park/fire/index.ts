/** Fire safety: gateways report readings, rules raise alarms, people handle them and switch the equipment. */
import { joined } from '../../../api/joined'
import type { FireApi } from '../../../api/park/fire'
import { MINUTE } from '../../../api/times'
import type { Subsystem } from '../../base/subsystem'
import { alarms, alarmsTables, openAlarms } from './alarms'
import { channels, channelsTables } from './channels'
import { commands, commandsTables, expireCommands } from './commands'
import { fillDemoCompany, fireDemo } from './demo'
import { devices, devicesTables, noticeOfflineDevices } from './devices'
import { serveFireGateways } from './gateways'
import { rules, rulesTables } from './rules'

/**
 * Two jobs watch for what gateways fail to do: one closes commands whose time ran out, the other
 * checks each minute for devices that fell silent or came back. Each group of tables has its own
 * key here, and the gateway routes are attached separately because they identify a company by key,
 * not by a member's session.
 */
export const fire: Subsystem<FireApi> = {
  endpoints: joined(devices, rules, alarms, commands, channels, fireDemo),
  tables: {
    fireDevices: devicesTables,
    fireRules: rulesTables,
    fireAlarms: alarmsTables,
    fireCommands: commandsTables,
    fireChannels: channelsTables,
  },
  demo: { fire: fillDemoCompany },
  jobs: { expireCommands, missFireDevices: { every: MINUTE, run: noticeOfflineDevices } },
  attach: serveFireGateways,
  waiting: [openAlarms],
}
