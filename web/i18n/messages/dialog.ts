/** What every dialog says of itself to assistive technology. */
export const dialogMessages = {
  'dialog.description': ['{{title}}对话框', '{{title}} dialog'],
} as const;
