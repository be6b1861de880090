import type { MessageTable } from './message-table.ts';

/** What an agent may do with files and commands. It hears the same words as people do. */
export const WORKSPACE_ACCESS_WORDS: MessageTable = {
  WORKSPACE_COMMAND_PATH_INVALID: [
    '脚本参数必须是相对于 cwd 的项目内路径，不能使用宿主绝对路径',
    'A script is named by its path within the project, seen from the working folder',
  ],
  workspace_command_unknown: [
    '命令或参数不在受控验证命令范围内',
    'This command is not one of those that may check a project',
  ],
  workspace_command_inline: [
    '只允许执行项目内脚本。请先保存脚本，再传相对路径；不支持 python -c 或 node -e',
    'Only scripts of the project can run. Save the script first, then name its path; code on the command line is refused',
  ],
  workspace_command_script_missing: [
    '验证命令必须指定项目内脚本',
    'The command has to name a script of the project',
  ],
  workspace_command_script_gone: ['指定的项目内验证脚本不存在或不是文件', 'The project has no such script'],
  workspace_command_package_task: [
    '包管理器只允许受控的 run、test 或本地 exec',
    'Of the package manager only run, test and local exec are allowed',
  ],
  workspace_command_package_script: [
    '包管理器必须指定项目脚本名称',
    'The package manager needs the name of a script of the project',
  ],
  workspace_command_npm_option: [
    'npm 选项必须作为脚本参数传入',
    'Options of npm have to be passed as arguments of the script',
  ],
  workspace_command_npm_exec: ['npm exec 不在受控命令范围内', 'npm exec is not allowed'],
  workspace_command_not_installed: [
    '只允许执行当前项目已经安装的本地二进制',
    'Only programs that the project has installed can run',
  ],
  workspace_command_git_task: ['Git 只允许只读检查命令', 'Of Git only commands that read are allowed'],
  workspace_command_git_elsewhere: [
    '这个 Git 仓库的历史在项目之外，不能在这里查看',
    'The history of this Git repository lies outside the project and can’t be looked at here',
  ],
  workspace_command_git_settings: [
    '无法读完这个 Git 仓库的设置，其中可能指定了要启动的程序；这需要 Git 2.31 或更新的版本',
    'The settings of this Git repository may name programs to start, and couldn’t be read to their end, which takes Git 2.31 or later',
  ],
  workspace_command_git_option: [
    'Git 参数不在受控只读检查范围内',
    'This argument of Git is not one of those that only read the project',
  ],
  workspace_path_relative: [
    '只允许使用项目相对路径；不要传入宿主绝对路径或 .. 路径段',
    'Name a path within the project, without a drive or “..”',
  ],
  WORKSPACE_AUTHORIZATION_CHANGED: [
    '授权 JSON 已更改，请读取最新配置后重试。',
    'The permissions have changed meanwhile. Look at them again, then retry.',
  ],
  WORKSPACE_AUTHORIZATION_AUDIT_PENDING: [
    '授权已写入 JSON，审计确认将在下次读取时恢复。',
    'The permissions are saved; their record follows the next time they are read.',
  ],
  WORKSPACE_AUTHORIZATION_PERSIST_FAILED: [
    '无法保存通用配置中的 Agent 授权。',
    'The permissions of the agent could not be saved.',
  ],
  workspace_roots_no_list: [
    '授权根目录必须是绝对路径列表。',
    'The allowed folders have to be a list of full paths.',
  ],
  workspace_root_relative: ['授权根目录必须是明确的绝对路径', 'An allowed folder has to be a full path'],
  workspace_policy_invalid: [
    '通用配置中的 agentAuthorization 无效。',
    '“agentAuthorization” in the settings file can’t be understood.',
  ],
  workspace_rules_invalid: [
    '授权 JSON 包含无效的权限规则。',
    'The permission rules contain one that is not valid.',
  ],
  WORKSPACE_PERMISSION_REQUEST_INVALID: ['工程命令授权目标无效。', 'This is no command that can be allowed.'],
  WORKSPACE_PERMISSION_REPLY_INVALID: ['未知审批决定。', 'This answer is not known.'],
  WORKSPACE_COMMAND_HOST_REQUIRED: [
    '请在Fabrio桌面端批准这一次本机操作',
    'Allow this in the desktop application.',
  ],
  WORKSPACE_PERMISSION_HOST_REQUIRED: [
    '当前桌面宿主无法回复权限审批。',
    'Commands can only be allowed in the desktop application.',
  ],
  WORKSPACE_PERMISSION_DENIED: ['该操作被权限规则拒绝。', 'A permission rule forbids this.'],
  WORKSPACE_PERMISSION_SCOPE_CHANGED: [
    '可保存的授权范围已变更，请重新发起操作。',
    'What could be allowed for good has changed. Ask for it again.',
  ],
  WORKSPACE_PERMISSION_REQUEST_CHANGED: [
    '工程命令参数与用户确认的操作不一致。',
    'The command is not the one that was approved.',
  ],
  workspace_approval_ended: [
    '审批请求已经结束或不属于当前工程。',
    'Nobody waits for this approval any more.',
  ],
  workspace_approval_answered: ['该请求已有审批结果。', 'This was answered already.'],
  workspace_command_not_dispatched: [
    '工程命令缺少当前已派发的操作记录。',
    'The project has no record of this command being carried out.',
  ],
  workspace_approval_missing: ['此操作需要从Fabrio聊天内批准。', 'This has to be approved in the chat.'],
  workspace_policy_differs: [
    '该操作需要符合当前授权 JSON。',
    'The permissions as they are don’t allow this.',
  ],
  workspace_no_target: ['此工程操作没有可用的授权目标。', 'This names nothing that could be allowed.'],
  workspace_shell_closed: [
    '通用 Shell 需要完整的本机访问权限。',
    'Any command of this computer needs full access.',
  ],
  workspace_rule_unprovable: [
    '无法验证动态脚本或交互输入是否满足当前显式拒绝规则，请使用可核对的命令参数。',
    'Whether a script or typed input keeps to the rules that forbid something can’t be told. Use a command with arguments.',
  ],
  WORKSPACE_USER_CONSENT_REQUIRED: [
    '请从Fabrio设置确认工作区访问授权',
    'Confirm this access in the settings of Fabrio',
  ],
  workspace_command_unapproved: [
    '本机命令需要经Fabrio权限规则授权',
    'Commands of this computer have to pass the permission rules',
  ],
  WORKSPACE_INVOCATION_INVALID: [
    '工作区变更缺少有效的宿主调用标识',
    'The change has no valid id of its call',
  ],
  WORKSPACE_INVOCATION_CHANGED: [
    '同一工作区调用标识不能用于不同参数',
    'The same call can’t be repeated with something else',
  ],
  WORKSPACE_PROJECT_INVALID: ['当前工程标识无效', 'This is no project'],
  WORKSPACE_ROOT_UNAVAILABLE: ['ComfyUI 根目录尚未配置', 'The folder of ComfyUI is not set'],
  WORKSPACE_ROOT_INVALID: ['未知文件作用域', 'This place for files is not known'],
  WORKSPACE_ROOT_READ_ONLY: ['ComfyUI 根目录只读', 'The folder of ComfyUI can only be read'],
  WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED: [
    '该路径不在已授权目录内，请在设置中明确添加需要访问的目录',
    'This path lies in none of the allowed folders. Add its folder in the settings first',
  ],
  WORKSPACE_SYMLINK_FORBIDDEN: [
    '不允许通过软链接或 junction 访问文件',
    'Files can’t be reached through links',
  ],
  WORKSPACE_PATH_WRITE_FORBIDDEN: ['该路径不允许写入', 'Nothing may be written here'],
  WORKSPACE_MANAGED_ASSET_PROTECTED: [
    '已登记素材及其历史版本受保护；请使用 file.content.read/write 编辑正文，或使用原素材管理操作。',
    'This file belongs to an asset of the project. Change it with file.content.read and file.content.write, or with what manages assets.',
  ],
  WORKSPACE_PATH_NOT_FILE: ['请求的工作区路径不是普通文件', 'This is no file'],
  WORKSPACE_PATH_NOT_FOUND: ['请求的工作区路径不存在', 'There is nothing at this path'],
  workspace_path_outside: ['路径超出允许作用域', 'The path leads out of the allowed place'],
  workspace_path_windows: ['无法写入非标准 Windows 路径', 'Windows can’t write a path like this'],
  workspace_path_root_moved: ['不能移动根目录', 'The main folder can’t be moved'],
  workspace_path_root_removed: ['不能删除根目录', 'The main folder can’t be deleted'],
  workspace_program_in_use: [
    '这里的程序已获准供 Agent 使用。请先关闭使用它的连接器，或移除使用它的插件或模型程序；修改后再开启或重新添加。',
    'A program that agents may use lies here. Switch off its connector, or remove its plug-in or model program, change it, and then switch it on or add it anew.',
  ],
  workspace_place_protected: ['该目录受保护，禁止访问', 'This folder is protected'],
  workspace_protected_moved: [
    '不能移动包含受保护目录的路径',
    'This folder holds a protected one and can’t be moved',
  ],
  workspace_hidden_moved: [
    '文件夹里有会被系统或其他程序自动读取的文件；请逐个写入，由用户确认',
    'This folder holds files that systems or other programs read by themselves: write each by itself, and the user confirms it',
  ],
  workspace_protected_removed: [
    '不能删除包含受保护目录的路径',
    'This folder holds a protected one and can’t be deleted',
  ],
  workspace_path_no_folder: ['请求的工作区路径不是目录', 'This is no folder'],
  workspace_path_through_file: [
    '请求的工作区路径包含非目录段',
    'The path leads through something that is no folder',
  ],
  workspace_file_too_large: ['请求的工作区文件超过大小限制', 'The file is too large'],
  workspace_text_too_large: ['写入内容超过大小限制', 'There is too much to write'],
  workspace_write_unapproved: ['写入必须经过显式 approval=true', 'Writing has to be approved'],
  workspace_folder_unapproved: ['创建目录必须经过显式 approval=true', 'Making a folder has to be approved'],
  workspace_move_unapproved: ['移动或重命名必须经过显式 approval=true', 'Moving has to be approved'],
  workspace_removal_unapproved: [
    '删除前必须核对目标并确认',
    'Look at what will be deleted, and confirm it first',
  ],
  WORKSPACE_PATCH_APPROVAL_REQUIRED: ['补丁必须经过显式 approval=true', 'Changing a file has to be approved'],
  WORKSPACE_PATCH_INVALID: ['补丁参数无效', 'The change can’t be understood'],
  WORKSPACE_FILE_NOT_TEXT: [
    '该文件不是 UTF-8 文本，为避免损坏未作修改。',
    'The file is no text in UTF-8. It was left as it is, so as not to damage it.',
  ],
  WORKSPACE_CONTENT_HASH_CONFLICT: [
    '文件已经变化；请重新读取文件并使用最新哈希生成补丁',
    'The file has changed meanwhile. Read it again before changing it',
  ],
  WORKSPACE_PATCH_OCCURRENCE_CONFLICT: [
    '待替换文本实际出现 {found} 次，预期 {expected} 次；请重新读取文件并精确构造补丁',
    'The text to replace was found {found} times, not {expected}. Read the file again and name it exactly',
  ],
  WORKSPACE_SEARCH_INVALID: ['搜索文本无效', 'This text can’t be searched for'],
  WORKSPACE_TARGET_EXISTS: [
    '目标路径已存在，未覆盖',
    'There is something at the new path already; it was left as it is',
  ],
  workspace_removal_no_targets: [
    '请提供一个文件路径或一组明确的删除目标',
    'Name one path to delete, or a list of them',
  ],
  workspace_removal_other_kind: ['只支持删除文件和目录', 'Only files and folders can be deleted'],
  workspace_removal_overlap: [
    '请去除重复路径和已包含在所选目录内的路径',
    'Some of these paths are named twice, or lie within another one',
  ],
  WORKSPACE_DELETE_TARGETS_CHANGED: [
    '删除目标已变化，请重新查看并确认',
    'What would be deleted has changed. Look at it again, and confirm it',
  ],
  WORKSPACE_DELETE_PARTIAL: [
    '已删除：{paths}。其余目标未完成。',
    'Deleted: {paths}. The rest is still there.',
  ],
  workspace_run_unapproved: ['命令必须经过显式 approval=true', 'The command has to be approved'],
  WORKSPACE_PACKAGE_MANAGER_UNAVAILABLE: [
    '当前宿主没有可用的受控包管理器运行时',
    'This computer has no package manager that could be used',
  ],
  WORKSPACE_COMMAND_TIMEOUT: [
    '工程命令在 {timeoutMs}ms 内未完成；请修复脚本挂起问题或使用更合理的 timeoutMs 后重试',
    'The command has not ended within {timeoutMs} ms. Mend what it waits for, or give it more time',
  ],
  WORKSPACE_COMMAND_STOPPED: ['命令已停止。', 'The command was stopped.'],
  WORKSPACE_COMMAND_PROGRAM_MISSING: [
    '在系统路径中找不到 {program}。',
    '{program} was not found on this computer.',
  ],
  workspace_shell_unapproved: [
    '运行 Shell 命令必须经过显式 approval=true',
    'Running a command has to be approved',
  ],
  workspace_session_unapproved: [
    '打开 Shell 会话必须经过显式 approval=true',
    'Opening a shell has to be approved',
  ],
  workspace_shell_full_access: [
    '通用 Shell 需要完整的应用操作授权',
    'Any command of this computer needs full access',
  ],
  workspace_session_full_access: ['本机命令权限已关闭', 'Commands of this computer are switched off'],
  WORKSPACE_SHELL_INVALID: [
    'Shell 命令参数无效：需且仅需 command+args 或 script 之一',
    'Name either a command with its arguments or a script',
  ],
  WORKSPACE_SHELL_TIMEOUT: [
    'Shell 命令在 {timeoutMs}ms 内未完成；可提高 timeoutMs 或拆分长任务',
    'The command has not ended within {timeoutMs} ms. Give it more time, or do it in parts',
  ],
  WORKSPACE_SHELL_SESSION_LIMIT: [
    '并发 Shell 会话过多，请先结束旧会话',
    'Too many shells are open. Close one first',
  ],
  WORKSPACE_SHELL_SESSION_NOT_FOUND: ['Shell 会话不存在或已结束', 'There is no such shell any more'],
  WORKSPACE_SHELL_SESSION_SCOPE_MISMATCH: [
    'Shell 会话不属于当前工程',
    'This shell belongs to another project',
  ],
  workspace_session_ended: ['Shell 会话已结束，无法写入', 'This shell has ended'],
  workspace_session_deaf: ['Shell 会话输入已关闭', 'This shell takes no more input'],
};

/** The codes that stand for several faults. Which one it is, the reason says. */
export const REASONED_WORKSPACE_CODES = [
  'WORKSPACE_AUTHORIZATION_ROOT_INVALID',
  'WORKSPACE_COMMAND_APPROVAL_REQUIRED',
  'WORKSPACE_COMMAND_NOT_ALLOWED',
  'WORKSPACE_COMMAND_SCRIPT_REQUIRED',
  'WORKSPACE_DELETE_TARGETS_INVALID',
  'WORKSPACE_FILE_TOO_LARGE',
  'WORKSPACE_FULL_ACCESS_REQUIRED',
  'WORKSPACE_PATH_INVALID',
  'WORKSPACE_PATH_NOT_DIRECTORY',
  'WORKSPACE_PATH_PROTECTED',
  'WORKSPACE_PERMISSION_POLICY_INVALID',
  'WORKSPACE_PERMISSION_REQUEST_STALE',
  'WORKSPACE_PERMISSION_REQUIRED',
  'WORKSPACE_SHELL_APPROVAL_REQUIRED',
  'WORKSPACE_SHELL_SESSION_CLOSED',
  'WORKSPACE_WRITE_APPROVAL_REQUIRED',
];
