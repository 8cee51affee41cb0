export const screens = {
  vShelfLife: '保质期预警',
  vBOM: 'BOM 配方',
  vCostStruct: '原料成本结构分析',
}
