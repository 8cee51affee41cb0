/** Leads, opportunities and the funnel. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import { type ById, type Editing, Figure, OneOf, type Saving, Text } from '../../schemas'
import { type Funnel, type Stage, STAGE_KEYS } from './crm-rules'
import type { LeadStatus } from './states'

export const LeadFields = Type.Object({
  name: Text('线索名称'),
  contact: Text('联系人', 50),
  phone: Text('电话', 40),
  source: Text('来源', 40),
  industry: Text('行业', 40),
  remark: Text('备注', 500),
})

export type LeadFields = Static<typeof LeadFields>

export interface Lead extends LeadFields {
  id: number
  status: LeadStatus
  /** The customer that it has become. */
  customer_id?: number
}

export interface Opportunity extends OpportunityFields {
  id: number
  /** The name when it was tied, or when the customer was deleted. Replies give the present one. */
  customer_name: string
  /** In percent; it follows from the stage. */
  win_rate: number
  /** Who entered it. */
  owner: string
  owner_id: number
  /** The day on which it was won, or empty. */
  won_on: string
}

export const OpportunityFields = Type.Object({
  title: Text('商机名称'),
  /** 0 for none. */
  customer_id: Type.Integer({ minimum: 0, title: '客户' }),
  amount: Figure('金额'),
  stage: OneOf('阶段', STAGE_KEYS),
  expect_date: Text('预计成交日', 10),
  remark: Text('备注', 500),
})
export type OpportunityFields = Static<typeof OpportunityFields>

export const StageMove = Type.Pick(OpportunityFields, ['stage'])
export type StageMove = Static<typeof StageMove>

/** The newest opportunities of each stage, and how many there are with what amount. */
export type Pipeline = Record<Stage, { list: (Opportunity & Stamps)[]; count: number; amount: number }>

export interface PipelineApi {
  /** Open and converted ones, newest first. */
  'GET /crm/lead/list': { data: { list: (Lead & Stamps)[] } }
  'POST /crm/lead/save': { body: Saving<ById, LeadFields>; data: ById }
  /** Answers the new customer's id. */
  'POST /crm/lead/convert': { body: ById; data: { id: number } }
  'POST /crm/lead/del': { body: ById; data: null }
  /** `?newest=`: so many of each stage. */
  'GET /crm/opp/list': { data: Pipeline }
  'POST /crm/opp/save': { body: Saving<ById, OpportunityFields>; data: ById }
  'POST /crm/opp/stage': { body: Editing<ById, StageMove>; data: null }
  'POST /crm/opp/del': { body: ById; data: null }
  'GET /crm/funnel': { data: Funnel }
}
