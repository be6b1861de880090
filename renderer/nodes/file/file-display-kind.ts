// Which card shows a file.

import { isModelFile } from '../../../config/canvas-model/kinds/file.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { mimeEssence } from '../../../config/contracts/values/mime-essence.ts';
import {
  type PreviewKind,
  resourceContentKind,
  resourcePreviewKind,
} from '../../media/resources/preview-kind.ts';

export type FileDisplayKind = 'plugin' | 'zip' | 'binary' | Exclude<PreviewKind, 'markdown'>;

const ZIP_TYPE = /^application\/(zip|x-zip-compressed)$/;

export function fileNodeDisplayKind(data: NodeData): FileDisplayKind {
  if (data.model === 'plugin' && data.pluginId) return 'plugin';
  const mimeType = mimeEssence(data.mimeType ?? '');
  // Asked with the type alone. A type that doesn't settle the kind leaves it to the name, which is
  // why a.obj sent as text/plain is still a model.
  const isKnown = resourcePreviewKind('', '', mimeType) !== 'unknown';
  const name = data.name || data.title || '';
  if (!isKnown && isModelFile(data)) return 'model';
  // A zip type wins over the name, so a.bin can be an archive; the ending counts just when the
  // type is not telling.
  if (ZIP_TYPE.test(mimeType) || (!isKnown && /\.zip$/i.test(name))) return 'zip';
  const byName = resourcePreviewKind('', name);
  const kind = isKnown ? resourceContentKind(byName, mimeType) : byName;
  if (kind === 'markdown') return 'text';
  // Markdown has already become text, and what nobody recognises becomes binary.
  return kind === 'unknown' ? 'binary' : kind;
}
