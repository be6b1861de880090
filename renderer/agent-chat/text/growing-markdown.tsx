// An answer while it is written. Words show with the next frame; only when a mark comes is the last block read again, a few times
// a second at most where it is long. Finished blocks never are.
import type { Element, Root } from 'hast';
import { createContext, memo, useCallback, useContext, useEffect, useMemo, useRef, useState } from 'react';
import type { Components, UrlTransform } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { type GrowingText, grownText, newestWords } from '../../agent/answers/growing-text.ts';
import { steadyBlock } from '../../agent/answers/steady-block.ts';
import { MarkedText } from '../../ui/text/marked-text.tsx';

const LEAST_PAUSE_MS = 60;
const MOST_PAUSE_MS = 400;
/** Of the time, reading gets no more than a part. */
const PAUSE_PER_READING = 12;

export interface GrowingMarkdownProps {
  text: string;
  /** Nothing more comes: all of it is drawn as it stands. */
  isWhole?: boolean;
  components: Components;
  urlTransform: UrlTransform;
}

export function GrowingMarkdown({ text, isWhole = false, components, urlTransform }: GrowingMarkdownProps) {
  const [before, readAgain] = useReadText(text);
  const read = useMemo(() => (isWhole ? grownText(before, text) : before), [isWhole, before, text]);
  const open = read.text.slice(read.openAt);
  const shown = isWhole ? open : steadyBlock(open);
  // Where marks still miss their end, words could land beside them.
  const words = shown === open ? newestWords(read.text, text) : '';
  const isAllShown = read.text.trimEnd() + words === text.trimEnd();
  useEffect(() => {
    if (!isAllShown) readAgain();
  });
  const look = { components, urlTransform };
  return (
    <NewestWordsContext value={words}>
      {[...read.finished, shown].map((block, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a block stays in its place
        <Block key={at} text={block} isOpen={at === read.finished.length} {...look} />
      ))}
    </NewestWordsContext>
  );
}

/** The text as it stood when it was last read, and what reads it again as soon as that may be. */
function useReadText(text: string): [GrowingText, () => void] {
  const [read, setRead] = useState(() => grownText(undefined, text));
  const latest = useRef(text);
  latest.current = text;
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const reading = useRef({ begun: performance.now(), nextAt: 0 });
  useEffect(() => () => clearTimeout(timer.current), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it was read again
  useEffect(() => {
    const now = performance.now();
    const took = now - reading.current.begun;
    reading.current.nextAt =
      now + Math.min(MOST_PAUSE_MS, Math.max(LEAST_PAUSE_MS, took * PAUSE_PER_READING));
  }, [read]);
  const readAgain = useCallback(() => {
    if (timer.current !== undefined) return;
    const readNow = () => {
      timer.current = undefined;
      reading.current.begun = performance.now();
      setRead((before) => grownText(before, latest.current));
    };
    const pause = reading.current.nextAt - performance.now();
    if (pause <= 0) readNow();
    else timer.current = setTimeout(readNow, pause);
  }, []);
  return [read, readAgain];
}

const NewestWordsContext = createContext('');
const NewestWords = () => useContext(NewestWordsContext);

interface BlockProps extends Omit<GrowingMarkdownProps, 'isWhole'> {
  isOpen: boolean;
}

const Block = memo(function Block({ text, isOpen, components, urlTransform }: BlockProps) {
  return (
    <MarkedText
      remarkPlugins={[remarkGfm]}
      rehypePlugins={isOpen ? [placeForWords] : []}
      components={{ ...components, [PLACE]: NewestWords } as Components}
      urlTransform={urlTransform}
    >
      {text}
    </MarkedText>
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
