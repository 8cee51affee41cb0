export const screens = {
  vVendors: '供应商档案',
  vPurchases: '采购订单',
  vRfqHome: '采购比价',
  vPoNew: '新建采购单',

  vPoDetail: '采购单详情',
  vPurchase: '采购管理',
}
