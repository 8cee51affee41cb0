export const screens = {
  openCustomers: '客户管理',
  vCRM: '客户管理',
}
