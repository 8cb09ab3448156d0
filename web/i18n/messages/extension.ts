/** Texts of dialogs and notifications that the agent requests. */
export const extensionMessages = {
  'extension.select': ['请选择', 'Select an option'],
  'extension.confirm': ['请确认', 'Please confirm'],
  'extension.input': ['请输入信息', 'Enter information'],
  'extension.customAnswer': ['输入其他答案', 'Type your own answer'],
  'extension.customAnswerPlaceholder': ['输入你的回答…', 'Enter your answer…'],
  'extension.unsupported': ['不支持的 Extension UI 类型：{{method}}', 'Unsupported Extension UI type: {{method}}'],
  'extension.notificationFailed': ['通知失败', 'Notification failed'],
  'extension.notification': ['Pi 通知', 'Pi notification'],
  'extension.closeNotification': ['关闭通知', 'Close notification'],
  'extension.ended': ['问题已结束', 'The question has ended'],
  'extension.tooLate': [
    '问题已经结束，你的回答没有送达。',
    'The question had already ended, so your answer wasn’t used.',
  ],
  'extension.endedText': ['你写的内容已移到消息输入框。', 'What you wrote is now in the message field.'],
  'extension.endedHere': [
    '问题已结束。你可以写完，内容会移到消息输入框。',
    'The question has ended. Finish what you are writing, and it moves to the message field.',
  ],
  'extension.leave': ['移到消息输入框', 'Move to the message field'],
} as const;
