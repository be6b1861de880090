// What the agent can do: one row for each tool. How it is told of, the proof that the project asks for, the requests that are
// offered it and how a model reads its result follow from here. To add a tool:
// 1. Give it a row here, under whoever owns it.
// 2. Give it its method in `renderer/agent/methods/`: what it takes and what it does. The type check names a method without a
//    row, and one that changes something without a proof; `agent-methods.test.ts` names a row without a method.
// 3. Where its proof is "host", say in `trust-changes.ts` what its user is asked about, or that nothing of it needs his word.

/** What tools are called by people, and the same in English: to do it, doing it, done. */
export const TOOL_LABELS = {
  查看画布: 'Look/Looking/Looked at the canvas',
  读取画布文本: 'Read/Reading/Read texts of the canvas',
  整理画布: 'Tidy/Tidying/Tidied the canvas',
  拆分镜头: 'Split/Splitting/Split a script into shots',
  编辑画布文本: 'Edit/Editing/Edited texts on the canvas',
  查看工程: 'Look/Looking/Looked at the project',
  编辑时间线: 'Edit/Editing/Edited the timeline',
  导出作品: 'Export/Exporting/Exported the work',
  查看场景: 'Look/Looking/Looked at the scene',
  编辑场景: 'Edit/Editing/Edited the scene',
  生成图片: 'Make/Making/Made a picture',
  编辑图片: 'Edit/Editing/Edited a picture',
  生成视频: 'Make/Making/Made a video',
  编辑视频: 'Edit/Editing/Edited a video',
  生成音频: 'Make/Making/Made a sound',
  编辑音频: 'Edit/Editing/Edited a sound',
  编辑对白: 'Edit/Editing/Edited the dialogue',
  生成对白: 'Speak/Speaking/Spoke the dialogue',
  修补对白: 'Mend/Mending/Mended the dialogue',
  更换音色: 'Change/Changing/Changed the voice',
  识别语音: 'Write/Writing/Wrote down speech',
  查看生成结果: 'Look/Looking/Looked at what was made',
  查看素材: 'Look/Looking/Looked at pictures and videos',
  查找工具: 'Look/Looking/Looked for tools',
  查找文件: 'Look/Looking/Looked for files',
  删除文件: 'Delete/Deleting/Deleted files',
  移动文件: 'Move/Moving/Moved files',
  读取记忆: 'Read/Reading/Read the memory',
  读取设置: 'Read/Reading/Read settings',
  更新设置: 'Change/Changing/Changed settings',
  分派子任务: 'Hand/Handing/Handed on a task',
  等待子任务: 'Wait/Waiting/Waited for a task',
  联网搜索: 'Search/Searching/Searched the web',
  查看图片: 'Look/Looking/Looked at a picture',
  查看音频: 'Listen/Listening/Listened to a sound',
  查看视频: 'Look/Looking/Looked at a video',
  编辑文件: 'Edit/Editing/Edited files',
  查看文件: 'Look/Looking/Looked at files',
  运行命令: 'Run/Running/Ran a command',
  添加画布节点: 'Add/Adding/Added cards to the canvas',
  编辑画布节点: 'Edit/Editing/Edited cards on the canvas',
  更新连接器设置: 'Change/Changing/Changed connectors',
  使用扩展工具: 'Use/Using/Used an extension',
  查看子任务: 'Look/Looking/Looked at a task',
  停止子任务: 'Stop/Stopping/Stopped a task',
  补充子任务: 'Add/Adding/Added to a task',
  查看模型服务: 'Look/Looking/Looked at model services',
  更新模型服务: 'Change/Changing/Changed model services',
  查看模型: 'Look/Looking/Looked at models',
  生成素材: 'Make/Making/Made media',
  查看连接器: 'Look/Looking/Looked at connectors',
  查看扩展工具: 'Look/Looking/Looked at extensions',
  查看对话: 'Look/Looking/Looked at chats',
  整理对话: 'Tidy/Tidying/Tidied chats',
  删除对话: 'Delete/Deleting/Deleted a chat',
  查看节点类型: 'Look/Looking/Looked at kinds of card',
  编辑节点类型: 'Edit/Editing/Edited a kind of card',
  查看目标: 'Look/Looking/Looked at the goal',
  更新目标: 'Change/Changing/Changed the goal',
  校验修改: 'Check/Checking/Checked a change',
  运行代码: 'Run/Running/Ran code',
  查看时间: 'Look/Looking/Looked at the time',
  等待片刻: 'Wait/Waiting/Waited a moment',
  执行一组操作: 'Do/Doing/Did several things',
  添加文件夹: 'Add/Adding/Added a folder',
  执行工具操作: 'Use/Using/Used a tool',
  查看音色: 'Look/Looking/Looked at voices',
  检查模型: 'Check/Checking/Checked a model',
  查看模型设置: 'Look/Looking/Looked at settings of models',
  更新模型设置: 'Change/Changing/Changed settings of models',
  恢复模型设置: 'Restore/Restoring/Restored settings of models',
  检查模型参数: 'Check/Checking/Checked settings for a model',
  启动模型组件: 'Start/Starting/Started the components of a model',
  下载模型: 'Download/Downloading/Downloaded a model',
  添加模型程序: 'Add/Adding/Added a program for models',
  更新模型文件夹: 'Change/Changing/Changed the folders of models',
  生成三维模型: 'Make/Making/Made a 3D model',
  查看工作流: 'Look/Looking/Looked at the workflow',
  编辑工作流: 'Edit/Editing/Edited the workflow',
  运行工作流: 'Run/Running/Ran the workflow',
  停止工作流: 'Stop/Stopping/Stopped the workflow',
  撤销画布修改: 'Undo/Undoing/Undid changes of the canvas',
  撤销场景修改: 'Undo/Undoing/Undid changes of the scene',
  检查场景: 'Check/Checking/Checked the scene',
  查看动作: 'Look/Looking/Looked at a movement',
  查看镜头路径: 'Look/Looking/Looked at a camera path',
  导入素材: 'Import/Importing/Imported an asset',
  推荐素材: 'Suggest/Suggesting/Suggested an asset',
  向你提问: 'Ask/Asking/Asked you',
} as const;
/**
 * A row can only use a label that stands in the table above, so a new label needs its English
 * there before any tool can say it. The check runs one way: a label that no row uses passes
 * unnoticed. Several tools may share one, as `canvas.get`, `canvas.snapshot` and
 * `canvas.diagnostics` do, so a label can't be used to tell which tool was called.
 */
