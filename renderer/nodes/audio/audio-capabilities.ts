// What may be set for the sound of a node: by what its model, or the voice that is laid over a recording, declares.
import {
  type AudioControlCapabilities,
  audioControlInputIssue,
} from '../../../config/contracts/models/audio-controls.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { isUnread, isVoiceWeight, type VoiceCatalogView } from '../../voices/voice-catalog-view.ts';

export function effectiveAudioCapabilities(
  data: NodeData,
  catalog: VoiceCatalogView,
): AudioControlCapabilities | undefined {
  const { task, operations, capabilities, conversionCapabilities } = catalog;
  const conversion = catalog.conversionAvailable === false ? undefined : conversionCapabilities;
  if (isVoiceWeight(data.speakerVoicePath)) return conversion;
  if (isUnread(catalog)) return undefined;
  const onlyConverts = operations?.includes('voice-change') && !operations.includes('generate');
  if (task === 'voice-change' || onlyConverts) {
    return catalog.conversionAvailable === false ? undefined : (conversionCapabilities ?? capabilities);
  }
  return catalog.generationAvailable === false ? undefined : capabilities;
}

/** What of the node's settings the model can't take. */
export function audioSettingsIssue(
  data: NodeData,
  capabilities: AudioControlCapabilities | undefined,
): string | undefined {
  const issue = audioControlInputIssue(data, capabilities);
  if (issue || !capabilities?.duration) return issue;
  const { minimum, maximum } = capabilities.duration;
  const { duration } = data;
  const fits = typeof duration === 'number' && duration >= minimum && duration <= maximum;
  return fits ? undefined : '时长不在当前执行模型支持的范围内。';
}
