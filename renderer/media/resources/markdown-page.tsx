import { useRef } from 'react';
import remarkGfm from 'remark-gfm';
import { MarkedText } from '../../ui/text/marked-text.tsx';
import { useAskedLinks } from './asked-links.ts';
import { requestResourcePreview } from './resource-preview-request.ts';
import { isPreviewableResource } from './resource-preview-tab.ts';

const OUTSIDE = /^https?:/i;

const isTelling = async () => true;
const isHarmless = async () => false;

/** A written page. Its links open beside the canvas or in the browser, never in place of the workspace. */
export default function MarkdownPage({ text, isForeign }: { text: string; isForeign: boolean }) {
  const page = useRef<HTMLElement>(null);
  useAskedLinks(page, isForeign ? isTelling : isHarmless);
  return (
    <article ref={page} className="resource-markdown" dir="auto">
      <MarkedText
        remarkPlugins={[remarkGfm]}
        components={{
          // None would load but one of this machine, or of a shared folder, which hears on Windows who its reader is.
          img: ({ alt = '' }) => alt,
          a: ({ href = '', children }) => (
            <a
              href={href}
              target="_blank"
              rel="noreferrer"
              onClick={(event) => {
                if (OUTSIDE.test(href)) return;
                event.preventDefault();
                if (isPreviewableResource(href)) requestResourcePreview({ href });
              }}
            >
              {children}
            </a>
          ),
        }}
      >
        {text}
      </MarkedText>
    </article>
  );
}
