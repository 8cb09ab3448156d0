/** How dialogs are described to assistive technology. */
export const dialogMessages = {
  'dialog.description': ['{{title}}对话框', '{{title}} dialog'],
} as const;
