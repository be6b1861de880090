/*
 * Lists what can be downloaded for one kind of media: a tool, if the backend has an offer for it,
 * and the models that still lack files. The models come from the options passed in, while
 * useMissingTool asks the backend and follows the list of downloads. The section disappears when
 * there is nothing to offer.
 */
import { useEffect, useState } from 'react';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { type DownloadOffer, modelDownloadId } from '../../../config/contracts/downloads/download-offer.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { DownloadControl } from '../../downloads/download-control.tsx';
import { useDownloads } from '../../downloads/use-downloads.ts';
import type { GenerationModelOption } from '../../model-routes/generation-model-option.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';

/** Those of Fabrio's own tools that need more than the application brings. */
const TOOLS: Partial<Record<CloudMediaKind, string>> = {
  image: 'tool:picture-repair',
  video: 'tool:upscaler',
};

/** What could work on this machine as well, once its files are here. */
export function MissingModelsSection({
  kind,
  options,
}: {
  kind: CloudMediaKind;
  options: readonly GenerationModelOption[];
}) {
  // Stands before the early return because hooks must run on every render. A kind without an entry
  // in TOOLS passes undefined and gets no offer.
  const tool = useMissingTool(TOOLS[kind]);
  const models = options.filter((each) => each.category === kind && each.missingBytes);
  if (!getLocalBackend()?.downloadOffer || (models.length === 0 && !tool)) return null;
  return (
    <SettingsGroup title="可以下载">
      {tool && (
        <SettingsRow label={tool.label}>
          <DownloadControl id={tool.id} bytes={tool.totalBytes} />
        </SettingsRow>
      )}
      {models.map(({ id, label, missingBytes }) => (
        <SettingsRow key={id} label={label}>
          <DownloadControl id={modelDownloadId(id)} bytes={missingBytes} />
        </SettingsRow>
      ))}
    </SettingsGroup>
  );
}

/** Asked anew when something has come. */
function useMissingTool(id: string | undefined): DownloadOffer | undefined {
  const [offer, setOffer] = useState<DownloadOffer>();
  // Only whether this is 'done' enters the effect's dependencies, so other state changes do not
  // ask the backend again.
  const state = useDownloads().find((each) => each.id === id)?.state;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a download that ends changes the answer
  useEffect(() => {
    let isWanted = true;
    // Clears the previous tool's offer at once, so it is not shown under another kind while the
    // new answer is awaited.
    setOffer(undefined);
    // A missing id, a rejected request and an offer without files all end as no offer.
    const answer = id ? getLocalBackend()?.downloadOffer?.({ id }) : undefined;
    Promise.resolve(answer)
      .catch(() => undefined)
      .then((found) => isWanted && setOffer(found?.files.length ? found : undefined));
    return () => {
      // An answer that arrives after the id has changed or the component has gone is dropped.
      isWanted = false;
    };
  }, [id, state === 'done']);
  return offer;
}
