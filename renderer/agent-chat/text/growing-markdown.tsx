// An answer while it is written. Words show with the next frame; what their marks make of them is read a few times a second,
// and of finished blocks never again.
import type { Element, Root } from 'hast';
import { createContext, memo, useContext, useEffect, useRef, useState } from 'react';
import Markdown, { type Components, type UrlTransform } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { type GrowingText, grownText, newestWords } from '../../agent/answers/growing-text.ts';
import { steadyBlock } from '../../agent/answers/steady-block.ts';

const READING_PAUSE_MS = 200;

export interface GrowingMarkdownProps {
  text: string;
  components: Components;
  urlTransform: UrlTransform;
}

export function GrowingMarkdown({ text, components, urlTransform }: GrowingMarkdownProps) {
  const { finished, openAt, text: read } = useReadText(text);
  const open = read.slice(openAt);
  const shown = steadyBlock(open);
  // Where marks are still missing their end, words could land beside them.
  const words = shown === open ? newestWords(read, text) : '';
  const look = { components, urlTransform };
  return (
    <NewestWordsContext value={words}>
      {[...finished, shown].map((block, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a block stays in its place
        <Block key={at} text={block} isOpen={at === finished.length} {...look} />
      ))}
    </NewestWordsContext>
  );
}

/** The text as it stood when it was last read. */
function useReadText(text: string): GrowingText {
  const [read, setRead] = useState(() => grownText(undefined, text));
  const latest = useRef(text);
  latest.current = text;
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const readAt = useRef(0);
  useEffect(() => {
    if (timer.current !== undefined || text === read.text) return;
    const pause = Math.max(0, READING_PAUSE_MS - (performance.now() - readAt.current));
    timer.current = setTimeout(() => {
      timer.current = undefined;
      readAt.current = performance.now();
      setRead((before) => grownText(before, latest.current));
    }, pause);
  }, [text, read]);
  useEffect(() => () => clearTimeout(timer.current), []);
  return read;
}

const NewestWordsContext = createContext('');
const NewestWords = () => useContext(NewestWordsContext);

interface BlockProps extends GrowingMarkdownProps {
  isOpen: boolean;
}

const Block = memo(function Block({ text, isOpen, components, urlTransform }: BlockProps) {
  return (
    <Markdown
      remarkPlugins={[remarkGfm]}
      rehypePlugins={isOpen ? [placeForWords] : []}
      components={{ ...components, [PLACE]: NewestWords } as Components}
      urlTransform={urlTransform}
    >
      {text}
    </Markdown>
  );
});

const PLACE = 'newest-words';
const AROUND: readonly string[] = ['ul', 'ol', 'li', 'blockquote'];
const WRITTEN = /^(?:p|li|h[1-6])$/;

/** At the end of the last paragraph, heading or item. */
function placeForWords() {
  return (tree: Root): void => {
    let parent: Root | Element = tree;
    for (;;) {
      const last: unknown = parent.children.findLast(
        (child) => child.type !== 'text' || child.value.trim() !== '',
      );
      const inner = last as Element | undefined;
      if (inner?.type !== 'element' || !(AROUND.includes(inner.tagName) || WRITTEN.test(inner.tagName)))
        break;
      parent = inner;
    }
    if (parent.type === 'element' && WRITTEN.test(parent.tagName)) {
      parent.children.push({ type: 'element', tagName: PLACE, properties: {}, children: [] });
    }
  };
}
