// In a story that is told, each picture is seen for as long as it is spoken of.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { ClipMediaEntry } from './clip-media-entries.ts';

/**
 * Where each picture has a narration of its own, it lasts as long as that, which begins with it. Its narration is the one sound
 * that it is linked with; or else there are as many sounds as pictures, in the same order. Sounds come last.
 */
export function withNarration(
  { edges }: Pick<CanvasDocument, 'edges'>,
  entries: readonly ClipMediaEntry[],
): readonly ClipMediaEntry[] {
  const pictures = entries.filter(({ kind }) => kind === 'image');
  const sounds = entries.filter(({ kind, isMusic }) => kind === 'audio' && !isMusic);
  const links = new Set(edges.map(({ sourceNodeId, targetNodeId }) => pairOf(sourceNodeId, targetNodeId)));
  const linked = pictures.map(({ sourceNodeId: picture }) =>
    sounds.filter(({ sourceNodeId: sound }) => links.has(pairOf(picture, sound))),
  );
  const areLinked =
    linked.every(({ length }) => length === 1) && new Set(linked.flat()).size === linked.length;
  const isInOrder = sounds.length === pictures.length && !entries.some(({ kind }) => kind === 'video');
  const narrations = areLinked ? linked.flat() : isInOrder ? sounds : [];
  const others = entries.filter((entry) => !narrations.includes(entry));
  return [
    ...others.map((entry) => {
      const duration = narrations[pictures.indexOf(entry)]?.duration;
      return duration === undefined ? entry : { ...entry, duration };
    }),
    ...narrations.map((entry, index) => ({ ...entry, startsWith: pictures[index]!.sourceNodeId })),
  ];
}

const pairOf = (...cards: [string, string]): string => JSON.stringify(cards.sort());
