export const screens = {
  vPoDetail: '采购单详情',
  vPurchase: '采购管理',
}
