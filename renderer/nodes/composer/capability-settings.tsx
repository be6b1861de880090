/*
 * Builds the settings of a node from what its capabilities declare, in three parts: the aspect
 * ratio, the common fields, and the model's own controls. The common fields are read from and
 * written to the node itself, while the model's own values lie together under the one field that
 * controlsField names. Nothing is held here; each change goes out as a patch through onUpdate.
 */
import { pick } from '../../../config/contracts/json-values.ts';
import type { MediaControlCapabilities } from '../../../config/contracts/models/media-controls.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAmong } from '../../../config/contracts/values/aspect-ratio.ts';
import {
  capabilityControls,
  changedControlValues,
  controlValuesOf,
  nodeFieldControls,
} from '../../model-routes/capabilities/capability-controls.ts';
import { wishedLength, wishedLengthPatch } from '../../model-routes/capabilities/wished-length.ts';
import { AspectRatioChoices } from './aspect-ratio-choices.tsx';
import { ModelProductControlFields } from './model-product-control-fields.tsx';

export interface CapabilitySettingsProps {
  capabilities: MediaControlCapabilities;
  /** Of the node: where it keeps the values of the model's own controls. */
  controlsField: 'mediaControls' | 'audioControls';
  data: NodeData;
  disabled: boolean;
  actionPrefix: string;
  onUpdate: (patch: Stored<NodeData>) => void;
}

/** The settings that a workflow, a service or a local adapter declares. */
export function CapabilitySettings(props: CapabilitySettingsProps) {
  const { capabilities, controlsField, data, disabled, actionPrefix, onUpdate } = props;
  // Either list may be absent. No ratios means no ratio group, and no controls means an empty list
  // for the helpers below.
  const { ratios = [], controls = [] } = capabilities;
  const values = controlValuesOf(data[controlsField]);
  // Only nodes that keep mediaControls have their duration read through wishedLength and written
  // through wishedLengthPatch. For audioControls it is a plain field like the others.
  const isFilm = controlsField === 'mediaControls';
  return (
    <>
      {ratios.length > 0 && (
        <AspectRatioChoices
          ratios={ratios}
          value={ratioAmong(ratios, data) || ratios[0]}
          disabled={disabled}
          actionPrefix={actionPrefix}
          // A size in pixels would win over the ratio.
          onChange={(ratio) => onUpdate({ aspectRatio: ratio, ratio, width: undefined, height: undefined })}
        />
      )}
      <ModelProductControlFields
        controls={nodeFieldControls(capabilities)}
        values={controlValuesOf(pick(isFilm ? { ...data, duration: wishedLength(data) } : data, FIELDS))}
        disabled={disabled}
        onChange={(field, value) =>
          onUpdate(isFilm && field === 'duration' ? wishedLengthPatch(value) : { [field]: value })
        }
      />
      <ModelProductControlFields
        controls={capabilityControls(controls, values)}
        values={values}
        disabled={disabled}
        onChange={(key, value) =>
          onUpdate({ [controlsField]: changedControlValues(controls, values, key, value) })
        }
      />
    </>
  );
}

/**
 * The node fields whose values are handed to the common controls. A control for a field that is
 * missing here would be shown without its stored value, though a change to it would still be
 * written.
 */
const FIELDS: readonly (keyof NodeData)[] = [
  'resolution',
  'duration',
  'enableAudio',
  'seed',
  'speakerVoice',
  'speed',
  'pitch',
  'emotion',
];
