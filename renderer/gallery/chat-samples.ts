// Words and records of conversations that nobody has had.
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { type ComposerReference, nodeReference } from '../../config/contracts/agents/composer-references.ts';
import type { ControllerQuestionRequest } from '../agent/controller/questions.ts';
import type { MessageQueue } from '../agent/conversations/message-queue.ts';
import type { TimelineEntry } from '../agent-chat/timeline/timeline-entry.ts';

/**
 * Goes into the data of the sample messages that carry structured data; messages that are only
 * text have no data and so no schema.
 */
const SCHEMA = 'agent-message-protocol.v1';
/**
 * Images have no entry on purpose to the lookup: a kind that is missing here falls back to 图片,
 * which covers image and also a kind that nobody listed.
 */
const MEDIA_LABELS: Readonly<Record<string, string>> = { video: '视频', audio: '音频' };

type Detail = Readonly<Record<string, unknown>>;
/**
 * Takes the given value only if it is an array with something in it, so an empty array counts as
 * not given and the usual list is shown. The items themselves are cast, not checked: whoever sends
 * the event must give them the right shape.
 */
const listOr = <Value>(given: unknown, usual: readonly Value[]): readonly Value[] =>
  Array.isArray(given) && given.length > 0 ? (given as Value[]) : usual;

/**
 * Numbers the results by their place in the whole list and not per kind. The usual list gives 图片结果
 * 1, 视频结果 2 and 音频结果 3, while kinds of ['audio'] gives one result, qa-media-1, labelled 音频结果 1.
 */
export function mediaResultMessage({ kinds }: Detail, now: number): AgentChatMessage {
  const mediaResults = listOr(kinds, ['image', 'video', 'audio']).map((kind, at) => ({
    id: `qa-media-${at + 1}`,
    kind,
    label: `${MEDIA_LABELS[kind] ?? '图片'}结果 ${at + 1}`,
  }));
  const data = { schema: SCHEMA, mediaResults };
  return {
    id: `qa-media-${now}`,
    role: 'assistant',
    text: '素材已经生成，可以直接预览。',
    createdAt: now,
    data,
  };
}

/**
 * Stands in when an event names no files. The texts of composerFilesMessages mention brief.md and
 * cover.png, so rename them in both places. The const assertion keeps each fileType a literal
 * instead of a plain string.
 */
export const SAMPLE_FILES = [
  { filename: 'brief.md', fileType: 'document' },
  { filename: 'cover.png', fileType: 'image' },
  { filename: 'clip.mp4', fileType: 'video' },
  { filename: 'voice.wav', fileType: 'audio' },
] as const;

/**
 * A prompt and its answer, made in the same millisecond; the different id prefixes keep them
 * apart. The answer puts a file mention, a colour code, a model name and a connector mention into
 * one sentence, and adds a code block and an added file through its data.
 */
export const composerFilesMessages = (now: number): AgentChatMessage[] => [
  {
    id: `qa-user-prompt-${now}`,
    role: 'user',
    text: '按 @brief.md 的要求，把 @cover.png 做成开场。',
    createdAt: now,
  },
  {
    id: `qa-composer-files-${now}`,
    role: 'assistant',
    text: '已读取 @brief.md，主色用 #2f6f8f，模型用 sdxl，并通过 @connector:drive 取回素材。',
    createdAt: now,
    data: {
      schema: SCHEMA,
      fileReferenceCodeBlock: {
        path: 'scenes/opening.ts:12',
        language: 'ts',
        code: 'export const opening = 4;',
      },
      fileAddedMessage: { filename: 'opening.md', href: '/workspace/file?path=opening.md' },
    },
  },
];

/**
 * The usual timeline, with each entry carrying a different kind of detail: files and steps, plain
 * detail text, a media prompt, operations, child agents, stages, a pending confirmation or a set
 * of answers. Failure appears only one level down, in an operation and in a stage, since no entry
 * here fails as a whole.
 */
