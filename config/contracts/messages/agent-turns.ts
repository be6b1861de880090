/*
 * Maps the codes and message keys of an agent's run to sentence pairs, Chinese first and English
 * second, in three tables. Sentences that several codes share stand first as constants, and the
 * tables take them by reference when the module loads. No logic runs here: words in braces such as
 * {round} or {status} are plain text until a caller replaces them, so their spelling has to agree
 * with what callers fill in, and in both languages. With round 2, agent_goal_running would read
 * “The goal is worked on: round 2”. The keys are contracts too, since a renamed one no longer
 * matches the code that is looked up.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/** Callers get the same words. */
export const AGENT_TURN_WORDS: MessageTable = {
  AGENT_TOOL_CALL_ENDED: [
    '动态工具调用已结束或不存在',
    'Nobody waits for the result of this action any more',
  ],
  AGENT_CONVERSATION_ANSWERING: [
    '当前对话已有 Agent 请求正在运行',
    'The agent is still answering in this chat',
  ],
  AGENT_CONVERSATION_ID_INVALID: ['对话标识无效', 'No chat has such a name'],
  AGENT_CONTEXT_HOST_MANAGED: [
    '当前 CLI Provider 由宿主自行管理上下文压缩。',
    'This program looks after the length of its chats itself.',
  ],
  AGENT_CONTEXT_MISSING: [
    '当前对话还没有可压缩的 Provider 上下文。',
    'There is nothing to shorten in this chat yet.',
  ],
  AGENT_CONTEXT_BUSY: [
    '当前对话仍在生成，请稍后再压缩上下文。',
    'The agent is still answering. Shorten the chat afterwards.',
  ],
  AGENT_CLI_TIMEOUT: ['Agent CLI 请求超时', 'The agent’s program has not answered in time'],
};

/**
 * Shared by CODEX_APP_SERVER_EXIT, CODEX_APP_SERVER_CLOSED and CODEX_APP_SERVER_LINE_TOO_LARGE, so
 * a reader can't tell from the words which of the three occurred; only the code tells. The advice
 * to send another message holds for an answer that had begun. A Codex that can't be started, is
 * too old to switch off its own tools, or answers too late has an entry of its own, because the
 * reader must then do something else. All three keys hold the same array, so changing it in place
 * would change each of them.
 */
const CODEX_AWAY: Sentence = [
  'Codex 意外退出，本次回复没有完成。再次发送消息即可继续这段对话。',
  'Codex has ended unexpectedly, and this answer is incomplete. Send another message to go on.',
];

/**
 * For AGENT_CLI_EXIT and AGENT_CLI_SESSION_EXIT. It differs from the Codex sentence in its advice:
 * the reader is sent to a terminal to see whether the program runs at all, and isn't told that
 * another message will go on with the chat. Ends about which more is known keep their own entries:
 * AGENT_CLI_STATUS shows the {status}, and AGENT_CLI_OUTPUT_TOO_LARGE says that the program was
 * stopped for its length. This pair has no placeholder, so a status passed along with either of
 * its two codes would not appear.
 */
const PROGRAM_AWAY: Sentence = [
  '命令行 Agent 意外退出，本次回复没有完成。请检查它能否在终端中正常运行。',
  'The agent’s program has ended unexpectedly, and this answer is incomplete. Check that it runs in a terminal.',
];

/**
 * Promises that nothing was made and nothing ordered, so it fits only failures that come before an
 * order goes out. GENERATION_CONFIGURATION_READ_FAILED and
 * GENERATION_CONFIGURATION_QUESTION_INVALID use it. Don't give it to a code that can arise later:
 * a reader who trusts the promise may try again and pay twice. Where the outcome is open,
 * AGENT_MEDIA_ORDER_OPEN says the opposite, that the video or picture may have been ordered and
 * isn't made again by itself.
 */
const NO_SETTINGS: Sentence = [
  '没能读取这个视频会怎样生成，所以没有生成，也没有下单。请稍后重试。',
  'How this video would be made can’t be read, so nothing was made or ordered. Try again in a while.',
];
/**
 * Covers AGENT_ROUTE_INVALID and the ten STAGE_PLAN_ codes, from a missing JSON to a dependency
 * cycle or a repeated id. These details concern the form of the model's plan, which the reader
 * can't mend, so they all lead to the same two ways out: try again, or choose another model. For
 * example, STAGE_PLAN_DEPENDENCY_CYCLE and STAGE_PLAN_ID_DUPLICATE read alike on the screen, and
 * the code has to be kept if one wants to know which rule the plan broke. A new plan code needs
 * its own line in the table, as nothing here matches by prefix.
 */
