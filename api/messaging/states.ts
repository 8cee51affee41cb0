/** What each state of announcements, and of requests to let a message pass, means. */
export type AnnouncementState = 'published' | 'scheduled' | 'draft'
export const ANNOUNCEMENT_STATES: Record<AnnouncementState, { published?: true; scheduled?: true }> = {
  published: { published: true },
  scheduled: { scheduled: true },
  draft: {},
}
/** It was never published, and won't be by itself. */
export const isDraft = ({ st }: { st: AnnouncementState }) =>
  !ANNOUNCEMENT_STATES[st].published && !ANNOUNCEMENT_STATES[st].scheduled

export type ReleaseState = '待审批' | '已放行' | '已驳回'
export const RELEASE_STATES: Record<ReleaseState, { tone: 'amber' | 'green' | 'red'; waiting?: true }> = {
  待审批: { tone: 'amber', waiting: true },
  已放行: { tone: 'green' },
  已驳回: { tone: 'red' },
}
