/*
 * Connects an audio node to the composer where its prompt, model and settings are edited and a
 * generation is started. AudioGeneration draws nothing unless the host offers a generation
 * callback; NodeGeneration then takes state and actions from useNodeGeneration and passes them on.
 * The composer and the notices below it share that one object, so both show the same run.
 */
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { NoModels } from '../composer/generation-composer.tsx';
import { GenerationNotices } from '../composer/generation-notices.tsx';
import { NodeComposer } from '../composer/node-composer.tsx';
import { useNodeGeneration } from '../composer/use-node-generation.ts';
import { AudioComposer } from './audio-composer.tsx';

/** Lets the selected node make its sound, where there is somebody to make it. */
export function AudioGeneration({ node }: { node: ProjectedNode }) {
  // The check has a component of its own because hooks can't be called conditionally: this way
  // useNodeGeneration runs only under a host that can generate.
  const { onGenerateMedia } = useCanvasCards().host;
  return onGenerateMedia ? <NodeGeneration node={node} /> : null;
}

function NodeGeneration({ node }: { node: ProjectedNode }) {
  const { editing } = useCanvasCards();
  const generation = useNodeGeneration(node, 'audio');
  const { models, inputs, prompt, locked, isBusy } = generation;
  // An empty list puts NoModels in place of the model menu; otherwise undefined leaves the menu to
  // AudioComposer.
  const hasNoModels = models.mediaModelOptions.length === 0;
  return (
    <NodeComposer node={node}>
      <AudioComposer
        node={node}
        data={dataOf(node)}
        projectId={editing.projectId}
        canvasId={editing.canvasId}
        modelId={models.mediaModelId}
        modelLabel={models.mediaModelLabel}
        modelOptions={models.mediaModelOptions}
        isReadingModels={models.isPending}
        renderModelMenu={hasNoModels ? () => <NoModels /> : undefined}
        prompt={prompt.text}
        promptPlaceholder="写下要说的话，或描述你想要的声音…"
        connectedInputs={inputs}
        disabled={locked}
        busy={isBusy}
        busyLabel={generation.tool}
        sendDisabled={models.mediaModelId === '' || generation.isEmpty}
        sendLabel="生成音频"
        onModelChange={generation.chooseModel}
        onUpdate={generation.update}
        onPromptChange={prompt.write}
        onPromptBlur={prompt.commit}
        onSend={() => void generation.generate()}
      />
      <GenerationNotices node={node} generation={generation} />
    </NodeComposer>
  );
}
