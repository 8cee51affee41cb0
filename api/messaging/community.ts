import { type Static, Type } from '@sinclair/typebox'
import { type ById, Filled, Id, OneOf, type Saving, Text } from '../schemas'
import { type Attached, Attachments, FileAddress, type Switch } from './attachments'

export const NewPost = Type.Object({
  sec: Text('板块', 30),
  text: Text('内容', 5000),
  media: Type.Optional(
    Type.Object({
      type: OneOf('附件类型', ['image', 'video']),
      name: Filled('文件名', 200),
      url: FileAddress,
    }),
  ),
  files: Type.Optional(Attachments),
  /** Who was picked from the colleagues. It tells two of one name apart. */
  mentioned: Type.Optional(Type.Array(Id, { maxItems: 100 })),
})
export type NewPost = Static<typeof NewPost>

export const NewComment = Type.Object({ id: Type.Integer(), text: Text('评论', 1000) })

export interface PostContent {
  name: string
  /** YYYY-MM-DD HH:MM:SS */
  at: string
  text: string
  /** A demonstration post names its picture or video without having it. */
  media?: { type: 'image' | 'video'; name: string; url?: string }
  files: Attached[]
}

export interface Post extends PostContent {
  id: number
  dept: string
  sec: string
  top: boolean
  likes: number
  isLiked: boolean
  comments: { by: string; text: string; at: string }[]
}

export const SectionFields = Type.Object({
  name: Text('板块名称', 30),
  icon: Filled('图标', 16),
  desc: Text('板块说明', 200),
})

export interface Section extends Static<typeof SectionFields> {
  id: number
  on: boolean
}

export interface CommunityApi {
  /** `?sec=&dept=&most=`: pinned posts, then the newest. `total` counts all that fit the filters. */
  'GET /comm/feed': { data: { posts: Post[]; total: number; depts: string[] } }
  'POST /comm/post': { body: NewPost; data: null }
  'POST /comm/like': { body: Switch; data: null }
  'POST /comm/comment': { body: Static<typeof NewComment>; data: null }
  'POST /comm/top': { body: Switch; data: null }
  'POST /comm/section/save': { body: Saving<ById, Static<typeof SectionFields>>; data: ById }
  'POST /comm/section/switch': { body: Switch; data: null }
  'POST /comm/section/del': { body: { id: number }; data: null }
}
