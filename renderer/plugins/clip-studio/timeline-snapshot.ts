// Pictures of the film that a stored timeline makes. They are drawn like an export, so they show what the film will show.
import { type AgentMediaContentItem, agentPictures } from '../../../config/contracts/agents/media-content.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { SnapshotAcknowledgement } from '../../../config/contracts/plugins/clip-preview.ts';
import {
  type DezuDezuruTimeline,
  endOfClips,
} from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { FRAME } from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { exportDimensions, sizesIn } from '../../../config/contracts/plugins/clip-project/export-size.ts';
import { type PreviewView, STILL_VIEW, snapshotCapture } from './snapshot-capture.ts';

export interface TimelineSnapshot {
  readonly backend: LocalBackend;
  readonly place: { readonly projectId: string; readonly canvasId: string; readonly nodeId: string };
  readonly state: DezuDezuruTimeline;
  readonly params: JsonObject;
  readonly signal: AbortSignal;
  /** Of the editor, where it is open. */
  readonly view?: PreviewView;
}

/** The pictures come along, for whoever looks at them at once. */
export async function snapshotTimeline({
  backend,
  place,
  state,
  params,
  signal,
  view = STILL_VIEW,
}: TimelineSnapshot): Promise<SnapshotAcknowledgement & { contentItems: AgentMediaContentItem[] }> {
  const { projectId } = place;
  const models = await backend.projectReadModels({ projectId });
  const film = filmSize(state, models?.assets);
  const taken: string[] = [];
  const acknowledgement = await snapshotCapture.execute({
    params,
    signal,
    view,
    durationSec: endOfClips(Object.values(state.tracks).flat()),
    authority: { stage: ({ captures }) => backend.stagePreviewSnapshotBatch({ projectId, captures }) },
    async render(atSec, maxDim) {
      const scale = Math.min(1, maxDim / Math.max(film.width, film.height));
      const side = (length: number) => Math.max(2, 2 * Math.floor((length * scale) / 2));
      const frame = await backend.clipFrame({
        ...place,
        atSec,
        width: side(film.width),
        height: side(film.height),
      });
      taken.push(frame.dataUrl);
      return frame;
    },
  });
  return { ...acknowledgement, contentItems: agentPictures(taken) };
}

function filmSize(state: DezuDezuruTimeline, assets: JsonObject | undefined) {
  try {
    return exportDimensions({}, state, sizesIn(assets));
  } catch {
    // Its clips have no common shape: whoever exports will have to choose one.
    return FRAME;
  }
}
