/*
 * Draws the frame around an open image tool: header, preview, options, status line and the two
 * buttons. The props extend ToolState, so they are passed whole to canApply, applyLabel and
 * appliedSettings, which decide about the main button. Changes leave through onChange with the
 * tool's id and its settings; an undefined id means closing. With the redraw layout the panel
 * draws its own preview, where the way of redrawing can be switched, in place of the one it was
 * given.
 */
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { type Failure, isFailure } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import type { MediaInspectionPreview } from '../../../media/use-inspection-preview.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { ImageToolHandles } from '../handles/image-tool-handles.tsx';
import { ZoomableImagePreview } from '../handles/zoomable-image-preview.tsx';
import { appliedSettings, applyLabel, canApply, findsSubject, type ToolState } from './apply-tool.ts';
import type { ImageTool } from './image-tools.tsx';
import './image-tool-panel.css';

/**
 * The panel expects ToolState and its own props to describe the same moment: label, button and
 * handed-over settings are all worked out from this one object.
 */
export interface ImageToolPanelProps extends ToolState {
  looks: ImageTool;
  /** No tool closes the panel; the settings stay. */
  onChange: (tool: string | undefined, settings: JsonObject) => void;
  onApply: (tool: string, settings: JsonObject) => void;
  /**
   * Called with true when a drawing on the picture starts and with false when it ends, so that the
   * owner can treat it as one edit.
   */
  onGesture?: (isUnderWay: boolean) => void;
  previewUrl: string;
  size?: Size;
  /**
   * Its url is laid over the picture as the selected area.
   */
  selection: MediaInspectionPreview;
  readOnly: boolean;
  /** What went wrong with the last run. */
  problem?: Failure | string;
  /** What is still missing before it can run. */
  hint?: Failure;
  /** The picture may be redrawn whole, or where it is marked. */
  hasRedrawLayout: boolean;
  /** Stands on the left, beside the settings. */
  preview?: ReactNode;
  fields?: ReactNode;
  options?: ReactNode;
  /** How far the run is, with a way to stop it. */
  progress?: ReactNode;
}

/** Before anybody has done anything wrong, it only says what comes first. */
const missing = (hint: Failure | undefined): Failure | string =>
  isFailure(hint?.values.reason) ? hint.values.reason : (hint ?? '');

/** The one open tool of a picture. It keeps nothing itself: every change goes to the card at once. */
export function ImageToolPanel(props: ImageToolPanelProps) {
  const { tool, looks, settings, onChange, readOnly, isPreviewReady, hasRedrawLayout, preview } = props;
  const t = useTranslate();
  // Sets the mark by which the floating window knows its drag handle. Without it the header can't
  // be used for dragging.
  const isMovable = hasRedrawLayout || looks.onImage || findsSubject(tool);
  // A null preview also counts as one, since only undefined is asked for. In the wide layout the
  // fields aren't drawn; options appear in both.
  const isWide = hasRedrawLayout || preview !== undefined;
  // Hands back the very object it was given. ImageToolWorkspace compares by identity and so knows
  // that there is nothing to write.
  const close = () => onChange(undefined, settings);
  // The settings are worked out at the click. If that gives undefined, as for a storyboard whose
  // plan can't be built, nothing is run. The check of the cut-out's binding isn't repeated here:
  // it is made by canApply, through the disabled button.
  const apply = () => {
    const applied = appliedSettings(props);
    if (applied) props.onApply(tool, applied);
  };
  // The first reason that holds is shown: no preview, then a locked canvas, then what is still
  // missing. A problem of the last run takes the place of all three in the footer and is announced
  // as an alert.
  const status = !isPreviewReady
    ? '预览尚未就绪，执行入口暂不可用；原素材与设置会保留。'
    : readOnly
      ? '当前画布暂不可编辑；原素材与设置会保留。'
      : missing(props.hint);
  return (
    <section
      className="image-tool-panel"
      aria-label={t('图像编辑工具')}
      data-tool={tool}
      data-redraw-layout={isWide || undefined}
    >
      <header data-floating-panel-drag-handle={isMovable ? '' : undefined}>
        <h2 data-action-ui-id={tool === 'layers' ? 'canvas.layer-decompose-prompt.tool-label' : undefined}>
          {t(looks.label)}
        </h2>
        <IconButton
          icon={X}
          label="关闭图像工具"
          actionId={looks.closeActionId ?? 'canvas.enhance-image.cancel'}
          onClick={close}
        />
      </header>
      <div
        className="image-tool-body"
        data-action-ui-id={tool === 'watermark' ? 'canvas.watermark.scroll-area' : undefined}
      >
        {isWide && (
          <div className="image-tool-preview">{hasRedrawLayout ? <EditedPreview {...props} /> : preview}</div>
        )}
        <div className="image-tool-options">
          {!isWide && props.fields}
          {props.options}
        </div>
      </div>
      <footer>
        {props.progress}
        {(props.problem || status) && (
          <p role={props.problem ? 'alert' : 'status'}>{t(props.problem || status)}</p>
        )}
        <Button
          actionId={tool === 'watermark' ? 'canvas.watermark.cancel' : `canvas.image-tool.${tool}.cancel`}
          onClick={close}
        >
          {t('取消')}
        </Button>
        <Button
          look="primary"
          busy={props.isBusy && !readOnly}
          disabled={!canApply(props)}
          actionId={looks.applyActionId ?? 'canvas.enhance-image.submit'}
          onClick={apply}
        >
          {t(applyLabel(props, looks.applyLabel))}
        </Button>
      </footer>
    </section>
  );
}

/** The picture with the three ways of redrawing it. */
function EditedPreview(props: ImageToolPanelProps) {
  // Here the tool's id doubles as the chosen way of redrawing, so switching the way means opening
  // another tool with the same settings.
  const { tool, settings, onChange, previewUrl, readOnly, size, selection, isBusy } = props;
  // While a cell is being replaced the picture can be looked at but not drawn on.
  const isEditing = props.isEditingOnImage && !props.replacesCell;
  // Any id other than annotate or erase is shown as the whole picture, so the choice has a value
  // in every case.
  const chosen = tool === 'annotate' || tool === 'erase' ? tool : 'redraw';
  // Marking needs a picture to mark on, whereas redrawing the whole can be chosen without a
  // preview.
  const isMarkingOff = readOnly || !previewUrl;
  return (
    <>
      <SegmentedChoice
        label="预览编辑方式"
        value={chosen}
        items={[
          { value: 'redraw', label: '整图', disabled: readOnly },
          { value: 'annotate', label: '选区', disabled: isMarkingOff },
          { value: 'erase', label: '蒙版', disabled: isMarkingOff },
        ]}
        onChange={(next) => next !== tool && onChange(next, settings)}
      />
      {previewUrl && (
        <ZoomableImagePreview key={props.sourceAssetId || previewUrl} url={previewUrl} isEditing={isEditing}>
          {isEditing && (
            <ImageToolHandles
              tool={tool}
              selectionUrl={selection.url}
              settings={settings}
              size={size}
              disabled={isBusy || readOnly}
              onChange={(next) => onChange(tool, next)}
              onGesture={props.onGesture}
            />
          )}
        </ZoomableImagePreview>
      )}
    </>
  );
}
