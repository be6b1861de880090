import { labelPhrase } from '../../agent/answers/tool-labels.ts';

/** Each action by its name, while it runs, and once it is done. */
const ACTIONS: readonly (readonly [label: string, name: string, running: string, done: string])[] = [
  ['查看画布', 'Look at the canvas', 'Looking at the canvas', 'Looked at the canvas'],
  ['读取画布文本', 'Read texts of the canvas', 'Reading texts of the canvas', 'Read texts of the canvas'],
  ['整理画布', 'Tidy the canvas', 'Tidying the canvas', 'Tidied the canvas'],
  ['编辑画布文本', 'Edit texts on the canvas', 'Editing texts on the canvas', 'Edited texts on the canvas'],
  ['查看工程', 'Look at the project', 'Looking at the project', 'Looked at the project'],
  ['编辑时间线', 'Edit the timeline', 'Editing the timeline', 'Edited the timeline'],
  ['导出作品', 'Export the work', 'Exporting the work', 'Exported the work'],
  ['查看场景', 'Look at the scene', 'Looking at the scene', 'Looked at the scene'],
  ['编辑场景', 'Edit the scene', 'Editing the scene', 'Edited the scene'],
  ['生成图片', 'Make a picture', 'Making a picture', 'Made a picture'],
  ['编辑图片', 'Edit a picture', 'Editing a picture', 'Edited a picture'],
  ['生成视频', 'Make a film', 'Making a film', 'Made a film'],
  ['编辑视频', 'Edit a film', 'Editing a film', 'Edited a film'],
  ['生成音频', 'Make a sound', 'Making a sound', 'Made a sound'],
  ['编辑音频', 'Edit a sound', 'Editing a sound', 'Edited a sound'],
  ['更换音色', 'Change the voice', 'Changing the voice', 'Changed the voice'],
  ['识别语音', 'Write down speech', 'Writing down speech', 'Wrote down speech'],
  ['查看生成结果', 'Look at what was made', 'Looking at what was made', 'Looked at what was made'],
  ['查看素材', 'Look at assets', 'Looking at assets', 'Looked at assets'],
  ['查找工具', 'Look for tools', 'Looking for tools', 'Looked for tools'],
  ['查找文件', 'Look for files', 'Looking for files', 'Looked for files'],
  ['删除文件', 'Delete files', 'Deleting files', 'Deleted files'],
  ['移动文件', 'Move files', 'Moving files', 'Moved files'],
  ['读取记忆', 'Read the memory', 'Reading the memory', 'Read the memory'],
  ['读取设置', 'Read settings', 'Reading settings', 'Read settings'],
  ['更新设置', 'Change settings', 'Changing settings', 'Changed settings'],
  ['分派子任务', 'Hand on a task', 'Handing on a task', 'Handed on a task'],
  ['等待子任务', 'Wait for a task', 'Waiting for a task', 'Waited for a task'],
  ['联网搜索', 'Search the web', 'Searching the web', 'Searched the web'],
  ['查看图片', 'Look at a picture', 'Looking at a picture', 'Looked at a picture'],
  ['查看音频', 'Listen to a sound', 'Listening to a sound', 'Listened to a sound'],
  ['查看视频', 'Look at a film', 'Looking at a film', 'Looked at a film'],
  ['编辑文件', 'Edit files', 'Editing files', 'Edited files'],
  ['查看文件', 'Look at files', 'Looking at files', 'Looked at files'],
  ['运行命令', 'Run a command', 'Running a command', 'Ran a command'],
  ['添加画布节点', 'Add cards to the canvas', 'Adding cards to the canvas', 'Added cards to the canvas'],
  ['编辑画布节点', 'Edit cards on the canvas', 'Editing cards on the canvas', 'Edited cards on the canvas'],
  ['更新连接器设置', 'Change connectors', 'Changing connectors', 'Changed connectors'],
  ['使用扩展工具', 'Use an extension', 'Using an extension', 'Used an extension'],
  ['执行工具操作', 'Use a tool', 'Using a tool', 'Used a tool'],
];

/** Other places of the page name them as well. */
const NAMED_ELSEWHERE = ['整理画布', '生成图片', '生成视频', '生成音频', '添加画布节点'];

/** Every state of every action that the agent tells of. */
export const AGENT_ACTIONS_ENGLISH: Readonly<Record<string, string>> = Object.fromEntries(
  ACTIONS.flatMap(([label, name, running, done]) => [
    [label, name],
    [labelPhrase(label, 'done'), done],
    [labelPhrase(label, 'running'), running],
    [labelPhrase(label, 'waiting'), `${name}: waits for your word`],
    [labelPhrase(label, 'outcome-unknown'), `${name}: outcome unknown`],
    [labelPhrase(label, 'failed'), `${name}: not finished`],
    [labelPhrase(label, 'cancelled'), `${name}: cancelled`],
  ]).filter(([text]) => !NAMED_ELSEWHERE.includes(text!)),
);
