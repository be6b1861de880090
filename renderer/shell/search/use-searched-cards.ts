import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { useCanvasStore } from '../../canvas-view/use-canvas-store.ts';
import { useOpenCanvas } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import type { SearchedCanvas } from './search-results.ts';

/** Each is read whole: a search over more of them would keep the store busy for long. */
const MAX_READ = 200;

/** The cards of the open canvas, and those of all others as they are read, the open project's first. */
export function useSearchedCards(workspace: Workspace, isSearching: boolean): readonly SearchedCanvas[] {
  const { backend, directory } = workspace;
  const { canvas, projectId, canvasId } = useOpenCanvas(workspace);
  const nodes = useCanvasStore(canvas, ({ document }) => document.nodes);
  const lists = useStore(directory.state, (state) => state.lists);
  const [read, setRead] = useState<ReadonlyMap<string, SearchedCanvas>>(new Map());
  const places = Object.values(lists)
    .toSorted((one, other) => Number(other.projectId === projectId) - Number(one.projectId === projectId))
    .flatMap((list) => list.canvases.map((each) => [list.projectId, each.canvasId] as const));
  const next = places
    .slice(0, MAX_READ)
    .find(
      ([project, board]) =>
        !(project === projectId && board === canvasId) && !read.has(`${project} ${board}`),
    );
  const [nextProject, nextCanvas] = next ?? [];
  useEffect(() => {
    if (!isSearching || nextProject === undefined || nextCanvas === undefined) return undefined;
    let isWanted = true;
    const take = (found: SearchedCanvas['nodes']) => {
      const one = { projectId: nextProject, canvasId: nextCanvas, nodes: found };
      if (isWanted) setRead((before) => new Map(before).set(`${nextProject} ${nextCanvas}`, one));
    };
    backend()
      .projectOpen({ projectId: nextProject, canvasId: nextCanvas })
      .then(
        (snapshot) => take(snapshot?.document.nodes ?? []),
        // One that can't be read has nothing to find.
        () => take([]),
      );
    return () => {
      isWanted = false;
    };
  }, [backend, isSearching, nextProject, nextCanvas]);
  return useMemo(
    () => [
      { projectId, canvasId, nodes },
      ...[...read.values()].filter((each) => !(each.projectId === projectId && each.canvasId === canvasId)),
    ],
    [projectId, canvasId, nodes, read],
  );
}
