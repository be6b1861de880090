import { TOOL_LABELS } from '../../../config/contracts/agents/agent-tools.ts';
import { labelPhrase } from '../../../config/contracts/agents/tool-words.ts';

/** Other places of the page name them as well. */
const NAMED_ELSEWHERE = [
  '编辑节点类型',
  '整理画布',
  '生成图片',
  '生成视频',
  '生成音频',
  '添加画布节点',
  '拆分镜头',
  '查看工作流',
  '编辑工作流',
];

/** Every state of every action that the agent tells of. */
export const AGENT_ACTIONS_ENGLISH: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(TOOL_LABELS)
    .flatMap(([label, english]) => {
      const [verbs, ...rest] = english.split(' ');
      const [name, running, done] = verbs!.split('/').map((verb) => [verb, ...rest].join(' '));
      return [
        [label, name],
        // Of some, the name alone says in Chinese that it is done.
        [`${label}？`, `${name}?`],
        [labelPhrase(label, 'done'), done],
        [labelPhrase(label, 'running'), running],
        [labelPhrase(label, 'waiting'), `${name}: waits for your word`],
        [labelPhrase(label, 'outcome-unknown'), `${name}: outcome unknown`],
        [labelPhrase(label, 'failed'), `${name}: not finished`],
        [labelPhrase(label, 'cancelled'), `${name}: cancelled`],
      ];
    })
    .filter(([text]) => !NAMED_ELSEWHERE.includes(text!)),
);