const ENTRIES: readonly TimelineEntry[] = [
  {
    id: 'workflow',
    type: 'tool',
    label: '运行 ComfyUI 工作流',
    status: 'running',
    progress: 62,
    files: [{ filename: 'cover.png', fileType: 'image' }],
    steps: ['读取工作流', '提交到队列，等待第一张结果图片，再按分镜顺序继续处理其余画面。'],
  },
  {
    id: 'drive',
    type: 'connector',
    label: '读取云盘素材',
    status: 'done',
    detailText: '找到 3 个可用文件。',
  },
  {
    id: 'picture',
    type: 'media-gen',
    label: '生成图片',
    status: 'done',
    mediaGen: {
      prompt: '清晨的海边，薄雾，远处一艘小船，低机位，冷色调，电影感构图，地平线压低，留出标题位置。',
      model: 'sdxl',
    },
  },
  {
    id: 'edits',
    type: 'tool',
    label: '整理时间线',
    status: 'running',
    operations: [
      { label: '新增片段', target: 'A1', status: 'done' },
      { label: '调整片段', target: 'A2', status: 'running' },
      { label: '删除片段', target: 'B1', status: 'failed' },
    ],
  },
  {
    id: 'helpers',
    type: 'tool',
    label: '分派子任务',
    status: 'running',
    childAgents: [
      { id: 'writer', role: '编剧', status: 'running', goal: '写出三场戏' },
      { id: 'sound', role: '声音', status: 'done', goal: '挑选海浪声' },
    ],
  },
  {
    id: 'stages',
    type: 'tool',
    label: '制作短片',
    status: 'running',
    stages: [
      { id: 'plan', goal: '制作规划', status: 'doing', meta: '2/3' },
      { id: 'render', goal: '导出作品', status: 'failed', error: '磁盘空间不足' },
    ],
  },
  { id: 'confirm', type: 'tool', label: '删除文件', status: 'pending', pendingConfirm: true },
  {
    id: 'answer',
    type: 'answer',
    label: '开场建议',
    status: 'done',
    answers: ['从雾里的汽笛开始。', '先看船工的手，再看海。', '让海鸥先进入画面。'],
  },
];

/**
 * Only the entries can be replaced by the event; the tool states stay as they are written here.
 * Keep settledCount equal to the length of settledStatuses, which is four now, three done and one
 * failed.
 */
export const timelineMessage = ({ entries }: Detail, now: number): AgentChatMessage => ({
  id: `qa-timeline-${now}`,
  role: 'assistant',
  text: '正在制作。',
  createdAt: now,
  data: {
    schema: SCHEMA,
    timelineEntries: listOr(entries, ENTRIES),
    toolStates: {
      settledLabel: '已处理',
      settledStatuses: ['done', 'done', 'done', 'failed'],
      settledCount: 4,
      error: { title: '工具调用失败', detail: '磁盘空间不足' },
      feedback: true,
      recovered: '已恢复的执行记录',
      failure: '部分操作未完成',
    },
  },
});

/**
 * Builds one finished request as five messages: a thought, three tool calls and the answer. The
 * offsets 0 to 4 are added to the start time, so sorting by createdAt gives the same order as the
 * array.
 */
export function chronologyMessages(now: number): AgentChatMessage[] {
  // Shared by all five messages, which is what ties them to one request; each message id then adds
  // its own name after a colon.
  const requestId = `qa-chronology-${now}`;
  // The fields that all five messages have in common. The const assertion keeps role and status as
  // literals, without which the spread results would not fit the message type.
  const own = (name: string, at: number) =>
    ({
      id: `${requestId}:${name}`,
      requestId,
      role: 'assistant',
      status: 'completed',
      createdAt: now + at,
    }) as const;
  // Wraps one successful call in a message with empty text, as everything to show is in the data.
  // Arguments and result are turned into JSON strings, not left as objects. The offset also names
  // the call, so the reading step at 1 becomes call_1.
  const tool = (name: string, at: number, method: string, args: object, result: object): AgentChatMessage => {
    const call = { callId: `call_${at}`, method, status: 'succeeded' };
    const told = { ...call, args: JSON.stringify(args), result: JSON.stringify(result) };
    return { ...own(name, at), kind: 'tool', text: '', data: { schema: SCHEMA, toolCalls: [told] } };
  };
  // Edits the node opening, the same id that the result of the edit reports as changed; the two
  // have to agree for the story to hold.
  const change = { op: 'updateNode', id: 'opening', data: { text: '雾' } };
  return [
    { ...own('reasoning', 0), kind: 'thinking', text: '先看画布，再改开场的文字。' },
    tool('tool-read', 1, 'canvas.get', {}, { nodes: 3 }),
    tool('tool-progress', 2, 'media.status', {}, { status: 'succeeded' }),
    tool('tool-edit', 3, 'canvas.edit', { operations: [change] }, { revision: 8, nodes: ['opening'] }),
    { ...own('answer', 4), text: '开场的文字已经改好。' },
  ];
}

/**
 * A request that was stopped, not one that broke: the status is cancelled, yet kind and error
 * still mark the message as a failure. The receipt carries the code, the longer reason and the
 * stage, while the text is just the short line.
 */