export type ToolLabel = keyof typeof TOOL_LABELS;

/** What the way of a request may need. */
export const ROUTE_CAPABILITIES = ['canvas', 'media', 'clip', 'comfyui', 'director', 'capability'] as const;
/**
 * Taken from the list itself, so the values at run time and the type can't drift apart: a
 * capability added to the array is part of the type at once. Without the `as const` there, this
 * would be plain string and would check nothing.
 */
export type RouteCapability = (typeof ROUTE_CAPABILITIES)[number];

/** How a change is proved to the project: `settlement-proofs.ts` judges each. */
export type ToolProof =
  /** An entry of the project's ledger that names the very action. */
  | 'ledger'
  /** A receipt of the host, for what isn't kept in the project. */
  | 'host'
  /** A receipt of whoever has made the media. */
  | 'media'
  | 'film'
  | 'motion'
  | 'dialogue'
  | 'transcript'
  | 'text'
  | 'file-content'
  | 'own-file'
  | 'suggestion'
  | 'browser-selection'
  | 'plugin-card'
  | 'card-kind'
  | 'workflow'
  | 'prompt'
  | 'export';

/** What people speak of: `wishes.ts` has the words for each. */
export type ToolWish =
  | 'cards'
  | 'proposals'
  | 'card kinds'
  | 'pictures'
  | 'films'
  | 'sounds'
  | 'voices'
  | 'dialogue'
  | 'motion'
  | '3D models'
  | 'progress'
  | 'cutting'
  | 'staging'
  | 'reading files'
  | 'changing files'
  | 'commands'
  | 'assets'
  | 'web'
  | 'goals'
  | 'settings'
  | 'connection'
  | 'models'
  | 'workflows'
  | 'skills'
  | 'plugins'
  | 'connectors'
  | 'conversations'
  | 'memory'
  | 'time'
  | 'helpers'
  | 'everyday';

