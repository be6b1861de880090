/*
 * Gives the words that a user reads when ComfyUI can't be found, started, reached or handed a
 * workflow, looked up by an error code. An entry is a pair, Chinese first and English second, so
 * the order within the pair is what tells the languages apart. Names in braces, such as
 * {argument}, {said} or {node}, are plain text here and stand in both halves of a pair, so a
 * renamed one has to change in both. Codes that call for the same advice share one constant. These
 * constants stand above the table because it reads them as soon as the module loads.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Only comfy_managed_root_required takes this pair. The entry comfy_managed_root_unavailable opens
 * with the same words but spells them out itself, because it goes on to say that models which
 * don't need ComfyUI can be added in the settings too. New wording here therefore doesn't reach
 * that entry, and the two have to be changed together to stay alike. The case of a folder that was
 * named but holds nothing startable has its own sentence under comfy_managed_root_invalid.
 */
const NOT_FOUND: Sentence = [
  '未找到 ComfyUI。请启动它，或在设置中填写它所在的文件夹。',
  'ComfyUI was not found. Start it, or name its folder in the settings.',
];

/**
 * Four codes share this pair: the two for a failed or invalid accelerator inspection, spawn_failed
 * and child_error. They differ in their cause but leave the user with the same things to check,
 * the folder and the Python. A process that did start and then ended is kept apart: child_exit and
 * comfy_ended_starting point to the installation and the launch arguments instead, and the latter
 * also quotes what was said through {said}. A code belongs here only if there is nothing more
 * exact to tell.
 */
const NOT_STARTED: Sentence = [
  'ComfyUI 无法启动，请检查它的文件夹和 Python。',
  'ComfyUI can’t be started. Check its folder and its Python.',
];

/**
 * Shared by port_owned_externally and comfy_model_runtime_external, so both show identical words
 * and an edit here changes both. The pair has no placeholder: it can't name the port or the
 * program that holds it. It is meant for a port in other hands, unlike external_comfy_unavailable,
 * where ComfyUI isn't running, and comfy_runtime_silent, where it runs but doesn't answer. Those
 * two ask the user to start it or to wait, which would not help against a taken port.
 */
const PORT_TAKEN: Sentence = [
  'ComfyUI 的端口已被其他程序占用。',
  'Another program uses the port of ComfyUI.',
];

/**
 * Serves the HTTP statuses 401 and 403, which both mean that the request was turned down, so
 * comfy_http_401 and comfy_http_403 lead to the same advice about the proxy credentials. Other
 * statuses have no entry of this form in the table: comfy_http_500, for example, finds nothing
 * here. Two neighbouring cases keep their own words: remote_comfy_proxy_credential_unconfigured,
 * where the environment variable isn't set at all, and comfy_service_not_authorized, where the
 * user has yet to allow the connection.
 */
const NO_ACCESS: Sentence = [
  'ComfyUI 拒绝了访问，请检查设置中的反向代理凭据。',
  'ComfyUI refuses the access. Check the credentials of its proxy in the settings.',
];

