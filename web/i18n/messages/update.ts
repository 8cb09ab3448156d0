/** Texts about software updates. The update's phase or error code is part of the key. */
export const updateMessages = {
  'update.title': ['软件更新', 'Software updates'],
  'update.currentVersion': ['当前版本 {{version}}', 'Current version {{version}}'],
  'update.latestVersion': ['最新版本 {{version}}', 'Latest version {{version}}'],
  'update.versionUnknown': ['暂未获取', 'Not yet retrieved'],
  'update.check': ['检查更新', 'Check for updates'],
  'update.download': ['下载更新', 'Download update'],
  'update.install': ['重启并更新', 'Restart and update'],
  'update.manualDownload': ['官网手动下载', 'Download from website'],
  'update.progress': ['更新下载进度', 'Update download progress'],
  'update.consent': [
    '下载与安装由你选择。重启安装前需等待任务和文件操作结束；普通退出不会安装更新。',
    'You choose when to download and install. Tasks and file operations must finish before restarting. Quitting normally does not install an update.',
  ],
  'update.noticeAvailable': ['发现新版本 {{version}}', 'Version {{version}} is available'],
  'update.noticeReady': ['版本 {{version}} 已下载，可重启更新', 'Version {{version}} is downloaded and ready'],
  'update.view': ['查看更新', 'View update'],
  'update.later': ['稍后处理', 'Later'],
  'update.phase.disabled': ['开发模式未启用在线更新', 'Online updates are disabled in development'],
  'update.phase.idle': ['启动后自动检查更新', 'Updates are checked after startup'],
  'update.phase.checking': ['正在检查更新…', 'Checking for updates…'],
  'update.phase.up-to-date': ['当前版本无需更新', 'Your current version needs no update'],
  'update.phase.unavailable': ['暂无可用更新', 'No update is available'],
  'update.phase.manual-available': [
    '发现新版本，自动更新暂不可用，请前往官网下载',
    'A new version is available. Online installation is unavailable; download from the website.',
  ],
  'update.phase.available': ['有可用更新', 'An update is available'],
  'update.phase.downloading': ['正在下载更新…', 'Downloading update…'],
  'update.phase.downloaded': ['更新已下载', 'Update downloaded'],
  'update.phase.preparing': ['正在确认任务结束并保存…', 'Checking tasks and saving…'],
  'update.phase.installing': ['正在重启安装…', 'Restarting to install…'],
  'update.phase.error': ['更新未完成，可以重试', 'Update did not finish. You can retry.'],
  'update.error.check_failed': [
    '检查失败，请重试或前往官网下载安装包。',
    'Could not check for updates. Retry or download from the website.',
  ],
  'update.error.download_failed': [
    '下载或校验失败，请重试下载。',
    'Download or verification failed. Retry downloading.',
  ],
  'update.error.host_busy': [
    '仍有任务或文件操作进行中，请等待或自行停止后再试。',
    'Tasks or file operations are still running. Wait or stop them before retrying.',
  ],
  'update.error.prepare_failed': [
    '无法确认保存和停止，请检查工作台状态后重试。',
    'Could not confirm saving and shutdown. Check the workbench and retry.',
  ],
  'update.error.install_failed': [
    '安装未完成，已尝试恢复工作台，可重试或手动安装。',
    'Installation did not finish. Workbench recovery was attempted. Retry or install manually.',
  ],
  'update.error.request_failed': [
    '无法连接桌面更新服务，请重试。',
    'Could not contact the desktop update service. Retry.',
  ],
} as const;
