/*
 * Shows a 3D model that can be turned and takes pictures of it into a project. One effect fetches,
 * hashes and parses the model and builds a viewer; viewer and hash then sit together in a ref that
 * the rotation effect, the save and the reset button use. Changes of the camera or of the
 * reference mode are handed to onModelViewChange and not kept here. A save photographs four views
 * or, when storyboard settings are given, exports by that plan. A failed load puts a notice in the
 * view, a failed save a line in the bar.
 */
import { Grid2x2, ImageIcon, RotateCcw, TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { sha256BytesHex } from '../../../config/contracts/values/sha256.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { type ModelCamera, resourceModelCamera, resourceModelRotation } from '../resources/model-view.ts';
import type { ModelFormat } from '../resources/preview-kind.ts';
import { resourceAssetHref } from '../resources/resource-address.ts';
import { requestResourcePreview } from '../resources/resource-preview-request.ts';
import { isUncertainImport, type ModelPictures } from './model-pictures.ts';
import './model-resource-preview.css';
import { createModelViewer, type ModelViewer } from './model-viewer.ts';
import { parseModelBytes } from './parse-model.ts';

export type ModelReferenceMode = 'four-view' | 'current-view';

/** What the model's node keeps of how it is looked at. */
export interface ModelViewChange {
  modelPreviewCamera?: ModelCamera;
  /**
   * The asset that was current when the model finished loading, so a camera is recorded with the
   * model it was set on.
   */
  modelPreviewCameraAssetId?: string;
  modelReferenceMode?: ModelReferenceMode;
}

export interface ModelViewProps {
  modelCamera?: unknown;
  modelReferenceMode?: unknown;
  onModelViewChange?: (change: ModelViewChange) => void;
  /** Takes its pictures into the project. */
  modelPictures?: ModelPictures;
}

export interface ModelResourcePreviewProps extends ModelViewProps {
  source: string;
  format?: ModelFormat;
  label: string;
  modelRotation?: unknown;
  projectId?: string;
  /** Of the model's node. */
  canvasId?: string;
  sourceAssetId?: string;
  sourceNodeId?: string;
  storyboardSettings?: Readonly<Record<string, unknown>>;
}

/**
 * Text exists only in the states that have something to say; for the saving states below, the bar
 * tests for that field to decide whether to show an outcome.
 */
type Loading = { state: 'loading' | 'ready' } | { state: 'error'; text: Said };
type Saving =
  | { state: 'idle' | 'saving' }
  | { state: 'saved'; text: Said; href: string }
  | { state: 'error' | 'uncertain'; text: Said };

const LOADING: Loading = { state: 'loading' };
const IDLE: Saving = { state: 'idle' };
const PLACE = { x: 120, y: 120 };

/** A 3D model that can be turned. Its pictures become part of the project. */
export default function ModelResourcePreview(props: ModelResourcePreviewProps) {
  const { source, format, label, modelRotation, onModelViewChange, storyboardSettings } = props;
  const t = useTranslate();
  const name = t('{label} 3D 模型', { label });
  const viewport = useRef<HTMLDivElement>(null);
  // Filled once the model is shown and emptied when it goes. The object also serves as a token by
  // which a save knows whether its model is still the one on show.
  const viewer = useRef<{ shown: ModelViewer; sha256: string }>(null);
  // Holds the props of the last render, so late callbacks reach the present handlers without being
  // dependencies of the load effect, which would load the model again.
  const latest = useRef(props);
  latest.current = props;
  const [loading, setLoading] = useState<Loading>(LOADING);
  const [saving, setSaving] = useState<Saving>(IDLE);

  // A change of name loads afresh too, since the viewer gets its label when it is made.
  useEffect(() => {
    const abort = new AbortController();
    setLoading(LOADING);
    setSaving(IDLE);
    openModel(source, format, abort.signal)
      .then(({ model, sha256 }) => {
        const { modelCamera, modelRotation: rotation, sourceAssetId } = latest.current;
        const shown = createModelViewer({
          model,
          viewport: viewport.current!,
          rotation,
          label: name,
          camera: soundCamera(modelCamera),
          onView: (modelPreviewCamera) =>
            latest.current.onModelViewChange?.({
              modelPreviewCamera,
              modelPreviewCameraAssetId: sourceAssetId,
            }),
        });
        viewer.current = { shown, sha256 };
        setLoading({ state: 'ready' });
      })
      .catch((error: unknown) => {
        // Cleanup makes a load that is under way reject. That is no failure to show, and its text
        // would otherwise land on the load that followed.
        if (!abort.signal.aborted) setLoading({ state: 'error', text: loadFailure(error) });
      });
    // A load still running disposes of its own model once it sees the abort; a viewer that is
    // already there has to be disposed of here.
    return () => {
      abort.abort();
      viewer.current?.shown.dispose();
      viewer.current = null;
    };
  }, [source, format, name]);

  const isReady = loading.state === 'ready';
  // Joined into a string because effects compare by identity: a new array with the same angles,
  // such as 0,90,0, must not run the effect again.
  const rotation = resourceModelRotation(modelRotation).join(',');
  // Readiness is a dependency because the rotation may change while the model loads, when there is
  // no viewer to turn yet.
  useEffect(() => {
    if (isReady) viewer.current?.shown.setRotation(rotation.split(',').map(Number));
  }, [rotation, isReady]);

  async function save(): Promise<void> {
    // An uncertain outcome blocks further saves until the next load resets the state, because a
    // second try could import the same picture twice.
    if (!viewer.current || saving.state === 'saving' || saving.state === 'uncertain') return;
    setSaving({ state: 'saving' });
    const saved = viewer.current;
    // If another model was loaded or the view closed meanwhile, the viewer differs and the outcome
    // is dropped instead of being shown beside the wrong model.
    const settle = (next: Saving) => viewer.current === saved && setSaving(next);
    try {
      settle(await takePictures(latest.current, saved.shown, saved.sha256));
    } catch (error) {
      const text = error instanceof Error ? failureOf(error) : '多视角图片保存失败';
      settle({ state: isUncertainImport(error) ? 'uncertain' : 'error', text });
    }
  }

  const isFourView = props.modelReferenceMode === 'four-view';
  const heading = Number(storyboardSettings?.storyboardFrontHeadingDegrees ?? 0);
  return (
    <div className="model-view" data-model-preview-state={loading.state} data-model-format={format}>
      <div ref={viewport} className="model-viewport nowheel" />
      {loading.state === 'loading' && (
        <p className="model-view-notice" role="status">
          {t('正在读取 3D 模型…')}
        </p>
      )}
      {loading.state === 'error' && (
        <div className="model-view-notice" role="alert">
          <Icon icon={TriangleAlert} size="hero" />
          <strong>{t('3D 模型无法预览')}</strong>
          <p>{t(loading.text)}</p>
        </div>
      )}
      {isReady && (
        <footer className="model-view-bar">
          <p>
            {storyboardSettings
              ? t('分镜正面基准 {heading}°，请在节点计划中调整', { heading })
              : t('拖动调整机位，下游生图自动使用当前视图')}
          </p>
          {onModelViewChange && !storyboardSettings && (
            <Button
              size="s"
              look="quiet"
              icon={Grid2x2}
              aria-label={t('切换下游参考视图')}
              aria-pressed={isFourView}
              onClick={() =>
                onModelViewChange({ modelReferenceMode: isFourView ? 'current-view' : 'four-view' })
              }
            >
              {t(isFourView ? '参考：四视角' : '参考：当前机位')}
            </Button>
          )}
          <Button
            size="s"
            icon={ImageIcon}
            busy={saving.state === 'saving'}
            disabled={saving.state === 'uncertain'}
            actionId="resource-preview.model.save-views"
            onClick={() => void save()}
          >
            {t(storyboardSettings ? '按分镜计划导出' : '生成四视角图片')}
          </Button>
          <Button size="s" look="quiet" icon={RotateCcw} onClick={() => viewer.current?.shown.resetView()}>
            {t('复位视角')}
          </Button>
          {'text' in saving && (
            <p className="model-view-outcome" role={saving.state === 'saved' ? 'status' : 'alert'}>
              {t(saving.text)}
              {saving.state === 'saved' && (
                <Button
                  size="s"
                  look="quiet"
                  onClick={() =>
                    requestResourcePreview({
                      href: saving.href,
                      label: '四视角图片.png',
                      projectId: props.projectId,
                    })
                  }
                >
                  {t('打开图片')}
                </Button>
              )}
            </p>
          )}
        </footer>
      )}
    </div>
  );
}

async function openModel(source: string, format: ModelFormat | undefined, signal: AbortSignal) {
  // Checked before the fetch, so a model that can not be parsed is not downloaded.
  if (!format) throw failure('model_format_unsupported');
  // An abort ends here too and gets the same failure; the caller tells it apart by the signal, not
  // by the error.
  const answer = await fetch(source, { signal }).catch((cause) => {
    throw failure('model_file_unreadable', {}, { cause });
  });
  if (!answer.ok) throw failure('model_file_unreadable');
  const bytes = await answer.arrayBuffer();
  // Taken from the same bytes that are parsed below, so the hash sent along with the four views
  // belongs to the model in the picture.
  const sha256 = await sha256BytesHex(new Uint8Array(bytes));
  const model = await parseModelBytes(bytes, format);
  // Parsing is not given the signal and can finish after the abort. No viewer will own this model
  // then, so what it holds is released here.
  if (signal.aborted) {
    const { disposeModelTree } = await import('./model-scene.ts');
    disposeModelTree(model);
  }
  // Rejects, so that the caller never builds a viewer from a model that was just disposed of.
  signal.throwIfAborted();
  return { model, sha256 };
}

/** An older or foreign record shows the model from the front. */
function soundCamera(camera: unknown): ModelCamera | undefined {
  try {
    return resourceModelCamera(camera);
  } catch {
    return undefined;
  }
}

async function takePictures(
  props: ModelResourcePreviewProps,
  shown: ModelViewer,
  modelSha256: string,
): Promise<Saving> {
  const { projectId, canvasId, sourceAssetId, sourceNodeId, storyboardSettings, label, modelPictures } =
    props;
  // The pictures are stored and addressed under the project and the model's asset, so a model
  // opened from elsewhere is refused before anything is drawn.
  if (!projectId || !sourceAssetId) {
    throw failure('model_outside_project');
  }
  if (!modelPictures) throw failure('model_pictures_unsavable');
  const modelRotation = resourceModelRotation(props.modelRotation);
  const model = { projectId, canvasId, modelAssetId: sourceAssetId, sourceNodeId, modelRotation };
  const hrefOf = (assetId: string, name: string) => resourceAssetHref(assetId, projectId, name);
  if (!storyboardSettings) {
    // Handed on apart from its viewer, so photograph must work without being called as its method.
    const { photograph } = shown;
    const { assetId, name } = await modelPictures.saveFourViews({ ...model, label, modelSha256, photograph });
    return { state: 'saved', text: '四视角图片已存入工程', href: hrefOf(assetId, name) };
  }
  const settings = storyboardSettings;
  const { assetId, response } = await modelPictures.exportPlan({ ...model, settings, position: PLACE });
  // Without an id there is no address from which the picture could be opened, so this counts as a
  // failure.
  if (!assetId) throw failure('model_storyboard_unnamed');
  const text = response?.recovered ? '已打开相同计划的现有分镜' : '分镜图片已存入工程';
  return { state: 'saved', text, href: hrefOf(assetId, 'storyboard.png') };
}

/**
 * The order matters: known causes are looked for first. A loader's complaint that it has no
 * DRACOLoader matches draco and becomes the advice on compression. Of the rest, a message with
 * Chinese characters is kept as meant for the user, and any other gives way to a general sentence.
 */
function loadFailure(error: unknown): Said {
  if (!(error instanceof Error)) return '3D 模型无法打开';
  const text = messageOf(error);
  if (/draco|ktx2|meshopt/i.test(text)) return '该模型使用暂不支持的压缩格式，请导出为未压缩模型后再打开';
  if (/webgl/i.test(text)) return '当前设备无法显示 3D 画面。';
  // The library's own words help nobody.
  return /[\u4e00-\u9fff]/.test(text) ? failureOf(error) : '模型内容无法解析，请检查文件是否完整或重新导出';
}
