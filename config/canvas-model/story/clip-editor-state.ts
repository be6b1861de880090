// The timeline that a clip editor's card keeps, as far as a story needs it. Members that aren't named here stay as they are.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { isObject, type JsonObject, listOf, textOf } from '../../contracts/json-values.ts';
import { dataOf, withData } from '../../contracts/node-data/node-data.ts';
import { withEditorProject } from '../../contracts/plugins/clip-project/editor-project.ts';
import { durationOf, workingCopy } from '../../contracts/plugins/clip-project/timeline-clips.ts';

export interface EditorClip extends JsonObject {
  id: string;
}

/** A clip with its place: `before` is the clip that stands before it in its track. */
export interface PlacedClip {
  readonly clip: EditorClip;
  readonly before?: EditorClip;
}

const EDITOR = /^(?:plugin:)?clip-studio$/;

export function clipEditorState(node: CanvasNode): JsonObject | undefined {
  if (node.type === 'clip_studio') return node.data as JsonObject;
  const { pluginId = '', legacyPluginState } = dataOf(node);
  return node.type === 'file' && EDITOR.test(pluginId) ? legacyPluginState : undefined;
}

export function withClipEditorState(node: CanvasNode, given: JsonObject): CanvasNode {
  const state: JsonObject = { ...given, totalDuration: durationOf(workingCopy(given)) };
  return node.type === 'clip_studio'
    ? { ...node, data: state }
    : withData(node, { legacyPluginState: state });
}

const isClip = (value: unknown): value is EditorClip => isObject(value) && textOf(value.id) !== '';

/** Of the tracks with pictures, in the order of the tracks and of their clips. */
export function pictureClips({ tracks }: JsonObject): PlacedClip[] {
  if (!isObject(tracks)) return [];
  return Object.entries(tracks).flatMap(([track, clips]) => {
    if (!track.startsWith('v')) return [];
    const known = listOf(clips).filter(isClip);
    return known.map((clip, index) => ({ clip, before: known[index - 1] }));
  });
}

export const withEditorTransitions = (node: CanvasNode, transitions: readonly unknown[]): CanvasNode =>
  withClipEditorState(node, { ...clipEditorState(node), transitions: [...transitions] });

/** What a story has changed holds in the project that the clip editor keeps for itself, too: it would put back what was there. */
export function withOwnProject(before: CanvasNode, after: CanvasNode): CanvasNode {
  const [old, now] = before === after ? [] : [clipEditorState(before), clipEditorState(after)];
  if (!old || !now || !isObject(now.brevloProject)) return after;
  return withClipEditorState(after, withEditorProject(workingCopy(old), workingCopy(now), after.id));
}

export const editorTransitions = ({ transitions }: JsonObject): JsonObject[] =>
  listOf(transitions).filter(isObject);

/** Of the cut into a clip. What a clip says of itself is the way out of it: the export reads it so, too. */
export function transitionInto(
  transitions: ReadonlyMap<string, JsonObject>,
  { clip, before }: PlacedClip,
): string {
  const own = transitions.get(clip.id);
  if (own && (before === undefined || own.clipAId === before.id)) return textOf(own.type) || 'cut';
  return textOf(before?.transition) || 'cut';
}
