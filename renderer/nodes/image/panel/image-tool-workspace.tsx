/*
 * Connects an open image tool with the canvas: it reads the draft settings, works out what they
 * mean for this picture and this machine, and passes the result to the panel. Three versions of
 * the settings follow one another: the draft as stored, settings as filled in for the tool, and
 * shown, which is what would be run. Edits go into the draft and are committed before a run, an
 * undo or a change of tool. A stroke on the picture is bracketed by begin and end on the canvas
 * edits, so these calls have to stay paired.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { mediaPixelSize } from '../../../../config/canvas-model/kinds/media-size.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  type ForegroundEditorSettings,
  foregroundExecutionView,
} from '../../../../config/contracts/media/image-processing/foreground-editing.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useProjectAssetCatalog } from '../../../canvas-view/assets/use-project-read-models.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { useFromCanvas } from '../../../canvas-view/cards/use-canvas-document.ts';
import { useAnnotationSelectionPreview } from '../../../media/use-inspection-preview.ts';
import { missingModelFiles } from '../../../media-actions/products/product-readiness.ts';
import { usesNativeMediaRuntime } from '../../../media-actions/registry/native-execution.ts';
import { scriptedShots, withScriptedShots } from '../../../media-actions/storyboard/scripted-shots.ts';
import { ownStoryboardSettings } from '../../../media-actions/storyboard/storyboard-plan.ts';
import { chosenActionSettings } from '../../../media-actions/workflows/media-action-capability.ts';
import { MissingModelFilesPanel } from '../../composer/missing-model-files-panel.tsx';
import { ColorAdjustPanel } from '../../media/color/color-adjust-panel.tsx';
import { NodeOperationStatus } from '../../media/node-operation-status.tsx';
import { ToolProblem } from '../../toolbar/tool-readiness.tsx';
import { useToolSettings } from '../../toolbar/use-tool-settings.ts';
import { replacesCell } from '../fields/cell-replacement.ts';
import { DeclaredFields } from '../fields/declared-fields.tsx';
import { CutOutOrigin } from '../foreground/cut-out-origin.tsx';
import { ExistingSubjectAreaOverlay } from '../foreground/existing-subject-area-overlay.tsx';
import {
  markedAsStrokes,
  takesForegroundMarks,
  withMarks,
  withoutMarks,
} from '../foreground/foreground-marks.ts';
import {
  type ForegroundSource,
  isForegroundVerified,
  withMarksBegun,
} from '../foreground/foreground-source.ts';
import type { ImageToolRunner } from '../run/use-image-tool-run.ts';
import { findsSubject } from './apply-tool.ts';
import { FloatingToolWindow } from './floating-tool-window.tsx';
import { ImageToolPanel } from './image-tool-panel.tsx';
import type { ImageTool } from './image-tools.tsx';
import { isDoneByModel, lackOf, type OfferedTool, type OfferedTools } from './offered-tools.ts';
import { toolSettingsProblem } from './settings-problem.ts';
import { FirstModel, ToolModel } from './tool-model.tsx';
import { ToolFields } from './tool-options.tsx';
import { ToolPreview } from './tool-preview.tsx';

export interface ImageToolWorkspaceProps {
  node: ProjectedNode;
  tool: ImageTool;
  offered: OfferedTools;
  /** Of the picture that the node shows. */
  pictureUrl: string | undefined;
  runner: ImageToolRunner;
}

/**
 * The wide layout with its switch appears only if these three are offered together; otherwise one
 * of its choices would lead to a tool that can't be opened.
 */
const REDRAWING: readonly string[] = ['redraw', 'annotate', 'erase'];

