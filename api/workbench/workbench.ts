import { type Static, Type } from '@sinclair/typebox'
import type { Edit } from '../edits'
import type { TodoItems } from './todos'

/** The tiles in the company's order, by key; `s` 0 hides one. */
export const LayoutFields = Type.Object({
  layout: Type.Array(
    Type.Object({
      k: Type.String({ minLength: 1, maxLength: 40 }),
      s: Type.Union([Type.Literal(0), Type.Literal(1)]),
    }),
    { maxItems: 200, title: '工作台布局' },
  ),
})
export type Layout = Static<typeof LayoutFields>['layout']

export interface Banner {
  id: number
  type: 'image' | 'video'
  url: string
  title: string
}

/** A picture or video as a data address, or the web address where it lies. */
export const NewBanner = Type.Object({
  data: Type.Optional(Type.String()),
  url: Type.Optional(Type.String({ maxLength: 2000, title: '网络地址' })),
  title: Type.Optional(Type.String({ maxLength: 60, title: '标题' })),
})
export type NewBanner = Static<typeof NewBanner>

export const OneBanner = Type.Object({ id: Type.Integer() })
export type OneBanner = Static<typeof OneBanner>

const Card = Type.Object({
  icon: Type.String({ maxLength: 16, title: '图标' }),
  name: Type.String({ maxLength: 20, title: '卡片名称' }),
  act: Type.String({ maxLength: 60 }),
})
export type Card = Static<typeof Card>

export const Cards = Type.Object({
  items: Type.Array(Card, { minItems: 1, maxItems: 40, title: '工作台卡片' }),
})
export type Cards = Static<typeof Cards>

/** The company's industry, as its screens speak of it. */
export interface IndustryHome {
  code: string
  name: string
  ops: string[]
  /** The word for an operation, and examples that stand grey in empty fields. */
  labels: {
    op_word: string
    op_example: string
    equip_example: string
    mat_example: string
    out_example: string
  }
  cards: Card[]
  /** The company has written the cards itself. */
  ownCards?: true
}

/** The screens to which reminders lead. */
type Settling =
  | 'vAnnList'
  | 'vChatList'
  | 'vContractsDue'
  | 'vCost'
  | 'vDevices'
  | 'vHome'
  | 'vHr'
  | 'vInspect'
  | 'vInvitePage'
  | 'vLeave'
  | 'vLogiHome'
  | 'vMaintPlans'
  | 'vMeet'
  | 'vOEM'
  | 'vOfficeAssets'
  | 'vStore'
  | 'vTodo'

/** Something that waits for the user, with its newest few lines; `view` is the screen that settles it. */
export interface Reminder {
  icon: string
  title: string
  lines: string[]
  view: Settling
  /** Red can't wait, and blue needs nothing done. */
  tone?: 'red' | 'blue'
  /** What stands at its end in place of "去查看". */
  end?: string
  /** How many things wait, for the badge of the tile that leads to them. */
  count?: number
}

export interface Figure {
  label: string
  value: number
  unit: string
  note?: string
  warns?: boolean
}

export interface HomeApi {
  /** All that the workbench shows, in one reply. `layout` is null until one is saved. Workers are told no figures. */
  'GET /dashboard/cfg': {
    data: {
      layout: Layout | null
      banners: Banner[]
      industry: IndustryHome
      /** How much of each kind waits for the user: the counts of the to-do board. */
      waiting: Partial<Record<keyof TodoItems, number>>
      reminders: Reminder[]
      figures: Figure[]
    }
  }
  /** An empty layout brings the sections back. */
  'POST /dashboard/layout': { body: Edit<{ layout: Layout }>; data: null }
  'POST /dashboard/banner/save': { body: NewBanner; data: null }
  'POST /dashboard/banner/del': { body: OneBanner; data: null }
  'GET /ind/my': { data: IndustryHome }
  /** The company's own cards, and those of its industry. */
  'GET /ind/cards': { data: { list: Card[]; default_cards: Card[] } }
  'POST /ind/cards/save': { body: Edit<Cards>; data: { count: number } }
  'POST /ind/cards/reset': { data: null }
}
