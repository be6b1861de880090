// The texts that programs, tools and log readers get for a failure, where it is more than the bare code. What people read
// stands in `messages/`.
export const CALLER_TEXTS: Readonly<Record<string, string>> = {
  AGENT_BRIDGE_PORT_INVALID: 'QUILLION_AGENT_PORT is "{port}", but has to be a port from 1 to 65535.',
  AGENT_BRIDGE_START_FAILED: 'AGENT_BRIDGE_START_FAILED:{reason}',
  AGENT_BRIDGE_STOP_FAILED: 'AGENT_BRIDGE_STOP_FAILED:{reason}',
  DESKTOP_CONFIGURATION_CHANGED: '通用配置已更改，请读取最新内容后重试。',
  DESKTOP_CONFIGURATION_INVALID: '通用配置 JSON 无法读取，请更正文件内容后重试。',
  PROJECT_METHOD_NOT_BUILT: 'PROJECT_METHOD_NOT_BUILT:{method}',
  REQUEST_BODY_TOO_LARGE: '请求体超过 {maxBytes} 字节安全限制',
  WORKSPACE_PERMISSION_POLICY_INVALID: '授权 JSON 包含无效的权限规则。',
  canvas_has_active_tasks: 'canvas_has_active_tasks：画布仍有任务进行中，请完成或手动停止后再删除或移动。',
  legacy_script_node_conflict: 'legacy_script_node_conflict:{nodeId}:{reason}{count}',
  local_backend_binary_failed: 'local_backend_binary_{status}',
  local_backend_method_unknown: 'local_backend_method_unknown:{method}',
  local_backend_timeout: 'local_backend_timeout:{timeoutMs}:{path}',
  project_authority_invoke_load_failed: 'project_authority_invoke_load_failed:{method}:{reason}',
  project_authority_invoke_missing: 'project_authority_invoke_missing:{method}',
  project_legacy_script_migration_backup_invalid: 'project_legacy_script_migration_backup_invalid:{reason}',
  project_repository_worker_exited: 'project_repository_worker_exited:{exitCode}',
  voice_name_invalid: '音色名称需为 1–80 个字，不能包含控制字符。',
};
