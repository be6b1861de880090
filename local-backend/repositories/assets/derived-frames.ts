// Makes a picture of its own out of the last frame that one film hands to the next: as an asset, and as a node between
// the two, from which the second one takes it.
import { pathToFileURL } from 'node:url';
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import type { DerivedFrame, DerivedFrameAnswer } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isDigest, isFiniteNumber, type JsonObject } from '../../../config/contracts/json-values.ts';
import { inferAssetMimeType } from '../../assets/media-types.ts';
import { sha256 as digestOf } from '../../files/catalog-files.ts';
import { hashFile } from '../../files/file-identity.ts';
import { lastingForm } from '../database/canonical-form.ts';
import { Unchanged } from '../database/saved-write.ts';
import { mediaNodeData } from '../imports/media-node-data.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { trackGeneratedAssetChange } from '../writes/generated-output-epochs.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { readAssetRow, registerAssetBlob, writeAssetRow } from './asset-rows.ts';
import { usableArtifact } from './own-files.ts';

/**
 * The last 24 of the 64 digits also name the node, so one asset leads to the same node id each
 * time.
 */
const ASSET_ID = /^asset:frame_[0-9a-f]{64}$/;
const FILM_TYPES = ['video', 'clip'];
/**
 * The ports through which a film takes a frame. The port in_source_frame is absent on purpose of
 * the search below: an edge into it only tells where something came from and must not be rerouted.
 */
const FRAME_INPUTS = ['in_first_frame', 'in_prev_tail_frame', 'in_last_frame', 'in_ref_image'];
const LAST_FRAME = 'out_last_frame';
const PICTURE = 'out_image_slot';
const SIZE = { width: 320, height: 260 };
const SMALLEST_FILE_BYTES = 4;

/**
 * The path is that of the file kept, which differs from the one handed in when the project already
 * had the bytes.
 */
interface Answered {
  assetId: string;
  nodeId: string;
  artifactPath: string;
}

/**
 * Checks the frame, the film's file and the graph, then puts a picture node into the edge between
 * the two films. The refusals written out here and in the helpers come before the first statement
 * that changes the database. A repeat of a finished registration is answered from what is stored.
 */
export function registerDerivedFrameAsset(store: ProjectStore, frame: DerivedFrame): DerivedFrameAnswer {
  return revisionedWrite<Answered, DerivedFrameAnswer>(store, frame.expectedRevision, ({ current, now }) => {
    requireFrame(frame);
    const source = requireSource(store, frame);
    const before = current.stored.document;
    const { assetId, sourceNodeId, targetNodeId, sourceAssetId } = frame;
    const [film, next] = [sourceNodeId, targetNodeId].map((id) =>
      before.nodes.find((node) => node.id === id),
    );
    if (!isFilm(film) || !isFilm(next) || !refersTo(film, sourceAssetId)) {
      throw new Error('derived_frame_graph_source_invalid');
    }
    // Derived from the asset and not random, so that a repeat finds the node it made before.
    const nodeId = `frame_${assetId.slice(-24)}`;
    const existing = before.nodes.find(({ id }) => id === nodeId);
    // Builds a test for edges from one port of a node to another node; the port they enter is left
    // to the caller.
    const leads = (from: string, port: string, to: string) => (edge: CanvasEdge) =>
      edge.sourceNodeId === from && edge.sourcePortId === port && edge.targetNodeId === to;
    const isDerived = before.edges.some(leads(sourceNodeId, LAST_FRAME, nodeId));
    const isTaken = before.edges.some(leads(nodeId, PICTURE, targetNodeId));
    // The direct edge was rerouted by the first registration, so without this branch a repeat
    // would find no edge to take over and be refused.
    if (existing && refersTo(existing, assetId) && isDerived && isTaken) {
      const artifactPath = storedPicture(store, frame);
      const { projectId } = store;
      const { revision } = current;
      // The answer carries the current revision, as there is no new document.
      return new Unchanged({
        ok: true,
        idempotent: true,
        projectId,
        revision,
        assetId,
        nodeId,
        artifactPath,
      });
    }

    // Two films can be joined by several edges, so the ends alone do not settle it. An edge
    // without a target port matches none of the inputs.
    const frameEdge = before.edges.find(
      (edge) =>
        leads(sourceNodeId, LAST_FRAME, targetNodeId)(edge) && FRAME_INPUTS.includes(edge.targetPortId ?? ''),
    );
    // A node may already hold the id. It is reused if it shows this asset, as when the same frame
    // goes to a second film, and refused if it shows another.
    if (!frameEdge || (existing && existing.data.assetId !== assetId)) {
      throw new Error('derived_frame_graph_edge_missing');
    }
    const artifactPath = keptFile(store, frame);
    // A film without a label lends its asset id instead.
    const label = `${source.label || sourceAssetId} 尾帧`;
    // It is called after its film.
    const marks = isTheirs(film) ? { ofOthers: true } : {};
    // An existing node is taken as it stands, so its title and position survive.
    const node = existing ?? frameNode(frame, { nodeId, label, artifactPath, film, next, marks });
    // The edge keeps its id and the port it enters; only its start moves from the film to the
    // picture.
    const rerouted = { ...frameEdge, sourceNodeId: nodeId, sourcePortId: PICTURE };
    // Some edges name their start a second time as source, and both names have to agree.
    if ('source' in frameEdge) Object.assign(rerouted, { source: nodeId });
    // Replaced in place, which keeps the order of the edges. The edge from film to picture is
    // added below only if it is not there yet.
    const edges = before.edges.map((edge) => (edge === frameEdge ? rerouted : edge));
    const document: CanvasDocument = lastingForm(
      store,
      {
        ...before,
        nodes: existing ? before.nodes : [...before.nodes, node],
        edges: isDerived ? edges : [...edges, lineageEdge(sourceNodeId, nodeId)],
        lastModified: now,
      },
      before,
    );
    // The row is written as independent. When a node names such a row, syncAssetRows passes over
    // it instead of putting a projection there.
    writeFrameAsset(store, frame, { label, artifactPath, now, marks });
    syncReadModels(store, document, now);
    const payload = { assetId, nodeId, sourceAssetId, sourceNodeId, targetNodeId };
    return {
      document,
      ledger: { action: 'asset.frame.derived', summary: `提取视频尾帧 ${assetId}`, payload },
      detail: { assetId, nodeId, artifactPath },
    };
  });
}

