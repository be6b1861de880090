/*
 * Runs a saved web page in a sandboxed iframe on its canvas card, with the notices, dialog and
 * toolbar that go with it. Each mount of the card makes one session and draws from that session's
 * store; presses go back as calls such as open, run and extract. Opening reads the file, lets
 * buildDocument turn its text into a frame document, and puts a URL and channel into the store,
 * upon which the iframe is rendered and connected. The draft keeper works on the same file, so
 * unsaved adjustments can be offered again.
 */
import { Globe, RotateCw } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { placedBeside } from '../../canvas-engine/edits/add-node.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps, ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { isLively, mayRun } from '../../media/running-pages.ts';
import { StandingPage } from '../../media/standing-page.tsx';
import { textFileResource } from '../../media/text-files/text-file.ts';
import { webPageErrorMessage } from '../../media/web-page-error.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { useAutoNodeSize } from '../frame/use-auto-node-size.ts';
import { useSettling } from '../frame/use-settling.ts';
import type { TextDraftKeeper } from '../text/text-draft-keeper.ts';
import { TextDraftOffer, useTextDraftKeeper } from '../text/text-draft-offer.tsx';
import { CardActionBar } from '../toolbar/card-action-bar.tsx';
import bridge from './frame/bridge.ts?bundled';
import { buildWebPageFrameDocument } from './frame-document.ts';
import { readWebPageOverlayColours } from './overlay-colours.ts';
import { webPageOrigin } from './web-page-address.ts';
import { WebPageControls } from './web-page-controls.tsx';
import { WebPageExtractionDialog } from './web-page-extraction-dialog.tsx';
import { WebPageReading, webPageTitle } from './web-page-reading.tsx';
import { createWebPageSession, type WebPageSession } from './web-page-session.ts';

const PREFIX = 'canvas.web-page';

/** Shows a saved page live: to be read, adjusted and taken apart. */
export function WebPageCanvasNode(props: NodeCardProps) {
  const { node, isSelected, compactPreview } = props;
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { session, keeper } = useWebPageSession(node);
  const { frame, isStill, failure, recording, candidate, isExtracting, extractionFailure } = useStore(
    session.state,
  );
  useAutoNodeSize(node);
  // A lock set before the frame is ready isn't lost: the session stores it and sends the mode
  // again when the frame reports ready.
  useEffect(() => session.setReadOnly(locked), [session, locked]);

  // From afar nothing of a page can be read; one that is open already stays so.
  const [isWanted, setWanted] = useState(!compactPreview);
  // Setting state while rendering makes React render again at once, and the condition prevents a
  // loop. The flag never returns to false, so a later compact preview neither closes nor reopens
  // the page.
  if (!compactPreview && !isWanted) setWanted(true);
  useEffect(() => {
    // Called without an argument, this doesn't count as the user's own wish: a page on the busy
    // list isn't started, only reported.
    if (isWanted) void session.open();
  }, [session, isWanted]);
  // Taking back a step, or somebody else, can change the page as well.
  const { contentVersion } = dataOf(node);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version is looked at
  useEffect(() => {
    // On mount nothing has been read yet, and open does the first read. If following changes the
    // draft, the session builds a new frame.
    if (session.file.state.getState().isRead) void session.file.follow();
  }, [session, contentVersion]);

  // Handing over putAside marks this as the user's wish, so the session takes the page off the
  // busy list and starts it again. Retry and the toolbar button share it.
  const reload = () => void session.open(keeper.putAside);
  const extract = async () => {
    if (!candidate) return;
    const made = newNodeGeometry(candidate.kind);
    // The page stays in view: often more than one thing is taken out of it.
    await session.extract(placedBeside(editing.getDocument(), node.id, made).position);
  };

  // A failure hides the recording's text. While nothing records that text starts out empty, and
  // then no paragraph is drawn.
  const message = failure ? failureText(failure) : recording.message;
  const body = (
    <div className="web-page" data-action-ui-id={`${PREFIX}.root`}>
      <div className="web-page-view">
        {frame ? (
          <WebPageFrame session={session} frame={frame} title={t(webPageTitle(node))} />
        ) : (
          <WebPageReading />
        )}
        {/* The frame would swallow the press that selects or moves the card. */}
        {!isSelected && <div className="web-page-cover" />}
      </div>
      {message && (
        <p
          className="web-page-message"
          role={failure ? 'alert' : 'status'}
          data-tone={failure ? 'failed' : undefined}
        >
          {t(message)}
          {Boolean(failure) && (
            <Button size="s" onClick={reload} actionId={`${PREFIX}.retry`}>
              {t('重新加载')}
            </Button>
          )}
        </p>
      )}
      {isStill && <StandingPage onRun={() => void session.run()} />}
      <TextDraftOffer keeper={keeper} readOnly={locked} notice="这里有上次没来得及保存的调整" />
      <WebPageExtractionDialog
        candidate={candidate}
        busy={isExtracting}
        error={extractionFailure ? webPageErrorMessage(extractionFailure) : null}
        onCancel={session.dismiss}
        onConfirm={() => void extract()}
      />
    </div>
  );
  return renderNodeFrame(props, t(webPageTitle(node)), Globe, body, 'file', {
    renderToolbarTools: () => (
      <>
        {frame && <WebPageControls session={session} />}
        <IconButton icon={RotateCw} label="重新加载网页" actionId={`${PREFIX}.reload`} onClick={reload} />
        <CardActionBar node={node} actionPrefix={PREFIX} content=".web-page" />
      </>
    ),
  });
}

