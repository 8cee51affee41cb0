/** What a point check looks at, by the device's category and the industry in whose words it is shown. */
import { INDUSTRY } from '../../../shell/words/industry'
import { inTrade } from '../../../shell/words/industry-words'

const COMMON = '润滑与油位 传动皮带/链条 气路与气压 电气线路 清洁与异响'

const PRINTING = {
  印刷机: '墨辊与水墨系统 输纸/收纸机构 橡皮布与压力 气路与气压 电气线路 清洁与异响',
  烫金机: '加热与温控 烫金版与压力 走箔机构 气路与气压 电气线路',
  模切机: '刀模与压力 清废机构 输纸定位 润滑与油位 电气线路',
  裁切机: '刀片锋利度 推纸器定位 液压系统 润滑与油位 电气线路',
  装订机: '胶锅与温控 折页机构 传动链条 润滑与油位 电气线路',
  烘干机: '加热与风机 温控系统 传送带 电气线路',
  风机: '叶轮与轴承 皮带 电气线路',
}

// The first four categories read 贴片机, 回流焊, 波峰焊 and 组装台 here.
const ELECTRONICS = {
  印刷机: '吸嘴与供料器 导轨与传送 真空与气路 视觉对位 电气线路',
  烫金机: '温区与加热 传送网带 排风与冷却 电气线路',
  模切机: '锡炉与锡位 助焊剂喷涂 预热与传送 电气线路',
  装订机: '工装夹具 输送带 气动元件 电气线路',
  其他: '传动部件 电气线路 清洁与异响',
}

// The first four categories read 加工中心, 冲压机, 切割机 and 装配台 here.
const MACHINING = {
  印刷机: '主轴与刀库 润滑与油位 导轨与丝杠 气路与气压 电气线路 排屑与清洁',
  烫金机: '离合器与制动 模具与冲头 液压系统 润滑与油位 电气线路',
  模切机: '切割头或锯片 冷却与润滑 导轨与传动 电气线路 除尘与排屑',
  装订机: '工装夹具 输送链 气动元件 电气线路',
  其他: '润滑与油位 传动部件 电气线路 清洁与异响',
}

const BY_CATEGORY = inTrade<Record<string, string | undefined>>(
  PRINTING,
  INDUSTRY === 'electron' ? ELECTRONICS : MACHINING,
  {},
)

/** Every check begins with the guards. */
export const checkItemsOf = (cat: string) => ['安全防护装置', ...(BY_CATEGORY[cat] ?? COMMON).split(' ')]