/**
 * Looks at the values alone, before a file is opened. A time of 0 is valid; a size of 3 bytes is
 * not.
 */
function requireFrame({ assetId, sourceSha256, sha256, size, atSec }: DerivedFrame): void {
  const isValid =
    ASSET_ID.test(String(assetId)) &&
    isDigest(sourceSha256) &&
    isDigest(sha256) &&
    Number.isSafeInteger(size) &&
    size >= SMALLEST_FILE_BYTES &&
    isFiniteNumber(atSec) &&
    atSec >= 0;
  if (!isValid) throw new Error('derived_frame_asset_invalid');
}

/** The film must still be the one that the picture was taken from. */
function requireSource(store: ProjectStore, { sourceAssetId, sourceSha256 }: DerivedFrame): JsonObject {
  const source = readAssetRow(store.image.db, sourceAssetId);
  // A record that says nothing of availability passes; only an explicit false rules the film out.
  const isThere = source?.kind === 'video' && !source.tombstoned && source.available !== false;
  const file = isThere && usableArtifact(store, source.artifactPath);
  // The file is hashed anew, so a film overwritten under the same path is noticed.
  if (!file || hashFile(file).sha256 !== sourceSha256) throw new Error('derived_frame_source_changed');
  return source;
}

const isFilm = (node: CanvasNode | undefined): node is CanvasNode =>
  node !== undefined && FILM_TYPES.includes(node.type);

const refersTo = ({ data, assetId }: CanvasNode, wanted: string): boolean =>
  data.assetId === wanted || assetId === wanted;

/**
 * Finds the file for a repeated registration. The graph alone does not prove that the picture is
 * still there, so the record must be a live image with the same digest and its file must be
 * usable; otherwise this throws.
 */
function storedPicture(store: ProjectStore, { assetId, sha256 }: DerivedFrame): string {
  const asset = readAssetRow(store.image.db, assetId);
  const isSame = asset?.kind === 'image' && !asset.tombstoned && asset.sha256 === sha256;
  const file = isSame && usableArtifact(store, asset.artifactPath);
  if (!file) throw new Error('derived_frame_graph_inconsistent');
  return file;
}

