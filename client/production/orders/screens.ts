export const screens = {
  vFinHome: '成品库存',
  vMatHome: '物料库存',
  vMes: 'MES 生产执行',
  vSchedHome: '生产排程',
  vSemiHome: '半成品仓',
  vWorkOrders: '生产工单',
}
