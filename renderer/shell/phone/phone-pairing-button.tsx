/*
 * Offers a sidebar button for connecting a phone and, apart from it, the dialog that it calls up.
 * The two share nothing but the name of a window event: the button dispatches it, and PhonePairing
 * takes it up through useCalledDialog, so that part has to be mounted when the button is clicked.
 * The dialog is rendered only once it has been called.
 */
import { Smartphone } from 'lucide-react';
import { Suspense } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import { useCalledDialog } from '../use-called-dialog.ts';

const OPEN_EVENT = 'fabrio:open-phone-pairing';

const DesktopMobilePairingModal = lazyPart(async () => ({
  default: (await import('./desktop-mobile-pairing-modal.tsx')).DesktopMobilePairingModal,
}));

export function PhonePairingButton({ tooltipSide }: { tooltipSide?: 'right' }) {
  // A phone pairs no other one.
  if (getLocalBackend().offers('remoteDesktopNodeAction')) return null;
  return (
    <IconButton
      icon={Smartphone}
      label="连接手机"
      size="m"
      tooltipSide={tooltipSide}
      actionId="shell.sidebar.phone"
      onClick={() => window.dispatchEvent(new Event(OPEN_EVENT))}
    />
  );
}

/** Stays while the sidebar with its button comes and goes. */
export function PhonePairing() {
  const { isOpen, wasOpened, close } = useCalledDialog(OPEN_EVENT);
  if (!wasOpened) return null;
  return (
    <Suspense>
      <DesktopMobilePairingModal open={isOpen} onClose={close} />
    </Suspense>
  );
}
