export const screens = {
  openCustomers: '客户管理',
  vEntityAdmin: '客户档案',
  vCRM: '客户管理',
}
