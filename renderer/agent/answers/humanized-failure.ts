// What a person reads where something went wrong before or beside an answer: no code, and what he can do about it.
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { WITHOUT_MODEL } from '../conversations/runs/run-card.ts';
import { REASONS } from './public-failure.ts';

/**
 * Compared with the whole trimmed text, and before any pattern is tried, so they come back word
 * for word.
 */
const KEPT = ['对话记录暂时无法读取，请重试切换。', '当前对话的草稿暂时无法保存，请稍后重试切换。'];
const IMPORTS_AWAY =
  '当前项目的素材导入服务暂时不可用。创作请求尚未发送，需求和参考文件已保留；请稍后点击发送重试。';
const IMPORT_UNREADABLE =
  '参考文件无法读取，创作请求尚未发送。需求和参考文件已保留；请确认文件仍可读取后点击发送重试。';
const IMPORT_OUTRUN =
  '项目正在同步，参考素材暂未导入。创作请求尚未发送，需求和参考文件已保留；请稍后点击发送重试。';
const IMPORT_FAILED = '参考素材导入失败，创作请求尚未发送。需求和参考文件已保留；请点击发送重试。';
/**
 * Looked through only once IMPORT has matched, from the top: the first reason that fits wins, and
 * IMPORT_FAILED stands in where none does.
 */
const IMPORTS: readonly (readonly [RegExp, string])[] = [
  [/CHAT_ATTACHMENT_IMPORT_UNAVAILABLE|当前项目暂不支持导入对话附件/, IMPORTS_AWAY],
  [/selected_file_path_unavailable|asset_import_source_missing|ENOENT|EACCES/, IMPORT_UNREADABLE],
  [/revision_conflict/, IMPORT_OUTRUN],
];
const IMPORT = /HOME_REFERENCE_IMPORT_FAILED|CHAT_ATTACHMENT_IMPORT_UNAVAILABLE/;
const REFUSALS = ['WORKSPACE_FULL_ACCESS_REQUIRED', 'WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED'] as const;

/** The first that fits. */
const MEANINGS: readonly (readonly [RegExp, string])[] = [
  [
    /VERIFICATION_FAILED|VERIFICATION_EVIDENCE_FAILED/,
    '操作记录已保留，但现有证据不足以完成最终核验。可以仅重试核验，不会重复执行已经完成的操作。',
  ],
  [/^AGENT_STEER_CONTEXT_NOT_READY$/, '对话正在恢复，补充消息仍保留，请稍后发送。'],
  [/^AGENT_STEER_REFERENCE_INVALID$/, '补充消息仍保留。附件暂不可用，请核对附件后发送。'],
  [/^AGENT_CANVAS_SELECTION_INVALID:/, '引用的画布节点已变化，请重新选择后发送。'],
  [/CONVERSATION_CONTEXT_BLOCKED/, '对话暂时无法恢复，本次内容尚未发送。请重试加载当前工程。'],
  [/CONVERSATION_CONTEXT/, '当前工程对话仍在准备中，本次内容尚未发送。请稍候再试。'],
  [/ATTACHMENT_COMMIT_PENDING/, '附件仍在写入当前工程，请等待导入完成后再发送。'],
  [/ATTACHMENT_PROJECTION_PENDING/, '附件已经导入，当前工程仍在同步。请稍候再发送，不需要重复导入。'],
  [/APPROVAL|RECONCILIATION/, '本次操作尚未完成确认。已完成内容会保留，请核对当前工程后再试。'],
  [/STAGE_RETRY/, '当前阶段暂时无法恢复。已完成阶段不会重放，请稍后从未完成阶段继续。'],
  [/CROSS_PROJECT_REFERENCE/, '不能把其他工程的资源附加到当前对话。'],
];
/**
 * Takes one or two digits and ignores what follows, such as a list of names in brackets, which the
 * told sentence leaves out.
 */
const REMOVED = /^已移除 (\d{1,2}) 个失效项目引用/;
const REMOVED_TOLD = '已移除 {count} 个失效项目引用；请重新选择仍然可用的工程内容后发送。';
/**
 * The two parts may come in either order, and the s flag lets line breaks lie between them.
 */
const CANVAS_REFUSED = /画布操作.*(?:校验|检查).*未通过|未通过校验.*画布操作/s;
const CANVAS_TOLD = '画布操作未通过校验。项目内容没有改变，请检查操作目标后重试。';
const MODEL_MISSING = /尚未配置(图像|视频|音频)/;
const MODEL_SETTINGS = /设置\s*→\s*(?:模型接入|生成模型)/;
const OTHERWISE = '本次操作未能完成。已成功的项目内容会保留；请检查当前提示并从未完成步骤继续。';

/** The text as it is where nobody reads it. */
export function humanizeAgentFailureText(given: string, isRead = true): string {
  if (!isRead) return given;
  const text = given.trim();
  // Found either by its finished sentence or by its code as a whole word. An underscore counts as
  // part of a word, so a longer code that merely contains this one doesn't match.
  const refusal = REFUSALS.find((code) => text === REASONS[code] || new RegExp(`\\b${code}\\b`).test(text));
  if (refusal) return REASONS[refusal]!;
  if (KEPT.includes(text)) return text;
  // Whatever concerns an import ends here: with revision_conflict behind the code it is
  // IMPORT_OUTRUN, with an unknown reason IMPORT_FAILED. MEANINGS is not asked any more.
  if (IMPORT.test(text)) return IMPORTS.find(([means]) => means.test(text))?.[1] ?? IMPORT_FAILED;
  // The import sentences hold none of the codes that IMPORT looks for, so they are recognised here
  // and kept instead of falling through to OTHERWISE.
  if ([IMPORTS_AWAY, IMPORT_UNREADABLE, IMPORT_OUTRUN, IMPORT_FAILED].includes(text)) return text;
  const meant = MEANINGS.find(([means]) => means.test(text))?.[1];
  if (meant) return meant;
  // Without a match the empty array leaves count undefined, and the next line passes on.
  const [, count] = REMOVED.exec(text) ?? [];
  if (isNonBlank(count)) return REMOVED_TOLD.replace('{count}', count);
  if (CANVAS_REFUSED.test(text)) return CANVAS_TOLD;
  const [, kind] = MODEL_MISSING.exec(text) ?? [];
  const isModel = text.includes('模型') && MODEL_SETTINGS.test(text);
  // A missing model is told only if the text also points to the settings. From 尚未配置视频模型，去设置→生成模型
  // the kind is 视频, and the sentence that names this kind is taken from WITHOUT_MODEL.
  const missing =
    isModel && Object.values(WITHOUT_MODEL).find((told) => told.includes(`尚未配置${kind}模型`));
  return missing || OTHERWISE;
}
