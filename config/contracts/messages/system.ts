/*
 * Maps error codes to a pair of sentences, Chinese first and English second, for failures of the
 * application, its host and its server. Codes that ask the same of the user point at one shared
 * pair, declared above the table because the table reads those constants while the module loads.
 * Keys are in the spelling of their source: Node's network and zlib codes stand beside the
 * application's own, in lower and upper case. A key has to match its code letter for letter, so
 * changing its case or form cuts it off from the failure it explains.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Shared by a rejected bridge token and a missing backend token: either way the remedy is to enter
 * again from Fabrio's start. The sentence also promises that changes stay on the page.
 */
const SESSION_OVER: Sentence = [
  '本页的会话已过期，内容仍保留。请从 Fabrio 启动入口再次打开本页。',
  'The session of this page is over. Your changes stay here; open the page again from Fabrio’s start.',
];
/**
 * Covers name lookup failures, unreachable hosts or networks and timeouts while connecting. These
 * six codes send the user to check the network, not merely to retry.
 */
const NOT_REACHED: Sentence = [
  '无法连接到该服务，请检查网络连接。',
  'The service can’t be reached. Check your connection to the internet.',
];
/**
 * For a connection that was reset or refused. Unlike NOT_REACHED, it suggests only another try and
 * doesn't blame the user's internet.
 */
const CONNECTION_LOST: Sentence = [
  '与服务的连接中断，请重试。',
  'The connection to the service broke off. Try again.',
];
/**
 * For Fabrio's own background service, whether it failed to start, found its port occupied, exited
 * or timed out. Restarting helps there, while it would be poor advice for a remote service.
 */
const SERVER_AWAY: Sentence = [
  'Fabrio 的后台服务没有响应，请稍后重试；若仍无响应，请重启 Fabrio。',
  'Fabrio’s background service does not answer. Try again in a moment; if that does not help, restart Fabrio.',
];
/**
 * Both keys are zlib errors, raised when compressed data is corrupt or ends too early, so trying
 * again isn't offered.
 */
const DATA_DAMAGED: Sentence = ['数据已损坏，无法读取。', 'The data are damaged and can’t be read.'];

/** The application, its host and its server. */
export const SYSTEM_MESSAGES: MessageTable = {
  bridge_token_invalid: SESSION_OVER,
  local_backend_token_missing: SESSION_OVER,
  ECONNRESET: CONNECTION_LOST,
  ECONNREFUSED: CONNECTION_LOST,
  ENOTFOUND: NOT_REACHED,
  EAI_AGAIN: NOT_REACHED,
  EHOSTUNREACH: NOT_REACHED,
  ENETUNREACH: NOT_REACHED,
  ETIMEDOUT: NOT_REACHED,
  UND_ERR_CONNECT_TIMEOUT: NOT_REACHED,
  AGENT_BRIDGE_START_FAILED: SERVER_AWAY,
  AGENT_BRIDGE_PORT_OCCUPIED: SERVER_AWAY,
  AGENT_BRIDGE_TOKEN_MISSING: SERVER_AWAY,
  AGENT_BRIDGE_REQUEST_TIMEOUT: SERVER_AWAY,
  AGENT_BRIDGE_CHILD_EXIT: SERVER_AWAY,
  local_backend_timeout: SERVER_AWAY,
  Z_DATA_ERROR: DATA_DAMAGED,
  Z_BUF_ERROR: DATA_DAMAGED,
  operation_unavailable: [
    '当前环境不支持此操作，请在桌面应用中进行。',
    'This can’t be done here. Do it in the desktop application.',
  ],
  bridge_session_missing: ['请从 Fabrio 启动入口重新打开本地 Web 会话', 'Open this page from Fabrio again'],
  DESKTOP_CONFIGURATION_CHANGED: [
    '通用配置已更改，请读取最新内容后重试。',
    'The settings have changed meanwhile. Read them again and try once more.',
  ],
  DESKTOP_CONFIGURATION_INVALID: [
    '通用配置 JSON 无法读取，请更正文件内容后重试。',
    'The settings file is no valid JSON. Correct it and try again.',
  ],
  WORKSPACE_ACCESS_UNCHANGED: ['已取消更改本机访问设置', 'Access to this computer stays as it was'],
  WORKSPACE_COMMAND_DENIED: ['该操作被权限规则拒绝。', 'A permission rule forbids this.'],
  WORKSPACE_COMMAND_NOT_APPROVED: ['本机操作未获批准', 'This was not approved'],
  sound_unsupported: ['当前环境不支持提示音。', 'Sounds are not available here.'],
  sound_not_allowed: [
    '提示音尚未获得播放权限，请点击试听重试。',
    'The browser does not allow sounds yet. Click to listen and try again.',
  ],
  host_answer_unreadable: [
    '无法读取 Fabrio 的回答，请重试；若仍不行，请重启 Fabrio。',
    'Fabrio’s answer can’t be read. Try again; if that does not help, restart Fabrio.',
  ],
  local_backend_binary_failed: ['Fabrio 没有发送文件，请重试。', 'Fabrio did not send the file. Try again.'],
  local_backend_method_unknown: [
    '页面与 Fabrio 的版本不同。请重新打开页面。',
    'This page is of another version than Fabrio. Open it again.',
  ],
  page_not_built: [
    'Fabrio 的页面文件不完整。请重新安装。',
    'Files of Fabrio’s page are missing. Install it again.',
  ],
  AGENT_BRIDGE_STOP_FAILED: [
    '后台服务没有停止。请重启 Fabrio。',
    'The service in the background did not end. Restart Fabrio.',
  ],
  DESKTOP_PROXY_RESOLUTION_FAILED: [
    '无法读取系统的代理设置。请检查网络设置后重试。',
    'The proxy settings of this system can’t be read. Check them and try again.',
  ],
  WEB_FETCH_LEADS_ELSEWHERE: [
    '这个网页会转到别的网站，没有打开。',
    'This page leads to another site, which was not opened.',
  ],
  WEB_FETCH_PRIVATE_ADDRESS: [
    '这个地址指向本机或内部网络，不能读取。',
    'This address leads into your own network and isn’t read.',
  ],
  WEB_SEARCH_UPSTREAM_ERROR: [
    '搜索服务没有回应，请稍后重试。',
    'The search service did not answer. Try again in a moment.',
  ],
};
