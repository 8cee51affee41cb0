export const screens = {
  vMRP: 'MRP 物料需求',
  openOrder: '订单详情',
  vAR: '应收账款',
  vChain: '业务全链路',
  vCustomerDetail: '客户详情',
  vErp: 'ERP 业务管理',
  vQuote: '报价计算',
  vQuoteList: '报价审批',
}
