/** The screens that run on the device alone. */
export const screens = {
  // The keys are the names that `show` takes. Each import runs only when its function is called,
  // so a screen's code loads on demand.
  replayLive: () => import('../history/replay'),
  vCall: () => import('../chat-calls/chat-call'),
  vCallLog: () => import('../history/call-log'),
  vLive: () => import('../live/studio'),
  vLiveLog: () => import('../history/live-log'),
  vMeeting: () => import('../video-meetings/list'),
  vMeetNew: () => import('../video-meetings/booking'),
  vMeetRoom: () => import('../video-meetings/room-screen'),
}
