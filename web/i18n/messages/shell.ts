/** Texts of the frame around the panes. */
export const shellMessages = {
  'shell.resizeConversation': ['调整聊天区域宽度', 'Resize conversation area'],
} as const;