/** Results that a model reads in a form of their own: `receipt-text.ts` writes each. */
export type ResultForm =
  | 'canvas'
  | 'tidied-canvas'
  /** Part of a long text, with the call that reads on. */
  | 'window'
  | 'child-window'
  | 'region'
  | 'changed-cards'
  | 'made'
  | 'exported'
  | 'model-index'
  | 'settings'
  | 'whole'
  | 'command'
  | 'media'
  | 'memories'
  | 'skills'
  | 'tools';

/**
 * What a row may say of its tool. The smallest is a label alone, as for `project.view`: such a
 * tool counts as changing nothing and isn't offered unasked. The method and its owner are missing
 * here because they are the keys under which the row stands; `TOOLS` adds them. Leaving out
 * `proof` has wide effects, since `isChange`, `isMediaTool`, `isHostProven` and the types of
 * reading and changing tools all go by it.
 */
interface ToolRow {
  /**
   * The one member that every row must have. It is a key of `TOOL_LABELS`, not free text, so a
   * misspelt label is a type error at the row.
   */
  readonly says: ToolLabel;
  /** Without one it changes nothing. */
  readonly proof?: ToolProof;
  /** Who is offered it at once; others find it by their words, or look for it. */
  readonly offered?: 'always' | readonly ToolWish[];
  /** What it can't be used without, or what comes next. */
  readonly needs?: readonly string[];
  /**
   * Only for results with a form of their own; many rows have none. Tools whose results are alike
   * share one: `canvas.read_text`, `file.content.read`, `workspace.read` and `skill.read_file` all
   * answer a window. A new form has to be added to `ResultForm` before a row can name it.
   */
  readonly reads?: ResultForm;
  /** Others may have written what it answers: a page, a file, a server. Its model may be told there to spend its user's money. */
  readonly ofOthers?: true;
}

/**
 * Shared by the tools that make or edit media and by `model.product_compile`. A row that needs
 * more spreads it into a list of its own: `audio.voice_change` comes to four names, these three
 * and `model.voice_catalog`. The member `needs` takes any string, so the type check doesn't notice
 * when a tool named here or in a row is renamed; such names must be changed by hand.
 */
const FOR_MEDIA = ['canvas.get', 'media.inspect', 'model.catalog'] as const;

/**
 * The outer key is the owner, the inner key the method. The owner can't be told from the method's
 * first word: `model.catalog` belongs to the model adapters, `model.generate` to the director
 * stage. A method may stand under one owner only, because `TOOLS` puts all groups into a single
 * map, where a later row would replace an earlier one. The order counts too: `AGENT_TOOLS` keeps
 * it, from group to group and from row to row. `satisfies` at the end checks each row yet keeps
 * the exact names and proofs, from which the types below are made.
 */
