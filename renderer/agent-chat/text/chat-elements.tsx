// How the elements of a written answer look and act in the conversation. What a model writes is a stranger's text: nothing in
// it leads the workspace elsewhere, and nothing is fetched from outside.
import { type ComponentProps, isValidElement, type ReactNode } from 'react';
import { type Components, defaultUrlTransform } from 'react-markdown';
import { isText } from '../../../config/contracts/json-values.ts';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';
import { fileReferences } from '../../agent/answers/file-references.ts';
import { isGenericMediaLabel, isProjectResource, mediaKindOf } from '../../agent/answers/media-links.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { resourcePreviewKind } from '../../media/resources/preview-kind.ts';
import { requestResourcePreview } from '../../media/resources/resource-preview-request.ts';
import { FileReferenceBlock } from './file-reference-block.tsx';
import { InlineMediaPreview } from './inline-media-preview.tsx';

const OUTSIDE = /^(?:https?|mailto):/i;
const DOCUMENTS: readonly string[] = ['text', 'markdown', 'pdf', 'model'];

/** Assets of the project have addresses of their own kind; of all others only harmless ones pass. */
export const chatUrl = (url: string): string => (isProjectResource(url) ? url : defaultUrlTransform(url));

interface ChatLinkProps {
  href: string;
  label: string;
  projectId: string | undefined;
  children: ReactNode;
}

export function ChatLink({ href, label, projectId, children }: ChatLinkProps) {
  const t = useTranslate();
  const isInApp = isProjectResource(href);
  // The workspace has named it itself.
  const isOwnName = isInApp && children === label && isGenericMediaLabel(label);
  if (!isInApp && !OUTSIDE.test(href)) return <span>{children}</span>;
  return (
    <a
      className="chat-markdown-link"
      href={href}
      rel="noreferrer noopener"
      {...(!isInApp && { target: '_blank' })}
      onClick={(event) => {
        if (!isInApp) return;
        event.preventDefault();
        requestResourcePreview({ href, label, projectId });
      }}
    >
      {isOwnName ? t(label) : children}
    </a>
  );
}

/** Built once for each project. */
export function chatElements(projectId?: string): Components {
  const media = (href: string, label: string, kind: ComponentProps<typeof InlineMediaPreview>['kind']) => (
    <InlineMediaPreview
      kind={kind}
      source={href}
      alt={label}
      projectId={projectId}
      onOpen={() => requestResourcePreview({ href, label, projectId })}
    />
  );
  const link = (href: string, label: string, children: ReactNode) => (
    <ChatLink href={href} label={label} projectId={projectId}>
      {children}
    </ChatLink>
  );
  return {
    img({ src, alt = '' }) {
      if (typeof src !== 'string' || src === '') return alt || null;
      const isDocument = DOCUMENTS.includes(resourcePreviewKind(src, alt));
      if (isDocument || !isProjectResource(src)) return link(src, alt, alt || src);
      return media(src, alt, mediaKindOf(src, alt) ?? 'image');
    },
    a({ href = '', children }) {
      const label = wordsIn(children) || href.split(/[\\/]/).at(-1) || href;
      const kind = isProjectResource(href) ? mediaKindOf(href, label) : undefined;
      return kind ? media(href, label, kind) : link(href, label, children);
    },
    pre({ children }) {
      const code = isValidElement<{ className?: string; children?: ReactNode }>(children) && children.props;
      const text = code && !code.className ? wordsIn(code.children) : '';
      if (text && fileReferences(text)) return <FileReferenceBlock code={text} />;
      return <pre>{children}</pre>;
    },
    // Whoever copies a command into a terminal has seen all of it.
    code: ({ className, children }) => (
      <code className={className}>{isText(children) ? withVisibleOrder(children) : children}</code>
    ),
    table: ({ children }) => (
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled by keys, too
      <div className="chat-table" tabIndex={0}>
        <table>{children}</table>
      </div>
    ),
  };
}

/** What a person says is drawn with harmless links, and nothing else. */
export const PROMPT_ELEMENTS: Components = {
  img: ({ src, alt }) => {
    const href = typeof src === 'string' ? src : '';
    const label = alt || href;
    return (
      <ChatLink href={href} label={label} projectId={undefined}>
        {label}
      </ChatLink>
    );
  },
  a: ({ href = '', children }) => (
    <ChatLink href={href} label={wordsIn(children)} projectId={undefined}>
      {children}
    </ChatLink>
  ),
};

function wordsIn(children: ReactNode): string {
  const all = Array.isArray(children) ? children : [children];
  return all.filter((child) => typeof child === 'string' || typeof child === 'number').join('');
}
