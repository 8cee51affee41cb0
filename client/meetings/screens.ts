import { joined } from '../../api/joined'
import * as onDevice from './on-device/screens'

export const screens = joined(onDevice.screens, {
  vCallColleague: '通话',
  vMeet: '会议中心',
  vMeetHome: '多人会议',
})
