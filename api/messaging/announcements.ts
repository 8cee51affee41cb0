import { type Static, Type } from '@sinclair/typebox'
import { type ById, Filled, OneOf, type Saving, Text } from '../schemas'
import { ANNOUNCEMENT_TYPES } from './announcement-rules'
import { type Attached, Attachments, FileAddress, type Switch } from './attachments'
import type { AnnouncementState } from './states'

export const NewAnnouncement = Type.Object({
  title: Text('公告标题', 200),
  type: OneOf('公告类型', ANNOUNCEMENT_TYPES),
  body: Text('正文内容', 20_000),
  scope: Text('通知范围', 50),
  top: Type.Boolean(),
  needRead: Type.Boolean(),
  imgUrl: Type.Optional(FileAddress),
  files: Type.Optional(Attachments),
  /** YYYY-MM-DDTHH:MM in the company's time. Without it, the announcement is published at once. */
  when: Type.Optional(Text('发布时间', 30)),
})
export type NewAnnouncement = Static<typeof NewAnnouncement>

export const NewTime = Type.Object({ id: Type.Integer(), when: Text('发布时间', 100) })

export interface Announcement extends NewAnnouncement {
  id: number
  /** Of a scope that names a department. */
  deptId?: number
  by: string
  byId: number
  /** YYYY-MM-DD HH:MM:SS */
  at: string
  files: Attached[]
  st: AnnouncementState
}

/** An announcement in the list, which has only the beginning of its body. */
export interface ListedAnnouncement extends Announcement {
  readN: number
  isRead: boolean
}

interface AnnouncementList {
  /** The pinned ones, then the others, newest first. A draft is listed only for its author. */
  list: ListedAnnouncement[]
  count: number
  /** How many the caller hasn't read, and how many of those ask for a confirmation. */
  unread: number
  toConfirm: number
}

export interface ReadFigures extends Announcement {
  targets: number
  read: number
  /** The first fifty of them, unless the request says `?whole=1`. */
  unread: { name: string; dept: string }[]
}

export const AnnouncementTemplateFields = Type.Object({
  name: Filled('模板名称', 50),
  type: OneOf('公告类型', ANNOUNCEMENT_TYPES),
  title: Filled('标题', 200),
  body: Filled('正文', 20_000),
})

export interface AnnouncementTemplate extends Static<typeof AnnouncementTemplateFields> {
  id: number
}

export interface AnnouncementsApi {
  /** `?newest=` limits the list. The figures count all. */
  'GET /ann/list': { data: AnnouncementList }
  /** `?id=`. `reads` are the names in the order of their confirmation. */
  'GET /ann/detail': { data: Announcement & { reads: string[]; isRead: boolean; maySchedule: boolean } }
  /** Newest first. `?newest=` limits the list, and `count` tells how many there are. */
  'GET /ann/stats': { data: { list: ReadFigures[]; count: number; people: number } }
  /** `told` is the number of people who get the notice, now or at the scheduled time. */
  'POST /ann/save': { body: NewAnnouncement; data: { id: number; told: number } }
  'POST /ann/publish': { body: ById; data: { told: number } }
  'POST /ann/reschedule': { body: Static<typeof NewTime>; data: null }
  'POST /ann/unschedule': { body: ById; data: null }
  'POST /ann/top': { body: Switch; data: null }
  'POST /ann/confirm': { body: ById; data: null }
  /** Answers the names of those who were urged. */
  'POST /ann/urge': { body: ById; data: string[] }
  /** Publishes what is due, and reminds the caller once a day of what waits for their confirmation. */
  'POST /ann/catchup': { data: null }
  'POST /ann/tpl/save': { body: Saving<ById, Static<typeof AnnouncementTemplateFields>>; data: ById }
  'POST /ann/tpl/del': { body: { id: number }; data: null }
}