const ROWS = {
  'core-canvas': {
    'canvas.get': { says: '查看画布', offered: 'always', reads: 'canvas' },
    'canvas.snapshot': { says: '查看画布', offered: ['cards'] },
    'canvas.read_text': { says: '读取画布文本', offered: 'always', reads: 'window' },
    'canvas.grep_text': { says: '读取画布文本', offered: 'always' },
    'canvas.diagnostics': { says: '查看画布', offered: ['cards'] },
    'canvas.edit': { says: '编辑画布节点', offered: 'always', proof: 'ledger', reads: 'changed-cards' },
    'canvas.apply_text_edits': { says: '编辑画布文本', offered: 'always', proof: 'text' },
    'canvas.history': { says: '撤销画布修改', offered: 'always', proof: 'ledger' },
    'canvas.add-node': { says: '添加画布节点', offered: ['proposals'], proof: 'ledger' },
    'canvas.split-script': { says: '拆分镜头', offered: ['cards'], proof: 'ledger' },
    'canvas.arrange': { says: '整理画布', offered: ['cards'], proof: 'ledger', reads: 'tidied-canvas' },
    'custom_node.catalog': { says: '查看节点类型', offered: ['card kinds'] },
    'custom_node.read': { says: '查看节点类型', offered: ['card kinds'], reads: 'whole' },
    'custom_node.save': { says: '编辑节点类型', offered: ['card kinds'], proof: 'card-kind' },
    'plugin.instantiate': {
      says: '编辑画布节点',
      offered: ['3D models', 'cutting', 'staging', 'everyday'],
      proof: 'plugin-card',
    },
    'goal.list': { says: '查看目标', offered: ['goals'] },
    'goal.get': { says: '查看目标', offered: ['goals'] },
    'goal.create': { says: '更新目标', offered: ['goals'], proof: 'host' },
    'goal.update': { says: '更新目标', offered: ['goals'], proof: 'host' },
    'image.generate': {
      says: '生成图片',
      offered: ['pictures', 'everyday'],
      proof: 'media',
      needs: FOR_MEDIA,
      reads: 'made',
    },
    'video.generate': {
      says: '生成视频',
      offered: ['films', 'everyday'],
      proof: 'film',
      needs: FOR_MEDIA,
      reads: 'made',
    },
    'audio.generate': {
      says: '生成音频',
      offered: ['sounds', 'voices', 'everyday'],
      proof: 'media',
      needs: FOR_MEDIA,
      reads: 'made',
    },
    '3d.generate': {
      says: '生成三维模型',
      offered: ['3D models'],
      proof: 'media',
      needs: FOR_MEDIA,
      reads: 'made',
    },
    'image.edit': {
      says: '编辑图片',
      offered: ['pictures', 'everyday'],
      proof: 'media',
      needs: FOR_MEDIA,
      reads: 'made',
    },
    'video.edit': {
      says: '编辑视频',
      offered: ['films'],
      proof: 'media',
      needs: FOR_MEDIA,
      reads: 'made',
    },
    'audio.edit': {
      says: '编辑音频',
      offered: ['sounds', 'everyday'],
      proof: 'media',
      needs: FOR_MEDIA,
      reads: 'made',
    },
    'audio.voice_change': {
      says: '更换音色',
      offered: ['sounds', 'voices'],
      proof: 'media',
      needs: [...FOR_MEDIA, 'model.voice_catalog'],
      reads: 'made',
    },
    'audio.transcribe': { says: '识别语音', offered: ['sounds'], proof: 'transcript' },
    'audio.dialogue.save': {
      says: '编辑对白',
      offered: ['dialogue'],
      proof: 'dialogue',
      needs: ['model.voice_catalog'],
    },
    'audio.dialogue.generate': { says: '生成对白', offered: ['dialogue'], proof: 'dialogue' },
    'audio.dialogue.repair': { says: '修补对白', offered: ['dialogue'], proof: 'dialogue' },
    'video.render_motion': { says: '生成视频', offered: ['motion'], proof: 'motion' },
    'web.search': { says: '联网搜索', offered: ['web', 'everyday'], ofOthers: true },
    'web.fetch': { says: '联网搜索', offered: ['web'], ofOthers: true },
    'media.analyze_video': { says: '查看视频', offered: ['films'], ofOthers: true },
    'media.inspect': { says: '查看素材', offered: ['pictures', 'films', 'everyday'], reads: 'region' },
    'media.status': { says: '查看生成结果', offered: ['progress'], reads: 'media' },
    'file.content.read': {
      says: '查看文件',
      offered: ['reading files', 'everyday'],
      reads: 'window',
      ofOthers: true,
    },
    'workspace.read': { says: '查看文件', offered: ['reading files'], reads: 'window', ofOthers: true },
    // By its name a file that somebody has sent can tell as much as by its text.
    'workspace.list': { says: '查看文件', offered: ['reading files'], ofOthers: true },
    'workspace.search': { says: '查找文件', offered: ['reading files'], ofOthers: true },
    'workspace.stat': { says: '查看文件', offered: ['reading files'] },
    'workspace.read_binary': { says: '查看文件', ofOthers: true },
    'workspace.shell_read': { says: '运行命令', offered: ['commands'], ofOthers: true },
    'workspace.write': {
      says: '编辑文件',
      offered: ['changing files'],
      proof: 'host',
      needs: ['workspace.read'],
    },
    'workspace.apply_patch': { says: '编辑文件', offered: ['changing files'], proof: 'host' },
    'workspace.mkdir': { says: '添加文件夹', offered: ['changing files'], proof: 'host' },
    'workspace.move': { says: '移动文件', offered: ['changing files'], proof: 'host' },
    'workspace.shell_kill': { says: '运行命令', offered: ['commands'], proof: 'host' },
    'workspace.remove': { says: '删除文件', offered: ['changing files'], proof: 'host' },
    'workspace.run_command': {
      says: '运行命令',
      offered: ['commands'],
      proof: 'host',
      reads: 'command',
      ofOthers: true,
    },
    'workspace.shell': { says: '运行命令', offered: ['commands'], proof: 'host', ofOthers: true },
    'workspace.shell_open': { says: '运行命令', offered: ['commands'], proof: 'host', ofOthers: true },
    'workspace.shell_write': { says: '运行命令', offered: ['commands'], proof: 'host', ofOthers: true },
    'file.content.write': {
      says: '编辑文件',
      offered: ['changing files'],
      proof: 'file-content',
      needs: ['file.content.read'],
    },
    'asset.import': { says: '导入素材', offered: ['assets', 'staging', 'changing files'], proof: 'own-file' },
    'asset.suggest': { says: '推荐素材', offered: ['proposals', 'assets'], proof: 'suggestion' },
    'backend.status': {
      says: '查看模型服务',
      offered: ['progress', 'connection'],
    },
    'video.status': { says: '查看生成结果', offered: ['films', 'progress'] },
    'time.current': { says: '查看时间', offered: ['time'] },
    'wait.sleep': { says: '等待片刻', offered: ['time'] },
    'repl.node_eval': { says: '运行代码', offered: ['commands'], proof: 'host', ofOthers: true },
    'repl.node_open': { says: '运行代码', proof: 'host' },
    'connector.catalog': { says: '查看连接器', offered: ['connectors'], ofOthers: true },
    'connector.resources_list': { says: '查看连接器', offered: ['connectors'], ofOthers: true },
    'connector.resource_templates_list': { says: '查看连接器', ofOthers: true },
    'connector.resources_read': { says: '查看连接器', offered: ['connectors'], ofOthers: true },
    'connector.register': { says: '更新连接器设置', offered: ['connectors'], proof: 'host' },
    'connector.toggle': { says: '更新连接器设置', offered: ['connectors'], proof: 'host' },
    'connector.remove': { says: '更新连接器设置', offered: ['connectors'], proof: 'host' },
    'skill.catalog': { says: '查看扩展工具', offered: ['skills'], reads: 'skills' },
    'skill.read_file': { says: '查看文件', offered: ['skills'], reads: 'window' },
    'skill.install_package': { says: '使用扩展工具', offered: ['skills'], proof: 'host' },
    'skill.remove': { says: '使用扩展工具', offered: ['skills'], proof: 'host' },
    'skill.toggle': { says: '使用扩展工具', offered: ['skills'], proof: 'host' },
    'skill.hide': { says: '使用扩展工具', offered: ['skills'], proof: 'host' },
    'plugin.install_cli': { says: '使用扩展工具', offered: ['plugins'], proof: 'host' },
    'plugin.remove': { says: '使用扩展工具', offered: ['plugins'], proof: 'host' },
    'plugin.toggle': { says: '使用扩展工具', offered: ['plugins'], proof: 'host' },
    'browser.selection_catalog': { says: '联网搜索', offered: ['web'], ofOthers: true },
    'browser.import_selection': {
      says: '联网搜索',
      offered: ['web'],
      proof: 'browser-selection',
      ofOthers: true,
    },
    'agent.question': { says: '向你提问', offered: 'always' },
    'conversation.list': { says: '查看对话', offered: ['conversations'] },
    'conversation.rename': { says: '整理对话', offered: ['conversations'], proof: 'host' },
    'conversation.archive': { says: '整理对话', offered: ['conversations'], proof: 'host' },
    'conversation.restore': { says: '整理对话', offered: ['conversations'], proof: 'host' },
    'conversation.delete': { says: '删除对话', offered: ['conversations'], proof: 'host' },
    'settings.read': { says: '读取设置', offered: ['settings'] },
    'settings.update': { says: '更新设置', offered: ['settings'], proof: 'host' },
    'memory.search': { says: '读取记忆', offered: ['memory'], reads: 'memories' },
    'configuration.list': { says: '读取设置', offered: ['settings'], reads: 'settings' },
    'configuration.read': { says: '读取设置', offered: ['settings'], reads: 'settings' },
    'configuration.update': {
      says: '更新设置',
      offered: ['settings'],
      proof: 'host',
      needs: ['configuration.read'],
      reads: 'settings',
    },
    'agent.delegate': { says: '分派子任务', offered: ['helpers'] },
    'agent.child_status': { says: '查看子任务', offered: ['helpers'], reads: 'child-window', ofOthers: true },
    'agent.child_cancel': { says: '停止子任务', offered: ['helpers'] },
    'agent.send_message': { says: '补充子任务', offered: ['helpers'], proof: 'host' },
    'agent.followup': { says: '补充子任务', offered: ['helpers'] },
    'agent.wait': { says: '等待子任务', offered: ['helpers'], reads: 'child-window', ofOthers: true },
    'tool.search': { says: '查找工具', offered: 'always', reads: 'tools' },
  },
  'model-adapters': {
    'model.source_search': { says: '联网搜索', offered: ['models'], ofOthers: true },
    'model.source_download': { says: '下载模型', offered: ['models'], proof: 'host' },
    'model.catalog': { says: '查看模型', offered: ['models'], reads: 'model-index' },
    'model.voice_catalog': { says: '查看音色', offered: ['voices'] },
    'model.image_catalog': { says: '查看模型' },
    'model.read_text': { says: '查看模型', ofOthers: true },
    'model.product_inspect': { says: '检查模型', offered: ['connection'], proof: 'host' },
    'model.product_configuration': {
      says: '查看模型设置',
      offered: ['connection', 'models'],
      reads: 'whole',
    },
    'model.product_configure': {
      says: '更新模型设置',
      offered: ['connection', 'models'],
      proof: 'host',
      needs: ['model.product_configuration'],
      reads: 'whole',
    },
    'model.product_restore': {
      says: '恢复模型设置',
      proof: 'host',
      needs: ['model.product_configuration'],
      reads: 'whole',
    },
    'model.product_compile': { says: '检查模型参数', needs: FOR_MEDIA },
    'model.enable_components': {
      says: '启动模型组件',
      offered: ['models'],
      proof: 'host',
    },
    'model.preflight': { says: '检查模型', offered: ['models'], proof: 'host' },
    'model.adapter_register': { says: '添加模型程序', proof: 'host' },
    'model.configure_roots': { says: '更新模型文件夹', proof: 'host' },
  },
  'plugin:comfyui': {
    'workflow.get': { says: '查看工作流', offered: ['workflows'], ofOthers: true },
    'workflow.edit': { says: '编辑工作流', offered: ['workflows'], proof: 'workflow' },
    'workflow.queue': { says: '运行工作流', offered: ['workflows'], proof: 'prompt' },
    'workflow.interrupt': { says: '停止工作流', offered: ['workflows'], proof: 'prompt' },
    'workflow.history': { says: '查看工作流', offered: ['workflows'] },
  },
  'plugin:3d-director-stage': {
    'scene.get': { says: '查看场景', offered: ['staging'] },
    'scene.edit': {
      says: '编辑场景',
      offered: ['staging'],
      proof: 'ledger',
      needs: ['scene.get', 'scene.snapshot', 'asset.import'],
    },
    'scene.snapshot': { says: '查看场景', offered: ['staging'] },
    'model.generate': { says: '生成素材', offered: ['3D models', 'staging'], proof: 'ledger' },
    'model.capture': { says: '查看场景', offered: ['staging'] },
    'model.compare': { says: '查看场景', offered: ['staging'] },
    'scene.history': { says: '撤销场景修改', offered: ['staging'], proof: 'ledger' },
    'scene.diagnostics': { says: '检查场景', offered: ['staging'] },
    'campath.read': { says: '查看镜头路径', offered: ['staging'] },
    'motion.read': { says: '查看动作', offered: ['staging'] },
  },
  'plugin:clip-studio': {
    'project.edit': {
      says: '编辑时间线',
      offered: ['cutting'],
      proof: 'ledger',
      needs: ['project.get', 'project.export'],
    },
    'project.export': { says: '导出作品', offered: ['cutting', 'films'], proof: 'export', reads: 'exported' },
    'project.get': { says: '查看工程', offered: ['cutting'] },
    'project.snapshot': { says: '查看工程', offered: ['cutting'] },
    'project.history': { says: '查看工程', offered: ['cutting'], proof: 'ledger' },
    'project.diagnostics': { says: '查看工程', offered: ['cutting'] },
    'project.view': { says: '查看工程' },
  },
  comfyui: {
    'backend.connection': { says: '查看模型服务', offered: ['connection'] },
    'backend.configure': {
      says: '更新模型服务',
      offered: ['connection'],
      proof: 'host',
    },
  },
} satisfies Readonly<Record<string, Readonly<Record<string, ToolRow>>>>;

