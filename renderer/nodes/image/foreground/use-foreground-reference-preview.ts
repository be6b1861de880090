/*
 * Asks the local backend on which picture a saved selection was made and offers that picture as an
 * object URL. One text key holds all inputs: it starts the effect, labels the stored result and is
 * parsed again for the request.
 */
import { useEffect, useState } from 'react';
import { isNonEmptyText, objectOf } from '../../../../config/contracts/json-values.ts';
import type { ExactAsset } from '../../../../config/contracts/media/image-processing/checks.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { readProjectAssetBlob } from '../../../media/resources/read-project-asset.ts';

export interface ForegroundReferencePreview {
  key: string;
  /** Empty while there is none. */
  url: string;
  failed: boolean;
}

const SCHEMA = 'fabrio.foreground-reference.v1';

/** The picture on which a saved selection was made: of a cut-out it is the one that it was cut from. */
export function useForegroundReferencePreview(
  projectId: string,
  assetId: string,
  state: ExactAsset | undefined,
  enabled: boolean,
): ForegroundReferencePreview {
  const isAsked = enabled && projectId && assetId && state;
  // Text is compared by value, so a new `state` object with the same id and fingerprint doesn't
  // start another request. Empty means that nothing is asked.
  const key = isAsked ? JSON.stringify([projectId, assetId, state.assetId, state.sha256]) : '';
  const [stored, setStored] = useState<ForegroundReferencePreview>({ key: '', url: '', failed: false });
  useEffect(() => {
    if (!key) return undefined;
    let isWanted = true;
    let url = '';
    referenceOf(key).then(
      (blob) => {
        // Comes before the URL is created: after the cleanup has run, nobody would revoke it.
        if (!isWanted) return;
        url = URL.createObjectURL(blob);
        setStored({ key, url, failed: false });
      },
      () => isWanted && setStored({ key, url: '', failed: true }),
    );
    return () => {
      isWanted = false;
      if (url) URL.revokeObjectURL(url);
    };
  }, [key]);
  // Right after a change of key, `stored` still holds the previous picture, whose URL is being
  // revoked. Callers get an empty result until the new one arrives.
  return stored.key === key ? stored : { key, url: '', failed: false };
}

async function referenceOf(key: string): Promise<Blob> {
  const [projectId, assetId, stateId, sha256] = JSON.parse(key) as [string, string, string, string];
  const foregroundReference = { assetId: stateId, sha256 };
  const answer = objectOf(await getLocalBackend().mediaInspect({ projectId, assetId, foregroundReference }));
  const [asset, state, reference] = [answer.asset, answer.state, answer.reference].map(objectOf);
  // The answer must repeat the ids and the fingerprint that were asked for; any mismatch ends as
  // `failed` in the hook.
  const isSame =
    answer.ok === true &&
    answer.schema === SCHEMA &&
    asset?.assetId === assetId &&
    state?.assetId === stateId &&
    state.sha256 === sha256;
  if (!isSame || !isNonEmptyText(reference?.assetId) || !isNonEmptyText(reference.sha256)) {
    throw new Error('REFERENCE_CHANGED');
  }
  return readProjectAssetBlob({ projectId, assetKey: reference.assetId });
}
