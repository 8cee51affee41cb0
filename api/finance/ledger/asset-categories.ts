/** What kinds of fixed assets there are, and how each is written off. */
import type { SubjectCode } from './subjects'

interface Category {
  name: string
  years: number
  salvage: number
  /** The account that the depreciation is charged to. */
  subject: SubjectCode
}

/** By the key in `cat`. */
export const ASSET_CATEGORIES = new Map<string, Category>([
  ['machine', { name: '机器设备', years: 10, salvage: 5, subject: '5101' }],
  ['building', { name: '房屋建筑物', years: 20, salvage: 5, subject: '6602' }],
  ['vehicle', { name: '运输工具', years: 4, salvage: 5, subject: '6602' }],
  ['electronics', { name: '电子设备', years: 3, salvage: 5, subject: '6602' }],
  ['furniture', { name: '办公家具', years: 5, salvage: 5, subject: '6602' }],
  ['tool', { name: '工具器具', years: 5, salvage: 5, subject: '5101' }],
])
