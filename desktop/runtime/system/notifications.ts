// Notices of the system. The browser has them shown, for the page of a window.
import type { AppWindow } from '../app-window.ts';

export interface SystemNotice {
  title: string;
  body: string;
  onClick(): void;
}

/** False where the system offers none. The notice makes no sound. */
export async function notifyThrough(
  { page }: AppWindow,
  { title, body, onClick }: SystemNotice,
): Promise<boolean> {
  const offered = "typeof Notification === 'function' && Notification.permission === 'granted'";
  if ((await page.evaluate(offered).catch(() => false)) !== true) return false;
  const options = JSON.stringify({ body, silent: true });
  // Settles when the notice is clicked, closed or refused; the browser keeps it until then.
  const end = page.evaluate(`new Promise((end) => {
    const notice = new Notification(${JSON.stringify(title)}, ${options});
    notice.onclick = () => { notice.close(); end('click'); };
    notice.onclose = notice.onerror = () => end('');
  })`);
  end.then(
    (reason) => reason === 'click' && onClick(),
    () => {},
  );
  return true;
}
