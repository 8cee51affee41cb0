/** The workbench: what the company has set up for it, and what its records tell each person. */
import { RUNS_COMPANY } from '../../api/rights'
import { isCardAction, navKey } from '../../api/workbench/card-actions'
import {
  type Banner,
  type Card,
  Cards,
  type Figure,
  type IndustryHome,
  type Layout,
  LayoutFields,
  NewBanner,
  OneBanner,
  type Reminder,
  type HomeApi,
} from '../../api/workbench/workbench'
import { Editing } from '../../api/schemas'
import { mayUse } from '../base/caller'
import { type Sql, newId } from '../base/database'
import { edited } from '../base/edits'
import { type Endpoints, refuse } from '../base/endpoints'
import { INDUSTRIES } from '../shell/industries'
import { cardsOf, labelsOf } from '../shell/industry-words'
import { dropFile, keepFile } from '../base/files'
import { putRow } from '../base/rows'
import type { Teller, Waiting } from '../base/subsystem'
import { boardOf, todoReminder } from './todos'

export const workbenchTables = [
  `create table workbenches (
    company bigint primary key, layout text not null default 'null', cards text not null default '[]');
  create table banners (
    company bigint not null, id bigint not null, type text not null, url text not null, title text not null,
    primary key (company, id))`,
]

const right = RUNS_COMPANY

export const home = (
  waiting: Waiting[],
  reminders: Teller<Reminder>[],
  figures: Teller<Figure>[],
): Endpoints<HomeApi> => ({
  'GET /dashboard/cfg': {
    right: 'member',
    async run(reading) {
      const { sql, session } = reading
      const answersOf = async <Answer>(tellers: Teller<Answer>[]) => {
        const allowed = tellers.filter((teller) => mayUse(session, teller.right))
        const answers = await Promise.all(allowed.map((teller) => teller.tell(reading)))
        return answers.filter((answer) => answer !== undefined)
      }
      const [{ layout, industry, banners }, board, reminded, counted] = await Promise.all([
        setUpOf(sql, session.company),
        boardOf(waiting, reading, 1),
        answersOf(reminders),
        session.role === 'staff' ? [] : answersOf(figures),
      ])
      return {
        layout,
        banners,
        industry,
        waiting: Object.fromEntries(board.groups.map(({ type, count }) => [type, count])),
        reminders: [...todoReminder(waiting, board), ...reminded],
        figures: counted,
      }
    },
  },

  'POST /dashboard/layout': {
    right,
    body: Editing({}, LayoutFields),
    async run({ sql, session }, body) {
      const before = { layout: (await setUpOf(sql, session.company)).layout ?? [] }
      const layout = JSON.stringify(edited(LayoutFields, before, body).layout)
      await putRow(sql, 'workbenches', { company: session.company }, { layout })
    },
  },

  'POST /dashboard/banner/save': {
    right,
    body: NewBanner,
    again: true,
    limit: 18_000_000,
    async run({ sql, session }, { data, url = '', title = '' }) {
      const type = data ? typeOfFile(data) : typeOfAddress(url)
      const address = data ? await keepFile(sql, session, { data, name: title }) : url
      await sql`insert into banners (company, id, type, url, title)
        values (${session.company}, ${newId()}, ${type}, ${address}, ${title.trim()})`
    },
  },

  'POST /dashboard/banner/del': {
    right,
    body: OneBanner,
    async run({ sql, session }, body) {
      const [banner] = await sql<Banner>`
        delete from banners where company = ${session.company} and id = ${body.id} returning url`
      if (!banner) refuse('这条内容已被删除')
      await dropFile(sql, session.company, banner.url)
    },
  },

  'GET /ind/my': {
    right: 'member',
    run: async ({ sql, session }) => (await setUpOf(sql, session.company)).industry,
  },

  'GET /ind/cards': {
    right: 'member',
    async run({ sql, session }) {
      const { cards, industry } = await setUpOf(sql, session.company)
      return { list: cards, default_cards: cardsOf(industry.code) }
    },
  },

  'POST /ind/cards/save': {
    right,
    body: Editing({}, Cards),
    async run({ sql, session }, body) {
      const before = { items: (await setUpOf(sql, session.company)).cards }
      const cards = edited(Cards, before, body).items.map(({ icon, name, act }) => {
        if (!name.trim()) refuse('请填写卡片名称')
        if (!mayOpen(act)) refuse(`卡片「${name}」的入口不可用，请重新选择`)
        return { icon: icon.trim() || '📌', name: name.trim(), act }
      })
      await keepCards(sql, session.company, cards)
      return { count: cards.length }
    },
  },

  'POST /ind/cards/reset': {
    right,
    run: ({ sql, session }) => keepCards(sql, session.company, []),
  },
})

/** The company's layout, its banners, its own cards, and its industry with the cards that it shows. */
async function setUpOf(sql: Sql, company: number) {
  // Without a banner, there is one row with nothing in the banner's columns.
  const rows = await sql<Banner & { industry: string; layout: string | null; cards: string | null }>`
    select c.industry, w.layout, w.cards, b.id, b.type, b.url, b.title from companies c
    left join workbenches w on w.company = c.id left join banners b on b.company = c.id
    where c.id = ${company} order by b.id`
  const [row] = rows
  const layout: Layout | null = JSON.parse(row?.layout ?? 'null')
  const cards: Card[] = JSON.parse(row?.cards ?? '[]')
  const { code, name, op_names } = INDUSTRIES.find(({ code }) => code === row?.industry) ?? INDUSTRIES[0]!
  const industry: IndustryHome = {
    code,
    name,
    ops: op_names,
    labels: labelsOf(code),
    cards: cards.length ? cards : cardsOf(code),
    ...(cards.length > 0 && { ownCards: true }),
  }
  const banners = rows.flatMap(({ id, type, url, title }) => (id ? { id, type, url, title } : []))
  return { layout, banners, cards, industry }
}

const keepCards = (sql: Sql, company: number, cards: Card[]) =>
  putRow(sql, 'workbenches', { company }, { cards: JSON.stringify(cards) })

function mayOpen(act: string) {
  return isCardAction(act) || navKey(act) !== undefined
}

const MEGABYTES = 12

/** Only what a browser shows in place: another kind of picture would stay an empty box. */
function typeOfFile(data: string) {
  const [, type] = /^data:(image|video)\/[\w.+-]+(?:;[\w=.+-]+)*;base64,/.exec(data.slice(0, 200)) ?? []
  if (!type || (type === 'image' && !/^data:image\/(png|jpeg|gif|webp);/.test(data)))
    refuse('请选择 JPG、PNG、GIF、WebP 图片或视频')
  if (Buffer.byteLength(data.slice(data.indexOf(',') + 1), 'base64') > MEGABYTES * 1024 * 1024)
    refuse(`文件超过 ${MEGABYTES}MB`)
  return type
}

function typeOfAddress(url: string) {
  const address = URL.canParse(url) ? new URL(url) : undefined
  if (!address || !['http:', 'https:'].includes(address.protocol))
    return refuse('请填写以 http:// 或 https:// 开头的地址')
  return /\.(mp4|m4v|mov|webm|ogv)$/i.test(address.pathname) ? 'video' : 'image'
}