/** The open tool of a node with all that it shows and knows. */
export function ImageToolWorkspace(props: ImageToolWorkspaceProps) {
  const { node, tool, offered, pictureUrl = '', runner } = props;
  const { editing, edits, locked } = useCanvasCards();
  const { projectId } = editing;
  const { update } = useNodeEdits(node.id);
  const draft = useToolSettings(node);
  // A tool that isn't offered gives an empty object, so the fields read from it below are
  // undefined and need no checks of their own.
  const product = offered.get(tool.id) ?? {};
  const scripted = useFromCanvas(editing, scriptedShots);
  const source = useForegroundSource(projectId, currentProjectMediaAssetId(node));
  const chosen = settingsFor(tool.id, draft.value, product, scripted);
  // Only tools that look for a subject get marks begun from the picture's own record; other
  // settings pass through as the same object.
  const settings = findsSubject(tool.id) ? withMarksBegun(chosen, source) : chosen;
  // Starts as false, so the button waits until the fields have reported a valid replacement.
  const [isReplacementValid, setReplacementValid] = useState(false);
  const assetId = currentProjectMediaAssetId(node);
  const size = mediaPixelSize(node);
  const replaces = replacesCell(tool.id, settings);
  const selectsColor = tool.id === 'annotate' && settings.annotationSelectionMode === 'color-range';
  // A preview is asked for only when colours are selected, no cell is being replaced and a colour
  // has been picked. The hook itself is called on every render, as React requires.
  const selection = useAnnotationSelectionPreview({
    projectId,
    assetId,
    settings,
    isEnabled: selectsColor && !replaces && settings.annotationColorSeed !== undefined,
  });
  const splitsElements = tool.id === 'layers' && settings.layerMode === 'elements';
  // What would be run. Splitting into elements has no use for the marks of a subject, so they are
  // left out here but stay in the draft. For a tool that finds no subject this is the same object
  // as settings.
  const shown = splitsElements
    ? withoutMarks(settings)
    : findsSubject(tool.id)
      ? executableSettings(settings, source)
      : settings;
  const problem = toolSettingsProblem(tool.id, shown);
  const { mediaRoute } = dataOf(node);
  // What was offered before one was chosen stays for a moment.
  const isChosen = product.models?.some(({ id }) => id === mediaRoute?.modelId);
  // False for a cell replacement and for work that the native runtime does. Models, their files
  // and the model picker matter only when it is true.
  const isOfProduct = !replaces && !usesNativeMediaRuntime(`image.${tool.id}`, shown);
  const hasNoModel = isOfProduct && !isDoneByModel(product);
  // Compared with false because undefined means that there is no list of models to check against.
  // With a list of a and b, a route to c, or no route at all, counts as lacking a model.
  const lacksModel = hasNoModel || (isOfProduct && isChosen === false);
  // Work done without a product has its own reasons for not starting; for product work the model
  // checks take their place.
  const lack = isOfProduct ? undefined : lackOf(tool.id, product, shown);
  const lacksFiles = isOfProduct && product.product && missingModelFiles(product.product).length > 0;
  const canBegin = lack === undefined && !lacksModel && !lacksFiles;
  const isApplicable = problem === undefined && canBegin && (!replaces || isReplacementValid);

  // A ref and not state: it has to be current within the same event, and changing it needn't draw
  // anything.
  const isGesture = useRef(false);
  const onGesture = (isUnderWay: boolean) => {
    // A repeated report is dropped, so begin and end stay paired.
    if (isGesture.current === isUnderWay) return;
    isGesture.current = isUnderWay;
    if (isUnderWay) return edits.begin();
    // Committed before the end, so that what was drawn falls inside the bracketed edit and not
    // after it.
    draft.commit();
    edits.end();
  };
  // If the workspace goes away in the middle of a stroke, the edit is still ended and doesn't stay
  // open on the canvas.
  useEffect(() => () => void (isGesture.current && edits.end()), [edits]);

  // Takes changes from the panel as well as switching and closing. An unchanged tool id means that
  // only the settings changed, so it stops after the write. Otherwise the draft is committed
  // first, the old run's message is cleared, and then the node names the next tool, or none.
  const change = (next: string | undefined, changed: JsonObject) => {
    // What only holds for this picture is not kept.
    if (changed !== shown) draft.write(changed);
    if (next === tool.id) return;
    draft.commit();
    runner.clear();
    update({ editorTool: next });
  };
  const apply = async (id: string, applied: JsonObject) => {
    draft.commit();
    // The node from the last render doesn't yet hold what was just committed, so it is looked up
    // again in the document. If it is no longer there, the rendered one is used.
    const newest = editing.getDocument().nodes.find((each) => each.id === node.id) ?? node;
    await runner.run(newest, `image.${id}`, id, applied);
  };
  const close = () => {
    // The key was meant for something else, or pressed by chance: what is being drawn goes on.
    if (!isGesture.current) change(undefined, shown);
  };
  const step = (direction: 'undo' | 'redo') => {
    // A draft that is still pending is put into the history first, so that the step doesn't pass
    // over it.
    draft.commit();
    void editing[direction]();
  };

  // This return comes after the last hook. A hook added below it would be skipped for this tool
  // and break React's order of hooks. The colour panel brings its own frame and writes straight to
  // the draft.
  if (tool.id === 'color-adjust') {
    return (
      <ColorAdjustPanel
        kind="image"
        settings={settings}
        assetId={assetId}
        mediaUrl={pictureUrl}
        mediaName={dataOf(node).title ?? ''}
        disabled={locked || runner.isRunning}
        onChange={draft.write}
        onClose={close}
        onApply={(applied) => void apply(tool.id, applied)}
      />
    );
  }
  // A full panorama is exactly twice as wide as high: 4096 × 2048 passes, 4096 × 2047 doesn't, and
  // neither does an unknown size.
  const isRepairReady = size !== undefined && size.width === 2 * size.height;
  const isMarked = takesForegroundMarks(tool.id, settings);
  const needsPanorama = tool.id === 'panorama-repair' && !isRepairReady;
  // The shape of the panorama comes before any other hint. While a cell is replaced no hint about
  // the settings is given, though a problem in them still holds the button back.
  const hint = needsPanorama ? failure('panorama_shape_required') : replaces ? undefined : problem;
  // Marks on the subject are drawn on the picture too, even for a tool that isn't declared as
  // working on it.
  const isEditingOnImage = isMarked || (tool.onImage === true && !replaces);
  const disabled = locked || runner.isRunning;
  // The fields get settings and not shown, so that a change made there keeps the marks which were
  // left out for the run.
  const options = {
    tool: tool.id,
    product,
    projectId,
    assetId,
    size,
    settings,
    source,
    disabled,
    selection,
    onChange: draft.write,
    onReplacementValidity: setReplacementValid,
  };
  // No node is named to stand beside, so the window opens in the middle.
  return (
    <FloatingToolWindow actionId={`canvas.image-tool.${tool.id}.panel`} onClose={close} onHistory={step}>
      <ImageToolPanel
        tool={tool.id}
        looks={tool}
        settings={shown}
        sourceAssetId={assetId}
        previewUrl={pictureUrl}
        size={size}
        selection={selection}
        isBusy={runner.isRunning || locked}
        readOnly={locked}
        isPreviewReady={pictureUrl !== ''}
        isApplicable={isApplicable}
        isEditingOnImage={isEditingOnImage}
        replacesCell={replaces}
        hasOwnOutputSize={tool.id === 'storyboard-grid' && product.product === undefined}
        isRepairReady={isRepairReady}
        isBindingVerified={isForegroundVerified(shown, source)}
        canRefineEdge={settings.foregroundEdgeRefinement !== undefined}
        hasRedrawLayout={REDRAWING.includes(tool.id) && REDRAWING.every((each) => offered.has(each))}
        problem={runner.message}
        hint={hint}
        onChange={change}
        onApply={(id, applied) => void apply(id, applied)}
        onGesture={onGesture}
        progress={runner.isRunning && <NodeOperationStatus node={node} />}
        preview={
          tool.withoutPreview || !pictureUrl ? undefined : (
            <ToolPreview
              key={assetId}
              tool={tool}
              url={pictureUrl}
              size={size}
              settings={isMarked ? markedAsStrokes(settings) : settings}
              selectionUrl={selection.url}
              isEditing={isEditingOnImage}
              disabled={disabled}
              onChange={(next) => draft.write(isMarked ? withMarks(settings, next, source.picture) : next)}
              onGesture={onGesture}
            >
              {isMarked && (
                <SubjectArea
                  projectId={projectId}
                  assetId={assetId}
                  settings={settings}
                  sourceUrl={pictureUrl}
                />
              )}
            </ToolPreview>
          )
        }
        options={
          <>
            {isOfProduct && (
              <ToolModel key={tool.id} node={node} models={product.models} disabled={disabled} />
            )}
            {tool.Options ? (
              <tool.Options {...options} />
            ) : (
              <ToolFields {...options} parts={tool.fields ?? [DeclaredFields]} />
            )}
            {hasNoModel && <FirstModel node={node} />}
            <ToolProblem problem={lack ?? null} />
            {lacksFiles && <MissingModelFilesPanel product={product.product} disabled={disabled} />}
          </>
        }
      />
    </FloatingToolWindow>
  );
}

