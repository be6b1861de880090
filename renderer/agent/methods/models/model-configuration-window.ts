// The configuration of all models is long: an agent reads it by place and record, window by window, all of one state.
import { isCredentialName } from '../../../../config/contracts/cloud-workflow/binding.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isAbsentOr,
  isCount,
  isDigest,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type {
  CapabilityProfile,
  ExecutionProfile,
} from '../../../../config/contracts/models/model-product.ts';
import { modelProductParameterPresets } from '../../../../config/contracts/models/parameter-intent.ts';

export const MODEL_CONFIGURATION_WINDOW_MAX_LENGTH = 10_000;

const METHOD = 'model.product_configuration';
const PROFILES = '/configuration/executionProfiles';
/**
 * JSON Pointer syntax: empty for the whole document, otherwise starting with a slash, and a tilde
 * only as ~0 or ~1. So 'configuration' and '/a~2' are both refused.
 */
const POINTER = /^(?:\/(?:[^~]|~[01])*)?$/;
const MAX_POINTER = 1024;
const MAX_RECORD_ID = 240;
const MAX_PRESETS = 1200;
const MAX_READS = 4;
/**
 * Copied into each window if the read has them, so a single page still tells which state it
 * belongs to.
 */
const SUMMARY = ['status', 'revision', 'sourceDigest', 'configurationDigest'];
const UNREACHABLE = ['__proto__', 'prototype', 'constructor'];
const CHANGED =
  '模型配置版本已变化。请重新调用 model.product_configuration（不带参数），用返回的 sourceDigest 从 offset:0 读取所需记录。请丢弃旧分页。';
const INTERPRETATION =
  'clipRatioDimensions contains defaults for ratio-only requests. The node size presets come from the effective capability profile and mode. Preset absence does not reject exact width/height; validate those with model.product_compile. A sampler failure describes the run, not the declared size capability.';

const invalid = () => failure('INVALID_PARAMS', { text: 'INVALID_PARAMS:configuration-window' });

/**
 * Without a pointer the whole read is returned as it is. With one, the value there is turned into
 * JSON text and a slice of it is returned, together with the parameters for the next slice.
 * Joining the slices gives the full text; a single one need not be valid JSON.
 */
export function modelProductConfigurationWindow(read: unknown, params: JsonObject): unknown {
  const { pointer, recordId, offset = 0, expectedDigest } = params;
  const { length = MODEL_CONFIGURATION_WINDOW_MAX_LENGTH } = params;
  // The other parameters mean nothing without a place, so they are refused rather than ignored.
  if (pointer === undefined) {
    const names = ['offset', 'length', 'expectedDigest', 'recordId'];
    if (names.some((name) => params[name] !== undefined)) throw invalid();
    return read;
  }
  const isWindow =
    isText(pointer) &&
    pointer.length <= MAX_POINTER &&
    POINTER.test(pointer) &&
    isCount(offset) &&
    isCount(length) &&
    length >= 1 &&
    length <= MODEL_CONFIGURATION_WINDOW_MAX_LENGTH &&
    isAbsentOr(expectedDigest, isDigest) &&
    isAbsentOr(recordId, isNonEmptyText) &&
    (recordId?.length ?? 0) <= MAX_RECORD_ID;
  if (!isWindow) throw invalid();
  if (!isObject(read)) throw failure('MODEL_PRODUCT_CONFIG_READ_INVALID');
  const { sourceDigest } = read;
  // Compared before the pointer is followed. A reader of an old state then learns that it changed,
  // and not that its place is missing.
  if (expectedDigest !== undefined && expectedDigest !== sourceDigest) {
    throw failure('MODEL_PRODUCT_CONFIG_READ_CHANGED', { text: CHANGED });
  }
  const found = valueAt(read, pointer);
  const value = recordId === undefined ? found : recordIn(found, recordId);
  // offset, end and totalLength count the characters of this text as JavaScript does, in UTF-16
  // units. An undefined value has no JSON text and counts as not found.
  const whole = JSON.stringify(value);
  if (whole === undefined) throw failure('MODEL_PRODUCT_CONFIG_POINTER_NOT_FOUND');
  // An offset equal to the length is allowed and gives an empty last window.
  if (offset > whole.length) throw invalid();
  // For a text of 250 and a length of 100 the windows end at 100, 200 and 250. The first two name
  // the next offset, and the third gives null.
  const end = Math.min(whole.length, offset + length);
  const nextOffset = end < whole.length ? end : null;
  const place = { pointer, ...(recordId !== undefined && { recordId }) };
  // Only the first window of a single execution profile carries the hint, so it isn't repeated on
  // later pages.
  const dimensions =
    offset === 0 && pointer === PROFILES && recordId !== undefined
      ? videoDimensionsHint(read, objectOf(value))
      : undefined;
  // nextRead passes the current sourceDigest on as expectedDigest, so pages of two different
  // states can't be joined unnoticed.
  return {
    projection: 'model-product-configuration-window',
    ...Object.fromEntries(SUMMARY.flatMap((name) => (name in read ? [[name, read[name]]] : []))),
    ...place,
    text: whole.slice(offset, end),
    offset,
    end,
    totalLength: whole.length,
    ...(dimensions && { dimensions }),
    truncated: nextOffset !== null,
    nextOffset,
    ...(nextOffset !== null && {
      nextRead: {
        method: METHOD,
        params: { ...place, offset: nextOffset, length, expectedDigest: sourceDigest },
      },
    }),
  };
}

