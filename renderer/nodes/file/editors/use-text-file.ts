/*
 * Opens the stored text behind a file node as a TextFile that can be read, edited and written
 * back. Reads and writes go through the local backend, and writes also pass through the canvas
 * editing's store, with checks that the node still shows the same asset. A draft keeper is tied to
 * the file, and a new content version of the node makes the file follow what is stored.
 */
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { Said } from '../../../../config/contracts/messages/said.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { parseProjectAssetKey } from '../../../backend/project-media-stream.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { createTextFile, type TextFile, textFileResource } from '../../../media/text-files/text-file.ts';
import type { TextDraftKeeper } from '../../text/text-draft-keeper.ts';
import { useTextDraftKeeper } from '../../text/text-draft-offer.tsx';

/** What is said where a file can't be written. */
export interface TextFileSentences {
  unavailable: string;
  locked: string;
  changed: string;
  failure(error: unknown): Said;
}

export interface OpenTextFile {
  file: TextFile;
  resource: string;
  keeper: TextDraftKeeper;
  /** Reads the file again; what was typed is offered beside it. */
  reread(): void;
}

/** The text of the one file that a card shows, on the card's own canvas. Give the card's editor the asset as its key. */
export function useTextFile(node: CanvasNode, sentences: TextFileSentences): OpenTextFile {
  const { editing, locked } = useCanvasCards();
  const { projectId } = editing;
  // Fixed at the first render. The file, its drafts and its resource name all hang on this one
  // asset, even if the node is given another.
  const [assetKey] = useState(() => currentProjectMediaAssetId(node));
  // The file is created once; through this ref its callbacks see the present lock.
  const isReadOnly = useRef(locked);
  isReadOnly.current = locked;
  const [file] = useState(() => {
    const backend = getLocalBackend({ projectId, canvasId: editing.canvasId });
    // Looks the node up in the present document, since the node prop may be out of date: it must
    // still exist, show the same asset and not be locked.
    const isHere = () => {
      const here = editing.getDocument().nodes.find(({ id }) => id === node.id);
      return !isReadOnly.current && here !== undefined && currentProjectMediaAssetId(here) === assetKey;
    };
    return createTextFile({
      isReadOnly: () => isReadOnly.current,
      failureText: sentences.failure,
      read: async () => {
        const asset = parseProjectAssetKey(projectId, assetKey);
        if (!backend.offers('projectFileContentRead')) throw new Error(sentences.unavailable);
        return backend.projectFileContentRead(asset);
      },
      async write(content, expectedSha256) {
        const { assetId } = parseProjectAssetKey(projectId, assetKey);
        const isOffered = backend.offers('projectFileContentWrite');
        if (!isOffered || !editing.writeInStore) throw new Error(sentences.unavailable);
        // Stops before the store is asked for anything.
        if (!isHere()) throw new Error(sentences.locked);
        await editing.writeInStore((basis) => {
          // Checked again because the canvas may have changed between asking for the write and
          // this callback being run.
          if (!isHere()) throw new Error(sentences.changed);
          // The hash the text file expects goes along with the basis, so the backend can compare
          // it with what is stored.
          return backend.projectFileContentWrite({ ...basis, assetId, expectedSha256, content });
        });
      },
    });
  });
  const isRead = useStore(file.state, (state) => state.isRead);
  const keeper = useTextDraftKeeper({
    text: file,
    save: file.save,
    projectId,
    documentId: assetKey,
    canRecover: isRead && !locked,
  });

  const { contentVersion } = dataOf(node);
  const first = useRef(true);
  // Taking back a step, or somebody else, can change the file as well.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version is looked at
  useEffect(() => {
    // The first run opens the file, and later versions make it follow. The flag is cleared after
    // the choice, or the first run would follow a file that was never opened.
    void (first.current ? file.open() : file.follow());
    first.current = false;
  }, [file, contentVersion]);
  return {
    file,
    resource: textFileResource(assetKey),
    keeper,
    // Opening anew takes the keeper's putAside along, so that the typed text can be offered
    // afterwards.
    reread: () => void file.open(keeper.putAside),
  };
}
