/*
 * Connects the general tool row to the arrangement stored for one kind of medium. Pins and the
 * names setting are read by kind, and a save goes back through the preferences context under that
 * same kind.
 */
import { useContext } from 'react';
import {
  NodeToolbarPreferencesContext,
  useNodeToolbarToolPreference,
} from '../../canvas-view/cards/node-toolbar-scope.ts';
import { NodeToolbarTools, type NodeToolbarToolsProps } from './node-toolbar-tools.tsx';
import { keptPins } from './node-tools.ts';

export type MediaToolbarToolsProps = Omit<
  NodeToolbarToolsProps,
  'actionPrefix' | 'owner' | 'pinned' | 'showNames' | 'onSaveCustomization'
> & { kind: 'image' | 'video' | 'audio'; namesByDefault?: boolean };

/** The tools of a picture, film or sound, as the user has arranged those of its kind. */
export function MediaToolbarTools({ kind, namesByDefault = false, ...props }: MediaToolbarToolsProps) {
  const { pinned, showNames } = useNodeToolbarToolPreference(kind, props.defaultPinned, namesByDefault);
  const preferences = useContext(NodeToolbarPreferencesContext);
  // With a and x stored, tools a and b, and b chosen, this saves x and b.
  const save = (chosen: string[], withNames: boolean) =>
    preferences?.save(kind, keptPins(pinned, props.tools, chosen), withNames);
  // Without preferences there is no save handler, and the row then leaves out its customize entry.
  return (
    <NodeToolbarTools
      {...props}
      actionPrefix={`canvas.${kind}-node`}
      owner={kind}
      pinned={pinned}
      showNames={showNames}
      onSaveCustomization={preferences ? save : undefined}
    />
  );
}
