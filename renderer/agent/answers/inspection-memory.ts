// What was seen of a medium stays with the page for a while: records keep what was found there, and no pictures. Whenever such a
// result goes to a model, its pictures go along again.
import {
  type AgentMediaContentItem,
  validateAgentMediaContentItems,
} from '../../../config/contracts/agents/media-content.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { MEDIA_INSPECTION } from '../../../config/contracts/media/media-inspection.ts';

/** Of a tool that has looked at media. */
interface InspectionResult {
  readonly method?: string | undefined;
  readonly status?: string | undefined;
  readonly data?: unknown;
}

const METHODS: readonly unknown[] = ['media.inspect', 'media.analyze_video'];
const MAX_KEPT = 16;
/** Of the addresses that hold the pictures. */
const MAX_CHARACTERS = 24 * 1024 ** 2;

const sizeOf = (items: readonly AgentMediaContentItem[]): number =>
  items.reduce((sum, { imageUrl }) => sum + imageUrl.length, 0);

export function createMediaInspectionStore(maxCharacters = MAX_CHARACTERS) {
  /** The oldest first. */
  const kept = new Map<string, readonly AgentMediaContentItem[]>();

  return Object.freeze({
    /** Answers it without its pictures. */
    rememberMediaInspection(result: unknown): JsonObject {
      const { contentItems, ...told } = objectOf(result);
      const { schema, inspectionId } = told;
      if (!isObject(result) || schema !== MEDIA_INSPECTION || !isNonEmptyText(inspectionId)) {
        throw failure('MEDIA_INSPECTION_RESULT_INVALID');
      }
      kept.set(inspectionId, validateAgentMediaContentItems(contentItems));
      let total = [...kept.values()].reduce((sum, items) => sum + sizeOf(items), 0);
      for (const [id, items] of kept) {
        if (kept.size <= MAX_KEPT && total <= maxCharacters) break;
        kept.delete(id);
        total -= sizeOf(items);
      }
      return told;
    },
    mediaInspectionContentItems({ method, status, data }: InspectionResult): {
      contentItems?: readonly AgentMediaContentItem[];
    } {
      const { schema, inspectionId } = objectOf(data);
      const isInspection = METHODS.includes(method) && status === 'succeeded' && schema === MEDIA_INSPECTION;
      const items = isInspection ? (kept.get(String(inspectionId)) ?? []) : [];
      return items.length > 0 ? { contentItems: items.map((item) => ({ ...item })) } : {};
    },
  });
}

/** As long as the page lives. */
export const mediaInspectionStore = createMediaInspectionStore();
export const { rememberMediaInspection, mediaInspectionContentItems } = mediaInspectionStore;
