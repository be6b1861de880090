import { memo, useMemo } from 'react';
import type { Components, Options, UrlTransform } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { chatMediaBlocksPlugin } from '../../agent/answers/media-blocks.ts';
import { MarkedText } from '../../ui/text/marked-text.tsx';

export interface ChatMarkdownProps {
  text: string;
  /** Shows the text as it was written. */
  plainText?: boolean;
  components?: Components;
  urlTransform?: UrlTransform;
  /** To which relative links belong. */
  projectId?: string;
}

/** Most questions are one: reading it for marks would take longer than everything else about it. */
const isPlainLine = (text: string): boolean =>
  !/[*_`~[\]<>|#&\\/@=+\r\n]|www\.|^\s|\s$|^[-\d]/.test(text) && text !== '';

/** A whole text of the conversation. */
export const ChatMarkdown = memo(function ChatMarkdown({
  text,
  plainText = false,
  components,
  urlTransform,
  projectId = '',
}: ChatMarkdownProps) {
  const plugins = useMemo<Options['remarkPlugins']>(
    () => [remarkGfm, [chatMediaBlocksPlugin, { projectId }]],
    [projectId],
  );
  if (plainText) {
    return (
      <div className="chat-markdown-plain" data-chat-text-mode="plain">
        {text}
      </div>
    );
  }
  if (isPlainLine(text)) return <p>{text}</p>;
  return (
    <MarkedText remarkPlugins={plugins} components={components} urlTransform={urlTransform}>
      {text}
    </MarkedText>
  );
});
