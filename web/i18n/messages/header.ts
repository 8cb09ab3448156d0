/** Texts of the header: the connection, the task's state and the buttons' labels. */
export const headerMessages = {
  'header.status.streaming': ['处理中', 'Processing'],
  'header.status.connected': ['已连接', 'Connected'],
  'header.status.connecting': ['连接中', 'Connecting'],
  'header.status.disconnected': ['已断开', 'Disconnected'],
  'header.status.ready': ['已就绪', 'Ready'],
  'header.selectModel': ['选择模型', 'Select model'],
  'header.toggleSidebar': ['切换侧栏', 'Toggle sidebar'],
  'header.modelAndThinking': ['模型与思考级别', 'Model and reasoning level'],
  'header.goHome': ['返回 Orbanquel 主界面', 'Return to Orbanquel home'],
  'header.openCommands': ['打开命令面板', 'Open command palette'],
  'header.toggleFiles': ['切换文件栏', 'Toggle files'],
  'header.toggleMap': ['切换地图', 'Toggle map'],
  'header.toggleVideo': ['切换视频', 'Toggle video'],
  'header.openSettings': ['打开设置', 'Open settings'],
} as const;
