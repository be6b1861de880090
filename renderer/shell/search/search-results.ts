// What a search over projects, their canvases and the cards on these finds.

import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { CanvasList, ProjectSummary } from '../../../config/contracts/project-answers.ts';

/** As far as it has been read. */
export interface SearchedCanvas {
  projectId: string;
  canvasId: string;
  nodes: readonly CanvasNode[];
}

export interface SearchSources {
  projects: readonly ProjectSummary[];
  canvases: Readonly<Record<string, CanvasList>>;
  /** The open one first. */
  cards: readonly SearchedCanvas[];
  /** These two as people read them. */
  titleOf(node: CanvasNode): string;
  canvasName(displayName: string): string;
}

/**
 * The key joins the ids from project down to node with spaces, so one list can hold all three
 * kinds. `detail` is the second line: a place or a piece of text.
 */
export type SearchResult = { key: string; title: string; detail: string } & (
  | { kind: 'project'; projectId: string }
  | { kind: 'canvas'; projectId: string; canvasId: string }
  | { kind: 'node'; projectId: string; canvasId: string; nodeId: string; nodeType: string }
);

/**
 * Cut only after sorting, so a late but better match still displaces a weaker early one.
 */
const MAX_RESULTS = 40;
const AROUND = 40;

/** Names that begin with the words come first, then names that hold them, then texts. Without words it lists the canvases. */
export function searchWorkspace(
  query: string,
  { projects, canvases, cards, titleOf, canvasName }: SearchSources,
): SearchResult[] {
  const wanted = query.trim().toLowerCase();
  const found: { rank: number; result: SearchResult }[] = [];
  // The text is looked at only when the title doesn't match, so a card appears once, under its
  // better rank.
  const look = (result: SearchResult, text = '') => {
    const at = result.title.toLowerCase().indexOf(wanted);
    const inText = at < 0 ? text.toLowerCase().indexOf(wanted) : -1;
    // A match at 0 ranks 0, any later one ranks 1. Empty words are found at 0, so listed canvases
    // all tie.
    if (at >= 0) found.push({ rank: Math.min(at, 1), result });
    else if (inText >= 0) found.push({ rank: 2, result: { ...result, detail: excerpt(text, inText) } });
  };
  // Filled while the projects are walked and read by the cards below, so that loop has to run
  // first.
  const places = new Map<string, string>();
  for (const { projectId, title, unavailable } of projects) {
    const name = title || projectId;
    if (wanted !== '' && !unavailable)
      look({ kind: 'project', key: projectId, projectId, title: name, detail: '' });
    for (const { canvasId, displayName } of canvases[projectId]?.canvases ?? []) {
      const title = canvasName(displayName);
      const key = `${projectId} ${canvasId}`;
      places.set(key, `${name} / ${title}`);
      look({ kind: 'canvas', key, projectId, canvasId, title, detail: name });
    }
  }
  for (const [index, { projectId, canvasId, nodes }] of wanted === '' ? [] : cards.entries()) {
    // Cards of the open canvas need no place. They show the start of their text, as do cards whose
    // canvas is in no list.
    const place = index === 0 ? '' : places.get(`${projectId} ${canvasId}`);
    for (const node of nodes) {
      const text = dataOf(node).text ?? '';
      const key = `${projectId} ${canvasId} ${node.id}`;
      const detail = place || text.slice(0, 2 * AROUND);
      const card = { nodeId: node.id, nodeType: node.type, title: titleOf(node) };
      look({ kind: 'node', key, projectId, canvasId, ...card, detail }, text);
    }
  }
  // The sort is stable: within a rank, projects and their canvases stay ahead of cards, and the
  // open canvas's cards ahead of others.
  return found
    .toSorted((one, other) => one.rank - other.rank)
    .slice(0, MAX_RESULTS)
    .map(({ result }) => result);
}

function excerpt(text: string, at: number): string {
  // A match at 154 gives characters 114 to 193 behind an ellipsis; one at 10 starts at 0 without
  // it.
  const from = Math.max(0, at - AROUND);
  return `${from > 0 ? '…' : ''}${text.slice(from, at + AROUND)}`;
}