/**
 * A union with one member for each owner's group, not one merged object. The helper types below
 * therefore have to take the groups one at a time.
 */
type Rows = (typeof ROWS)[keyof typeof ROWS];
/**
 * The condition is true for every group; it is there to make TypeScript go through the union
 * member by member. A plain `keyof` on the union would give only the keys that all groups have in
 * common, and as no method stands in every group, that would be none.
 */
type NamesIn<Group> = Group extends unknown ? keyof Group : never;
/**
 * Turns each group into a map from a method to its own name, or to never where the row has no
 * proof, and then reads all values of that map; never drops out of a union. In the first group
 * `canvas.get` vanishes this way and `canvas.edit` stays. It works only while the rows keep their
 * exact types: seen as a plain `ToolRow`, whose proof is optional, no row would match and the
 * union would be empty.
 */
type ProvenIn<Group> = Group extends unknown
  ? { [Name in keyof Group]: Group[Name] extends { proof: ToolProof } ? Name : never }[keyof Group]
  : never;
/**
 * The same steps with a narrower test, so that only the proof "host" passes: `goal.create` stays,
 * while `canvas.edit` with its ledger entry drops out. Everything named here is therefore also in
 * `ProvenIn`. It rests on the proof being kept as the literal "host"; widened to string, it would
 * match nothing.
 */
