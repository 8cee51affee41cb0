/** What other industries call the things of a printing plant. */

/**
 * Printing, any other industry, electronics. The order counts: longer words stand before those they contain. A word
 * alone on its line stays as it is everywhere, and keeps a shorter one within it from being changed.
 */
const ROWS = `
电机台数
印刷包装
包装印刷
印刷车间 生产车间 SMT车间
后道车间 装配车间 组装车间
印刷组 生产组 SMT组
装订组 装配组 组装组
印刷助手 操作工 操作员
副机长 副组长 副组长
机台长 班组长 线长
机长 班组长 线长
模切工 冲压工 焊接工
装订工 装配工 组装工
胶印机 加工中心 贴片机
印刷机 加工中心 贴片机
烫金机 冲压机 回流焊
模切机 切割机 波峰焊
装订机 装配台 组装台
裁切机 剪板机 分板机
烘干机 烘干线 烘箱
岚峪印刷 岚峪制造 岚峪电子
铜版纸 冷轧钢板 PCB板
特种纸 铝型材 铝基板
金卡纸 镀锌板 FPC软板
红卡纸 工程塑料 塑胶外壳
版材 模具 钢网
纸张 板材 板材
纸业 材料科技 电子材料
印务 制造 电子
精装画册 控制面板 控制板
宣传画册 控制面板 控制板
年度画册 控制面板 控制板
画册 控制面板 控制板
福字年画 冲压面板 控制面板
年画 面板 面板
烫金福字 精密冲压件 贴片控制板
烫金 冲压 贴片
模切 切割 分板
覆膜 喷涂 三防漆
裱糊 组装 组装
装订 装配 组装
大豆油墨 切削液 锡膏
油墨 切削液 锡膏
墨辊 主轴 吸嘴
橡皮布 导轨 钢网
水墨平衡 冷却液平衡 炉温曲线
水墨 冷却液 助焊剂
换卷 换料 换料
换版调机 换型调机 换线调机
套印不准 装配不良 焊接不良
套印重印 返工重做 返工重做
漏墨 漏液 漏料
四色快干墨 切削液 锡膏
四色墨 切削液 锡膏
印品 产品 产品
纸浆 钢材 铜材
配置机台 配置机床 配置设备
机台 机床 产线
春联 结构件 PCBA主板
对联 组件 电源模块
福字 冲压件 控制板
利是红包 包装件 连接器
利是 包装 元件
设计稿 图纸 Gerber
鸿彩印机 恒砺机床 芯砺贴装
澜版重工 澜铣重工 澜焊装备
丰印机械 丰铣数控 丰贴装备
锐墨机械 锐切数控 锐锡装备
HC-1040 HL-850 XL-20
LB-740 LX-630 LH-8
FY-660 FX-510 FT-30
RM-520 RQ-400 RX-12
四色胶印 三轴加工 多轴贴片
折页 折弯 折弯
含水率超标 尺寸超差 尺寸超差
胶印 加工 贴片
万印 万件 万件
印刷 加工 贴片`
  .trim()
  .split('\n')
  .map((row) => row.split(' ') as [printing: string, general?: string, electronics?: string])
const PRINTING_WORD = new RegExp(ROWS.map(([printing]) => printing).join('|'), 'g')
const GENERAL = new Map(ROWS.map(([printing, general]) => [printing, general]))
const ELECTRONICS = new Map(ROWS.map(([printing, , electronics]) => [printing, electronics]))

/** These industries machine nothing, so the general words that only machining knows give way to plainer ones. */
export const PLAIN_INDUSTRIES = ['food', 'textile', 'chem', 'shop']
const PLAIN = new Map(
  `
装配车间 包装车间
冲压工 操作工
装配工 包装工
加工中心 加工设备
冲压机 成型设备
切割机 切割设备
剪板机 分切设备
装配台 包装设备
冷轧钢板 主料
铝型材 主料
镀锌板 主料
工程塑料 包装料
板材 主料
冲压 成型
喷涂 覆膜
装配不良 包装不良
装配 分装
切削液 配料
主轴 主机
导轨 输送带
冷却液 清洗液
漏液 漏料
钢材 原料
机床 机台
控制面板 产品
冲压面板 产品
面板 产品
精密冲压件 产品
结构件 产品
冲压件 产品
组件 产品
图纸 设计稿
三轴加工 加工
折弯 折叠`
    .trim()
    .split('\n')
    .map((row) => row.split(' ') as [general: string, plain: string]),
)

/** Whoever makes things in general may mould plastics, which come in no sheets, or saw wood, which needs no coolant. */
const GENERAL_INDUSTRY = new Map([
  ['板材', '主料'],
  ['切削液', '辅料'],
])

export function inWordsOf<T>(industry: string, text: T): T | string {
  if (typeof text !== 'string' || industry === 'print') return text
  const words = industry === 'electron' ? ELECTRONICS : GENERAL
  const plain =
    industry === 'general' ? GENERAL_INDUSTRY : PLAIN_INDUSTRIES.includes(industry) ? PLAIN : words
  return text.replace(PRINTING_WORD, (word) => {
    const own = words.get(word) ?? word
    return plain.get(own) ?? own
  })
}