export function failureMessage(now: number): AgentChatMessage {
  const requestId = `qa-failure-${now}`;
  const errorReceipt = {
    code: 'AGENT_REQUEST_CANCELLED',
    reason: '本次 Agent 请求已停止；已提交的媒体任务可能继续运行，请在工程中核对结果。',
    stage: 'executor',
  };
  return {
    id: `${requestId}:failure`,
    requestId,
    role: 'assistant',
    kind: 'failure',
    text: '已停止。',
    error: true,
    status: 'cancelled',
    createdAt: now,
    data: { schema: SCHEMA, errorReceipt },
  };
}

/** Two things that an agent wants to know before it begins. */
export const SAMPLE_QUESTION: ControllerQuestionRequest = {
  callId: 'qa-question-chain',
  question: '成片用什么画面比例？',
  options: ['9:16', '16:9'],
  questions: [
    {
      id: 'qa-aspect',
      header: '画面比例',
      question: '成片用什么画面比例？',
      options: [
        { label: '9:16', description: '适合手机', recommended: true },
        { label: '16:9', description: '适合电脑和电视' },
      ],
      multiple: false,
      allowOther: true,
      required: true,
    },
    {
      id: 'qa-style',
      header: '画面风格',
      question: '画面更像哪一种？',
      options: [{ label: '纪实' }, { label: '水彩' }],
      multiple: false,
      allowOther: false,
      required: true,
    },
  ],
};

/**
 * Places count from 0 and ids from 1, so the first text is qa-queued-1 with order 0. The times are
 * the place in the list too, not the clock, so the same texts always give the same queue.
 */
export const queueSample = ({ texts }: Detail): MessageQueue =>
  listOr(texts, ['接着写第二场戏。', '再配上海浪声。']).map((text, order) => ({
    id: `qa-queued-${order + 1}`,
    text,
    references: [],
    annotations: [],
    revision: 0,
    order,
    createdAt: order,
    updatedAt: order,
    status: 'queued',
  }));

/**
 * The usual pair has one reference to a canvas node and one to a project file, both in the project
 * film.
 */
export const mentionSamples = ({ references }: Detail): readonly ComposerReference[] =>
  listOr(references, [
    nodeReference('film', 'opening', '海边的清晨'),
    { id: 'asset:brief', kind: 'project-file', projectId: 'film', label: 'brief.md', assetId: 'brief' },
  ]);

/**
 * The order in the event is a list of titles already sorted, not a list of positions.
 */
export const threadSamples = ({ order }: Detail): readonly string[] =>
  listOr(order, ['写出三场戏', '海边的清晨']);

/** The first words of a conversation, which nobody has answered yet. */
export const firstMessages = ({ text }: Detail, now: number): AgentChatMessage[] => [
  { id: `qa-first-${now}`, role: 'user', text: String(text ?? '写出三场戏'), createdAt: now },
  { id: `qa-first-answer-${now}`, role: 'assistant', text: '', status: 'running', createdAt: now },
];

/**
 * Tells of a connector through a timeline entry alone, so the message text stays empty. A missing
 * name becomes drive; other values are turned into a string, and an empty string is kept.
 */
export function connectorMessage({ name, available }: Detail, now: number): AgentChatMessage {
  // Only an explicit false makes the connector unavailable; a detail that leaves the field out, or
  // gives null or 0, still shows it as done.
  const isThere = available !== false;
  const entry: TimelineEntry = {
    id: 'connector',
    type: 'connector',
    label: String(name ?? 'drive'),
    status: isThere ? 'done' : 'failed',
    detailText: isThere ? '工具可以使用。' : '工具暂时无法使用。',
  };
  const data = { schema: SCHEMA, timelineEntries: [entry] };
  return { id: `qa-connector-${now}`, role: 'assistant', text: '', createdAt: now, data };
}

/**
 * The plan as a whole is pending even though its first usual step is already running; the two
 * statuses are independent of each other.
 */
export const planMessage = ({ todos }: Detail, now: number): AgentChatMessage => ({
  id: `qa-plan-${now}`,
  role: 'assistant',
  kind: 'production-plan',
  status: 'pending',
  text: '先写戏，再做画面。',
  createdAt: now,
  data: {
    schema: SCHEMA,
    todos: listOr(todos, [
      { id: 'scenes', text: '写出三场戏', status: 'running' },
      { id: 'opening', text: '生成开场画面', status: 'pending' },
    ]),
  },
});
