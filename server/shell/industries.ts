/** The industries that a company may work in, and what each of them brings. */
import type { IndustriesApi, Industry } from '../../api/shell/industries'
import { type Sql, newId } from '../base/database'
import type { Endpoints } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { madeIn } from '../base/made-in'

export const industryTables = madeIn(
  2,
  // The company's own library: its first rows come from its industry, wages are set by the company. Without one, nobody has set
  // it; 0 is what somebody means who has a salary.
  `create table standard_operations (
    company bigint not null, id bigint not null, seq bigint not null, name text not null,
    wage_type text not null default 'piece', wage double precision, unit text not null default '件',
    primary key (company, id))`,
)

export const INDUSTRIES: Industry[] = [
  {
    code: 'general',
    name: '通用制造业',
    op_names: ['下料', '加工', '装配', '检验', '包装'],
    units: '件,套,台,千克,米',
    fields: '规格,材质,颜色,批次号',
  },
  {
    code: 'print',
    name: '印刷包装',
    op_names: ['制版', '开纸', '印刷', '覆膜', '烫金', '模切', '装订', '检验包装'],
    units: '张,本,个,令,千克',
    fields: '克重,幅面,纸张类型,颜色',
  },
  {
    code: 'electron',
    name: '电子组装',
    op_names: ['来料检验', '贴片', '回流焊', '插件', '波峰焊', '组装', '功能测试', '包装'],
    units: '个,片,套,盘,米',
    fields: '型号,封装,精度,耐压,品牌',
  },
  {
    code: 'shop',
    name: '小微商家门店版',
    op_names: ['接单', '备货', '制作', '打包', '配送'],
    units: '份,件,盒,袋,千克',
    fields: '规格,条码,保质期',
  },
  {
    code: 'textile',
    name: '纺织服装',
    op_names: ['裁剪', '车缝', '锁眼钉扣', '整烫', '检验', '包装'],
    units: '件,套,米,卷,千克',
    fields: '成分,克重,门幅,颜色,尺码',
  },
  {
    code: 'food',
    name: '食品加工',
    op_names: ['原料验收', '配料', '熟制', '冷却', '内包装', '杀菌', '检验', '外包装'],
    units: '件,袋,盒,瓶,箱,千克',
    fields: '保质期,储存条件,配料成分,过敏原,生产批号',
  },
  {
    code: 'metal',
    name: '五金机械',
    op_names: ['下料', '车削', '铣削', '钻孔攻丝', '热处理', '表面处理', '检验', '包装'],
    units: '件,套,千克,吨,米',
    fields: '牌号,规格,硬度,表面处理',
  },
  {
    code: 'chem',
    name: '化工新材料',
    op_names: ['配料', '反应', '过滤', '检验', '灌装', '贴标入库'],
    units: '千克,吨,升,桶',
    fields: '含量,密度,危险类别,保质期,生产批号',
  },
]

/** What the company counts its products in, where nobody has said so. */
export async function usualUnit({ sql, session }: InCompany) {
  const [own] = await sql<{ industry: string }>`select industry from companies where id = ${session.company}`
  if (own?.industry === 'print') return '本'
  const { units } = INDUSTRIES.find(({ code }) => code === own?.industry) ?? INDUSTRIES[0]!
  return units.split(',')[0]!
}

export const industries: Endpoints<IndustriesApi> = {
  'GET /ind/list': { right: 'everyone', run: async () => ({ list: INDUSTRIES }) },
}

/** What these operations make is no longer counted in the industry's first unit. */
const MADE_AS: Record<string, string> = { 装订: '本', 检验包装: '本' }

/**
 * Begins a company's library of operations. Each is measured in the unit in which the company's routings count it, if there
 * are any, or else in that of the industry.
 */
export async function beginOperations(
  sql: Sql,
  company: number,
  { op_names, units }: Industry,
  counted: ReadonlyMap<string, string> = new Map(),
) {
  const first = units.split(',')[0]!
  for (const [at, name] of op_names.entries()) {
    const unit = counted.get(name) ?? MADE_AS[name] ?? first
    await sql`insert into standard_operations (company, id, seq, name, unit)
      values (${company}, ${newId()}, ${at + 1}, ${name}, ${unit})`
  }
}