/**
 * Adapts the stored draft to what is offered, without writing to it. A storyboard gets the
 * declared settings and the shots found in the canvas script. An annotation loses the modes that
 * its executor can't take. Other tools get their draft back as the same object.
 */
function settingsFor(
  tool: string,
  settings: ForegroundEditorSettings,
  { capabilities, backends, lacking, product }: OfferedTool,
  scripted: string,
): ForegroundEditorSettings {
  // The declared settings come first, because the scripted shots are laid over them.
  if (tool === 'storyboard-grid') {
    const declared = chosenActionSettings(capabilities, 'image.storyboard-grid', settings);
    return ownStoryboardSettings(withScriptedShots(declared, scripted), product === undefined);
  }
  if (tool !== 'annotate') return settings;
  // Known backends, or a known lack of them, mean that replacing cells is on offer here. Otherwise
  // a stored annotationMode is hidden, so that it can't take effect.
  const replacesCells = backends !== undefined || lacking !== undefined;
  const { annotationSelectionMode: mode, annotationMode } = settings;
  // A service gets a part that was drawn on the picture. Only a workflow is told which colours to change.
  const isDrawn = capabilities !== undefined || mode === 'rectangle' || mode === 'brush';
  // With no capabilities, a draft set to color-range becomes brush, while rectangle stays as it
  // is. The stored choice isn't touched and returns if capabilities appear.
  return {
    ...settings,
    annotationMode: replacesCells ? annotationMode : undefined,
    ...(!isDrawn && { annotationSelectionMode: 'brush' }),
  };
}