/** ComfyUI and its workflows. */
export const COMFY_MESSAGES: MessageTable = {
  comfy_service_not_authorized: ['请先允许连接 ComfyUI 服务。', 'Allow the connection to ComfyUI first.'],
  comfy_runtime_not_ready: [
    'ComfyUI 尚未就绪，请稍后重试。',
    'ComfyUI is not ready yet. Try again in a moment.',
  ],
  comfy_run_out_of_memory: [
    '内存或显存不足，ComfyUI 没有完成这次生成。请改用较小的尺寸，或关闭其他程序以释放内存。',
    'ComfyUI ran out of memory. Choose a smaller size, or close other programs to free memory.',
  ],
  comfy_output_missing: ['ComfyUI 没有产生结果，请检查工作流。', 'ComfyUI made nothing. Check the workflow.'],
  comfy_source_asset_missing: [
    '工作流所需的素材已丢失，请重新选择。',
    'Media of this workflow is missing. Choose it again.',
  ],
  comfy_launch_arg_not_allowed: [
    'ComfyUI 启动参数不能包含“{argument}”。',
    'The launch arguments of ComfyUI can’t contain “{argument}”.',
  ],
  comfy_launch_arg_value_invalid: [
    'ComfyUI 启动参数的值无效：{detail}',
    'A launch argument of ComfyUI has a wrong value: {detail}',
  ],
  comfy_launch_args_changed_recheck: [
    'ComfyUI 启动参数已在其他窗口中更改。再次保存将以这里的内容为准。',
    'The launch arguments of ComfyUI were changed in another window. Save again to replace them with yours.',
  ],
  comfy_launch_args_conflict: [
    'ComfyUI 启动参数互相冲突，同类选项只能保留一个。',
    'Some launch arguments of ComfyUI exclude each other. Keep one of each kind.',
  ],
  comfy_launch_args_too_many: [
    'ComfyUI 启动参数太多，最多 64 项。',
    'ComfyUI takes at most 64 launch arguments.',
  ],
  comfy_origin_invalid: [
    '请输入有效的本地 ComfyUI 地址。',
    'Enter the address of a ComfyUI on this computer.',
  ],
  comfy_origin_non_loopback_forbidden: [
    '本地服务地址必须使用 127.0.0.1 或 localhost。',
    'It must be an address of this computer: 127.0.0.1 or localhost.',
  ],
  external_comfy_unavailable: ['ComfyUI 没有运行，请先启动它。', 'ComfyUI isn’t running. Start it first.'],
  managed_runtime_active: [
    'Fabrio 启动的 ComfyUI 正在工作，完成后才能使用新的地址。',
    'The ComfyUI that Fabrio started is at work. The new address holds once it has finished.',
  ],
  comfy_runtime_silent: [
    'ComfyUI 正在运行，但没有响应，可能正在加载模型。请稍后重试。',
    'ComfyUI runs but doesn’t answer: it may be loading a model. Try again in a moment.',
  ],
  comfy_runtime_too_old: [
    '这个 ComfyUI 版本太旧，请更新后重试。',
    'This ComfyUI is too old. Update it, then try again.',
  ],
  remote_comfy_proxy_credential_unconfigured: [
    '反向代理凭据的环境变量没有设置。请设置它并重启 Fabrio，或在设置中清空这一项。',
    'The environment variable with the proxy credential isn’t set. Set it and restart Fabrio, or clear its name in the settings.',
  ],
  inference_adapter_requires_model_route: [
    '当前的推理服务不能运行 ComfyUI 工作流。请选择其他模型，或在设置中改用 ComfyUI。',
    'The chosen inference service can’t run ComfyUI workflows. Choose another model, or ComfyUI in the settings.',
  ],
  workflow_agent_disabled: [
    '这个工作流已停用，请选择另一个。',
    'This workflow is switched off. Choose another one.',
  ],
  workflow_executable_snapshot_required: [
    '这个工作流是编辑器格式。请在 ComfyUI 中打开它，选择“导出（API）”，再使用导出的文件。',
    'This workflow is in the editor’s own form. Open it in ComfyUI, choose “Export (API)”, and use that file.',
  ],
  comfy_managed_root_required: NOT_FOUND,
  comfy_managed_root_unavailable: [
    '未找到 ComfyUI。请启动它，或在设置中填写它所在的文件夹；那里也可以添加不需要它的模型。',
    'ComfyUI was not found. Start it, or name its folder in the settings. Models that don’t need it can be added there, too.',
  ],
  comfy_managed_root_invalid: [
    '所选文件夹中没有可启动的 ComfyUI。',
    'The chosen folder holds no ComfyUI that can be started.',
  ],
  comfy_model_runtime_descriptor_invalid: [
    '所选文件夹中的 fabrio-runtime.json 无法使用。',
    'The file fabrio-runtime.json in the chosen folder can’t be used.',
  ],
  comfy_extra_model_paths_marker_invalid: [
    'ComfyUI 的 extra_model_paths.yaml 中标记不成对，文件未被更改。请删除多余的 fabrio-managed 行。',
    'In ComfyUI’s extra_model_paths.yaml the fabrio-managed lines don’t pair. The file is unchanged: remove the odd one.',
  ],
  comfy_model_paths_refresh_pending: [
    'ComfyUI 正在工作，完成后才能使用新的设置。',
    'ComfyUI is at work. The new settings hold once it has finished.',
  ],
  port_owned_externally: PORT_TAKEN,
  comfy_model_runtime_external: PORT_TAKEN,
  comfy_http_401: NO_ACCESS,
  comfy_http_403: NO_ACCESS,
  comfy_accelerator_inspection_failed: NOT_STARTED,
  comfy_accelerator_inspection_invalid: NOT_STARTED,
  spawn_failed: NOT_STARTED,
  child_error: NOT_STARTED,
  child_exit: [
    'ComfyUI 启动后退出了，请检查它的安装和启动参数。',
    'ComfyUI ended while it was starting. Check its installation and its launch arguments.',
  ],
  comfy_ended_starting: [
    'ComfyUI 启动后退出了：{said}。请检查它的安装和启动参数。',
    'ComfyUI ended while it was starting: “{said}”. Check its installation and its launch arguments.',
  ],
  comfy_needs_processor: [
    'ComfyUI 没有找到可用的显卡（{said}）。请在设置中勾选 --cpu，让处理器来计算；或为它安装支持显卡的 PyTorch。',
    'ComfyUI found no graphics card that it can use (“{said}”). Tick --cpu in the settings to do without one, or install a PyTorch that knows the card.',
  ],
  readiness_failed: [
    'ComfyUI 启动后没有响应，请重试。',
    'ComfyUI was started but doesn’t answer. Try again.',
  ],
  startup_timeout: ['ComfyUI 启动超时，请重试。', 'ComfyUI took too long to start. Try again.'],
  NODE_NOT_FOUND: [
    '工作流中没有这个节点。请重新选择。',
    'The workflow has no such node. Choose another one.',
  ],
  NODE_ALREADY_EXISTS: ['工作流中已有这个编号的节点。', 'The workflow has a node with this number already.'],
  LINK_NODE_NOT_FOUND: [
    '要连接的节点已不存在。请重新选择。',
    'The node to link with is gone. Choose another one.',
  ],
  LINK_NOT_FOUND: ['这条连线已不存在。', 'This link is gone.'],
  LINK_SELF_CYCLE: ['节点不能连接到自己。', 'A node can’t be linked with itself.'],
  TARGET_INPUT_NAME_REQUIRED: ['请选择要连接的输入。', 'Choose the input to link with.'],
  WORKFLOW_NODE_INVALID: [
    '节点的内容不完整。请检查后重试。',
    'The node is incomplete. Check it and try again.',
  ],
  COMFY_LAUNCH_ARGS_UNAVAILABLE: [
    '当前环境不能修改启动参数，请使用桌面应用。',
    'The arguments can’t be changed here. Use the desktop application.',
  ],
  COMFY_IDLE_RELEASE_FAILED: [
    'ComfyUI 没有释放显存。请重启 ComfyUI。',
    'ComfyUI did not free its memory. Restart it.',
  ],
  EXTERNAL_RUNTIME_NOT_MANAGED: [
    '这个程序不是由 Fabrio 启动的。请在原处停止它。',
    'Fabrio did not start this program. End it where it was started.',
  ],
  comfy_workflow_not_frozen: [
    '工作流还没有通过检查，不能执行。请重新导入。',
    'The workflow was not checked yet and can’t run. Import it again.',
  ],
  comfy_code_from_phone: [
    '“{node}”会运行“{input}”中的内容，或按它读写文件。请先在电脑上运行一次，之后手机也能使用。',
    '“{node}” runs what “{input}” says, or reads or writes files there. Run it once on the computer: then it works from the phone, too.',
  ],
  comfy_code_by_agent: [
    '“{node}”会运行“{input}”中的内容，或按它读写文件。请你自己运行这张卡片一次，之后 Agent 也能使用。',
    '“{node}” runs what “{input}” says, or reads or writes files there. Its user has to run this card once by hand: then agents can, too.',
  ],
  comfy_code_to_read: [
    '“{node}”会运行“{input}”中的内容，或按它读写文件、发送内容。它可能由 Agent 写入，或来自导入的项目、工作流或手机，还没有在这台电脑上运行过。',
    '“{node}” runs what “{input}” says, or reads, writes or sends things there. An agent may have written it, or it came with the project, with a workflow or from a phone, and was never run on this computer.',
  ],
  comfy_code_unread: [
    '“{node}”没有运行：“{input}”中的内容可能来自他人，需要你先确认。',
    '“{node}” was not run: somebody else may have written its “{input}”, and you have not agreed to it.',
  ],
  comfy_nodes_from_phone: [
    '这里有不属于 ComfyUI 的节点，还没有在这台电脑上运行过，或者没有在这个项目里运行过。请先在电脑上运行一次，之后手机也能使用。',
    'Some of these nodes aren’t part of ComfyUI, and were never run on this computer, or not in this project. Run them once there: then they work from the phone, too.',
  ],
  comfy_nodes_by_agent: [
    '这里有不属于 ComfyUI 的节点，还没有在这台电脑上运行过，或者没有在这个项目里运行过。请你自己运行这张卡片一次，之后 Agent 也能使用。',
    'Some of these nodes aren’t part of ComfyUI, and were never run on this computer, or not in this project. Their user has to run this card once by hand: then agents can, too.',
  ],
  comfy_nodes_to_read: [
    '这个工作流可能来自他人，并使用了不属于 ComfyUI 的节点。这些节点可以在这台电脑上运行程序、读写文件和发送内容。如果你信任它的来源，请运行。',
    'Somebody else may have made this workflow, and it uses nodes that aren’t part of ComfyUI. Such nodes can run programs on this computer, read and write files, and send things. Run it if you trust where it came from.',
  ],
  comfy_nodes_unread: [
    '工作流没有运行：它可能来自他人，需要你先确认。',
    'The workflow was not run: somebody else may have made it, and you have not agreed to it.',
  ],
  comfy_native_node_not_independent: [
    '这个节点依赖其他节点，不能单独执行。请一起选择。',
    'This node needs others and can’t run alone. Choose them together.',
  ],
};
