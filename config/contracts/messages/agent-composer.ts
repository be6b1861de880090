/*
 * Maps codes to pairs of sentences, Chinese first and English second, for what can go wrong
 * between writing a message to the agent and sending it: references, attachments, the chat itself
 * and the queue of waiting messages. Words in braces, such as {name}, {count}, {limit} and
 * {reason}, are places for values, and both sentences of a pair use the same ones. Several codes
 * share one constant where the user has to do the same thing. Codes are matched by their exact
 * spelling, and one of them is in lower case.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Shared by INVALID_REFERENCE_ID, REFERENCE_NOT_FOUND and REFERENCE_TOMBSTONED: whatever the
 * cause, the user has to remove the reference and choose again. A change to the wording reaches
 * all three. Each of these codes needs a name to go with it, or the braces have nothing to hold.
 */
const GONE: Sentence = [
  '“{name}”已不存在或不可用，请移除后重新选择。',
  '“{name}” is no longer there. Remove it and choose again.',
];
/**
 * Differs from the sentence above in what it asks for: the reference can stay, and the user looks
 * after the file and tries again. Used for REFERENCE_FILE_MISSING. Failures to read a picture for
 * the agent have a sentence of their own with a {reason}, which this one doesn't offer.
 */
const UNREADABLE: Sentence = [
  '“{name}”的文件暂时无法读取，请检查后重试。',
  'The file of “{name}” can’t be read. Look after it and try again.',
];
/**
 * Stands for ten codes of the queue, from a revision conflict to an item that can't be edited,
 * because the user can only try again in each case. It has no braces, so none of these codes needs
 * values. A code that calls for another step, as AGENT_QUEUE_FULL does, has its own sentence;
 * giving it this one would hide what to do.
 */
const CHANGED: Sentence = ['待发送消息已变化，请重试。', 'The waiting message has changed. Try again.'];
/**
 * Belongs to AGENT_QUEUE_COMPOSER_REFERENCE_LIMIT and names no number. Elsewhere in the table
 * limits are handled in two ways: REFERENCE_LIMIT_EXCEEDED takes its number through {limit}, while
 * the 64 MiB of the two size messages and the 8 of AGENT_MEDIA_CONTENT_INVALID are written into
 * the text. If one of those limits changes, both languages have to be edited by hand.
 */
const TOO_LONG: Sentence = [
  '输入框放不下这条消息，请先发送或清空现有内容。',
  'There is no room for this message. Send or clear what is written first.',
];

