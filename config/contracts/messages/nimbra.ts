// What the maker's video model asks of a prompt, and why one could not be written.
import type { MessageTable } from './message-table.ts';

/**
 * The two FORM messages spell out field names in the order the prompt must have them: three for
 * the base form, six for the reference form, both ending in overall_soundscape and
 * non_diegetic_music. Those names are literal and stay untranslated in both languages, so a change
 * to the expected form has to be made in both strings. The d tags in the message on Chinese lines
 * are literal too and must reach the user as text, not as markup. {reason} follows a full stop in
 * NIMBRA_PROMPT_FORM_FAILED, so it should be a whole sentence there, while in
 * NIMBRA_PROMPT_REWRITE_FAILED it follows a colon.
 */
export const NIMBRA_MESSAGES: MessageTable = {
  NIMBRA_PROMPT_BASE_FORM: [
    '当前 Nimbra 输入使用文生／关键帧三段式。请按顺序填写非空字段：integrated_multimodal_description、overall_soundscape、non_diegetic_music。',
    'This Nimbra prompt needs three fields, in this order and none empty: integrated_multimodal_description, overall_soundscape, non_diegetic_music.',
  ],
  NIMBRA_PROMPT_REF_FORM: [
    '当前 Nimbra 输入使用完整参考六段式。请按顺序填写非空字段：subject_definitions、summary、retention_analysis、detailed_description、overall_soundscape、non_diegetic_music。',
    'This Nimbra prompt needs six fields, in this order and none empty: subject_definitions, summary, retention_analysis, detailed_description, overall_soundscape, non_diegetic_music.',
  ],
  NIMBRA_PROMPT_SPEAKER: [
    'Nimbra 对白需要稳定说话者标记，如 (S1)，请保留逐字台词再提交。',
    'Spoken lines need a mark for who speaks, such as (S1). Keep the lines word for word.',
  ],
  NIMBRA_PROMPT_CHINESE_LINE: [
    'Nimbra 中文对白请使用 <d>[Chinese]逐字台词</d>，声音描述写在标签外。',
    'Write Chinese lines as <d>[Chinese]…</d>, and describe the voice outside the tags.',
  ],
  NIMBRA_PROMPT_ENGLISH: [
    'Nimbra 描述段请使用英文。保留对白原文，并用英文双引号标出画面中的原文。',
    'Descriptions have to be in English. Keep spoken lines as they are, and put text in the picture between straight double quotes.',
  ],
  NIMBRA_PROMPT_LIPS: [
    'Nimbra 画外旁白需要明确画面内人物嘴唇闭合，请按官方旁白格式修正后提交。',
    'With a voice-over, say that the lips of whoever is in the picture remain closed.',
  ],
  NIMBRA_PROMPT_SERVICE_MISSING: [
    'Nimbra 提示词服务未启动。',
    'Prompts for Nimbra can’t be written in this window.',
  ],
  NIMBRA_PROMPT_BRIEF_REQUIRED: ['请描述要生成的视频画面。', 'Describe the video first.'],
  NIMBRA_PROMPT_AGENT_MISSING: [
    '无法读取当前项目的 Agent 设置，尚未生成视频。',
    'No language model is set up that could write the prompt. Nothing was made yet.',
  ],
  NIMBRA_PROMPT_GUIDE_MISSING: [
    '无法读取当前 Nimbra 模式的官方提示词指南。',
    'The guide for prompts of this kind can’t be read.',
  ],
  NIMBRA_OFFICIAL_GUIDE_UNAVAILABLE: [
    'Nimbra 官方提示词指南缺失、已停用或已被更改。请在 Skill 页启用“ComfyUI Nimbra 工作流”。',
    'The guide for Nimbra prompts is missing, switched off or was changed. Switch on “ComfyUI Nimbra workflow” among the skills.',
  ],
  NIMBRA_PROMPT_FORM_FAILED: [
    'Agent 未能整理出有效的 Nimbra 提示词。{reason}',
    'The language model didn’t write a prompt that Nimbra takes. {reason}',
  ],
  NIMBRA_PROMPT_REWRITE_FAILED: [
    'Nimbra 提示词增强未完成：{reason}',
    'The prompt for Nimbra could not be written: {reason}',
  ],
  NIMBRA_CONTINUITY_CLASSES_MISSING: [
    '这个工作流不能连续生成镜头，缺少节点：{classes}。请换用可保存尾帧的工作流。',
    'Clips can’t go on from each other with this workflow. It lacks these nodes: {classes}. Choose one that saves the last frame.',
  ],
};
