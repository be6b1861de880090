/*
 * Chooses the picture that a storyboard is drawn from, and leads older settings with another kind
 * of source over to pictures. What is shown is derived from the settings, with the node's own
 * picture as fallback, and nothing is written until the user acts. Every change goes through
 * `take`, which hands whole settings to `onChange` and drops the old model binding on the way.
 */
import { type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { useHasChat } from '../../../chat/add-to-chat.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { imageOptions, useProjectImages } from './project-images.ts';
import { ToolSelect } from './tool-select.tsx';

export interface StoryboardSourceFieldsProps {
  projectId: string;
  /** Of the picture that the node shows. */
  assetId: string;
  settings: JsonObject;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
}

/** What the shots are drawn from. Older plans may name something else than a picture. */
export function StoryboardSourceFields(props: StoryboardSourceFieldsProps) {
  const { projectId, assetId, settings, disabled, onChange } = props;
  const t = useTranslate();
  const hasChat = useHasChat();
  const { images, error } = useProjectImages(projectId);
  // Settings without a kind count as a picture source.
  const kind = textOf(settings.storyboardSourceKind) || 'image';
  const isImage = kind === 'image';
  // For another kind the list is empty, which also disables the asset select until the kind is
  // changed.
  const listed = isImage ? images : [];
  // The node's picture stands in only for a picture source. For another kind it would pass for a
  // choice that was never saved.
  const selected = textOf(settings.storyboardSourceAssetId) || (isImage ? assetId : '');
  // False also when the saved picture has since been hidden or removed; the select then shows its
  // prompt.
  const isListed = listed.some((image) => image.assetId === selected);
  // True as well for a picture source that still carries a model id. In that case a listed picture
  // can be confirmed with the button, which saves it again without that id.
  const isOlder = !isImage || Boolean(settings.storyboardModelAssetId);

  const take = (patch: JsonObject) => {
    // Taken out by destructuring, since a patch laid over the settings could not remove the key.
    const { storyboardModelAssetId: _, ...others } = settings;
    onChange({ ...others, ...patch });
  };
  // Needs no argument, as 'image' is the only kind that can be picked. It prefers the node's own
  // picture, then the first listed one. Without any pictures the id becomes undefined, and
  // `selected` falls back to `assetId`.
  const takeImages = () => {
    const own = images.find((image) => image.assetId === assetId) ?? images[0];
    take({ storyboardSourceKind: 'image', storyboardSourceAssetId: own?.assetId });
  };
  const saved = t(kind === 'model' ? '已保存：3D 模型（请重新选择）' : '已保存：手绘静帧（请重新选择）');
  return (
    <div className="image-tool-group">
      <ToolSelect
        label="分镜来源"
        name="分镜来源类型"
        value={kind}
        options={[
          ...(isImage ? [] : [{ value: kind, label: saved, disabled: true }]),
          { value: 'image', label: '图片' },
        ]}
        disabled={disabled}
        actionId="canvas.storyboard-grid.source-kind"
        onChange={takeImages}
      />
      <ToolSelect
        label="工程素材"
        name="分镜来源素材"
        value={isListed ? selected : ''}
        options={[...(isListed ? [] : [{ value: '', label: '请选择工程素材' }]), ...imageOptions(listed)]}
        disabled={disabled || listed.length === 0}
        actionId="canvas.storyboard-grid.source-asset"
        onChange={(storyboardSourceAssetId) => take({ storyboardSourceAssetId })}
      />
      {isOlder && (
        <p role="status">
          {t('旧来源绑定已保留。图片分镜请重新选择图片；手绘分镜请让 Agent 在手绘节点直接绘制。')}
        </p>
      )}
      {isOlder && isImage && isListed && (
        <Button
          size="s"
          disabled={disabled}
          actionId="canvas.storyboard-grid.use-image-model"
          onClick={() => take({ storyboardSourceKind: 'image', storyboardSourceAssetId: selected })}
        >
          {t('使用所选图片生成')}
        </Button>
      )}
      {error ? (
        <p role="status">{t(error)}</p>
      ) : (
        isImage && images.length === 0 && <p role="status">{t('请先保存图片到当前工程。')}</p>
      )}
      {hasChat && (
        <p role="status">{t('图片直接作为图像模型的参考输入；手绘分镜由 Agent 绘制可编辑笔画。')}</p>
      )}
    </div>
  );
}
