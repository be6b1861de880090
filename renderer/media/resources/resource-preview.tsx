import { AudioLines, TriangleAlert } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { useUnplayable } from '../unplayable-media.tsx';
import { type LoadedResource, loadResource } from './load-resource.ts';
import type { ResourcePreviewRequest } from './resource-preview-request.ts';
import { type ResourceTab, resourcePreviewTab } from './resource-preview-tab.ts';
import './resource-preview.css';

export type ResourcePreviewSource = Partial<LoadedResource> & { error?: Said; loading: boolean };

/** Gives back what it loaded once another tab shows. */
export function useResourcePreviewSource(tab: ResourceTab): ResourcePreviewSource {
  const [state, setState] = useState<ResourcePreviewSource & { id?: string }>({ loading: true });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a resource is known by its id
  useEffect(() => {
    let isOver = false;
    let release: (() => void) | undefined;
    loadResource(tab).then(
      (loaded) => {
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
  }, [tab.id, tab.projectId]);
  return state.id === tab.id ? state : { loading: true };
}

export interface ResourcePreviewProps {
  request: ResourcePreviewRequest;
  pdfPage?: number;
}

/** Shows a file of the project as large as there is room. */
export function ResourcePreview({ request, pdfPage }: ResourcePreviewProps) {
  const tab = useMemo(() => resourcePreviewTab(request), [request]);
  return (
    <div className="resource-view" data-resource-preview="true">
      <ResourceBody key={tab.id} tab={tab} pdfPage={pdfPage} />
    </div>
  );
}

function ResourceBody({ tab, pdfPage }: { tab: ResourceTab; pdfPage?: number }) {
  const t = useTranslate();
  const { source, text = '', kind, error, loading } = useResourcePreviewSource(tab);
  const { isUnplayable, onError } = useUnplayable(source);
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
  if (loading) {
    return (
      <p className="resource-notice" role="status">
        {t('正在读取{name}…', { name: label })}
      </p>
    );
  }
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
      return <iframe title={label} src={source + (pdfPage ? `#page=${pdfPage}&view=FitH` : '')} />;
    case 'html':
      return <iframe title={label} sandbox="" srcDoc={inlineDocument(text)} />;
    case 'text':
    case 'markdown':
      return <pre dir="auto">{text}</pre>;
    default:
      return (
        <p className="resource-notice" role="status">
          {t('此文件格式暂不支持预览')}
        </p>
      );
  }
}

/** Relative links of the page lead nowhere, and not into this one. */
function inlineDocument(text: string): string {
  const page = new DOMParser().parseFromString(text, 'text/html');
  const base = page.createElement('base');
  base.href = 'about:srcdoc';
  page.head.prepend(base);
  return `<!doctype html>${page.documentElement.outerHTML}`;
}
