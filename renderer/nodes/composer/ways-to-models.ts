import { getLocalBackend } from '../../backend/local-backend.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { openGenerationModels } from '../../settings/open-model-settings.ts';
import type { MenuItem } from '../../ui/surfaces/menu.tsx';
import { openSettings } from '../../ui/text/said-text.tsx';

type Known = Pick<GenerationModelOption, 'missingBytes' | 'lacksComfy'>;

const canRun = ({ missingBytes, lacksComfy }: Known): boolean => missingBytes === undefined && !lacksComfy;

/** A service in the cloud is offered only once somebody has chosen it in the settings. Who has nothing yet gets there at once. */
export function waysToMoreModels(mediaKind: string, options: readonly Known[]): MenuItem[] {
  // They make 3D models for agents only, and a browser keeps no keys.
  const hasServices = mediaKind !== '3d' && getLocalBackend().offers('saveMediaProviderCredential');
  const isFirst = hasServices && !options.some(canRun);
  const more: MenuItem = {
    id: 'more-models',
    label: isFirst ? '添加云端服务…' : hasServices ? '更多模型和云端服务…' : '更多模型…',
    ...(isFirst && { detail: '无需安装' }),
    actionId: 'canvas.composer.more-models',
    onSelect: () => openGenerationModels(mediaKind, isFirst ? 'cloud' : undefined),
  };
  const comfy: MenuItem = {
    id: 'comfyui',
    label: '设置 ComfyUI…',
    detail: '免费，在此电脑上生成',
    actionId: 'canvas.composer.set-up-comfyui',
    onSelect: () => openSettings('comfyui'),
  };
  const ways = options.some(({ lacksComfy }) => lacksComfy) ? [more, comfy] : [more];
  return hasServices ? ways : ways.reverse();
}