/** An earlier file with these bytes, if the project has one; a record of them whose file is lost gets the new one. */
function keptFile(store: ProjectStore, { artifactPath, sha256, size }: DerivedFrame): string {
  // The digest is checked besides the size, since other bytes can have the same length.
  const given = usableArtifact(store, artifactPath, size);
  if (!given || hashFile(given).sha256 !== sha256) throw new Error('derived_frame_file_invalid');
  const { db } = store.image;
  const blobId = `blob:sha256:${sha256}`;
  const blob = db.get<{ path: string }>(
    'SELECT artifact_path AS path FROM asset_blobs WHERE blob_id = ?',
    blobId,
  );
  const earlier = usableArtifact(store, blob?.path, size);
  // The earlier file is hashed as well: its record tells what it held when it was stored, not what
  // it holds now.
  if (earlier && hashFile(earlier).sha256 === sha256) return earlier;
  // Needed because registerAssetBlob ignores a blob that exists and would leave the lost path in
  // place.
  if (blob) db.run('UPDATE asset_blobs SET artifact_path = ? WHERE blob_id = ?', given, blobId);
  return given;
}

interface FramePlace {
  nodeId: string;
  label: string;
  artifactPath: string;
  film: CanvasNode;
  next: CanvasNode;
  marks: JsonObject;
}

function frameNode(
  { assetId, sourceAssetId, sourceNodeId, atSec }: DerivedFrame,
  { nodeId, label, artifactPath, film, next, marks }: FramePlace,
): CanvasNode {
  // The picture is centred in the gap between the films. With a film at 0 that is 300 wide and the
  // next at 1001, the middle is 650.5; less half of 320 that gives 490.5, rounded to 491.
  // Vertically it takes the mean of the two tops, whatever the heights.
  const position = {
    x: Math.round((film.position.x + film.size.width + next.position.x - SIZE.width) / 2),
    y: Math.round((film.position.y + next.position.y) / 2),
  };
  const url = pathToFileURL(artifactPath).href;
  // The asset id stands on the node and in its data. The check for a reused node reads the one in
  // data, so that one must not be dropped.
  return {
    id: nodeId,
    type: 'image',
    assetId,
    position,
    size: SIZE,
    positionsByMode: { freeform: position, workflow: position },
    sizesByMode: { freeform: SIZE, workflow: SIZE },
    data: {
      title: label,
      assetId,
      assetSourceId: assetId,
      artifactPath,
      url,
      ...mediaNodeData('image', { assetId, url }),
      provenance: { source: 'canvas-video-frame', sourceAssetId, sourceNodeId, atSec },
      ...marks,
    },
  };
}

/**
 * The id is a digest of both ends, so the same pair of nodes gets the same edge id.
 */
const lineageEdge = (sourceNodeId: string, targetNodeId: string): CanvasEdge => ({
  id: `edge_frame_${digestOf(`${sourceNodeId}:${targetNodeId}`).slice(0, 24)}`,
  sourceNodeId,
  sourcePortId: LAST_FRAME,
  targetNodeId,
  targetPortId: 'in_source_frame',
  dataType: 'frame',
});

/**
 * Stores the picture as an asset of its own, with the film's digest and the time in its
 * provenance.
 */
function writeFrameAsset(
  store: ProjectStore,
  { assetId, sourceAssetId, sourceSha256, sha256, size, atSec }: DerivedFrame,
  { label, artifactPath, now, marks }: Pick<FramePlace, 'label' | 'artifactPath' | 'marks'> & { now: number },
): void {
  const { db } = store.image;
  // What comes back is the record to store: the members given here plus the blobId, the mark of
  // immutable content and a content version of 1.
  const record = registerAssetBlob(
    db,
    {
      assetId,
      kind: 'image',
      label,
      artifactPath,
      mimeType: inferAssetMimeType(undefined, artifactPath),
      sha256,
      size,
      available: true,
      lifecycle: 'independent',
      status: 'ready',
      hidden: false,
      tombstoned: false,
      createdAt: now,
      updatedAt: now,
      provenance: {
        source: 'canvas-video-frame',
        sourceAssetId,
        sourceSha256,
        frameRole: 'last-frame',
        atSec,
      },
      ...marks,
    },
    now,
  );
  trackGeneratedAssetChange(store, assetId);
  // A frame that goes on to a second film has a row already; it is replaced, not duplicated.
  writeAssetRow(db, assetId, record, now);
}