function valueAt(read: JsonObject, pointer: string): unknown {
  // The empty piece before the first slash is dropped, so an empty pointer leads to the read
  // itself. ~1 has to be replaced before ~0: '~01' means '~1', and the other order would make a
  // slash of it.
  const names = pointer
    .split('/')
    .slice(1)
    .map((name) => name.replaceAll('~1', '/').replaceAll('~0', '~'));
  return names.reduce<unknown>((value, name) => {
    // Judged by the name alone, before looking whether the field is there, so the answer doesn't
    // tell if it exists.
    if (isCredentialName(name)) throw failure('MODEL_PRODUCT_CONFIG_CREDENTIAL_FIELD_UNREADABLE');
    // Only own properties are followed, which also lets an array be entered by an index such as
    // '0'.
    const isThere =
      typeof value === 'object' &&
      value !== null &&
      !UNREACHABLE.includes(name) &&
      Object.hasOwn(value, name);
    if (!isThere) throw failure('MODEL_PRODUCT_CONFIG_POINTER_NOT_FOUND');
    return (value as JsonObject)[name];
  }, read);
}

function recordIn(value: unknown, id: string): JsonObject {
  if (!Array.isArray(value)) throw failure('MODEL_PRODUCT_CONFIG_RECORD_COLLECTION_REQUIRED');
  // An id that occurs twice is treated like one that is missing, since neither record could be
  // chosen with reason.
  const [record, ...others] = value.filter(isObject).filter((each) => each.id === id);
  if (!record || others.length > 0) throw failure('MODEL_PRODUCT_CONFIG_RECORD_NOT_FOUND');
  return record;
}

/** What the sizes in a profile mean, and where those that a card offers stand. */
export function videoDimensionsHint(read: JsonObject, executionProfile: JsonObject): JsonObject | undefined {
  if (!isObject(read.configuration)) return undefined;
  const { products, capabilityProfiles } = read.configuration;
  // Profiles are joined through the products: the ids of those capability profiles that a video
  // product combines with this execution profile, each once.
  const ids = new Set(
    listOf(products)
      .filter(isObject)
      .filter(
        ({ nodeKind, executionProfileId }) =>
          nodeKind === 'video' && executionProfileId === executionProfile.id,
      )
      .map(({ capabilityProfileId }) => String(capabilityProfileId)),
  );
  if (ids.size === 0) return undefined;
  // Ready-made reads for the first four capability profiles at most, bound to the same state as
  // this one.
  const capabilityReads = [...ids].slice(0, MAX_READS).map((recordId) => ({
    method: METHOD,
    params: { pointer: '/configuration/capabilityProfiles', recordId, expectedDigest: read.sourceDigest },
  }));
  const hint = { interpretation: INTERPRETATION, capabilityReads };
  const [only] = ids;
  const profile = listOf(capabilityProfiles)
    .filter(isObject)
    .find(({ id }) => id === only) as CapabilityProfile | undefined;
  // Sizes are worked out only when a single capability profile is in question and can be found.
  // Otherwise the reader is left with the reads.
  if (ids.size > 1 || !profile) return hint;
  // Modes with the same list of sizes are grouped under its JSON text: two modes that both offer
  // [[1280,720]] become one entry with two ids.
  const groups = new Map<string, string[]>();
  for (const { id } of profile.modes) {
    const product = {
      capabilityProfile: profile,
      executionProfile: executionProfile as never as ExecutionProfile,
    };
    // Presets that don't set both width and height as numbers say nothing about size and drop out.
    const pixels = modelProductParameterPresets(product, id)
      .flatMap(({ options }) => options)
      .map(({ parameters }) => [parameters.width, parameters.height])
      .filter((pair) => pair.every(isFiniteNumber));
    const key = JSON.stringify(pixels);
    groups.set(key, [...(groups.get(key) ?? []), id]);
  }
  const sizePresets = [...groups].map(([pixels, modes]) => ({ modes, pixels: JSON.parse(pixels) }));
  // A list that is too long is left out whole, because a shortened one would look complete.
  return JSON.stringify(sizePresets).length <= MAX_PRESETS ? { ...hint, sizePresets } : hint;
}
