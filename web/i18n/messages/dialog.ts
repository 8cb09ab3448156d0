/** How dialogs are described to assistive technology. */
export const dialogMessages = {
  'dialog.description': ['{{title}}对话框', '{{title}} dialog'],
  'dialog.answer': ['回答', 'Answer'],
} as const;
