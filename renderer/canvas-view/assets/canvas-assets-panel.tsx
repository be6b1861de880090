/*
 * Shows the asset browser either embedded, where it fills its container, or floating, with a form
 * and a size of its own. The floating section keeps whether it is compact or full and hands that
 * to the size hook, which gives back the ref to attach, the measured size and the props of each
 * resize handle. Its owner decides what closing means.
 */
import { Maximize2, Minimize2, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { AssetBrowser, type AssetBrowserProps } from './asset-browser.tsx';
import type { PanelForm } from './panel-size.ts';
import { useAssetsPanelSize } from './use-assets-panel-size.ts';
import './canvas-assets-panel.css';

export interface CanvasAssetsPanelProps extends AssetBrowserProps {
  /** It fills the place it stands in; otherwise it floats over the canvas. */
  embedded?: boolean;
  onClose?(): void;
}

/** The media of the project: to find, to add to and to clear up. */
export function CanvasAssetsPanel({ embedded = false, onClose, ...browser }: CanvasAssetsPanelProps) {
  return embedded ? (
    <section className="assets-panel" data-form="embedded" data-action-ui-id="canvas.assets-panel">
      <AssetBrowser {...browser} isWide />
    </section>
  ) : (
    <FloatingPanel onClose={() => onClose?.()} {...browser} />
  );
}

function FloatingPanel({ onClose, ...browser }: AssetBrowserProps & { onClose(): void }) {
  const t = useTranslate();
  const [form, setForm] = useState<PanelForm>('compact');
  // The size is null until the surroundings are measured after the first render. The section is
  // then rendered invisible rather than left out, because the hook needs its element to find what
  // to measure.
  const { panel, size, handle } = useAssetsPanelSize(form);
  const isFull = form === 'full';
  return (
    <section
      ref={panel}
      className="assets-panel"
      data-form={form}
      data-canvas-control=""
      data-covers-canvas=""
      data-action-ui-id="canvas.assets-panel"
      aria-label={t('资产')}
      style={size ? { width: size.width, height: size.height } : { visibility: 'hidden' }}
      onKeyDown={(event) => {
        // Dialogs of the panel are its children here, but not on the page.
        const isOwn = event.currentTarget.contains(event.target as Element);
        // An Escape that something inside has already handled, or that belongs to an input method
        // still composing text, must not close the panel.
        const isTaken = event.defaultPrevented || isComposing(event.nativeEvent);
        if (isOwn && event.key === 'Escape' && !isTaken) onClose();
        // Holds back every key, also those that bubble up from dialogs through the React tree, so
        // that React ancestors don't act on typing done here.
        event.stopPropagation();
      }}
    >
      <AssetBrowser {...browser}>
        <IconButton
          icon={isFull ? Minimize2 : Maximize2}
          label={isFull ? '缩小面板' : '展开面板'}
          actionId="canvas.assets-form"
          onClick={() => setForm(isFull ? 'compact' : 'full')}
        />
        <IconButton icon={X} label="关闭" actionId="canvas.assets-close" onClick={onClose} />
      </AssetBrowser>
      <ResizeHandle label="调整面板宽度" {...handle('width')} />
      {!isFull && <ResizeHandle label="调整面板高度" {...handle('height')} />}
      {!isFull && <ResizeHandle label="调整面板大小" {...handle('both')} />}
    </section>
  );
}

type HandleProps = ReturnType<ReturnType<typeof useAssetsPanelSize>['handle']> & { label: string };

function ResizeHandle({ label, ...handlers }: HandleProps) {
  const t = useTranslate();
  return <button type="button" className="assets-panel-handle" aria-label={t(label)} {...handlers} />;
}
