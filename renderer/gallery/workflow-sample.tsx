/*
 * Draws the card of a workflow that waits for approval: media previews, parameters to edit and an
 * approval control, from fixed sample data and a few flags given from outside. Edits are kept by
 * parameter key and laid over the sample values, so the constants stay as they are. A decision or
 * an expired sample disables the approval control; the plain parameter fields are disabled by
 * expiry alone.
 */
import { useState } from 'react';
import { listOf, textOf } from '../../config/contracts/json-values.ts';
import type { ParamHint } from '../agent/controller/question-settings.ts';
import { ApprovalControl } from '../agent-chat/approval-control.tsx';
import { AttachmentPreview } from '../agent-chat/parts/file-views.tsx';
import { ParamChip, ParamField } from '../agent-chat/parts/param-field.tsx';

import { EditablePromptBlock } from '../agent-chat/parts/prompt-block.tsx';
import { useSampleText } from './sample-text.ts';

/**
 * The value is text whatever the parameter holds, because text is what gets edited; originalValue
 * can carry the typed counterpart, such as false beside 'false'.
 */
interface Parameter {
  key: string;
  label: string;
  /**
   * Chooses the component: 'text' gives EditablePromptBlock, 'chip' gives ParamChip, and leaving
   * it out gives ParamField, the only one of the three that receives hint and originalValue.
   */
  control?: 'text' | 'chip';
  value: string;
  originalValue?: unknown;
  hint?: ParamHint;
}

const SCENES = ['海边的清晨', '船工的手', '海鸥'];
/**
 * The first two of three scenes, so the batch of prompts starts with '海鸥' offered but not chosen.
 */
const CHOSEN = SCENES.slice(0, 2);
const STYLE = '冷色调，颗粒感轻微，低机位，地平线压低，画面安静而开阔，留出标题位置。';
/**
 * Keys must be unique, since they serve as React keys and as keys of the edits. Lists are written
 * as JSON text: '["101","202"]' holds strings, while its originalValue holds the numbers 101 and
 * 202.
 */
const PARAMETERS: readonly Parameter[] = [
  {
    key: 'prompt',
    label: '正向提示词',
    control: 'text',
    value: '清晨的海边，薄雾，远处一艘小船，低机位，冷色调，电影感构图。',
  },
  { key: 'steps', label: '采样步数', control: 'text', value: '28' },
  { key: 'seed', label: '随机种子', control: 'chip', value: '随机' },
  {
    key: 'negative',
    label: '负向提示词',
    value: '低质量，模糊，多余手指',
    hint: { type: 'string', multiline: true },
  },
  { key: 'guidance', label: '引导强度', value: '7.5', hint: { type: 'range', min: 1, max: 20 } },
  { key: 'hires', label: '高清修复', value: 'false', originalValue: false, hint: { type: 'boolean' } },
  {
    key: 'sampler',
    label: '采样器',
    value: 'euler',
    hint: { type: 'enum', values: ['euler', 'dpmpp_2m', 'ddim'] },
  },
  {
    key: 'prompts',
    label: '批量提示词',
    value: JSON.stringify(CHOSEN),
    originalValue: CHOSEN,
    hint: { type: 'enum', values: SCENES, description: '按批次逐条选择' },
  },
  { key: 'styles', label: '风格列表', value: JSON.stringify([STYLE]), originalValue: ['水彩'] },
  { key: 'seeds', label: '种子列表', value: '["101","202"]', originalValue: [101, 202] },
  { key: 'width', label: '宽度', value: '1024', hint: { type: 'string' } },
  { key: 'height', label: '高度', value: '1024', hint: { type: 'string' } },
];
/**
 * The key is what uploadingKeys refers to: ['video'] puts only the second preview into loading,
 * while issueUploading does so for both.
 */
const MEDIA = [
  { key: 'image', filename: '参考图片', fileType: 'image' },
  { key: 'video', filename: '参考视频', fileType: 'video' },
];
const CHECKING = '正在检查工作流输入和模型…';
/**
 * Shown for every preflight other than 'checking', undefined included.
 */
const MISSING = '正在检查工作流输入和模型：本地未检测到所需模型文件，确认后仍会尝试运行。';

/** What can be told of it from outside. */
export interface SampleWorkflow {
  /**
   * Everything arrives as unknown and is narrowed where it is read: the flags count only when
   * exactly true, and uploadingKeys goes through listOf.
   */
  readonly workflow?: unknown;
  readonly preflight?: unknown;
  readonly expired?: unknown;
  readonly draftLoading?: unknown;
  readonly issueUploading?: unknown;
  readonly uploadingKeys?: unknown;
}

/** A workflow before it runs, with all that can be changed of it. */
export function WorkflowSample({ sample }: { sample: SampleWorkflow }) {
  const t = useSampleText();
  // Holds only the parameters that were touched; the others fall back to their sample value.
  const [edited, setEdited] = useState<Readonly<Record<string, string>>>({});
  // The key of the chip being edited, or '' for none, so at most one is open at a time.
  const [openChip, setOpenChip] = useState('');
  const [decision, setDecision] = useState('');
  const { workflow, preflight, draftLoading, issueUploading } = sample;
  const isExpired = sample.expired === true;
  const uploading = listOf(sample.uploadingKeys);
  return (
    <section className="agent-card" data-simulated-workflow="" aria-busy={draftLoading === true}>
      <header>
        <strong>{textOf(workflow) || t('ComfyUI 工作流')}</strong>
        <small>12 · 1/3</small>
      </header>
      <p>{t(preflight === 'checking' ? CHECKING : MISSING)}</p>
      <div className="agent-row">
        {MEDIA.map(({ key, filename }) => (
          <AttachmentPreview
            key={key}
            filename={t(filename)}
            loading={issueUploading === true || uploading.includes(key)}
          />
        ))}
      </div>
      {PARAMETERS.map(({ key, label, control, value: usual, ...rest }) => {
        // What the three components need alike. The ?? lets an emptied text stand: once the steps
        // are cleared, edited.steps is '' and the field doesn't jump back to '28'.
        const own = {
          paramKey: key,
          value: edited[key] ?? usual,
          // Copies the earlier edits first, so a change to one key keeps the rest and React gets a
          // new object.
          onChange: (next: string) => setEdited({ ...edited, [key]: next }),
        };
        // A chip takes its label as a prop, which is why the small heading is left out for it.
        return (
          <div key={key}>
            {control !== 'chip' && <small>{t(label)}</small>}
            {control === 'text' && <EditablePromptBlock {...own} rows={key === 'prompt' ? 4 : 1} />}
            {control === 'chip' && (
              <ParamChip
                {...own}
                label={t(label)}
                editing={openChip === key}
                onToggleEdit={() => setOpenChip(openChip === key ? '' : key)}
              />
            )}
            {!control && <ParamField {...own} {...rest} disabled={isExpired} />}
          </div>
        );
      })}
      <footer>
        <ApprovalControl disabled={isExpired || decision !== ''} onDecision={setDecision} />
      </footer>
    </section>
  );
}