const NO_PLAN: Sentence = [
  '模型没能给出可用的制作计划。可以重试，或更换模型。',
  'The model had no plan that can be used. Try again, or choose another model.',
];
/**
 * Says two things that must both stay true: what was done is kept, and only the final answer
 * failed its check. Four codes use it, two that begin with VERIFICATION_ and two with
 * AGENT_FINAL_. Results with pictures or video have narrower entries beside it, such as
 * AGENT_MEDIA_DELIVERY_UNVERIFIED when the card could not be confirmed, or
 * AGENT_MEDIA_QUALITY_REJECTED when the check did take place and found the result wanting. Don't
 * fold those in here, since “could not be verified” is weaker than “is not what was asked for”.
 */
const NOT_VERIFIED: Sentence = [
  '操作记录已保留，但最终回复尚未通过本轮核验。',
  'What was done stays, but the final answer could not be verified.',
];

/**
 * The common answer for nine AGENT_VERIFIER_SUPPLEMENT_ codes after which a separate check is no
 * longer possible; a new message is the one way on that it offers. The codes that keep their own
 * words are mostly those where the reader can do something more exact, such as choosing the right
 * model, clicking in the application's window or waiting for open actions to end. When adding a
 * code, ask whether repeating the check can still succeed: if it can, this sentence would wrongly
 * send the reader away from it. It is used in STOPPED_REQUEST_MESSAGES, not in the table of
 * ordinary turns.
 */
const NOT_CHECKED: Sentence = [
  '这次请求的结果已不能再单独核验，请发送新消息继续。',
  'The result of this can no longer be checked by itself. Send a message to go on.',
];

/** What keeps a request from going on once it has stopped. */
export const STOPPED_REQUEST_MESSAGES: MessageTable = {
  AGENT_TASK_OF_OTHER_SERVICE: [
    '当前任务使用 {own}，你现在选择的是 {chosen}，这次“继续”尚未发送。请切回 {own} 恢复原任务，或发送新的需求使用 {chosen}。各服务商的访问凭据分别保存。',
    'This task uses {own}, and you have chosen {chosen}, so nothing was sent. Choose {own} again to go on with it, or send {chosen} something new. Each service has its own key.',
  ],
  AGENT_FIRST_SERVICE: ['原模型服务', 'the service that it began with'],
  AGENT_CHOSEN_SERVICE: ['当前模型服务', 'another service'],
  AGENT_CANCEL_UNCONFIRMED: [
    '没能确认模型服务是否已经停止，已有结果会保留。',
    'The model’s service has not said that it stopped. What was done stays.',
  ],
  AGENT_VERIFIER_SUPPLEMENT_CANONICAL_CHANGED: [
    '画布在那之后有了改动，原来的结果不能再核验。请发送新消息继续。',
    'The canvas has changed since, so this result can no longer be checked. Send a message to go on.',
  ],
  AGENT_VERIFIER_SUPPLEMENT_USER_INPUT_REQUIRED: [
    '追加核验需要你在桌面版的窗口里亲自点击确认。',
    'A further check needs your own click in the window of the application.',
  ],
  AGENT_VERIFIER_SUPPLEMENT_MODEL_REQUIRED: ['请先选择语言模型。', 'Choose a language model first.'],
  AGENT_VERIFIER_SUPPLEMENT_MODEL_MISMATCH: [
    '追加的核验只能使用同意时选择的模型，请切回那个模型。',
    'The further check was allowed for another model. Choose that one again.',
  ],
  AGENT_VERIFIER_SUPPLEMENT_UNSETTLED: [
    '这段对话里还有操作没有结束，请稍后再核验。',
    'Something in this chat has not ended yet. Check the result afterwards.',
  ],
  AGENT_VERIFIER_SUPPLEMENT_SOURCE_CHANGED: [
    'Fabrio 在那之后更新过，请重新打开这段对话再核验。',
    'Fabrio was updated since. Open this chat anew, and check again.',
  ],
  AGENT_VERIFIER_SUPPLEMENT_EXHAUSTED: [
    '追加的核验次数已用完，请发送新消息继续。',
    'The further checks are used up. Send a message to go on.',
  ],
  AGENT_VERIFIER_SUPPLEMENT_INELIGIBLE: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_INVALID: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_IDENTITY: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_SCOPE: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_ALREADY_AUTHORIZED: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_COMMIT_INVALID: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_REFUSAL_REQUIRED: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_CLAIM_BASIS_REQUIRED: NOT_CHECKED,
  AGENT_VERIFIER_SUPPLEMENT_HISTORY_INVALID: NOT_CHECKED,
  agent_goal_running: ['目标正在进行：第 {round} 轮', 'The goal is worked on: round {round}'],
  agent_goal_pausing: ['目标会在第 {round} 轮结束后暂停', 'The goal pauses after round {round}'],
  agent_goal_paused: ['目标已暂停：第 {round} 轮已结束', 'The goal pauses: round {round} has ended'],
};

