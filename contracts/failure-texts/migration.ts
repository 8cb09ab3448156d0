/** Reasons why data of earlier versions, or all data, can't be used. */
export const MIGRATION_FAILURES = [
  [
    '正在接管此旧版本文件夹。完成后即显示其会话。',
    'This folder of an earlier version is being taken over. Its conversations appear as soon as that is done.',
  ],
  [
    '此旧版本文件夹尚未转换。其迁移报告说明了所缺内容。',
    'This folder of an earlier version isn’t converted yet. Its migration report says what is missing.',
  ],
  [
    '工作区清单尚不能安全使用，请打开迁移诊断。',
    'Workspace inventory is not globally safe. Open migration diagnostics.',
  ],
  [
    '工作区清单的写入者未确认释放。请待其完成，或排除写入故障后重试。',
    'Global inventory Writer has not confirmed its release. Retry inventory after its owner finishes or resolves the write failure.',
  ],
  [
    '工作区目录的备份或迁移标记仍在，需要明确恢复。',
    'A catalog backup or migration marker exists; explicit catalog recovery is required.',
  ],
  [
    '工作区迁移清单已损坏或不受支持。写入业务数据前请恢复经核实的清单。',
    'Workspace migration inventory is corrupt or unsupported. Restore a verified inventory before business writes.',
  ],
  [
    '工作区列表缺失。请从备份恢复 {{file}}。如果没有备份，请将 {{folder}} 改名：列表会重新开始，选择文件夹即可恢复其中的会话。',
    'The list of workspaces is missing. Restore {{file}} from a backup. If there is none, rename {{folder}}: the list then begins anew, and choosing a folder brings its conversations back.',
  ],
  [
    '{{path}} 来自早期版本，尚未接管；原因见迁移诊断。在此之前，请选择它以外的文件夹。',
    '{{path}} is from an earlier version and hasn’t been taken over yet. The migration diagnostics say why. Until then, choose a folder outside of it.',
  ],
  [
    '{{path}} 中有早期版本的会话，而其所在的驱动器此前没有响应。驱动器响应后数秒内即会接管；在此之前，请选择它以外的文件夹。',
    '{{path}} has conversations of an earlier version, and its drive hadn’t answered. They are taken over within seconds of its answer. Until then, choose a folder outside of it.',
  ],
  ['迁移清单属于另一个用户数据目录。', 'Migration inventory belongs to another user-data directory.'],
  [
    '这些数据是副本：原数据仍在 {{from}}，两者会更改相同的文件夹。请启动原数据；若要继续使用 {{to}} 中的副本，请先将原数据的文件夹改名。',
    'This data is a copy: the original is still in {{from}}, and both would change the same folders. Start the original. Or, to go on with the copy in {{to}}, rename the folder of the original first.',
  ],
  [
    '这些数据是副本，而 {{path}} 没有随之复制：{{original}} 中的原数据在那里工作。如需在此也使用该文件夹，请选择它新建会话。此后在其中删除的内容，两边都会消失。',
    'This data is a copy, and {{path}} wasn’t copied with it: the original in {{original}} works there. Choose the folder for a new conversation to use it here too. Whatever is deleted there is then gone for both.',
  ],
  ['数据已移动，尚未跟进。', 'The data has moved, and nothing has followed it yet.'],
  ['工作区清单尚未提交。', 'Workspace inventory has not been committed.'],
  ['此配置范围尚未盘点。', 'This configured scope has not been inventoried.'],
  [
    '此旧目录不在应用配置的工作区根目录内。',
    'This legacy directory is outside the configured application workspace roots.',
  ],
  [
    '此会话的历史在另一个文件夹中，因为当时以其他方式启动了 Orbanquel。请再次以那种方式启动，或将 {{found}} 复制为 {{own}}。',
    'The history of this conversation is in another folder, because Orbanquel was started differently then. Start it that way again, or copy {{found}} to {{own}}.',
  ],
  ['历史在读取期间已变化。', 'History changed while parsing.'],
  [
    '历史在盘点后已变化，转换前请重新扫描来源。',
    'History changed after inventory; rescan the source before conversion.',
  ],
  [
    '没有历史方案。启动前需要明确确认使用当前配置。',
    'No historical plan exists. Explicit current-configuration confirmation is required before activation.',
  ],
  [
    '原方案已损坏并已保留，不能以当前配置代替。',
    'Original plan is corrupt and is preserved; current configuration cannot be substituted for it.',
  ],
  [
    '原方案已保留；此历史没有经核实的 v3 方案，无法启动。',
    'Original plan is preserved; this history has no verified v3 plan and cannot activate.',
  ],
  [
    '磁盘空间不足，无法迁移。请在所列磁盘上腾出空间后明确重试。',
    'Insufficient migration space. Free space on the listed volumes and explicitly retry.',
  ],
  ['无法确认迁移所需的磁盘空间。', 'Migration volume space cannot be verified.'],
  ['迁移来源不可用。', 'Migration source is unavailable.'],
  ['迁移来源已变化，原有决定不再适用。', 'Migration source changed; old decisions cannot be applied.'],
  ['迁移报告或版本已变化。', 'Migration report or revision changed.'],
  [
    '来源的版本或报告摘要已变化，请刷新报告后再决定。',
    'Source revision or report digest changed. Refresh its report before deciding.',
  ],
  ['该迁移请求已用于其他内容。', 'Migration request ID was used for different input.'],
  [
    '所选关联没有唯一的可靠证据，请改为明确隔离。',
    'The chosen binding has no unique verified evidence. Explicitly isolate the association instead.',
  ],
  [
    '重新准备要求转换已核实且尚未提交清单。已有清单时请完成发布。',
    'Reprepare requires a verified conversion that has not committed its Manifest. Finish publication of an existing Manifest instead.',
  ],
  [
    '此来源需要修复或明确隔离，不是可转换的工作区。',
    'This source needs repair or explicit isolation; it is not a convertible workspace.',
  ],
  [
    '发布此工作区前，请核对归属未经证实的私有状态。',
    'Review unproven private-state associations before publishing this workspace.',
  ],
  [
    '另一个未处理的来源仍在保护此工作区，请先查看相关报告。',
    'Another unresolved source protects this workspace. Review the related report first.',
  ],
  ['无法证明消息与资源之间存在唯一且完整的关联。', 'No unique complete message/resource association can be proven.'],
  [
    '删除已隔离的来源需要明确确认、请求标识和版本号。',
    'Deleting an isolated source requires explicit confirmation, requestId and revision.',
  ],
  [
    '已隔离的来源已变化，删除前请刷新迁移诊断。',
    'The isolated source changed. Refresh migration diagnostics before deleting it.',
  ],
  ['这里只能删除已隔离的迁移来源。', 'Only an isolated migration source can be deleted here.'],
  ['已隔离的目录在删除前被替换。', 'The isolated directory was replaced before deletion.'],
  ['请打开迁移诊断。', 'Open migration diagnostics.'],
  [
    '旧版本的内容与此工作区重叠：{{path}}。请在迁移诊断中转换或隔离它。',
    'Something of an earlier version overlaps this workspace: {{path}}. Convert or isolate it in the migration diagnostics.',
  ],
  [
    '此文件夹缺失。请连接其所在磁盘或放回该文件夹。如果它已彻底丢失，请隔离此源。',
    'This folder is missing. Connect its drive or put the folder back. If it is gone for good, isolate this source.',
  ],
  [
    '此文件夹与另一个旧版本的文件夹重叠：{{path}}。隔离其中一个后，另一个即可打开。',
    'This folder overlaps another one of an earlier version: {{path}}. If you isolate one of them, the other opens.',
  ],
  [
    '此文件夹有一个会话暂时无法读取：{{path}}。迁移诊断中该会话的条目说明了原因。修复或隔离它之后，此文件夹即可打开。',
    'One conversation of this folder can’t be read yet: {{path}}. Its own entry in the migration diagnostics says why. Once it is mended or isolated, the folder opens.',
  ],
  [
    '这是指向旧版本文件夹的链接。请将 BRELK_PROJECTS_DIR 设为 {{parent}} 启动一次，该文件夹及其会话便会一并接管。',
    'This is a link to a folder of an earlier version. Start once with BRELK_PROJECTS_DIR naming {{parent}}: that takes the folder over with its conversations.',
  ],
  [
    '这是一个链接。请将存放历史的文件夹本身放到该处。',
    'This is a link. Put the folder with the histories itself in its place.',
  ],
  [
    '会话的历史被另一份历史取代。请从备份中恢复，或隔离此源。',
    'The history of a conversation was replaced by another one. Restore it from a backup, or isolate this source.',
  ],
  [
    '此文件夹的 {{file}} 已损坏。请从备份中恢复它；或将它改名，会话便会在没有其内容的情况下打开。然后重试。',
    '{{file}} of this folder is damaged. Restore it from a backup. Or rename it, and the conversations open without what it contains. Then retry.',
  ],
  [
    '此历史的首行已损坏。请从备份中恢复该文件，或将其隔离。文件会保持原样。',
    'The first line of this history is damaged. Restore the file from a backup, or isolate it. It stays as it is.',
  ],
  [
    '此历史的文件夹是一个链接。请将文件夹本身放到该处，或隔离此历史。',
    'The folder of this history is a link. Put the folder itself in its place, or isolate the history.',
  ],
  [
    '无法证明此文件夹由 Orbanquel Agent 创建，因此不会删除。你可以自行删除。',
    'Nothing proves that Orbanquel Agent created this folder, so it doesn’t delete it. You can delete it yourself.',
  ],
  [
    '此文件夹与另一个工作区重叠，因此不会删除。请先将其中一个移到另一个之外。',
    'This folder overlaps another workspace, so it isn’t deleted. Move one of them out of the other first.',
  ],
  [
    '此文件夹中还有旧版本的其他会话，因此不会删除。',
    'Another conversation of an earlier version is in this folder, so it isn’t deleted.',
  ],
  [
    '此文件夹的会话在隔离后已变化，因此不会删除。',
    'A conversation of this folder has changed since it was isolated, so the folder isn’t deleted.',
  ],
  [
    '此文件夹有较新版本的记录，但缺少其列表。请从备份中恢复 .brelk/workspace.json，或隔离此源。',
    'This folder has records of a newer version without their list. Restore .brelk/workspace.json from a backup, or isolate this source.',
  ],
  [
    '此文件夹的会话仍指向其原来的位置。请在 {{from}} 创建指向 {{to}} 的链接，然后重新启动。启动之后即不再需要该链接。',
    'The conversations of this folder still name its former place. Create a link at {{from}} that leads to {{to}}, and start again. After that start, the link is no longer needed.',
  ],
  [
    '此文件夹的会话仍使用其原来的名称。请将它改名为 {{name}}，然后重新启动。启动之后可以使用任何名称。',
    'The conversations of this folder still have its former name. Rename it to {{name}}, and start again. After that start, it can have any name.',
  ],
  [
    '无法证明此文件夹曾是工作区。请重命名其隐藏文件夹 .brelk 并重新盘点，之后即可为新会话选择它；或将其隔离。',
    'Nothing proves that this folder was a workspace. Rename its hidden folder .brelk and rescan: then you can choose it for a new conversation. Or isolate it.',
  ],
] as const;
