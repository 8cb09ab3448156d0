/** Texts of the video player. */
export const videoMessages = {
  'video.waitingDescription': ['选择运行中的任务后，可以查看视频。', 'Select an active task to view its videos.'],
  'video.emptyTitle': ['当前任务还没有视频', 'This task has no video yet'],
  'video.emptyDescription': ['Agent 处理的视频会在这里出现。', 'Videos appear here once the Agent works with them.'],
  'video.select': ['选择视频', 'Select video'],
  'video.loading': ['正在加载视频…', 'Loading video…'],
  'video.loadFailed': ['视频加载失败', 'Could not load the video'],
  'video.unplayable': [
    '此浏览器无法播放这段录像的格式。请让 Agent 从中裁剪一个片段，该片段可以播放。',
    'This browser can’t play the format of this recording. Ask the Agent for a clip of it, which plays.',
  ],
  'video.waits': ['启动会话后显示录像', 'Start the conversation to see the recording'],
  'video.derivedClip': ['裁剪片段', 'Derived clip'],
  'video.sourceRecording': ['原始录像', 'Source recording'],
  'video.currentTime': ['当前 {{time}}', 'Now {{time}}'],
  'video.camera': ['摄像头', 'Camera'],
  'video.recording': ['录像', 'Recording'],
  'video.exitCompare': ['退出对比', 'Exit compare'],
} as const;
