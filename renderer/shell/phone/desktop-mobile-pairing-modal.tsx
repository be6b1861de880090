/*
 * Pairs a phone with this computer by a QR code or a link. The pairing hook supplies the status,
 * the problem text and the calls that change or stop the pairing, while the dialog itself keeps
 * only the chosen route. Status flows down into the code, the form for the remote route and the
 * footer; their buttons send requests back through the hook. The code is drawn from an address in
 * the status, so until a status arrives there is a spinner or a problem text in its place.
 */
import { Copy, RefreshCw, Unplug } from 'lucide-react';
import { useEffect, useState } from 'react';
import type {
  PairingAddress,
  PairingRoute,
  RemoteMobileStatus,
} from '../../../config/contracts/remote/remote-mobile-status.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { confirmAction } from '../../ui/notices/alerts.ts';
import { useCopyFeedback } from '../../ui/notices/copy-feedback.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import './phone-pairing.css';
import { QrCode } from './qr/qr-code.tsx';
import { type PairingInSight, usePairing } from './use-pairing.ts';

export interface DesktopMobilePairingModalProps {
  open: boolean;
  onClose: () => void;
}

/**
 * Stem of the action ids in this dialog; the parts below append their own ending to it.
 */
const PREFIX = 'shell.phone';

/** Shows the code by which a phone gets onto the canvases of this computer. */
export function DesktopMobilePairingModal({ open, onClose }: DesktopMobilePairingModalProps) {
  // The hook is told whether the dialog is open, as this component can stay mounted while closed.
  const pairing = usePairing(open);
  const { status, problem, change, isBusy } = pairing;
  const t = useTranslate();
  const [route, setRoute] = useState<PairingRoute>('lan');
  // State survives closing while the component stays mounted, so each opening puts the choice back
  // to the local network. This sets the control only and sends no change request.
  useEffect(() => {
    if (open) setRoute('lan');
  }, [open]);
  return (
    <Dialog open={open} title="连接手机" size="s" actionId={`${PREFIX}.dialog`} onClose={onClose}>
      <div className="phone-pairing">
        <SegmentedChoice<PairingRoute>
          label="手机连接方式"
          value={route}
          disabled={isBusy}
          items={[
            { value: 'lan', label: '同一网络' },
            { value: 'remote', label: '其他网络' },
          ]}
          actionId={`${PREFIX}.route`}
          onChange={(next) => {
            // The control moves at once, before the request is answered. Until a new status comes,
            // the code below still chooses from the earlier addresses, now with the other category
            // preferred.
            setRoute(next);
            void change({ route: next });
          }}
        />
        {problem && <p role="alert">{t(problem)}</p>}
        {route === 'remote' && status && <RemoteWay status={status} pairing={pairing} />}
        {status ? (
          <PairingCode
            addresses={status.addresses}
            usually={route === 'lan' ? 'lan' : 'overlay'}
            isExpected={status.running}
          />
        ) : (
          !problem && <Spinner />
        )}
        {status && <PhonesInSight status={status} pairing={pairing} route={route} />}
      </div>
    </Dialog>
  );
}

/**
 * Chooses the address to show in this order: the one the user picked, the first of the usual
 * category, the first in the list. With an overlay address first and a lan address second, a usual
 * category of lan shows the second one.
 */
function PairingCode({
  addresses,
  usually,
  isExpected,
}: {
  addresses: readonly PairingAddress[];
  /** What most have in common with their phone. */
  usually: PairingAddress['category'];
  /** The door is open, so there should be a way to it. */
  isExpected: boolean;
}) {
  const t = useTranslate();
  // Keeps the URL and not the entry, because a new status may bring a new list. If the URL is
  // missing from that list, the lookup below falls back to the usual address.
  const [chosenUrl, setChosenUrl] = useState('');
  const { copied, failed, copy } = useCopyFeedback();
  const usual = addresses.find(({ category }) => category === usually) ?? addresses[0];
  const chosen = addresses.find(({ url }) => url === chosenUrl) ?? usual;
  // Happens only with an empty list, since the first address serves as the last resort. A running
  // door then explains the lack of a network; a closed one shows nothing here, as the footer
  // already tells of it.
  if (!chosen) {
    return isExpected ? (
      <p role="status">{t('这台电脑没有连接到网络。连接后，二维码会出现在这里。')}</p>
    ) : null;
  }
  return (
    <>
      <QrCode text={chosen.url} label={t('配对二维码')} />
      <p className="phone-pairing-how">{t('用手机的相机扫描，然后在浏览器中打开。')}</p>
      <p className="phone-pairing-how">{t('有这个二维码或链接的人都能使用你的项目，请勿截图或转发。')}</p>
      <div className="phone-pairing-link">
        {addresses.length > 1 ? (
          <SettingsSelect
            label="地址"
            value={chosen.url}
            options={addresses.map(({ name, address, url }) => ({
              value: url,
              label: `${address} · ${t(name)}`,
            }))}
            actionUiId={`${PREFIX}.address`}
            onChange={setChosenUrl}
          />
        ) : (
          <span>{new URL(chosen.url).host}</span>
        )}
        <Button
          look="quiet"
          size="s"
          icon={Copy}
          actionId={`${PREFIX}.copy`}
          onClick={() => void copy(chosen.url)}
        >
          {t(copied ? '已复制' : failed ? '复制失败' : '复制链接')}
        </Button>
      </div>
    </>
  );
}

