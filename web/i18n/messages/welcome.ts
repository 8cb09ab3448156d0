/** Texts shown before a conversation's first message. */
export const welcomeMessages = {
  'welcome.syncing': ['正在同步 Session Projection', 'Syncing Session Projection'],
  'welcome.syncingDetail': ['读取稳定快照与实时 overlay…', 'Loading the stable snapshot and live overlay…'],
  'welcome.titleBefore': ['从一个清晰的', 'Start with one clear'],
  'welcome.titleEmphasis': ['交通问题', 'traffic question'],
  'welcome.titleAfter': ['开始。', '.'],
  'welcome.newTask': ['新建交通任务', 'New traffic task'],
  'welcome.query.title': ['交通问数', 'Traffic queries'],
  'welcome.query.detail': ['路段 · 时段 · 需求', 'Road · Time · Demand'],
  'welcome.map.title': ['地图分析', 'Map analysis'],
  'welcome.map.detail': ['空间关系 · 可视化', 'Spatial relations · Visualization'],
  'welcome.report.title': ['报告生成', 'Report generation'],
  'welcome.report.detail': ['结论 · 文件 · 交付', 'Findings · Files · Delivery'],
} as const;
