import type { MessageTable, Sentence } from './message-table.ts';

/** Callers get the same words. */
export const AGENT_TURN_WORDS: MessageTable = {
  AGENT_TOOL_CALL_ENDED: [
    '动态工具调用已结束或不存在',
    'Nobody waits for the result of this action any more',
  ],
  AGENT_CONVERSATION_ANSWERING: [
    '当前对话已有 Agent 请求正在运行',
    'The agent is still answering in this conversation',
  ],
  AGENT_CONTEXT_HOST_MANAGED: [
    '当前 CLI Provider 由宿主自行管理上下文压缩。',
    'This program looks after the length of its conversations itself.',
  ],
  AGENT_CONTEXT_MISSING: [
    '当前对话还没有可压缩的 Provider 上下文。',
    'There is nothing to shorten in this conversation yet.',
  ],
  AGENT_CONTEXT_BUSY: [
    '当前对话仍在生成，请稍后再压缩上下文。',
    'The agent is still answering. Shorten the conversation afterwards.',
  ],
  AGENT_CLI_TIMEOUT: ['Agent CLI 请求超时', 'The agent’s program has not answered in time'],
};

const CODEX_AWAY: Sentence = [
  'Codex 意外退出，本次回复没有完成。再次发送消息即可继续这段对话。',
  'Codex has ended unexpectedly, and this answer is incomplete. Send another message to go on.',
];

const PROGRAM_AWAY: Sentence = [
  '命令行 Agent 意外退出，本次回复没有完成。请检查它能否在终端中正常运行。',
  'The agent’s program has ended unexpectedly, and this answer is incomplete. Check that it runs in a terminal.',
];

/** A conversation with a program of this machine. */
export const AGENT_TURN_MESSAGES: MessageTable = {
  AGENT_CLI_EXIT: PROGRAM_AWAY,
  AGENT_CLI_SESSION_EXIT: PROGRAM_AWAY,
  AGENT_CLI_STATUS: [
    '命令行 Agent 未能完成本次回复（{status}）。',
    'The agent’s program could not finish this answer ({status}).',
  ],
  AGENT_CLI_OUTPUT_TOO_LARGE: [
    '命令行 Agent 的输出过长，已停止。',
    'The agent’s program had more to say than can be read, and was stopped.',
  ],
  AGENT_QUESTION_FORSAKEN: [
    'Agent 等待你确认时窗口已关闭，这个操作没有执行。',
    'The window was closed while the agent waited for your word. It has done nothing.',
  ],
  CODEX_APP_SERVER_EXIT: CODEX_AWAY,
  CODEX_APP_SERVER_CLOSED: CODEX_AWAY,
  CODEX_APP_SERVER_LINE_TOO_LARGE: CODEX_AWAY,
  CODEX_APP_SERVER_UNAVAILABLE: [
    '无法启动 Codex，请检查它是否已安装。',
    'Codex can’t be started. Check that it is installed.',
  ],
  AGENT_PROVIDER_CLI_DISCOVERY_REQUIRED: [
    '这个命令行工具尚未登录，或没有可用的模型。请在终端登录后重试。',
    'This command-line tool isn’t signed in, or has no model to offer. Sign in there and try again.',
  ],
  CODEX_APP_SERVER_REQUEST_TIMEOUT: [
    'Codex 没有及时响应，请重试。',
    'Codex has not answered in time. Try again.',
  ],
};
