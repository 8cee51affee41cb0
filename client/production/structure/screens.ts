export const screens = {
  vFactories: '工厂与产线',
  vIndRouting: '行业标准工序',
  vPlate: '拼版计算',
  vRouting: '工艺路线',
}
