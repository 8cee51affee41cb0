/** The marketplaces, and what each asks of a merchant who applies for its keys. */
import type { Marketplace } from '../../../../api/commerce/rules'
import { backendAddress } from '../../../kit/backend'

/**
 * The one source of the callback address: the steps on the page, the Taobao tip and the account
 * form all show it, and a merchant copies it by hand, so they must agree.
 */
export const CALLBACK = backendAddress('/api/shop/oauth/cb')

/**
 * Apart from `key`, these are texts for the merchant to read, and no code acts on what they say.
 */
export interface Guide {
  /**
   * Finds the merchant's account in the loaded list, and is sent as `platform` when keys are
   * saved, checked or deleted. It must match what the back end uses.
   */
  key: Marketplace
  name: string
  icon: string
  /** The name of its open platform, which is found at `url`. */
  site: string
  /**
   * Shown as plain text in the guide, not as a link.
   */
  url: string
  sync: string
  /**
   * Numbered by `showGuide` in this order, so the entries carry no numbers of their own.
   */
  need: string[]
  /**
   * A text with its own unit, which may be weeks or months in spite of the name.
   */
  days: string
  tip: string
}

/**
 * The cards appear in this order. Being a list and not a record by key, it compiles even when a
 * `Marketplace` is left out, so a new one has to be added here by hand to get a card. Each key
 * should occur once, since two entries would show and edit the same account.
 */
export const MARKETPLACES: Guide[] = [
  {
    key: 'taobao',
    name: '淘宝 / 天猫',
    icon: '🟠',
    site: '淘宝开放平台（TOP）',
    url: 'https://open.taobao.com',
    sync: '商品、库存、订单',
    need: ['企业营业执照', '对公账户', '开发者实名认证', '应用审核通过（需选商品/交易类目）'],
    days: '约 2–4 周',
    tip: `个人账号拿不到商品和订单权限，必须企业认证。审核通过后创建应用，把 AppKey / AppSecret 填进来；「授权回调地址」填 ${CALLBACK}`,
  },
  {
    key: 'pdd',
    name: '拼多多',
    icon: '🔴',
    site: '多多开放平台',
    url: 'https://open.pinduoduo.com',
    sync: '商品、库存、订单',
    need: ['企业营业执照', '店铺已开通', '应用创建并审核'],
    days: '约 1–2 周',
    tip: '拼多多开放平台分「商家自用型」和「服务商型」，自用型只需自己的店铺授权，门槛较低，适合先从这里试。',
  },
  {
    key: 'douyin',
    name: '抖店',
    icon: '⚫',
    site: '抖店开放平台',
    url: 'https://op.jinritemai.com',
    sync: '商品、库存、订单、售后',
    need: ['企业营业执照', '抖店已入驻', '应用审核（商品/订单权限需申请）'],
    days: '约 1–3 周',
    tip: '抖店开放平台的应用分自用型和工具型。自用型绑定自己店铺即可，适合单店商家。',
  },
  {
    key: 'jd',
    name: '京东',
    icon: '🔵',
    site: '京东宙斯开放平台',
    url: 'https://jos.jd.com',
    sync: '商品、库存、订单',
    need: ['企业营业执照', '京东店铺（POP或自营）', '应用审核'],
    days: '约 2–4 周',
    tip: '京东要求签约成为开发者，个人无法申请。商品 API 需额外申请「商品管理」权限包。',
  },
  {
    key: 'weidian',
    name: '微店',
    icon: '🟢',
    site: '微店开放平台',
    url: 'https://open.weidian.com',
    sync: '商品、订单',
    need: ['微店账号', '应用创建'],
    days: '约 1–3 天',
    tip: '微店开放平台门槛最低，个人也能申请，适合先跑通流程验证。',
  },
  {
    key: 'youzan',
    name: '有赞',
    icon: '🟡',
    site: '有赞云开放平台',
    url: 'https://www.youzanyun.com',
    sync: '商品、库存、订单、会员',
    need: ['有赞店铺（付费版）', '应用创建', '授权'],
    days: '约 1–3 天',
    tip: '有赞云自用型应用当天就能建，授权走 OAuth，接入体验最好。',
  },
  {
    key: 'kuaishou',
    name: '快手小店',
    icon: '🟣',
    site: '快手电商开放平台',
    url: 'https://open.kwaixiaodian.com',
    sync: '商品、订单',
    need: ['企业营业执照', '快手小店已开通', '应用审核'],
    days: '约 1–2 周',
    tip: '快手电商开放平台需要企业资质，个人店铺暂不支持 API 接入。',
  },
  {
    key: 'meituan',
    name: '美团',
    icon: '🟡',
    site: '美团开放平台',
    url: 'https://developer.meituan.com',
    sync: '商品、订单（到店/到家）',
    need: ['企业营业执照', '签约服务商或品牌商', '保证金'],
    days: '约 1–2 个月',
    tip: '美团基本只对服务商和连锁品牌开放，单店商家较难申请，建议优先级放后。',
  },
  {
    key: 'eleme',
    name: '饿了么',
    icon: '🔷',
    site: '阿里本地生活开放平台',
    url: 'https://open.shop.ele.me',
    sync: '商品、订单（外卖）',
    need: ['企业营业执照', '饿了么店铺', '服务商或品牌商资质'],
    days: '约 1–2 个月',
    tip: '与美团类似，主要面向服务商。单店可用「自助导入」替代。',
  },
]