type HostProvenIn<Group> = Group extends unknown
  ? { [Name in keyof Group]: Group[Name] extends { proof: 'host' } ? Name : never }[keyof Group]
  : never;
/**
 * Every method of every owner as a literal, from `canvas.get` to `backend.configure`. A new row
 * widens it without any edit here. Tools of connected servers and installed programs are not part
 * of it, which is why the functions below take any string as a method.
 */
export type ToolName = NamesIn<Rows>;
/** Those that change something outside of the canvas. */
export type HostToolName = HostProvenIn<Rows>;
/**
 * Every tool whose row has a proof, whatever its kind, so the host's tools are among them. Giving
 * a row a proof, or taking it away, moves the tool between this type and the next.
 */
export type ChangingToolName = ProvenIn<Rows>;
/**
 * All that is left, so each tool is in exactly one of the two. What decides is the missing proof
 * and not what the tool sets going: `agent.delegate` and `agent.child_cancel` are counted here
 * because their rows have none.
 */
export type ReadingToolName = Exclude<ToolName, ChangingToolName>;

/**
 * A row together with the two keys under which it stood, so that one value tells all about a tool
 * and can be passed on without the table. These are the values in `TOOLS` and `AGENT_TOOLS`.
 */
export interface AgentTool extends ToolRow {
  /**
   * A plain string and not a `ToolName`, since `Object.entries` gives the keys back as strings.
   */
  readonly method: string;
  /** The plug-in whose tool it is. */
  readonly pluginId: string;
}

