/** Texts of the command palette, except for the commands themselves. */
export const commandsMessages = {
  'commands.title': ['命令', 'Commands'],
  'commands.searchPlaceholder': ['搜索工作台命令…', 'Search workbench commands…'],
  'commands.search': ['搜索命令', 'Search commands'],
  'commands.list': ['工作台命令', 'Workbench commands'],
  'commands.empty': ['没有匹配的命令', 'No matching commands'],
} as const;
