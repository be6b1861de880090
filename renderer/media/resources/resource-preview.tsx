/*
 * Turns a preview request into a tab, loads what its address names, and shows it by the kind that
 * the load answers: picture, player, frame, 3D model, Markdown or plain text. `ResourcePreview`
 * keys the body by the tab's id, so its state starts afresh with another resource. The body takes
 * its content from `useResourcePreviewSource`, which also releases it. HTML with an address runs
 * in `LivePage` under two watchers, while HTML that came as text goes into a frame without
 * scripts. Where a page stands still, letting it run records the agreement and loads the resource
 * again.
 */
import { AudioLines, TriangleAlert } from 'lucide-react';
import { Suspense, useEffect, useMemo, useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import { watchDrawing } from '../held-drawing.ts';
import type { ModelViewProps } from '../models/model-resource-preview.tsx';
import { letRun } from '../running-pages.ts';
import { StandingPage } from '../standing-page.tsx';
import { watchKeyboard } from '../taken-keyboard.ts';
import { useUnplayable } from '../unplayable-media.tsx';
import { type LoadedResource, loadResource } from './load-resource.ts';
import { resourceIdentity } from './resource-address.ts';
import type { ResourcePreviewRequest } from './resource-preview-request.ts';
import { type ResourceTab, resourcePreviewTab } from './resource-preview-tab.ts';
import './resource-preview.css';

const ModelResourcePreview = lazyPart(() => import('../models/model-resource-preview.tsx'));
const MarkdownPage = lazyPart(() => import('./markdown-page.tsx'));

export type ResourcePreviewSource = Partial<LoadedResource> & { error?: Said; loading: boolean };

/** Gives back what it loaded once another tab shows. */
export function useResourcePreviewSource(tab: ResourceTab, attempt = 0): ResourcePreviewSource {
  // The id is kept with the result, so that a result can be told from that of the tab shown
  // before.
  const [state, setState] = useState<ResourcePreviewSource & { id?: string }>({ loading: true });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a resource is known by its id
  useEffect(() => {
    let isOver = false;
    let release: (() => void) | undefined;
    loadResource(tab).then(
      (loaded) => {
        // The tab was left before its content came. The clean-up has run by then and had no
        // `release` to call, so the content is let go here.
        if (isOver) return loaded.release?.();
        ({ release } = loaded);
        setState({ ...loaded, id: tab.id, loading: false });
      },
      (error) => !isOver && setState({ error: failureOf(error), id: tab.id, loading: false }),
    );
    return () => {
      isOver = true;
      release?.();
    };
  }, [tab.id, tab.projectId, attempt]);
  // Just after a change of tab the state still holds the former resource, which the clean-up gives
  // back. Until the new one is there, the answer is that it is loading.
  return state.id === tab.id ? state : { loading: true };
}

export interface ResourcePreviewProps extends ModelViewProps {
  request: ResourcePreviewRequest;
  pdfPage?: number;
  modelRotation?: unknown;
}

/** Shows a file of the project as large as there is room. */
export function ResourcePreview({ request, ...view }: ResourcePreviewProps) {
  // A caller may pass a new but equal request at each drawing: the tab is then made anew, but its
  // id stays the same, so neither the body nor its load starts over.
  const tab = useMemo(() => resourcePreviewTab(request), [request]);
  return (
    <div className="resource-view" data-resource-preview="true">
      <ResourceBody key={tab.id} tab={tab} {...view} />
    </div>
  );
}

interface ResourceBodyProps extends Omit<ResourcePreviewProps, 'request'> {
  tab: ResourceTab;
}

function ResourceBody({ tab, pdfPage, modelRotation, ...modelView }: ResourceBodyProps) {
  const t = useTranslate();
  const [attempt, setAttempt] = useState(0);
  // Content that doesn't say whether it is foreign counts as foreign.
  const {
    source,
    text = '',
    kind,
    modelFormat,
    standingPage,
    isForeign = true,
    error,
    loading,
  } = useResourcePreviewSource(tab, attempt);
  const { isUnplayable, onError } = useUnplayable(source);
  // A failed load is told before a medium that won't play; either one replaces the whole view.
  const problem = error ?? (isUnplayable && '文件暂时无法播放或显示，请检查原文件');
  const { label } = tab;
  if (problem) {
    return (
      <div className="resource-notice" role="alert">
        <Icon icon={TriangleAlert} size="hero" />
        <strong>{t('暂时无法在分页中预览')}</strong>
        <p>{t(problem)}</p>
      </div>
    );
  }
  if (loading) return <ResourceStatus text={t('正在读取{name}…', { name: label })} />;
  const standing = standingPage !== undefined && (
    <StandingPage
      isPdf={kind === 'pdf'}
      onRun={() => {
        letRun(standingPage);
        // The count is a dependency of the loading effect, so raising it loads the same tab again,
        // after the agreement has been recorded.
        setAttempt(attempt + 1);
      }}
    />
  );
  switch (kind) {
    case 'image':
      return <img src={source} alt={label} onError={onError} />;
    case 'video':
      // biome-ignore lint/a11y/useMediaCaption: what the user brought or made has no captions of its own
      return <video src={source} controls playsInline preload="metadata" onError={onError} />;
    case 'audio':
      return (
        <div className="resource-notice">
          <Icon icon={AudioLines} size="hero" />
          <strong>{label}</strong>
          {/* biome-ignore lint/a11y/useMediaCaption: see above */}
          <audio src={source} controls aria-label={`${t('播放')} ${label}`} onError={onError} />
        </div>
      );
    case 'pdf':
      // With `pdfPage` 3 the address ends in `#page=3&view=FitH`; without a page, or with 0,
      // nothing is added. While the PDF stands still its frame is inert, so that no press or key
      // gets into it.
      return (
        <>
          <iframe
            title={label}
            src={source + (pdfPage ? `#page=${pdfPage}&view=FitH` : '')}
            inert={standingPage !== undefined}
          />
          {standing}
        </>
      );
    case 'html':
      // Only a page with an address of its own may run scripts. The empty `sandbox` of the other
      // frame forbids scripts and forms.
      return source ? (
        <>
          <LivePage label={label} source={source} />
          {standing}
        </>
      ) : (
        <iframe title={label} sandbox="" srcDoc={inlineDocument(text)} />
      );
    case 'model':
      return (
        <Suspense fallback={<ResourceStatus text={t('正在打开 3D 预览…')} />}>
          <ModelResourcePreview
            {...modelView}
            source={source!}
            format={modelFormat}
            label={label}
            modelRotation={modelRotation}
            projectId={tab.projectId}
            canvasId={tab.canvasId}
            sourceAssetId={resourceIdentity(tab.href).assetId}
            sourceNodeId={tab.sourceNodeId}
            storyboardSettings={tab.storyboardSettings as Readonly<Record<string, unknown>> | undefined}
          />
        </Suspense>
      );
    case 'markdown':
      // Until the Markdown part has loaded, its raw text can be read already.
      return (
        <Suspense fallback={<pre dir="auto">{text}</pre>}>
          <MarkdownPage text={text} isForeign={isForeign} />
        </Suspense>
      );
    case 'text':
      return <pre dir="auto">{text}</pre>;
    default:
      return <ResourceStatus text={t('此文件格式暂不支持预览')} />;
  }
}

/**
 * Runs a page until a watcher stops it. `stopped` is both the message and the switch: once it is
 * set, the notice replaces the frame, which ends the page, and nothing in here clears it again.
 */
function LivePage({ label, source }: { label: string; source: string }) {
  const t = useTranslate();
  const frame = useRef<HTMLIFrameElement>(null);
  const [stopped, setStopped] = useState('');
  // `stopped` starts empty, so the frame is there when this effect runs after the first drawing.
  useEffect(
    () => watchKeyboard(frame.current!, () => setStopped('你在别处输入时，网页抢占了键盘，已停止运行。')),
    [],
  );
  // Once the page has stopped, the effect runs again and watches nothing.
  useEffect(
    () => (stopped ? undefined : watchDrawing(window, () => setStopped('网页占用过多资源，已停止运行。'))),
    [stopped],
  );
  // Without `allow-same-origin` the page gets an opaque origin: its scripts run, but reach neither
  // the storage nor the document of this program.
  return stopped ? (
    <ResourceStatus text={t(stopped)} />
  ) : (
    <iframe ref={frame} title={label} sandbox="allow-scripts allow-forms" src={source} />
  );
}

const ResourceStatus = ({ text }: { text: string }) => (
  <p className="resource-notice" role="status">
    {text}
  </p>
);

/** Relative links of the page lead nowhere, and not into this one; and none of it has the browser call anybody ahead of a press. */
function inlineDocument(text: string): string {
  const page = new DOMParser().parseFromString(text, 'text/html');
  for (const link of page.querySelectorAll('link')) link.remove();
  // The first `base` with an address decides for the document, so this one goes ahead of any that
  // the page brings.
  const base = page.createElement('base');
  base.href = 'about:srcdoc';
  page.head.prepend(base);
  return `<!doctype html>${page.documentElement.outerHTML}`;
}
