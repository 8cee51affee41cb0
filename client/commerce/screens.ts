export const screens = {
  shWizard: '开通网店',
  vOEM: 'OEM来料',
  vPortal: '客户门户',
  vShop: '我的网店',
  vStore: '门店版',
}
