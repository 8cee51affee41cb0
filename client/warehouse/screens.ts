export const screens = {
  vStock: '库存台账',
  vWms: 'WMS 仓储管理',
}
