export const screens = {
  vLotExpiry: '保质期预警',
  vBOM: 'BOM 配方',
  vCostStruct: '原料成本结构分析',
  vLineMap: '产线模拟图',
}