/** A conversation with a program of this machine. */
export const AGENT_TURN_MESSAGES: MessageTable = {
  AGENT_GOAL_INCOMPLETE: [
    '请填写目标和可核对的完成条件。可选用 /goal --rounds 3 目标 限制轮数。',
    'Say the goal, and how one can tell that it is reached. “/goal --rounds 3 …” limits the rounds.',
  ],
  AGENT_GOAL_NONE: ['当前没有正在进行的目标。', 'No goal is being worked on.'],
  VERIFICATION_FAILED: NOT_VERIFIED,
  VERIFICATION_EVIDENCE_FAILED: NOT_VERIFIED,
  AGENT_FINAL_PROTOCOL_INVALID: NOT_VERIFIED,
  AGENT_FINAL_EVIDENCE_UNVERIFIED: NOT_VERIFIED,
  AGENT_MEDIA_DELIVERY_UNVERIFIED: [
    '媒体结果已保留，但没能确认它就在画布的节点上。',
    'What was made stays, but it could not be confirmed on its card.',
  ],
  AGENT_MEDIA_ORDER_OPEN: [
    '没能确认这次生成的结果，它可能已经下单。不会自动重做；有结果时会出现在它的节点上。',
    'Nobody knows yet how this ended, and it may have been ordered. It isn’t made again by itself; what comes of it appears on its card.',
  ],
  DRAWING_CANONICAL_READ_FAILED: [
    '画好的内容还没能读回核对。绘图已保留，可以继续核对。',
    'The drawing could not be read back. It stays as it is, and can be checked again.',
  ],
  DRAWING_CANONICAL_READ_CHANGED: [
    '绘图在完成后又有改动，与刚画好的内容不一致。现在的绘图已保留。',
    'The drawing was changed after it was finished. It stays as it is now.',
  ],
  AGENT_MEDIA_FINAL_NOT_PROSE: [
    '媒体结果已保留，但工具回执不是最终回复。',
    'What was made stays, but the agent had no answer in words.',
  ],
  AGENT_MEDIA_QUALITY_REJECTED: [
    '结果已保留，但核验时发现它不符合要求。',
    'The result stays, but it is not what was asked for.',
  ],
  AGENT_WORK_UNFINISHED: [
    '提醒了两次，模型仍没有做完。已完成的操作会保留，可以发送消息继续，或更换模型。',
    'The model was told twice what is missing, and has not done it. What was done stays; send a message to go on, or choose another model.',
  ],
  AGENT_CONTROLLER_CHECKPOINT_FAILED: [
    '工程暂时无法写入，本次请求已停止。已完成的操作会保留，请稍后核对。',
    'The project can’t be written at the moment, so the agent has stopped. What it has done stays; check it in a while.',
  ],
  AGENT_ROLE_STEP_LIMIT: [
    '这个请求的步骤已用完。已完成的操作会保留，可以发送消息继续。',
    'The agent has used all its steps for this. What it has done stays; send a message to go on.',
  ],
  AGENT_CONTROLLER_STATE_INVALID: [
    '这个请求的记录已损坏，无法继续。已完成的操作会保留，可以重新发送。',
    'The record of this request is damaged, so it can’t go on. What was done stays; send it again.',
  ],
  AGENT_AUXILIARY_REQUEST_FORBIDDEN: [
    '当前的请求预算只用于你发送的消息，后台任务没有开始。',
    'Your budget is for your own messages only, so this task was not begun.',
  ],
  AGENT_ADDRESS_UNSHOWN: [
    'Agent 先用别的办法找这个网页。',
    'The agent looks for this page in another way first.',
  ],
  AGENT_ADDRESS_DECLINED: ['你没有让 Agent 打开这个网址。', 'You have not let the agent open this address.'],
  AGENT_LOOP_BLOCKED: [
    'Agent 一直重复同一个操作，本次执行已停止。',
    'The agent kept repeating itself and was stopped.',
  ],
  AGENT_HOST_PROCESSING_FAILED: [
    'Fabrio 处理这个请求时出错。已完成的操作会保留，可以发送消息继续。',
    'Something went wrong in Fabrio itself. What was done stays; send a message to go on.',
  ],
  STAGE_WITHOUT_RESULT: [
    '这一步应该在工程里留下成果，但模型只作了说明。已完成的步骤会保留；可以重做这一步，或更换模型。',
    'This step was to leave something in the project, but the model has only talked about it. Steps that are done stay: make this one again, or choose another model.',
  ],
  GENERATION_CONFIGURATION_READ_FAILED: NO_SETTINGS,
  GENERATION_CONFIGURATION_QUESTION_INVALID: NO_SETTINGS,
  AGENT_ROUTE_INVALID: NO_PLAN,
  STAGE_PLAN_JSON_REQUIRED: NO_PLAN,
  STAGE_PLAN_CONCURRENCY_INVALID: NO_PLAN,
  STAGE_PLAN_DEPENDENCY_CYCLE: NO_PLAN,
  STAGE_PLAN_DEPENDENCY_INVALID: NO_PLAN,
  STAGE_PLAN_DEPENDENCY_UNKNOWN: NO_PLAN,
  STAGE_PLAN_ID_DUPLICATE: NO_PLAN,
  STAGE_PLAN_ID_INVALID: NO_PLAN,
  STAGE_PLAN_WORK_ITEM_ID_DUPLICATE: NO_PLAN,
  STAGE_PLAN_WORK_ITEM_ID_INVALID: NO_PLAN,
  STAGE_PLAN_WORK_ITEM_SLOTS_INVALID: NO_PLAN,
  AGENT_PROVIDER_EMPTY_RESPONSE: [
    '模型没有返回内容，请重试或更换模型。',
    'The model has answered with nothing. Try again, or choose another model.',
  ],
  AGENT_PROVIDER_UNREACHABLE: [
    '连不上模型服务。请确认它已经启动，并在设置中核对地址。',
    'The model’s service can’t be reached. Check that it has been started, and its address in the settings.',
  ],
  AGENT_WORKSPACE_UNREACHABLE: [
    '与电脑上 Fabrio 的连接中断了。连接恢复后请重试。',
    'The connection to Fabrio on the computer broke off. Try again once it is back.',
  ],
  AGENT_PROVIDER_CONNECTION_FAILED: [
    '与模型服务的连接中断了。请检查网络后重试。',
    'The connection to the model’s service broke off. Check the network, then try again.',
  ],
  AGENT_PROVIDER_TIMEOUT: [
    '模型服务太久没有回应，已停止等待。请重试，或更换模型。',
    'The model’s service has said nothing for too long, so nobody waits for it any more. Try again, or choose another model.',
  ],
  AGENT_PROVIDER_CREDENTIAL_REJECTED: [
    '模型服务不接受这个密钥，或它没有访问权限。请在设置中更新后重试。',
    'The service doesn’t accept this key, or the key may not use this model. Change it in the settings, then try again.',
  ],
  AGENT_PROVIDER_QUOTA_EXHAUSTED: [
    '这个模型服务的使用额度已用尽。请更换模型，或等额度恢复。',
    'What may be used of this service is used up. Choose another model, or wait until there is more.',
  ],
  AGENT_PROVIDER_UNAVAILABLE: [
    '模型服务暂时不可用。请稍后重试，或更换模型。',
    'The model’s service is away at the moment. Try again in a while, or choose another model.',
  ],
  AGENT_PROVIDER_LENGTH_USED_UP: [
    '模型把可用的长度都用在思考上，没有写出回答。请在设置里调高最大输出长度，或降低思考强度。',
    'The model has used up its length with thinking, before it could answer. Allow it a longer output in the settings, or less thinking.',
  ],
  AGENT_PROVIDER_CONTENT_FILTERED: [
    '模型服务的内容审核拦下了这次回答。请换一种说法，或更换模型。',
    'The service’s content filter has held back this answer. Say it in other words, or choose another model.',
  ],
  AGENT_PROVIDER_IMAGE_INPUT_DISABLED: [
    '当前模型已关闭图片输入，请开启图片输入或切换支持图片的模型。',
    'Pictures are switched off for this model. Switch them on in the settings, or choose another model.',
  ],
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
  AGENT_QUESTION_NATIVE_CONTEXT_LOST: [
    '模型在收到你的回答后中断了。回答已保留，可以继续。',
    'The model broke off after your answer. The answer is kept, and the request can go on.',
  ],
  AGENT_QUESTION_FORSAKEN: [
    'Agent 等待你确认时窗口已关闭，这个操作没有执行。',
    'The window was closed while the agent waited for your word. It has done nothing.',
  ],
  CODEX_APP_SERVER_EXIT: CODEX_AWAY,
  CODEX_APP_SERVER_CLOSED: CODEX_AWAY,
  CODEX_APP_SERVER_LINE_TOO_LARGE: CODEX_AWAY,
  CODEX_POWERS_UNCONFIRMED: [
    '这个版本的 Codex 不能关闭自己的命令和网页工具，所以没有开始对话。请更新 Codex。',
    'This version of Codex can’t switch off its own commands and web search, so no chat was begun. Update Codex.',
  ],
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
