import type { Permission } from '../modules'

interface Template {
  n: string
  note: string
  p: Permission[]
  /** Part of this work, such as plans, budgets and claims, is done only with an account of 中层 or above. */
  leads?: true
  /** The work is about prices, which each member has to be shown. */
  prices?: true
  /** What stays with the administrators all the same. */
  except?: string
}

/** What every worker may do, whatever their post: talk to colleagues, approve, and mend a device. */
const EVERYDAY: Permission[] = ['notice.view', 'chat.edit', 'appr.edit', 'device.view']

const POSTS: Template[] = [
  {
    n: '会议室管理员',
    note: '会议室预约与办公资源管理',
    p: ['office.edit'],
  },
  {
    n: '车间主任',
    note: '生产排产、生产线设置、设备与巡检',
    p: ['mes.edit', 'device.edit', 'inspect.edit', 'qc.view', 'hr.view'],
    leads: true,
    except: '产线的人员和工序由「管理层」的账号在「车间产线配置」中设置',
  },
  {
    n: '生产计划员',
    note: '排产计划与物料协同',
    p: ['mes.edit', 'wms.view', 'report.view'],
    leads: true,
    except: '由销售订单派工只对「管理层」的账号开放',
  },
  {
    n: '质检员',
    note: '来料/过程/出货检验',
    p: ['qc.edit', 'mes.view'],
    except: '采购到货由仓库或采购登记，来料在「质检」中检验',
  },
  { n: '仓管员', note: '出入库、盘点、物料', p: ['wms.edit'] },
  { n: '采购员', note: '采购下单与供应商', p: ['erp.edit', 'wms.view'], prices: true },
  {
    n: '设备管理员',
    note: '设备台账、保养、点检',
    p: ['device.edit', 'inspect.edit'],
  },
  {
    n: '财务总监',
    note: '费控、报表、财务审批',
    p: ['fin.edit', 'report.edit', 'erp.view', 'company.view'],
    leads: true,
    prices: true,
  },
  { n: '会计', note: '记账、报销审核、报表', p: ['fin.edit', 'report.view'], leads: true, prices: true },
  {
    n: '出纳',
    note: '收付款、银行对账',
    p: ['fin.edit', 'report.view'],
    leads: true,
    prices: true,
    except:
      '银行对账没有单独的页面，请用「科目余额表」中银行存款的明细账核对；发放全公司的工资，还需要「智能人事」的权限和「管理层」的账号',
  },
  {
    n: '人事专员',
    note: '员工档案、考勤、公告',
    p: ['hr.edit', 'notice.edit'],
    except: '新增员工、其他部门的档案和同事的工资只对「管理层」的账号开放',
  },
  { n: '巡检员', note: '日常/安全/消防巡检', p: ['inspect.edit'] },
  {
    n: '店长',
    note: '门店/网店经营与订单',
    p: ['store.edit', 'shop.edit', 'report.view'],
  },
]

/** Who may change something may see it too, and the boxes of a role show both. */
const withViews = (perms: Permission[]) =>
  new Set(perms.flatMap((each) => [each.replace('.edit', '.view') as Permission, each]))

/** Roles that factories usually have, to begin with. */
export const ROLE_TEMPLATES = POSTS.map((post) => ({ ...post, p: [...withViews([...EVERYDAY, ...post.p])] }))
