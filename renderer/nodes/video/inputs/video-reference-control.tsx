/*
 * Draws one control for one connected input, chosen by what the input is to the model. A film
 * among the active inputs gets a switch for its sound, a picture gets a choice of role, and
 * anything else gets nothing. Both write through `useFrameInputs`, so what is shown comes from the
 * node's data and not from state held here.
 */
import { Volume2, VolumeX } from 'lucide-react';
import { useCanvasCards, useCanvasImages } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ConnectedReference } from '../../../canvas-view/cards/connected-inputs.tsx';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import type { NodeModelProduct } from '../../../media-actions/generation-model-option.ts';
import { Icon } from '../../../ui/controls/icon.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import type { FrameRole } from '../derived/derived-nodes.ts';
import { usesSound } from './selected-inputs.ts';
import { useFrameInputs } from './use-frame-inputs.ts';

const ROLES: readonly { value: FrameRole; label: string }[] = [
  { value: 'reference', label: '参考图' },
  { value: 'first-frame', label: '首帧' },
  { value: 'last-frame', label: '尾帧' },
];

export interface VideoReferenceControlProps {
  node: ProjectedNode;
  product: NodeModelProduct | undefined;
  reference: ConnectedReference;
}

/** What a connected picture or film is to the film that is made from it. */
export function VideoReferenceControl({ node, product, reference }: VideoReferenceControlProps) {
  const t = useTranslate();
  const { locked } = useCanvasCards();
  const images = useCanvasImages(node.id);
  const frames = useFrameInputs(node, product);
  const { nodeId, title } = reference;
  // Asked of the active inputs and not of `reference`: a film that the current mode doesn't use
  // falls through to the picture branch.
  const isFilm = frames.active.some(({ nodeId: id, kind }) => id === nodeId && kind === 'video');
  if (isFilm) {
    // Sound counts as on until the stored input says `includeAudio: false`, so a film with no
    // stored input shows as on.
    const isOn = usesSound(frames.selection?.inputs, nodeId);
    return (
      <button
        type="button"
        className="video-sound-switch"
        aria-pressed={isOn}
        aria-label={t('使用视频原声：{title}', { title })}
        data-hover-label={t(isOn ? '使用视频原声' : '不使用视频原声')}
        disabled={locked}
        onClick={() => frames.toggleSound(nodeId)}
      >
        <Icon icon={isOn ? Volume2 : VolumeX} size="menu" />
        {t('原声')}
      </button>
    );
  }
  // The image entry supplies the address that is handed on with the role; without one there is
  // nothing to set, and no control is drawn.
  const source = images.find(({ id, kind }) => id === nodeId && kind === 'image');
  if (!source) return null;
  return (
    <SettingsSelect
      compact
      label="画面用途"
      value={reference.role ?? 'reference'}
      options={ROLES}
      disabled={locked}
      actionUiId="canvas.video-node.frame-role"
      onChange={(role) => frames.setVideoFrameImage(role as FrameRole, nodeId, source.url)}
    />
  );
}
