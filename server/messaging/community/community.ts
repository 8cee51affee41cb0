/** The company's feed. Each like and comment is a row of its own, so that two at once both count. */
import { Switch } from '../../../api/messaging/attachments'
import { mentionsOf } from '../../../api/messaging/mentions'
import {
  type CommunityApi,
  NewComment,
  NewPost,
  type Post,
  type PostContent,
} from '../../../api/messaging/community'
import { bareName } from '../../../api/names'
import { firstLetters } from '../../../api/texts'
import { timeText } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { limitOf } from '../../base/input'
import type { Acting } from '../../base/lists'
import { activeMembers, onlyOneNamed } from '../../org/people'
import { declared } from '../../base/edits'
import { checkStored } from '../../base/files'
import { madeIn } from '../../base/made-in'
import { notify } from '../notices'
import { SECTIONS, sectionEndpoints } from './sections'

export const communityTables = madeIn(
  2,
  `create table posts (
    company bigint not null, id bigint not null, user_id bigint not null, sec text not null, dept text not null,
    top bigint not null, data text not null, primary key (company, id));
  create index posts_in_order on posts (company, top, id);
  create table post_likes (
    company bigint not null, post bigint not null, user_id bigint not null, primary key (company, post, user_id));
  create table post_comments (
    company bigint not null, post bigint not null, id bigint not null, user_id bigint not null, name text not null,
    content text not null, at text not null, primary key (company, post, id))`,
  `create index posts_by_section on posts (company, sec, dept, id)`,
)

const READING = { module: 'chat' } as const
const WRITING = { module: 'chat', edit: true } as const

type PostRow = Pick<Post, 'id' | 'sec' | 'dept' | 'likes'> & { top: number; liked: number; data: string }

export const community: Endpoints<CommunityApi> = {
  'GET /comm/feed': {
    right: READING,
    async run({ sql, session: { company, user } }, query) {
      const { sec = '', dept = '' } = query
      const most = limitOf(query.most, 5000, 50)
      const [rows, comments, groups] = await Promise.all([
        sql<PostRow>`
          select p.id, p.sec, p.dept, p.top, p.data,
            (select count(*) from post_likes l where l.company = p.company and l.post = p.id) as likes,
            (select count(*) from post_likes l where l.company = p.company and l.post = p.id and l.user_id = ${user}) as liked
          from posts p where p.company = ${company} and ${sec} in ('', p.sec) and ${dept} in ('', p.dept)
          order by p.top desc, p.id desc limit ${most}`,
        sql<Post['comments'][0] & { post: number }>`
          select post, name as "by", content as text, at from post_comments where company = ${company} and post in (
            select id from posts where company = ${company} and ${sec} in ('', sec) and ${dept} in ('', dept)
            order by top desc, id desc limit ${most})
          order by id`,
        sql<{ sec: string; dept: string; count: number }>`
          select sec, dept, count(*) as count from posts where company = ${company}
          group by sec, dept order by max(id) desc`,
      ])
      const posts = new Map(
        rows.map(({ data, top, liked, ...row }): [number, Post] => [
          row.id,
          { ...JSON.parse(data), ...row, top: top === 1, isLiked: liked > 0, comments: [] },
        ]),
      )
      for (const { post, ...comment } of comments) posts.get(post)?.comments.push(comment)
      const fitting = groups.filter(
        (group) => ['', group.sec].includes(sec) && ['', group.dept].includes(dept),
      )
      return {
        posts: [...posts.values()],
        total: fitting.reduce((sum, { count }) => sum + count, 0),
        depts: [...new Set(groups.map((group) => group.dept))],
      }
    },
  },

  'POST /comm/post': {
    right: WRITING,
    body: NewPost,
    again: true,
    async run(change, body) {
      const { sql, session } = change
      const { sec, media, files = [], mentioned = [] } = declared(NewPost, body)
      const text = body.text.trim()
      if (!text && !media) refuse('请输入文字，或添加图片/视频')
      await checkStored(change, [media?.url, ...files.map(({ url }) => url)])
      if (sec && !(await SECTIONS.all(change)).some(({ name, on }) => on && name === sec))
        refuse('该板块已停用或删除，请另选一个')
      const content: PostContent = { name: session.name, at: timeText(), text, media, files }
      const id = newId()
      await sql`insert into posts (company, id, user_id, sec, dept, top, data)
        values (${session.company}, ${id}, ${session.user}, ${sec}, ${session.dept || '总经办'}, 0, ${JSON.stringify(content)})`
      const members = await activeMembers(change)
      const picked = members.filter(({ id }) => mentioned.includes(id))
      const mentionedPeople = mentionsOf(text).flatMap((name) => {
        const meant = picked.filter((member) => bareName(member.name) === name)
        return meant.length ? meant : (onlyOneNamed(members, name) ?? [])
      })
      const ids = [...new Set(mentionedPeople.map(({ id }) => id))]
      await notify(change, ids, `💬 ${session.name} 在员工社区 @ 了你`, firstLetters(text, 40), '社区', id)
      await audit(change, '发布社区动态', firstLetters(text, 20) || media!.name)
    },
  },

  'POST /comm/like': {
    right: WRITING,
    body: Switch,
    async run(change, body) {
      const { sql, session } = change
      await postOf(change, body.id)
      await (body.on
        ? sql`insert into post_likes (company, post, user_id) values (${session.company}, ${body.id}, ${session.user})
            on conflict (company, post, user_id) do nothing`
        : sql`delete from post_likes where company = ${session.company} and post = ${body.id} and user_id = ${session.user}`)
    },
  },

  'POST /comm/comment': {
    right: WRITING,
    body: NewComment,
    again: true,
    async run(change, body) {
      const { sql, session } = change
      const text = body.text.trim() || refuse('请输入评论内容')
      await postOf(change, body.id)
      await sql`insert into post_comments (company, post, id, user_id, name, content, at)
        values (${session.company}, ${body.id}, ${newId()}, ${session.user}, ${session.name}, ${text}, ${timeText()})`
    },
  },

  'POST /comm/top': {
    right: { role: 'manager', ...WRITING },
    body: Switch,
    async run(change, body) {
      const { sql, session } = change
      const { name, text, top } = await postOf(change, body.id)
      if (top === body.on) return
      const pinned = await sql`select id from posts where company = ${session.company} and top = 1`
      if (body.on && pinned.length >= 3) refuse('最多置顶 3 条动态\n请先取消其他置顶')
      await sql`update posts set top = ${body.on} where company = ${session.company} and id = ${body.id}`
      await audit(change, body.on ? '置顶动态' : '取消置顶动态', `${name}：${firstLetters(text, 18)}`)
    },
  },

  ...sectionEndpoints,
}

async function postOf({ sql, session }: Acting, id: number) {
  const [row] = await sql<Pick<PostRow, 'top' | 'data'>>`
    select top, data from posts where company = ${session.company} and id = ${id}`
  return row ? { ...(JSON.parse(row.data) as PostContent), top: row.top === 1 } : refuse('这条动态不存在')
}
