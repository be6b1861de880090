// The request to place a file on the canvas that an agent wrote into the project's folder.
import type { OwnedFileImport } from '../../config/contracts/asset-operations.ts';
import { IDENTIFIER, requirePayload } from '../../config/contracts/identifiers.ts';
import { hasControlCharacter, isNonBlank, isWholeNumber } from '../../config/contracts/json-values.ts';
import { isPlace } from '../../config/contracts/values/place.ts';
import { utf8LengthExceeds } from '../../config/contracts/values/utf8-length.ts';

/**
 * Any other key makes the request invalid, so a misspelt option is refused rather than ignored.
 */
const KEYS = new Set(['projectId', 'path', 'expectedRevision', 'label', 'position', 'actionId']);
const MAX_PATH_LENGTH = 1024;
/**
 * Counted in UTF-8 bytes: a name of 80 Chinese characters at 3 bytes each just fits.
 */
const MAX_SEGMENT_BYTES = 240;
const MAX_LABEL_LENGTH = 240;
/**
 * Windows reserves these names with or without an extension: 'con.txt' matches, 'console.txt'
 * doesn't.
 */
const DEVICE = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

export function ownedFileImportPayload(value: unknown): OwnedFileImport & { projectId?: string } {
  const payload = requirePayload(value);
  const { path, expectedRevision, label, position, actionId } = payload;
  const isLabel = isNonBlank(label) && label.length <= MAX_LABEL_LENGTH && !hasControlCharacter(label);
  const isAction = typeof actionId === 'string' && IDENTIFIER.test(actionId);
  // Every condition is worked out before the loop, so each must bear values of any type. The first
  // that fails, in this order, names the error.
  const checks: [isValid: boolean, code: string][] = [
    [Object.keys(payload).every((key) => KEYS.has(key)), 'params_invalid'],
    [isRelativePath(path), 'relative_path_required'],
    [isWholeNumber(expectedRevision) && expectedRevision >= 1, 'revision_required'],
    [label === undefined || (isLabel && !/[/\\]/.test(label)), 'label_invalid'],
    [position === undefined || isOnlyPlace(position), 'position_invalid'],
    [actionId === undefined || isAction, 'action_invalid'],
  ];
  for (const [isValid, code] of checks) if (!isValid) throw new Error(`asset_owned_import_${code}`);
  return payload as unknown as OwnedFileImport;
}

/**
 * The rule for segments covers more than it seems: '..' ends in a dot, and '/a', 'a//b' and ''
 * each contain an empty segment.
 */
function isRelativePath(path: unknown): path is string {
  return (
    typeof path === 'string' &&
    path.length <= MAX_PATH_LENGTH &&
    !hasControlCharacter(path) &&
    !/[<>:"|?*\\]/.test(path) &&
    path
      .split('/')
      .every(
        (segment) =>
          segment !== '' &&
          !/[. ]$/.test(segment) &&
          !utf8LengthExceeds(segment, MAX_SEGMENT_BYTES) &&
          !DEVICE.test(segment),
      )
  );
}

/**
 * Counting the keys refuses a position that carries anything besides its two coordinates.
 */
const isOnlyPlace = (value: unknown): boolean => isPlace(value) && Object.keys(value).length === 2;
