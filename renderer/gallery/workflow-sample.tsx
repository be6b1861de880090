import { useState } from 'react';
import { textOf } from '../../config/contracts/json-values.ts';
import { FileChip } from '../agent-chat/parts/file-views.tsx';
import { ParamField } from '../agent-chat/parts/param-field.tsx';
import type { ParamHint } from '../agent-chat/parts/param-values.ts';
import { useSampleText } from './sample-text.ts';

interface Parameter {
  key: string;
  label: string;
  value: string;
  originalValue?: unknown;
  hint?: ParamHint;
}

const SCENES = ['海边的清晨', '船工的手', '海鸥'];
const CHOSEN = SCENES.slice(0, 2);
const STYLE = '冷色调，颗粒感轻微，低机位，地平线压低，画面安静而开阔，留出标题位置。';
const PARAMETERS: readonly Parameter[] = [
  {
    key: 'prompt',
    label: '正向提示词',
    value: '清晨的海边，薄雾，远处一艘小船，低机位，冷色调，电影感构图。',
  },
  { key: 'steps', label: '采样步数', value: '28' },
  { key: 'seed', label: '随机种子', value: '随机' },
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
const MEDIA = [
  { filename: '参考图片', fileType: 'image' },
  { filename: '参考视频', fileType: 'video' },
];

/** A workflow before it runs, with all that can be changed of it. */
export function WorkflowSample({ workflow }: { workflow: unknown }) {
  const t = useSampleText();
  const [edited, setEdited] = useState<Readonly<Record<string, string>>>({});
  return (
    <section className="agent-card" data-simulated-workflow="">
      <header>
        <strong>{textOf(workflow) || t('ComfyUI 工作流')}</strong>
        <small>12 · 1/3</small>
      </header>
      <p>{t('正在检查工作流输入和模型：本地未检测到所需模型文件，确认后仍会尝试运行。')}</p>
      <div className="agent-row">
        {MEDIA.map(({ filename, fileType }) => (
          <FileChip key={filename} filename={t(filename)} fileType={fileType} />
        ))}
      </div>
      {PARAMETERS.map(({ key, label, value, ...rest }) => (
        <div key={key}>
          <small>{t(label)}</small>
          <ParamField
            paramKey={key}
            value={edited[key] ?? value}
            onChange={(next) => setEdited({ ...edited, [key]: next })}
            {...rest}
          />
        </div>
      ))}
    </section>
  );
}
