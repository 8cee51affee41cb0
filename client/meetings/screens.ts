export const screens = {
  vCallLog: '通话记录',
  vLive: '发起直播',
  vLiveLog: '直播记录',
  vMeet: '会议中心',
  vMeetHome: '多人会议',
  vMeeting: '视频会议',
}