/** The frame speaks for itself; for anything else that failed there is a table. */
const failureText = (failure: unknown): string =>
  typeof failure === 'string' ? failure : webPageErrorMessage(failure);

/** Of the one page that the card shows: see the key of the card. */
function useWebPageSession(node: ProjectedNode): { session: WebPageSession; keeper: TextDraftKeeper } {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const assetId = currentProjectMediaAssetId(node);
  // The initialiser runs once per mount, so the session keeps the node and asset of the first
  // render. The card is keyed by asset id and remounts when that changes; without the key the
  // session would go on with the old file.
  const [session] = useState(() => {
    const page = { projectId, canvasId, nodeId: node.id, assetId };
    const backend = getLocalBackend({ projectId, canvasId });
    return createWebPageSession({
      page,
      backend,
      writeInStore: editing.writeInStore,
      async buildDocument(html, channel, sha256) {
        const { sourceUrl, isForeign } = await webPageOrigin(node, { ...page, sha256 }, backend);
        const isStill = isForeign && !mayRun(html, sourceUrl);
        const config = { channel, sourceUrl, ...readWebPageOverlayColours() };
        const built = buildWebPageFrameDocument(html, config, bridge, isStill);
        const document = { html: built, ...(isStill && { nonce: channel }) };
        // The returned isStill is narrower than the one used for building. A foreign page that may
        // not run gets the nonce either way, but if it isn't lively the result is false and the
        // card doesn't offer to run it.
        return { document, isStill: isStill && isLively(html), sourceUrl };
      },
    });
  });
  const { file } = session;
  const isRead = useStore(file.state, (state) => state.isRead);
  const keeper = useTextDraftKeeper({
    text: file,
    save: file.save,
    projectId,
    documentId: assetId,
    canRecover: isRead && !locked,
  });
  // Here close is returned, not called: React runs it as cleanup. It raises the session's turn
  // counter, so a frame still being prepared is released on arrival instead of entering the store.
  useEffect(() => session.close, [session]);
  useSettling(file, {
    projectId,
    resource: textFileResource(assetId),
    label: '网页节点',
    card: { id: node.id, name: t(webPageTitle(node)) },
    keeper,
  });
  return { session, keeper };
}

interface WebPageFrameProps {
  session: WebPageSession;
  frame: { url: string; channel: string };
  title: string;
}

function WebPageFrame({ session, frame, title }: WebPageFrameProps) {
  const element = useRef<HTMLIFrameElement>(null);
  // The cleanup that connect returns detaches the old listeners before a new frame is connected.
  // The iframe is rendered unconditionally, so the ref is filled by the time this runs.
  useEffect(() => session.connect(element.current!, frame), [session, frame]);
  return (
    // biome-ignore lint/a11y/useIframeTitle: a title would cover the page as a tooltip
    <iframe
      key={frame.channel}
      ref={element}
      className="web-page-frame"
      // Scripts run, but as nobody: without this page's origin, its storage or its backend.
      sandbox="allow-scripts"
      referrerPolicy="no-referrer"
      src={frame.url}
      aria-label={title}
    />
  );
}
