/*
 * Merges the screens of three meeting areas and passes on the calls' hooks.
 */
import { joined } from '../../api/joined'
import * as calls from './calls/screens'
import * as centre from './centre/screens'
import * as onDevice from './on-device/screens'

export const screens = joined(calls.screens, centre.screens, onDevice.screens)
export const hooks = calls.hooks