/** What keeps a message to the agent from being sent. It stays where it was written. */
export const AGENT_COMPOSER_MESSAGES: MessageTable = {
  REFERENCES_REMOVED: [
    '已移除 {count} 个失效项目引用；请重新选择仍然可用的工程内容后发送。',
    'What was no longer there has been taken out: {count}. Choose again what is there, then send the message.',
  ],
  REFERENCE_LIMIT_EXCEEDED: [
    '单条消息最多引用 {limit} 个资源。',
    'One message can name {limit} things at most.',
  ],
  CROSS_PROJECT_REFERENCE: [
    '不能附加其他工程的资源。',
    'This belongs to another project and can’t be named here.',
  ],
  INVALID_REFERENCE_ID: GONE,
  REFERENCE_NOT_FOUND: GONE,
  REFERENCE_TOMBSTONED: GONE,
  REFERENCE_HIDDEN: [
    '“{name}”已隐藏，请先在工程中显示它。',
    '“{name}” is hidden. Show it in the project first.',
  ],
  REFERENCE_NOT_READY: [
    '“{name}”尚未就绪，请稍后再发送。',
    '“{name}” isn’t ready yet. Send the message in a while.',
  ],
  REFERENCE_TOO_LARGE: [
    '“{name}”超过 64 MiB，无法作为附件发送。',
    '“{name}” is larger than 64 MiB and can’t be sent along.',
  ],
  REFERENCE_TYPE_UNSUPPORTED: [
    '不支持引用“{name}”这种类型的文件。',
    'Files like “{name}” can’t be named in a message.',
  ],
  REFERENCE_FILE_MISSING: UNREADABLE,
  REFERENCE_TOKEN_UNRESOLVED: [
    '消息中的引用已变化，请重新选择后发送。',
    'Something that the message names has changed. Choose it again.',
  ],
  REFERENCE_TOKEN_MISMATCH: [
    '消息中的引用已变化，请重新选择后发送。',
    'Something that the message names has changed. Choose it again.',
  ],
  AGENT_CANVAS_SELECTION_INVALID: [
    '引用的画布节点已变化，请重新选择后发送。',
    'The chosen cards have changed. Choose them again.',
  ],
  AGENT_CANVAS_SELECTION_SCOPE_MISMATCH: [
    '引用的画布节点已变化，请重新选择后发送。',
    'The chosen cards have changed. Choose them again.',
  ],
  MEDIA_SOURCE_NODE_IDENTITY_INVALID: [
    '未能识别消息中指定的源节点，请重新选择后发送。',
    'The message names a source that can’t be made out. Choose it again.',
  ],
  CHAT_ATTACHMENT_EMPTY: ['“{name}”是空文件，无法添加。', '“{name}” is empty and can’t be added.'],
  CHAT_ATTACHMENT_TOO_LARGE: [
    '“{name}”超过 64 MiB，无法作为附件添加。',
    '“{name}” is larger than 64 MiB and can’t be added.',
  ],
  CHAT_ATTACHMENT_IMPORT_FAILED: ['附件导入失败：{reason}', 'The files could not be added. {reason}'],
  AGENT_ATTACHMENT_NODE_MISSING: [
    '附件“{name}”对应的画布节点已不存在，请重新选择。',
    'The card of “{name}” is no longer on the canvas. Choose it again.',
  ],
  AGENT_ATTACHMENT_ASSET_IDENTITY_MISSING: [
    '附件“{name}”没有可读取的素材，请重新选择。',
    '“{name}” has no file to look at. Choose it again.',
  ],
  AGENT_ATTACHMENT_MEDIA_UNAVAILABLE: [
    '附件“{name}”的图片内容读取失败：{reason}',
    'The agent could not look at “{name}”: {reason}',
  ],
  AGENT_MEDIA_CONTENT_INVALID: [
    '图片和视频附件过多或无法读取。一次最多 8 个。',
    'There are too many pictures and videos, or one of them can’t be read. Up to 8 can go with a message.',
  ],
  CHAT_ATTACHMENT_IMPORT_UNAVAILABLE: [
    '当前项目的素材导入服务暂时不可用。创作请求尚未发送，需求和参考文件已保留；请稍后点击发送重试。',
    'Files can’t be brought into the project at the moment, so nothing was sent. Your words and files are still there: send them again in a while.',
  ],
  AGENT_STEER_CONTEXT_NOT_READY: [
    '对话正在恢复，补充消息仍保留，请稍后发送。',
    'The chat is being read again. Your message is still there: send it in a while.',
  ],
  AGENT_STEER_REFERENCE_INVALID: [
    '补充消息仍保留。附件暂不可用，请核对附件后发送。',
    'Your message is still there. Something that it names can’t be used: look after it, then send it.',
  ],
  AGENT_QUESTION_WANTS_CHOICE: [
    '请先在上方的问题卡片里作答，然后再发送。',
    'Answer the question on the card above first, then send this.',
  ],
  ATTACHMENT_COMMIT_PENDING: [
    '附件仍在写入当前工程，请等待导入完成后再发送。',
    'Files are still coming in. Send the message when they are there.',
  ],
  ASSET_RECOMMENDATION_EMPTY: [
    '请先从“引用当前工程资源”中选择一个素材，再告诉 Agent 推荐到资产中心。',
    'First name a medium with “@”, then ask the agent to recommend it to the asset centre.',
  ],
  ASSET_RECOMMENDATION_AMBIGUOUS: [
    '一次只能推荐一个素材，请保留一个引用后重新发送。',
    'Only one medium can be recommended at a time. Keep one and send the message again.',
  ],
  DRAWING_NODE_CHANGED: [
    '绘图动画节点已变化，请重新打开创作面板。',
    'The animation has changed. Open it again.',
  ],
  AGENT_CHAT_BUSY: [
    'Agent 正在处理当前对话，请稍后重试。',
    'The agent is still at work in this chat. Try again in a while.',
  ],
  AGENT_CHAT_NOT_READY: [
    'Agent 对话尚未就绪，请稍后重试。',
    'The chat isn’t ready yet. Try again in a while.',
  ],
  AGENT_MODEL_MISSING: [
    '还没有可用的语言模型。请在设置中添加一个。',
    'There is no language model yet. Add one in the settings.',
  ],
  AGENT_CONVERSATION_BUSY: [
    '此对话已在其他窗口中修改，请重新打开工程核对后再保存。',
    'The chat was changed in another window. Open the project again, and look before you save.',
  ],
  AGENT_CONVERSATION_ELSEWHERE: ['另一个窗口正在使用这段对话。', 'Another window is using this chat.'],
  agent_conversation_active_request: ['请先停止当前对话的任务', 'Stop what is being done in this chat first'],
  AGENT_CONVERSATION_MESSAGE_NOT_FOUND: [
    '这条消息已不在对话中，无法从这里分支。',
    'This message is no longer in the chat, so nothing can branch from it.',
  ],
  AGENT_CONVERSATION_UNREADABLE: [
    '归档对话暂时无法读取',
    'The chat that was put away can’t be read right now',
  ],
  AGENT_CONVERSATION_DELETION_UNAVAILABLE: [
    '当前连接暂时无法删除对话',
    'Chats can’t be deleted over this connection right now',
  ],
  AGENT_CONVERSATIONS_AWAY: ['对话存储暂时无法读取', 'The chats can’t be read right now'],
  AGENT_CONVERSATION_NOT_DELETED: ['对话尚未删除，请重试', 'The chat hasn’t been deleted. Please try again'],
  AGENT_QUEUE_FULL: [
    '等待发送的消息已满，请先移除一些。',
    'Too many messages wait already. Remove some first.',
  ],
  AGENT_QUEUE_MODEL_GONE: [
    '“{name}”已不可用，这条消息尚未发送。可重新编辑后用其他模型发送。',
    '“{name}” is no longer available, and the message was not sent. Edit it to send it with another model.',
  ],
  AGENT_QUEUE_CONVERSATION_NOT_FOUND: CHANGED,
  AGENT_QUEUE_HEAD_CONFLICT: CHANGED,
  AGENT_QUEUE_OWNER_MISMATCH: CHANGED,
  AGENT_QUEUE_ITEM_NOT_SENDING: CHANGED,
  AGENT_QUEUE_ORDER_INVALID: CHANGED,
  AGENT_QUEUE_ITEM_NOT_FOUND: CHANGED,
  AGENT_QUEUE_REVISION_CONFLICT: CHANGED,
  AGENT_QUEUE_ITEM_NOT_EDITABLE: CHANGED,
  AGENT_QUEUE_ITEM_NOT_RETRYABLE: CHANGED,
  AGENT_QUEUE_COMPOSER_REFERENCE_LIMIT: TOO_LONG,
  AGENT_QUEUE_COMPOSER_REFERENCE_MISSING: CHANGED,
};