/**
 * Flattens the groups into one map, so that a tool is found by its method alone. The row of
 * `canvas.get` becomes an entry with its label, `offered` and `reads`, plus the method
 * `canvas.get` and the owner `core-canvas`. The cast gives up the exact types on purpose: here
 * each row is only a `ToolRow`, whose optional members can be read on any of them. Rows are copied
 * one level deep, so lists such as `FOR_MEDIA` stay shared between tools and must not be changed.
 * A map keeps the order in which it was filled, on which `AGENT_TOOLS` relies.
 */
const TOOLS: ReadonlyMap<string, AgentTool> = new Map(
  Object.entries(ROWS).flatMap(([pluginId, rows]) =>
    Object.entries(rows as Readonly<Record<string, ToolRow>>).map(([method, row]) => [
      method,
      { ...row, method, pluginId },
    ]),
  ),
);

/** In the order in which a wish takes them. */
export const AGENT_TOOLS: readonly AgentTool[] = [...TOOLS.values()];

/** Nothing for a tool of a connected server or an installed program. */
export const agentTool = (method: string): AgentTool | undefined => TOOLS.get(method);

/** Configurations that come from anybody. All others are the user's own. */
const OF_ANYBODY: readonly unknown[] = ['workflow', 'adapter', 'mcp'];
/**
 * For these two the row can't settle whose words are answered, because it depends on the resource
 * that is asked for. `configuration.read` of a workflow may tell what others wrote; with another
 * resource, or with none given, it counts as the user's own. They have no `ofOthers` in their rows
 * for that reason: with it, every resource would count as written by others.
 */
