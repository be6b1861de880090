import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { requestResourcePreview } from './resource-preview-request.ts';
import { isPreviewableResource } from './resource-preview-tab.ts';

const OUTSIDE = /^https?:/i;

/** A written page. Its links open beside the canvas or in the browser, never in place of the workspace. */
export default function MarkdownPage({ text }: { text: string }) {
  return (
    <article className="resource-markdown" dir="auto">
      <Markdown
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
      </Markdown>
    </article>
  );
}
