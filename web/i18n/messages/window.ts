/** Texts of the desktop window's buttons. */
export const windowMessages = {
  'window.controls': ['窗口控制', 'Window controls'],
  'window.minimize': ['最小化窗口', 'Minimize window'],
  'window.maximize': ['最大化窗口', 'Maximize window'],
  'window.restore': ['还原窗口', 'Restore window'],
  'window.close': ['关闭窗口', 'Close window'],
} as const;