const TELL_OF_THESE: readonly string[] = ['configuration.list', 'configuration.read'];

/** Whether others may have written what it answers. Whoever has a server or a program of tools has written all of that. */
export const tellsOfOthers = (method: string, params: { readonly resource?: unknown } = {}): boolean =>
  !TOOLS.has(method) ||
  TOOLS.get(method)?.ofOthers === true ||
  (TELL_OF_THESE.includes(method) && OF_ANYBODY.includes(params.resource));

/** Whether it changes anything. What isn't known here may. */
export const isChange = (method: string): boolean =>
  !TOOLS.has(method) || TOOLS.get(method)?.proof !== undefined;

/** Makes a picture, a film, a sound or a model, or another one of it. */
export function isMediaTool(method: string): boolean {
  // A method that isn't in the table has no proof here, so the answer is false. `isChange` answers
  // true for the same method: an unknown tool may change something, but isn't taken for one that
  // makes media.
  const proof = agentTool(method)?.proof;
  // "film" has to be named beside "media" because `video.generate` is proved in its own way, while
  // `video.edit` has the common proof. Tools with other proofs are left out even where they make
  // something to see or hear: `video.render_motion`, the dialogue tools and `model.generate` all
  // give false. A new kind of proof for media must be added here to count.
  return proof === 'media' || proof === 'film';
}

/** Whoever owns the tool gives a receipt for what it has done outside the project. */
export function isHostProven(method: string, pluginId: string): boolean {
  // Nothing for an unknown method, which then fails the first test below, so no owner can vouch
  // for a tool that has no row.
  const tool = agentTool(method);
  // Both must hold: the tool is proved by a receipt, and the one named is its owner in the table.
  // `backend.configure` passes with `comfyui` but not with `core-canvas`, although
  // `backend.status` belongs to the latter. `canvas.edit` fails even with its right owner, since
  // its proof is an entry of the ledger. Moving a row to another group therefore changes whose
  // receipt is accepted for it.
  return tool?.proof === 'host' && tool.pluginId === pluginId;
}
