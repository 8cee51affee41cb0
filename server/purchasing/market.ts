/** News about a commodity's price. They are nobody's secret, so the request needs no session. */
import { type MarketApi, type News, NewsQuery } from '../../api/purchasing/market/news'
import { countAttempt } from '../base/attempts'
import { Beside, type Endpoints, refuse } from '../base/endpoints'
import { marketNews } from '../outside/market-news'

export const market: Endpoints<MarketApi> = {
  'POST /market': {
    right: 'everyone',
    body: NewsQuery,
    async steps({ change, address }, { kw, samples }) {
      // Nobody needs to sign in, so requests are counted by address, 60 a minute, before the
      // outside service is asked.
      await countAttempt(change, `market ${address}`, { most: 60, minutes: 1 })
      // Samples stand in only where marketNews gives null or undefined. News with an empty list
      // are shown as they are.
      const news =
        (await marketNews(kw)) ?? (samples ? sampleNews(kw) : refuse('未配置行情资讯服务，没有资讯可显示'))
      return new Beside<'POST /market'>(news)
    },
  },
}

const SAMPLES = [
  ['铜版纸', '铜版纸市场弱势维稳', '157g 铜版纸主流报价 4,200-4,600 元/吨，下游按需采购，纸厂库存略增。'],
  ['联纸', '春联用纸旺季临近尾声', '大红联纸成交价 4,000-4,300 元/吨，经销商以消化库存为主。'],
  ['瓦楞纸板', '瓦楞纸价格继续下探', '高强瓦楞纸均价 2,692 元/吨，较上月回落，纸板厂补库意愿不强。'],
  ['油墨', '胶印油墨价格平稳', '四色胶印油墨批发价 22-45 元/kg，树脂与颜料成本变化不大。'],
  ['烫金箔', '电化铝供应充足', '通用型烫金箔货源充足，镭射与哑金品种交期略长。'],
] as const

function sampleNews(kw: string): News {
  // Either text may contain the other: 「纸」 finds three samples, and 「157g 铜版纸」 finds the one for
  // 铜版纸.
  const list = SAMPLES.filter(([goods]) => kw.includes(goods) || goods.includes(kw)).map(
    ([, title, content]) => ({
      title,
      src: '示例资讯（演示数据）',
      url: '',
      content,
    }),
  )
  return { list, updated: '演示数据' }
}
