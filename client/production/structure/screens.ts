export const screens = {
  vProcLogs: '工序报工汇总',
  vLineSetup: '车间产线配置',
  vLineDispatch: '生产线派工',
  vLines: '生产流水线',
  vFactories: '工厂与产线',
  vIndRouting: '行业标准工序',
  vPlate: '拼版计算',
  vRouting: '工艺路线',
}
