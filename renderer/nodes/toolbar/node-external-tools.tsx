/*
 * Adds the entries to a toolbar's menu that hand the node's source asset to something outside the
 * toolbar: an avatar workbench, the making of a 3D model, or a view of where the asset lies. Which
 * of them show depends on the kind, the source, the target and what the backend offers. Work that
 * goes to the backend passes through one runner, which closes the menu by onDone on success and
 * leaves it open with a message on failure.
 */
import { Box, FolderSearch, type LucideIcon, UserRound } from 'lucide-react';
import { useEffect, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { useToolReadiness } from './tool-readiness.tsx';

export interface ExternalToolsProps {
  kind: string;
  source: { assetId: string } | undefined;
  target: { projectId: string; canvasId: string; nodeId: string } | undefined;
  onCreateModelFromImage?: () => void;
}

/**
 * The tool row asks this too, to learn whether its menu button and a dividing line are needed.
 */
export const hasExternalTools = ({ source }: ExternalToolsProps): boolean => source !== undefined;

export function NodeExternalToolsMenu(props: ExternalToolsProps & { onDone?: () => void }) {
  const { kind, source, target, onCreateModelFromImage, onDone } = props;
  const t = useTranslate();
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<Said>('');
  const backend = getLocalBackend();
  const assetId = source?.assetId;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another source starts afresh
  useEffect(() => setMessage(''), [assetId]);
  // This hook must stay above the early return, because React needs the same hooks in the same
  // order on each render.
  const { problem: noWorkbench } = useToolReadiness('image.avatar-workbench');
  if (!hasExternalTools(props)) return null;

  // Clears the last message before starting, so a retry doesn't show an old error. A given failure
  // text replaces the one derived from the error, and busy is reset either way.
  const run = async (work: () => Promise<unknown>, failure?: string) => {
    setMessage('');
    setBusy(true);
    try {
      await work();
      onDone?.();
    } catch (error) {
      setMessage(failure ?? failureOf(error));
    } finally {
      setBusy(false);
    }
  };
  const hasWorkbench = !noWorkbench && backend.offers('openAvatarWorkbench');
  // Holding the whole test in one constant also narrows source and target for the entries below.
  const isLinkedImage = kind === 'image' && source && target;
  return (
    <>
      <hr className="ui-menu-line" />
      {isLinkedImage && hasWorkbench && (
        <Tool
          icon={UserRound}
          label="虚拟形象工作台"
          actionId="canvas.external-tool.pellumar-studio"
          disabled={busy}
          onPick={() =>
            void run(async () => {
              // Awaited before the workbench opens; if it rejects, the workbench stays closed and
              // the error becomes the message.
              await flushPersistenceScope({ projectId: target.projectId, resource: 'canvas' });
              await backend.openAvatarWorkbench({ ...target, assetId: source.assetId });
            })
          }
        />
      )}
      {isLinkedImage && onCreateModelFromImage && (
        <Tool
          icon={Box}
          label="图片转 3D"
          actionId="canvas.image-node.tool-image-to-3d"
          onPick={() => {
            // Runs outside the runner, so the menu closes at once without a busy state.
            onCreateModelFromImage();
            onDone?.();
          }}
        />
      )}
      {source && target && backend.offers('revealProjectAsset') && (
        <Tool
          icon={FolderSearch}
          label="定位当前素材"
          actionId="canvas.external-tool.reveal-source"
          onPick={() =>
            void run(
              () => backend.revealProjectAsset({ projectId: target.projectId, assetId: source.assetId }),
              '无法定位当前节点素材。',
            )
          }
        />
      )}
      {message && (
        <p className="node-tools-message" role="alert">
          {t(message)}
        </p>
      )}
    </>
  );
}

function Tool(props: {
  icon: LucideIcon;
  label: string;
  actionId: string;
  disabled?: boolean;
  onPick: () => void;
}) {
  const t = useTranslate();
  return (
    <button
      type="button"
      className="ui-menu-item"
      role="menuitem"
      disabled={props.disabled}
      data-action-ui-id={props.actionId}
      onClick={props.onPick}
    >
      <Icon icon={props.icon} size="menu" />
      <span className="ui-menu-label">{t(props.label)}</span>
    </button>
  );
}
