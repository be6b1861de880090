// Which messages are taken to a verified answer: what changes something, makes media, names a skill or sets a goal. Talk and
// reading are answered at once; in doubt they are, too, and lose nothing but the check.
import { affirmedClauseMatch } from './clauses.ts';
import { openingQuestionOf } from './opening-questions.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { decideAgentRoute } from './route-decision.ts';
import { resolveStagedWorkflow } from './staged-workflows.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from './tool-refusals.ts';
import { rule, word } from './words.ts';

const GOAL = /^\s*\/(?:goal|loop)(?![\w-])/i;
const READS: readonly string[] = ['general', 'media.inspection', 'workspace.read', 'model.environment-check'];
const CHANGES = rule(
  '修改|改[成为一到]|把.{1,40}改|删除|删掉|去掉|移动|挪|添加|加[上入一个]|新增|新建|创建|整理|排列|写入|更新|替换|换成|保存|拆分|生成|制作|画一|调整|编辑|修复|重命名|连接|分组|剪|拼接|合并|裁|导出|上传|导入',
  word(
    'edit',
    'change',
    'modify',
    'delete',
    'remove',
    'move',
    'add',
    'create',
    'update',
    'replace',
    'rename',
    'save',
    'generate',
    'make',
    'draw',
    'fix',
    'arrange',
    'tidy',
    'connect',
    'group',
    'set',
    'cut',
    'trim',
    'join',
    'merge',
    'combine',
    'split',
    'crop',
    'export',
    'import',
    'render',
    'undo',
    'put',
  ),
);

/** Their result may be an answer, unless it is said where it belongs. */
const WRITES = rule('翻译|润色|改写', word('write', 'translate', 'rewrite', 'shorten'));
const PLACES =
  /卡片|节点|便签|画布|文件|文档|脚本|剧本|\b(?:cards?|canvas|board|nodes?|notes?|files?|documents?|scripts?)\b/i;

/** A poem, a translation: once it is said, it is there. */
export function isDoneInWords(text: string): boolean {
  const plain = maskRequestQuotedContent(text);
  return !PLACES.test(plain) && affirmedClauseMatch(plain, WRITES) && !affirmedClauseMatch(plain, CHANGES);
}

export function needsVerifiedAnswer(text: string, namesSkill = false): boolean {
  if (GOAL.test(text)) return true;
  if (forbidsToolUse(text) || isInspectionOnlyRequest(text)) return false;
  if (namesSkill || resolveStagedWorkflow(text) || openingQuestionOf(text, 'en')) return true;
  const decision = decideAgentRoute({ userText: text });
  const artifact = decision.kind === 'owned-route' ? decision.route.artifact : 'workflow';
  const plain = maskRequestQuotedContent(text);
  return (
    !READS.includes(artifact) || affirmedClauseMatch(plain, CHANGES) || affirmedClauseMatch(plain, WRITES)
  );
}
