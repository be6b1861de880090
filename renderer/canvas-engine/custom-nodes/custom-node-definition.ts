// What a kind of node declares that a user or an agent made.
import type {
  CustomNodeDataType,
  CustomNodePreviewKind,
} from '../../../config/canvas-model/kinds/custom-nodes.ts';

/**
 * The shape of one declared kind of node, made of plain values so that the registry can store it
 * as JSON, with one ready-made definition beside it.
 */
export interface CustomNodeDefinition {
  id: string;
  name: string;
  description: string;
  instruction: string;
  inputTypes: CustomNodeDataType[];
  outputTypes: CustomNodeDataType[];
  formats: string[];
  previewKind: CustomNodePreviewKind;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
}

/**
 * Its id lacks the custom-node prefix of generated ids, so the two can't coincide.
 */
export const MODEL_GENERATION_PRESET: CustomNodeDefinition = {
  id: 'builtin-model-generation',
  name: '3D 模型',
  description: '连接参考图片，生成可预览的 3D 文件',
  instruction: '使用已连接的图片资产生成 3D 模型，不创建占位资产。',
  inputTypes: ['frame'],
  outputTypes: ['asset'],
  formats: ['glb', 'gltf'],
  previewKind: 'model',
  enabled: true,
  createdAt: 0,
  updatedAt: 0,
};
