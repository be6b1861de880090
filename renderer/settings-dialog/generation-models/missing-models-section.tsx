import { type ReactNode, useEffect, useState } from 'react';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { type DownloadOffer, modelDownloadId } from '../../../config/contracts/downloads/download-offer.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { DownloadControl } from '../../downloads/download-control.tsx';
import { useDownloads } from '../../downloads/use-downloads.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { LackingComfyRow } from './lacking-comfy-row.tsx';

/** Those of Fabrio's own tools that need more than the application brings. */
const TOOLS: Partial<Record<CloudMediaKind, readonly string[]>> = {
  image: ['tool:picture-repair'],
  video: ['tool:upscaler'],
  audio: ['tool:speech', 'tool:voice-imitation'],
};
const NONE: readonly string[] = [];

interface MissingModelsProps {
  kind: CloudMediaKind;
  /** Nothing until they are read. */
  options: readonly GenerationModelOption[] | undefined;
  /** What stands below comes once this is known: it would move from under the pointer. */
  children: ReactNode;
}

/** What could work on this machine as well, once its files are here. */
export function MissingModelsSection({ kind, options, children }: MissingModelsProps) {
  const tools = useMissingTools(TOOLS[kind] ?? NONE);
  const isKnown = options !== undefined && tools !== undefined;
  const [wasKnown, setWasKnown] = useState(isKnown);
  if (isKnown && !wasKnown) setWasKnown(true);
  return (
    <>
      <MissingModels kind={kind} options={options ?? []} tools={tools ?? []} />
      {(isKnown || wasKnown) && children}
    </>
  );
}

interface MissingRows {
  kind: CloudMediaKind;
  options: readonly GenerationModelOption[];
  tools: readonly DownloadOffer[];
}

function MissingModels({ kind, options, tools }: MissingRows) {
  const models = options.filter((each) => each.category === kind && each.missingBytes);
  if (!getLocalBackend().offers('downloadOffer') || models.length + tools.length === 0) return null;
  return (
    <SettingsGroup title="可以下载">
      {models.some(({ lacksComfy }) => lacksComfy) && <LackingComfyRow label="以下模型需要 ComfyUI" />}
      {models.map(({ id, label, missingBytes }) => (
        <SettingsRow key={id} label={label}>
          <DownloadControl id={modelDownloadId(id)} bytes={missingBytes} />
        </SettingsRow>
      ))}
      {/* They are known last, and must not move the others under the pointer. */}
      {tools.map(({ id, label, totalBytes }) => (
        <SettingsRow key={id} label={label}>
          <DownloadControl id={id} bytes={totalBytes} />
        </SettingsRow>
      ))}
    </SettingsGroup>
  );
}

/** Asked anew when something has come. Nothing until there is an answer. */
function useMissingTools(ids: readonly string[]): readonly DownloadOffer[] | undefined {
  const [offers, setOffers] = useState<readonly DownloadOffer[]>();
  const done = useDownloads().filter(({ id, state }) => ids.includes(id) && state === 'done').length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a download that ends changes the answer
  useEffect(() => {
    let isWanted = true;
    setOffers(undefined);
    const offerOf = async (id: string) => getLocalBackend().downloadOffer({ id });
    Promise.all(ids.map((id) => offerOf(id).catch(() => undefined))).then(
      (found) =>
        isWanted &&
        setOffers(found.filter((offer) => offer !== undefined).filter(({ files }) => files.length > 0)),
    );
    return () => {
      isWanted = false;
    };
  }, [ids, done]);
  return offers;
}