/**
 * A selection names its saved state by asset id. The record is looked up in the catalog and handed
 * on beside the picture; it is undefined if there is no state or the asset isn't listed.
 */
function executableSettings(settings: ForegroundEditorSettings, { picture, assets }: ForegroundSource) {
  const state = settings.foregroundSelection?.state;
  const stateAsset = state && assets.find(({ assetId }) => assetId === state.assetId);
  return foregroundExecutionView(settings, { source: picture, stateAsset });
}

/**
 * The picture is undefined while the catalog has no entry for it. The memo keeps the same object
 * until the entries or the asset change.
 */
function useForegroundSource(projectId: string, assetId: string): ForegroundSource {
  const { entries } = useProjectAssetCatalog(projectId);
  return useMemo(
    () => ({ picture: entries.find((entry) => entry.assetId === assetId), assets: entries }),
    [entries, assetId],
  );
}

/**
 * Shows what the marks refer to. A saved selection state comes before a bound mask: then the
 * picture on the card is treated as the cut-out and shown with its origin. With only a binding its
 * base mask is laid over the picture, and with neither nothing is drawn.
 */
function SubjectArea({
  projectId,
  assetId,
  settings: { foregroundCorrections: binding, foregroundSelection },
  sourceUrl,
}: {
  projectId: string;
  assetId: string;
  settings: ForegroundEditorSettings;
  sourceUrl: string;
}) {
  const state = foregroundSelection?.state;
  if (state)
    return <CutOutOrigin projectId={projectId} assetId={assetId} state={state} cutOutUrl={sourceUrl} />;
  if (!binding) return null;
  const { baseMaskAssetId, maskKind } = binding;
  return (
    <ExistingSubjectAreaOverlay
      projectId={projectId}
      maskKind={maskKind}
      sourceUrl={sourceUrl}
      maskAssetId={baseMaskAssetId}
    />
  );
}
