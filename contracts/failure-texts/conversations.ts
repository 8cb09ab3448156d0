/** Failures when opening, running, moving and deleting conversations and their workspaces. */
export const CONVERSATION_FAILURES = [
  ['请先激活此会话。', 'Start this conversation first.'],
  ['使用此视图前，请先启动该会话。', 'Activate this conversation explicitly to use this view.'],
  [
    '没有活跃的交通任务，请先创建或选择一个任务。',
    'There is no active traffic task. Create or select one first.',
    'No active Brelk session. 没有活跃的交通任务，请先创建或选择一个任务。',
  ],
  ['当前任务已关闭，请重新选择任务。', 'This task was closed. Select a task again.'],
  ['会话不可用。', 'Conversation is unavailable.'],
  ['会话未登记。', 'Conversation is not registered.'],
  [
    '现在能打开的工作区中都没有此会话。如果其文件夹在外接驱动器上，请连接该驱动器。',
    'This conversation isn’t in any workspace that can be opened now. If its folder is on a drive, connect that.',
  ],
  ['会话已删除或正在删除。', 'Conversation has been deleted or is being deleted.'],
  ['会话正在删除。', 'Conversation is being deleted.'],
  [
    '此会话的历史缺失：{{file}}。如果它是在这些数据的副本中开始的，请在那里打开；否则请从备份中恢复，或删除该会话。',
    'The history of this conversation is missing: {{file}}. If it was begun in a copy of this data, open it there. Otherwise restore it from a backup, or delete the conversation.',
  ],
  [
    '存放历史的文件夹缺失：{{folder}}。如果它在外接驱动器上，请连接该驱动器；否则请从备份中恢复。',
    'The folder with the histories is missing: {{folder}}. If it is on a drive, connect that. Otherwise restore it from a backup.',
  ],
  [
    '此会话的历史已损坏：{{file}}。请从备份中恢复，或删除该会话。',
    'The history of this conversation is damaged: {{file}}. Restore it from a backup, or delete the conversation.',
  ],
  [
    '此会话开始时的配置缺失或已损坏：{{file}}。请从备份中恢复，或在新会话中继续。',
    'What this conversation began with is missing or damaged: {{file}}. Restore it from a backup, or go on in a new conversation.',
  ],
  [
    '{{path}} 不可用。如果它在外接磁盘上，请连接该磁盘后重试。',
    '{{path}} isn’t available. If it is on a drive, connect that and try again.',
  ],
  [
    '{{path}} 现在是指向另一个文件夹的链接。请重新启动 Orbanquel Agent，列表会随之更新。',
    '{{path}} is a link to another folder by now. Start Orbanquel Agent again, and the list follows it.',
  ],
  [
    '{{path}} 与另一个工作区重叠：{{other}}。请将其中一个移到另一个之外。',
    '{{path}} overlaps another workspace: {{other}}. Move one of them out of the other.',
  ],
  [
    '{{file}} 必须是独立的文件，而不是链接。请将链接指向的文件放到该处。',
    '{{file}} must be a file of its own, not a link. Put the file to which it leads in its place.',
  ],
  ['{{folder}} 必须是独立的文件夹，而不是链接。', '{{folder}} must be a folder of its own, not a link.'],
  [
    '会话无法连同 {{path}} 一起移动，因为它既不是文件也不是文件夹。请移除后重试。',
    'The conversation can’t be moved with {{path}}, which is neither a file nor a folder. Remove that and try again.',
  ],
  [
    '无法以“{{command}}”运行 Python 3，没有它就无法打开会话。“npm start”会给出安装命令。',
    `Python 3 does not run as '{{command}}'. No conversation opens without it. "npm start" names the command that installs it.`,
  ],
  ['会话的运行环境不可用。', 'Conversation runtime is unavailable.'],
  ['运行中的会话已不再对应此会话。', 'The live conversation binding is no longer current.'],
  ['找不到运行中的会话。', 'Live session not found'],
  ['会话正在关闭或不可用。', 'Session is closing or unavailable'],
  ['运行中的会话已达上限，请先关闭其他会话。', 'Live session capacity reached'],
  ['部分会话未能确认停止。', 'Some session stops could not be confirmed.'],
  ['部分会话未能关闭。', 'Some persistent conversations could not be closed.'],
  ['会话启动已取消。', 'Conversation activation was cancelled.'],
  ['Agent 进程在启动时退出（{{status}}）。', 'Pi RPC process exited during startup ({{status}})'],
  ['Agent 进程已退出（{{status}}）。', 'Pi process exited ({{status}})'],
  ['Agent 没有在运行。', 'Pi RPC session is not running'],
  ['会话已终止：{{reason}}', 'Session terminated: {{reason}}'],
  ['找不到目录：{{path}}', 'Directory not found: {{path}}'],
  ['等待发送的消息已达上限。', 'Pending message capacity reached'],
  ['Agent 未确认会话名称。', 'Pi did not confirm the session name'],
  ['Agent 更改了为会话保留的历史路径。', 'Pi changed its reserved conversation history path.'],
  ['命令等待超时：{{command}}', 'RPC command timed out: {{command}}'],
  ['命令执行失败。', 'RPC command failed'],
  ['未知命令：{{command}}', 'Unknown command: {{command}}'],
  ['命令字段无效：{{name}}', 'Invalid RPC field: {{name}}'],
  ['命令标识已用于其他内容。', 'Command ID payload conflict'],
  ['正在处理的命令已达上限，请稍后再试。', 'Command ledger capacity reached'],
  ['该问题已不再等待回答。', 'Extension UI request is no longer pending'],
  ['启动前请先核对此会话的私有状态迁移。', 'Review this conversation private-state migration before activation.'],
  ['Agent 未能建立此会话。', 'Pi did not establish this conversation.'],
  [
    '启动失败，且未能确认停止或保存。请打开运行诊断。',
    'Activation failed and stop or persistence could not be confirmed. Open runtime diagnostics.',
  ],
  ['Agent 在启动完成前停止。', 'Pi stopped before activation completed.'],
  ['无法确认 Agent 是否空闲。', 'Pi idle state could not be verified.'],
  [
    '未能确认停止或保存。请重试关闭会话，或打开运行诊断。',
    'Stop or persistence could not be confirmed. Retry closing the conversation or open runtime diagnostics.',
  ],
  ['工作台正在退出。', 'Host is shutting down.'],
  ['工作台正在准备更新。', 'Host is preparing an update'],
  ['其他计算机可以访问此工作台，因此必须登录。', 'Authentication is required for non-loopback listening'],
  [
    '工作台以 --remote 启动，其他计算机可以访问，因此必须登录。',
    'Authentication is required while --remote opens the host to other machines',
  ],
  [
    '无法从 /proc/net/tcp 得知是哪个账户在访问，因此必须登录。',
    'Authentication is required, because /proc/net/tcp does not tell which account opens a connection',
  ],
  [
    '此工作区的会话正在执行。请返回该会话，或明确停止后再切换。',
    'The workspace conversation is busy. Return to it or explicitly stop it before switching.',
  ],
  ['另一个会话正在此工作区中工作。请先关闭它。', 'Another conversation is at work in this workspace. Close it first.'],
  [
    '未能确认上次运行的进程已停止，请打开运行诊断。',
    'Previous Host/Pi/job stop is unconfirmed; open runtime diagnostics.',
  ],
  [
    'Orbanquel Agent 仍在 {{directory}} 中工作，该文件夹与此工作区重叠。请先结束那里的工作。',
    'Orbanquel Agent is still at work in {{directory}}, which overlaps this workspace. End that work first.',
  ],
  [
    '{{directory}} 中所启动程序的记录已损坏，且那里仍有程序在运行。请关闭它们（包括终端）后重试。',
    'The record of what was started in {{directory}} is damaged, and programs are still running there. Close them, terminals included, and try again.',
  ],
  [
    '此工作台仍在使用该运行环境，请通过会话关闭它。',
    'This Host still owns an active runtime; close it through the conversation.',
  ],
  ['运行环境已不再有效。', 'Runtime generation is no longer active.'],
  ['未能确认 Agent 或受管进程已停止。', 'Pi or managed process stop is not confirmed.'],
  ['运行环境已变化，请重新载入诊断。', 'Runtime generation changed; reload diagnostics.'],
  [
    '另一个 Orbanquel Agent 仍在此工作区中工作。请先在那里关闭其会话。',
    'Another Orbanquel Agent is still at work in this workspace. Close its conversation there first.',
  ],
  [
    '在 {{directory}} 中启动的程序可能仍在运行。请打开该工作区菜单中的诊断并停止它。',
    'Something that was started in {{directory}} may still be running. Stop it in the diagnostics of that workspace, which its menu offers.',
  ],
  ['记录中的 Agent 或受管作业仍在运行。', 'A recorded Pi or managed job is still running.'],
  [
    '进程在登记身份前中断。请手动检查；若未记录进程号，请在系统重启后重新检查。',
    'A spawn was interrupted before its identity was committed; inspect it manually, or recheck after a system restart when no PID was recorded.',
  ],
  [
    '未登记启动的进程号。若无法以其他方式识别其进程，请在系统重启后重新检查。',
    'Spawn PID was not committed. Recheck after a system restart if its processes cannot otherwise be identified.',
  ],
  [
    '进程存在，但未登记其启动身份；停止前请手动检查该进程。',
    'PID exists but its spawn identity was not committed; inspect the process manually before stopping it.',
  ],
  [
    '已记录进程的可执行文件已变化，无法确认其身份。',
    'Recorded process changed its executable; identity cannot be confirmed.',
  ],
  ['未能确认已记录的进程停止。', 'Recorded process stop could not be confirmed.'],
  ['无法向已记录的进程发送信号。', 'Recorded process could not be signalled.'],
  ['无法读取工作区的进程清单。', 'Workspace process inventory is unavailable.'],
  [
    '仍有程序在此文件夹中工作，例如终端或编辑器。请关闭后重试。',
    'Programs are still working in this folder, for example a terminal or an editor. Close them and try again.',
  ],

  ['工作区不可用。', 'Workspace is unavailable.'],
  ['工作区已删除。', 'Workspace was deleted.'],
  ['工作区未登记。', 'Workspace is not registered.'],
  ['工作区目录不存在：{{path}}', 'Workspace directory is missing: {{path}}'],
  [
    '工作区的文件夹已不在 {{path}}。如果它在外接驱动器上，请连接该驱动器；如果它已移动，请新建会话并选择它现在的位置。',
    'The workspace’s folder isn’t at {{path}} any more. If it is on a drive, connect that. If it was moved, start a new conversation and choose it where it is now.',
  ],
  [
    '{{path}} 中已没有此工作区的记录。请选择该文件夹新建会话，原有会话会随之恢复。',
    '{{path}} no longer has the records of this workspace. Choose the folder for a new conversation, and its earlier ones are back.',
  ],
  [
    '{{path}} 中已没有此工作区的记录。如果备份中有其隐藏文件夹 .brelk，请恢复该文件夹，原有会话会随之恢复；否则请选择此文件夹新建会话，它将重新开始。',
    '{{path}} no longer has the records of this workspace. If a backup has its hidden folder .brelk, restore that, and the earlier conversations are back. Otherwise choose the folder for a new conversation, and it begins anew.',
  ],
  [
    '只有文件夹已不在原处的工作区才能从列表中移除。此工作区位于 {{path}}。',
    'Only a workspace whose folder is missing can be taken off the list. This one is in {{path}}.',
  ],
  [
    '{{path}} 是一个链接。请用它指向的内容替换它，因为工作区之外不能存储任何内容。',
    '{{path}} is a link. Put what it leads to in its place, because nothing may be stored outside of the workspace.',
  ],
  ['工作区尚未就绪，请打开其迁移报告。', 'Workspace is not ready; open its migration report.'],
  ['工作区已变化，请重新载入后重试。', 'Workspace changed; reload before retrying.'],
  ['工作区目录已变化，请重新载入后重试。', 'Workspace catalog changed; reload before retrying.'],
  ['工作区的默认设置已变化，请重新载入后重试。', 'Workspace defaults changed; reload before retrying.'],
  [
    '工作区或其默认设置已变化，请重新载入后再创建会话。',
    'Workspace or defaults changed; reload before creating a conversation.',
  ],
  [
    '创建此会话前，请选择领域、模型并填写完整的任务范围。',
    'Choose a domain, model and complete explicit profile before creating this conversation.',
  ],
  ['此创建请求属于已删除的工作区。', 'This creation request belongs to a deleted workspace.'],
  ['该创建请求已用于其他内容。', 'Creation request ID was already used for different input.'],
  [
    '此计算机上没有文件夹 {{path}}。请以完整路径选择一个已有的文件夹。',
    'There is no folder {{path}} on this machine. Choose an existing one by its full path.',
  ],
  [
    '{{folder}} 不能作为工作区，因为其路径以空格结尾，或含有反斜杠或换行符。请将该文件夹改名，然后重新选择。',
    '{{folder}} can’t be a workspace, because its path ends with a blank, or contains a backslash or a line break. Rename that folder, and choose it again.',
  ],
  [
    '此文件夹位于工作区 {{path}} 中，两者会更改相同的文件。请使用该工作区；或将其隐藏文件夹 .brelk 改名（可以改回），或将此文件夹移出，然后重新选择此文件夹。',
    'This folder is in the workspace {{path}}, and both would change the same files. Use that workspace. Or rename its hidden folder .brelk, which can be undone, or move this folder out, and choose this folder again.',
  ],
  [
    '工作区 {{path}} 位于此文件夹中，两者会更改相同的文件。请使用该工作区；或将其隐藏文件夹 .brelk 改名（可以改回），或将其移出，然后重新选择此文件夹。',
    'The workspace {{path}} is in this folder, and both would change the same files. Use that workspace. Or rename its hidden folder .brelk, which can be undone, or move it out, and choose this folder again.',
  ],
  [
    '{{path}} 中的工作区正在删除。请先在其菜单中完成删除。',
    'The workspace in {{path}} is being deleted. Finish that first, in its menu.',
  ],
  [
    '{{file}} 过大或不是文件，因此未读取。请将隐藏文件夹 .brelk 改名（可以改回），然后重新选择此文件夹。',
    '{{file}} is too large, or no file at all, so it isn’t read. Rename the hidden folder .brelk, which can be undone, and choose this folder again.',
  ],
  [
    '{{path}} 所在的驱动器没有响应。请检查其连接。恢复后一切会重新打开。',
    'The drive with {{path}} doesn’t answer. Check its connection. Everything opens again as soon as it is back.',
  ],
  [
    '{{path}} 所在的驱动器可能未连接。请连接后重试。如果它已不复存在或名称已变，请先在该工作区的菜单中将其从列表移除。',
    'The drive with {{path}} may be away. Connect it and try again. If it is gone for good, or has another name now, take that workspace off the list first, in its menu.',
  ],
  [
    '{{folder}} 与 {{other}} 含有相同的会话，因为其中一个是另一个的副本。请先将副本中的隐藏文件夹 .brelk 改名，选择原文件夹之后再改回。',
    '{{folder}} and {{other}} have the same conversations, because one is a copy of the other. In the copy, rename the hidden folder .brelk until you have chosen the original.',
  ],
  [
    '{{folder}} 是不在列表中的工作区，可能有人正在其中工作。{{traces}}请选择其中的一个文件夹；或将其隐藏文件夹 .brelk 改名（可以改回），然后重新选择。',
    '{{folder}} is a workspace that isn’t in your list, and somebody may be working there. {{traces}} Choose a folder inside it. Or rename its hidden folder .brelk, which can be undone, and choose it again.',
  ],
  [
    '其记录属于 {{owner}}，最后更改于 {{time}}，位置为 {{place}}。',
    'Its records belong to {{owner}} and were last changed on {{time}}, in {{place}}.',
  ],
  ['其记录最后更改于 {{time}}，位置为 {{place}}。', 'Its records were last changed on {{time}}, in {{place}}.'],
  [
    '没有可供新建的上级文件夹 {{path}}。请创建它，或选择其他文件夹。',
    'There is no folder {{path}} in which the new one could be. Create it, or choose another one.',
  ],
  [
    '新任务会有自己的文件夹，它不能位于其他工作区内。请选择工作区以外的上级文件夹；在终端中使用 --cwd。',
    'New tasks get a folder of their own, which cannot lie inside a workspace. Choose a parent folder outside of it; in a terminal, with --cwd.',
  ],
  ['无法分配唯一的任务目录。', 'Cannot allocate a unique task directory.'],
  [
    'Orbanquel 自己的数据保存在 {{folder}} 中。请选择既不在其中、也不包含它的文件夹。',
    'Orbanquel keeps its own data in {{folder}}. Choose a folder that is neither in it nor around it.',
  ],
  [
    '无法在 {{folder}} 中保存内容。请更改其权限，或选择其他文件夹。',
    'Nothing can be saved in {{folder}}. Change its permissions, or choose another folder.',
  ],
  [
    '工作区创建未完成，或无法确认其目录归属；请查看恢复报告。',
    'Workspace creation is incomplete or its directory ownership is unconfirmed; inspect its recovery report.',
  ],
  ['名称须为 1 至 {{maximum}} 个字符。', 'Name must contain 1–{{maximum}} characters.'],
  ['需要当前的版本号。', 'A current revision is required.'],
  ['需要完整的工作区默认设置。', 'Complete workspace defaults are required.'],
  ['此会话已有固定的方案。', 'This conversation already has its frozen plan.'],
  ['已保存另一份确认方案。', 'A different confirmation plan is already saved.'],
  ['会话在确认前已变化。', 'Conversation changed before confirmation.'],
  ['无法以当前配置代替此方案的错误。', 'This plan error cannot be replaced with current configuration.'],
  ['请选择已登记的工作区或独立会话。', 'Choose a registered workspace or the standalone destination.'],
  [
    '工作区操作的内容无效，请使用明确的工作区和会话标识。',
    'Invalid workspace operation input; use explicit workspace/conversation identities.',
  ],
  ['历史方案不可用。', 'Historical session plan is unavailable.'],
  ['固定的方案与此工作区不符。', 'Frozen plan does not match this workspace.'],

  ['目标工作区不可用。', 'Target workspace is unavailable.'],
  ['目标已包含此会话。', 'The move target already owns this conversation.'],
  ['目标工作区已为此会话保留历史。', 'Target workspace already reserves this conversation history.'],
  ['会话的归属在移动开始前已变化。', 'Conversation ownership changed before the move acquired its leases.'],
  [
    '目标工作区已有同名但内容不同的引用文件。',
    'A cited file already exists with different content in the target workspace.',
  ],
  ['附件与会话在目标处的文件冲突。', 'Attachment target file conflicts with the moved conversation.'],
  ['附件标识与目标工作区冲突。', 'Attachment identity conflicts with the target workspace.'],
  [
    '{{message}}如果该文件夹已彻底丢失，请将那个工作区从列表中移除，会话便会在此打开。',
    '{{message}} If the folder is gone for good, take that workspace off the list, and the conversation opens here.',
  ],
  [
    '此会话的移动尚未完成，正在等待其工作区。{{reason}}',
    'This conversation was being moved and waits for its workspace. {{reason}}',
  ],
  ['此会话的移动尚未能完成。{{reason}}', 'The move of this conversation couldn’t be completed yet. {{reason}}'],
  ['此会话的移动记录已损坏：{{file}}', 'The record of this conversation’s move is damaged: {{file}}'],
  [
    '无法移动会话，因为 {{directory}} 是只读的。请允许更改该文件夹后重试。',
    'The conversation can’t be moved, because {{directory}} is read-only. Allow changes to that folder and try again.',
  ],
  ['此会话位于 {{place}}，请在那里打开它。', 'This conversation is in {{place}}. Open it there.'],

  ['删除需要明确确认、请求标识和版本号。', 'Deletion requires explicit confirmation, requestId and revision.'],
  ['删除失败。', 'Deletion failed.'],
  ['工作区在删除会话前已变化。', 'Workspace changed before conversation deletion.'],
  ['工作区在删除前已变化。', 'Workspace changed before deletion.'],
  [
    '此会话已开始删除。请重新载入页面并继续。',
    'The deletion of this conversation has already begun. Load the page again and continue it.',
  ],
  [
    '此工作区已开始删除。请重新载入页面并继续。',
    'The deletion of this workspace has already begun. Load the page again and continue it.',
  ],
  [
    '此处挂载了磁盘或文件夹：{{folder}}。请先卸载，再重试。',
    'A drive or folder is mounted here: {{folder}}. Unmount it and try again.',
  ],
  [
    '应用不能删除已有的项目文件夹，请改为逐个删除会话。',
    'Existing project folders cannot be deleted by the application. Delete individual conversations instead.',
  ],
  [
    '独立会话的存储随会话移动管理，不能作为工作区删除。',
    'Standalone conversation storage is managed by conversation moves, not workspace deletion.',
  ],
  [
    '请先完成已记录的会话删除，再删除其工作区。',
    'Finish the recorded conversation deletion before deleting its workspace.',
  ],
  [
    '无法删除该文件夹，因为它与另一个工作区重叠：{{path}}。请先删除或移走那个工作区。',
    'The folder can’t be deleted, because it overlaps another workspace: {{path}}. Delete or move that one first.',
  ],
  [
    '无法删除该文件夹，因为其中还有另一个工作区：{{path}}。请先删除或移走那个工作区。',
    'The folder can’t be deleted, because there is another workspace in it: {{path}}. Delete or move that one first.',
  ],
  [
    '无法删除该文件夹，因为 {{directory}} 中还有旧版本的会话：{{file}}',
    'The folder can’t be deleted, because a conversation of an earlier version is in {{directory}}: {{file}}',
  ],
  [
    '{{path}} 所在的磁盘可能未连接。请连接后继续删除。如果该文件夹已彻底丢失，请先在原处新建一个空文件夹。',
    'The drive with {{path}} may be away. Connect it and continue the deletion. If the folder is gone for good, create an empty one in its place first.',
  ],
  [
    '{{path}} 在开始删除后已被替换或恢复，因此予以保留。若要删除，请自行移除该文件夹，再在此继续。若要保留，请先重命名，再在此继续，然后重新选择它。',
    '{{path}} has been replaced or restored since its deletion began, so it stays. To delete it, remove it yourself and continue here. To keep it, rename it, continue here, and choose it again.',
  ],
  ['没有证据表明此目录可由应用删除。', 'This directory has no physical deletion ownership proof.'],
  [
    '无法证明 {{path}} 由 Orbanquel Agent 创建，因此不会删除该文件夹。你可以自行删除，然后将该工作区从列表中移除。',
    'Nothing proves that Orbanquel Agent created {{path}}, so it doesn’t delete that folder. You can delete it yourself, and then take the workspace off the list.',
  ],
  [
    '无法删除 {{entry}}（{{code}}）。请关闭正在使用它的程序，检查其权限，然后继续删除。{{recovery}}',
    '{{entry}} can’t be deleted ({{code}}). Close programs that use it, check its permissions, and continue the deletion.{{recovery}}',
  ],
  ['任务目录仍然存在。', 'Task directory still exists'],
  [
    '{{file}} 已损坏。其上一版本（不含最近的更改）是 {{backup}}。若要恢复，请将它复制为 {{original}}。',
    '{{file}} is damaged. Its previous version, which lacks the latest changes, is {{backup}}. To restore that, copy it to {{original}}.',
  ],
  [
    '{{file}} 缺失。其上一版本（不含最近的更改）是 {{backup}}。若要恢复，请将它复制为 {{original}}。',
    '{{file}} is missing. Its previous version, which lacks the latest changes, is {{backup}}. To restore that, copy it to {{original}}.',
  ],
  [
    '没有空间保存 {{path}}。请在该磁盘上腾出空间后重试。',
    'There is no room left for {{path}}. Free some on that disk and try again.',
  ],
  ['磁盘已满。请在该磁盘上腾出空间后重试。', 'The disk is full. Free some room on it and try again.'],
  [
    '无法更改 {{path}}（{{code}}）。请检查其权限和所在磁盘。',
    '{{path}} can’t be changed ({{code}}). Check its permissions and its drive.',
  ],
  [
    '{{file}} 缺失。如果你自己有备份，请从中恢复。',
    '{{file}} is missing. If you have a backup of your own, restore it from there.',
  ],
  [
    '{{file}} 已损坏，且没有上一版本。如果你自己有备份，请从中恢复。',
    '{{file}} is damaged. It has no previous version. If you have a backup of your own, restore it from there.',
  ],
  [
    '{{file}} 已损坏，且没有上一版本。如果你自己有备份，请从中恢复；否则请删除它，并重新输入其中的内容。',
    '{{file}} is damaged. It has no previous version. If you have a backup of your own, restore it from there. Otherwise delete it and enter again what it held.',
  ],
  [
    '{{message}}也可以将隐藏文件夹 .brelk 改名（可以改回），然后重新选择此文件夹。',
    '{{message}} Or rename the hidden folder .brelk, which can be undone, and choose this folder again.',
  ],
  [
    '无法读取 {{file}}（{{code}}）。请检查其权限和所在磁盘。',
    '{{file}} can’t be read ({{code}}). Check its permissions and its drive.',
  ],
  [
    '“{{machine}}”上的 Orbanquel Agent（进程 {{process}}）仍在使用这些数据。',
    'Orbanquel Agent on {{machine}} (process {{process}}) is still using this data.',
  ],
  [
    '另一个 Orbanquel Agent（进程 {{process}}）仍在使用这些数据。',
    'Another Orbanquel Agent (process {{process}}) is still using this data.',
  ],
  [
    '此工作台休眠期间，另一个工作台已接管这些数据。',
    'Another Orbanquel Agent has taken over this data while this one was asleep.',
  ],
  [
    '另一个工作台正在使用此 Agent 目录，或无法确认其归属。',
    'Another Host owns this Agent directory, or its owner cannot be verified',
  ],
  [
    '{{lock}} 没有说明哪个程序正在使用这些数据。如果没有其他 Orbanquel Agent 在使用，请删除该锁。',
    '{{lock}} doesn’t say which program is using this data. If no other Orbanquel Agent is running on it, delete that lock.',
  ],
] as const;
