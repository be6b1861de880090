/*
 * Asks the local backend for its audio tools once the calling view is mounted, and turns the
 * loosely typed answer into lists for a select. The state begins empty and then holds either tools
 * or a failure, so a caller that gets neither is still waiting.
 */
import { useEffect, useState } from 'react';
import { type Failure, failure, failureOf } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';

interface AudioTool {
  readonly value: string;
  readonly label: string;
  /** That a recogniser understands; all without them. */
  readonly languages?: readonly string[];
}

export interface AudioTools {
  readonly recognizers: readonly AudioTool[];
  readonly stemModels: readonly AudioTool[];
}

/** The models of this machine that listen, or take sounds apart; read while the calling view is there. */
export function useAudioTools(): { tools?: AudioTools; failure?: Failure } {
  const [state, setState] = useState<{ tools?: AudioTools; failure?: Failure }>({});
  useEffect(() => {
    // The request isn't cancelled when the view goes; an answer that comes later is dropped by
    // this flag.
    let isShown = true;
    readAudioTools().then(
      (tools) => isShown && setState({ tools }),
      (error) => isShown && setState({ failure: failureOf(error) }),
    );
    return () => {
      isShown = false;
    };
  }, []);
  return state;
}

async function readAudioTools(): Promise<AudioTools> {
  const { offers, modelCatalog } = getLocalBackend();
  // Thrown inside an async function, so it arrives as a rejection and is shown like a failed
  // request.
  if (!offers('modelCatalog')) throw failure('model_catalogue_unavailable');
  const { recognizers, stemModels } = objectOf((await modelCatalog('audio-tools')).audioTools);
  return { recognizers: toolsOf(recognizers), stemModels: toolsOf(stemModels) };
}

const toolsOf = (listed: unknown): AudioTool[] =>
  listOf(listed).map((tool) => {
    const { value, label, languages } = objectOf(tool);
    // `languages` is left off unless it is a list, because its absence means every language. A
    // tool without a label goes by its value.
    return {
      value: textOf(value),
      label: textOf(label) || textOf(value),
      ...(Array.isArray(languages) && { languages }),
    };
  });