/** Through a program that makes a way to this computer, or through a tunnel of the user's own. */
function RemoteWay({ status, pairing }: { status: RemoteMobileStatus; pairing: PairingInSight }) {
  const t = useTranslate();
  const { natpierce, remoteState, remoteError, remoteFailure, overlayOrigin } = status;
  // Both fields take their first value from the status at mount. Later status updates do not
  // overwrite what is being typed; leaving the remote route and coming back mounts the form anew.
  const [folder, setFolder] = useState(natpierce?.directory ?? '');
  const [tunnel, setTunnel] = useState(overlayOrigin);
  // The first text found wins: the failure, then a non-empty error, then a hint for the state. In
  // other states the result is false and no paragraph is rendered.
  const told =
    remoteFailure ??
    (remoteError ||
      (remoteState === 'directory-required' && '选择皎月连的安装目录，手机就能从其他网络连接。') ||
      (remoteState === 'starting' && '正在启动皎月连…'));
  return (
    <form
      className="phone-pairing-remote"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load a page in place of
        // the app.
        event.preventDefault();
        // Only a text that differs from the reported origin counts as a tunnel. With the field
        // untouched the request asks for the remote route and leaves the origin out; with a new
        // address it asks for lan and sends that address. Clearing a known origin is a difference
        // too and sends an empty one. Spreading a false condition adds no key, so an empty or
        // unchanged folder is likewise left out.
        const isTunnel = tunnel.trim() !== overlayOrigin;
        void pairing.change({
          // A tunnel of one's own leads to the door as it is.
          route: isTunnel ? 'lan' : 'remote',
          ...(folder.trim() && folder !== natpierce?.directory && { natpierceDirectory: folder.trim() }),
          ...(isTunnel && { overlayOrigin: tunnel.trim() }),
        });
      }}
    >
      {told && <p role="status">{t(told)}</p>}
      <TextField
        label="皎月连安装目录"
        value={folder}
        actionId={`${PREFIX}.natpierce`}
        onValueChange={setFolder}
      />
      <TextField
        label="自己的穿透地址"
        hint="已有其他穿透服务时填写，例如 https://phone.example.com"
        value={tunnel}
        actionId={`${PREFIX}.tunnel`}
        onValueChange={setTunnel}
      />
      <Button type="submit" busy={pairing.isBusy} actionId={`${PREFIX}.connect`}>
        {t('连接')}
      </Button>
    </form>
  );
}

/**
 * Tells how many phones are connected and offers what fits the state: reopening while the door is
 * closed on the lan route, disconnecting while at least one phone is connected, and a new pairing
 * code at any time.
 */
function PhonesInSight({
  status,
  pairing,
  route,
}: {
  status: RemoteMobileStatus;
  pairing: PairingInSight;
  route: PairingRoute;
}) {
  const t = useTranslate();
  const { connectedCount, running } = status;
  // Asks first, because a new code cuts off the phones already paired. Declining sends nothing.
  const renew = async () => {
    const isSure = await confirmAction({
      title: '更换配对码',
      text: '已配对的手机都会断开，需要重新扫描二维码。手机丢了？每个项目在它改动之前的样子都在项目的 backups 文件夹里，用“导入工程”就能打开。',
      confirmLabel: '更换',
    });
    // The route goes along with the rotation, so the request names the one chosen in the dialog.
    if (isSure) await pairing.change({ route, rotateToken: true });
  };
  return (
    <footer className="phone-pairing-phones">
      <span role="status" data-connected={connectedCount > 0 || undefined}>
        {connectedCount > 0
          ? t('已连接 {count} 台手机', { count: connectedCount })
          : running
            ? t('等待手机连接…')
            : t('手机连接已关闭')}
      </span>
      {!running && route === 'lan' && (
        <Button size="s" busy={pairing.isBusy} onClick={() => void pairing.change({ route })}>
          {t('重新开启')}
        </Button>
      )}
      {connectedCount > 0 && (
        <Button
          look="quiet"
          size="s"
          icon={Unplug}
          disabled={pairing.isBusy}
          actionId={`${PREFIX}.stop`}
          onClick={() => void pairing.stop()}
        >
          {t('断开')}
        </Button>
      )}
      <Button
        look="quiet"
        size="s"
        icon={RefreshCw}
        disabled={pairing.isBusy}
        actionId={`${PREFIX}.renew`}
        onClick={() => void renew()}
      >
        {t('更换配对码')}
      </Button>
    </footer>
  );
}
