import type { MessageTable, Sentence } from './message-table.ts';

/** Who asks for help names the code, so it stands first. */
const moving = (code: string, zh: string, en: string): Record<string, Sentence> => ({
  [code]: [`${code}：${zh}`, `${code}: ${en}`],
});

/** What the settings page does: language models, the ComfyUI of another machine, and folders that move. */
export const SETTINGS_MESSAGES: MessageTable = {
  agent_provider_access_refused: [
    '服务商拒绝了密钥或账户没有访问权限（HTTP {status}），请核对密钥所属服务商和模型权限。',
    'The service refused the key, or the account may not use it (HTTP {status}). Check which service the key belongs to.',
  ],
  agent_provider_limited: [
    '服务商限流或额度已用尽，请稍后重试或切换服务商。',
    'The service limits its use, or the quota is used up. Try again later, or use another one.',
  ],
  agent_provider_probe_refused: [
    '服务商连接测试失败（HTTP {status}），请核对接口地址和模型 ID。',
    'The service answered with HTTP {status}. Check the address and the name of the model.',
  ],
  AGENT_PROVIDER_CREDENTIAL_UNAVAILABLE: [
    '未找到此服务商可读取的密钥，请重新填写并保存。',
    'There is no readable key for this service. Enter it again and save.',
  ],
  AGENT_PROVIDER_SECURE_STORAGE_UNAVAILABLE: [
    '系统安全存储不可用，密钥尚未保存，请在桌面版重试。',
    'The system has no safe place for the key, so it was not saved. Try it in the desktop application.',
  ],
  AGENT_PROVIDER_BASE_URL_INVALID: [
    '接口地址无效，请填写服务商的 HTTPS 地址；本地服务可使用本机 HTTP 地址。',
    'Enter the HTTPS address of the service. What runs on this computer is added by “Add server”.',
  ],
  AGENT_PROVIDER_TOKEN_LIMIT_INVALID: [
    '模型 token 限制无效，最大输出长度不能超过上下文长度。',
    'These limits can’t be: an answer is never longer than the context.',
  ],
  AGENT_PROVIDER_MODEL_INVALID: [
    '请填写服务商名称和有效的模型 ID。',
    'Enter a name for the service, and the name of a model.',
  ],
  AGENT_PROVIDER_REASONING_INVALID: [
    '推理强度格式无效，请填写服务商支持的档位。',
    'Enter a reasoning effort that the service knows.',
  ],
  AGENT_PROVIDER_CLI_MODEL_UNAVAILABLE: [
    '该工具当前不提供此模型，请先刷新模型。',
    'The tool doesn’t offer this model now. Refresh the models first.',
  ],
  CLI_RUNTIME_UNAVAILABLE: ['此电脑上没有找到该工具。', 'This tool was not found on this computer.'],
  CLI_MODEL_LIST_UNAVAILABLE: ['该工具没有给出模型列表。', 'The tool doesn’t say which models it has.'],
  CLI_DISCOVERY_FAILED: ['未能读取该工具的模型。', 'The models of this tool could not be read.'],
  CLI_DISCOVERY_TIMEOUT: ['该工具没有及时回应。', 'The tool didn’t answer in time.'],
  cloud_workflow_id_imprecise: [
    '工作流 ID 必须使用字符串，请填写平台的完整 ID。',
    'The file has lost digits of the workflow’s id. Put the id into quotation marks.',
  ],
  CLOUD_WORKFLOW_CONFIGURATION_INVALID: [
    '此文件不是该平台的工作流 API 配置，或不适用于所选媒体类型。',
    'This is no API file of the service, or not for this kind of media.',
  ],
  agent_memory_unavailable: [
    '记忆服务不可用，修改仍保留在此。',
    'The memory can’t be reached. Your changes stay here.',
  ],
  agent_memory_busy: [
    '记忆正被频繁更新，请稍后重试。',
    'The memory changes all the time. Try again in a moment.',
  ],
  REMOTE_COMFY_IP_FORBIDDEN: [
    '该地址属于本机、链路本地、元数据或保留网络，不能用作远程服务。',
    'This address belongs to this computer or to a reserved network.',
  ],
  REMOTE_COMFY_LITERAL_IP_REQUIRED: [
    '请输入有效的远程 IP 地址，不支持域名或命令。',
    'Enter an IP address; names don’t work here.',
  ],
  REMOTE_COMFY_PORT_INVALID: ['端口必须是 1 到 65535 之间的整数。', 'The port is a number from 1 to 65535.'],
  REMOTE_COMFY_PUBLIC_HTTPS_REQUIRED: [
    '公网 IP 必须启用 HTTPS，请勾选 HTTPS。',
    'Over the internet only with HTTPS.',
  ],
  REMOTE_COMFY_TOKEN_ENV_INVALID: [
    '反向代理凭据变量必须以 COMFY_PROXY_ 或 FABRIO_COMFY_ 开头。',
    'The name of the variable begins with COMFY_PROXY_ or FABRIO_COMFY_.',
  ],
  ...moving(
    'STORAGE_TARGET_NOT_EMPTY',
    '目标文件夹中已有内容。',
    'there is something in this folder already.',
  ),
  ...moving(
    'STORAGE_TARGET_IS_DISK',
    '请选择这个磁盘里的一个文件夹，而不是磁盘本身。',
    'choose a folder on this disk, not the disk itself.',
  ),
  ...moving('STORAGE_TARGET_INVALID', '请填写完整的文件夹路径。', 'enter the full path of a folder.'),
  ...moving('STORAGE_ROOT_INVALID', '请填写完整的文件夹路径。', 'enter the full path of a folder.'),
  ...moving('STORAGE_ROOTS_OVERLAP', '新旧文件夹不能互相包含。', 'one folder lies in the other.'),
  ...moving('STORAGE_TARGET_SPACE_INSUFFICIENT', '目标磁盘空间不足。', 'the disk has too little space.'),
  ...moving('STORAGE_TARGET_SYMLINK_UNSUPPORTED', '目标不能是链接。', 'this folder is a link.'),
  ...moving(
    'STORAGE_SOURCE_SYMLINK_UNSUPPORTED',
    '原文件夹中含有链接。',
    'there is a link in the old folder.',
  ),
  ...moving('STORAGE_SOURCE_CHANGED', '复制时原文件发生了变化。', 'files changed while they were copied.'),
  ...moving('STORAGE_COPY_VERIFY_FAILED', '副本与原文件不一致。', 'the copy differs from the original.'),
  ...moving('STORAGE_COMPLETED_TARGET_MISSING', '找不到新文件夹。', 'the new folder is gone.'),
  SETTINGS_PATCH_INVALID: [
    '设置没有保存：其中有不符合要求的内容。',
    'The settings were not saved: something in them doesn’t fit.',
  ],
};
